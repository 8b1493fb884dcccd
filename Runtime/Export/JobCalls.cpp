/*
 * Connects the scripts' job handles and job utilities to the native job system. The
 * ScheduleBatchedJobs calls kick the dispatcher that GetThreadJobBatchDispatcher returns, and only
 * then wait for a fence or test it. Scheduling calls pass their parameters on to the native
 * schedulers, and the CombineDependencies calls bring their handles into one array for
 * CombineScriptJobHandles. Calls that concern the job debugger or system IDs are bound to fixed
 * answers or empty bodies, so scripts can still make them.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"

namespace
{
// Adjacent string literals join at compile time: JOB_HANDLE "ScheduleBatchedJobs" becomes
// "Quarn.Jobs.JobHandle::ScheduleBatchedJobs".
#define JOB_HANDLE "Quarn.Jobs.JobHandle::"
#define JOBS_UTILITY "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::"

// Turns both system types into scripting classes and keeps the three functions in the order given.
// The list has three entries even if a script passes null for some, so positions don't shift.
JobReflectionData* CreateJobReflectionData(ScriptingObjectPtr wrapperType, ScriptingObjectPtr userType,
                                           ScriptingObjectPtr function0, ScriptingObjectPtr function1,
                                           ScriptingObjectPtr function2)
{
    return JobReflectionData::Create(scripting_class_from_system_type(wrapperType),
                                     scripting_class_from_system_type(userType), {function0, function1, function2});
}

// Defining this constant is what hands over the bindings. Nothing else here refers to it.
const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(JOB_HANDLE "ScheduleBatchedJobs", [] { GetThreadJobBatchDispatcher().KickJobs(); });
        BindInternalCall(JOB_HANDLE "ScheduleBatchedJobsAndComplete",
                         [](JobFence& handle)
                         {
                             // Kicking comes before waiting: if the fence's job were still held in
                             // the batch, this thread would wait for work it had not yet released.
                             GetThreadJobBatchDispatcher().KickJobs();
                             SyncFence(handle);
                         });
        BindInternalCall(JOB_HANDLE "ScheduleBatchedJobsAndIsCompleted",
                         [](const JobFence& handle)
                         {
                             // This call only polls, but it kicks first as well. A script that
                             // loops until the answer is true could otherwise poll for a job that
                             // was never released.
                             GetThreadJobBatchDispatcher().KickJobs();
                             return IsFenceDone(handle);
                         });
        BindInternalCall(JOB_HANDLE "ScheduleBatchedJobsAndCompleteAll",
                         [](const JobFence* handles, int32_t count)
                         {
                             GetThreadJobBatchDispatcher().KickJobs();
                             // One kick is enough for the whole array. The count must not be
                             // negative, since size_t(-1) is a huge length.
                             SyncFences(handles, size_t(count));
                         });
        BindInternalCall(JOB_HANDLE "CombineDependenciesInternal2_Injected",
                         [](const JobFence& a, const JobFence& b)
                         {
                             // The fences arrive as separate references, while
                             // CombineScriptJobHandles reads them side by side through a pointer
                             // and a count.
                             const JobFence handles[] = {a, b};
                             return CombineScriptJobHandles(handles, 2);
                         });
        BindInternalCall(JOB_HANDLE "CombineDependenciesInternal3_Injected",
                         [](const JobFence& a, const JobFence& b, const JobFence& c)
                         {
                             const JobFence handles[] = {a, b, c};
                             return CombineScriptJobHandles(handles, 3);
                         });
        BindInternalCall(JOB_HANDLE "CombineDependenciesInternalPtr_Injected",
                         [](const JobFence* handles, int32_t count)
                         { return CombineScriptJobHandles(handles, size_t(count)); });
        BindInternalCall(JOB_HANDLE "CheckFenceIsDependencyOrDidSyncFence_Injected",
                         [](const JobFence&, const JobFence&) { return true; }); // only a debugger would know

        BindInternalCall<&CreateJobReflectionData>(JOBS_UTILITY "CreateJobReflectionData");
        BindInternalCall<&ScheduleScriptJob>(JOBS_UTILITY "Schedule_Injected");
        BindInternalCall(JOBS_UTILITY "ScheduleParallelFor_Injected",
                         [](const ScriptJobParameters& parameters, int32_t length, int32_t batchSize,
                            ScriptingExceptionPtr* exception)
                         { return ScheduleScriptJobParallelFor(parameters, length, batchSize, exception); });
        // No length comes in here: the list pointer goes to the scheduler in its place. The
        // safetyHandle is accepted to match the script's signature and is not passed on.
        BindInternalCall(JOBS_UTILITY "ScheduleParallelForDeferArraySize_Injected",
                         [](const ScriptJobParameters& parameters, int32_t batchSize, void* list, void* safetyHandle,
                            ScriptingExceptionPtr* exception) {
                             return ScheduleScriptJobParallelForDeferArraySize(parameters, batchSize, list, exception);
                         });
        BindInternalCall<&GetWorkStealingRange>(JOBS_UTILITY "GetWorkStealingRange");
        // Containers know their ranges only where a job debugger checks them.
        BindInternalCall(JOBS_UTILITY "PatchBufferMinMaxRanges", [](void*, void*, int32_t, int32_t) {});

        BindInternalCall<&IsExecutingScriptJob>(JOBS_UTILITY "get_IsExecutingJob");
        // Stays false even after a script sets it to true, because the setter drops its value.
        BindInternalCall(JOBS_UTILITY "get_JobDebuggerEnabled", [] { return false; });
        BindInternalCall(JOBS_UTILITY "set_JobDebuggerEnabled", [](bool) {});
        BindInternalCall<&IsJobCompilerEnabled>(JOBS_UTILITY "get_JobCompilerEnabled");
        BindInternalCall<&SetJobCompilerEnabled>(JOBS_UTILITY "set_JobCompilerEnabled");
        BindInternalCall<&GetJobQueueWorkerCount>(JOBS_UTILITY "GetJobQueueWorkerThreadCount");
        BindInternalCall<&SetJobQueueMaximumActiveThreadCount>(JOBS_UTILITY "SetJobQueueMaximumActiveThreadCount");
        BindInternalCall<&ResetJobWorkerCount>(JOBS_UTILITY "ResetJobWorkerCount");
        BindInternalCall<&GetJobWorkerMaximumCount>(JOBS_UTILITY "get_JobWorkerMaximumCount");
        BindInternalCall<&GetScriptJobThreadIndex>(JOBS_UTILITY "get_ThreadIndex");
        BindInternalCall<&GetJobThreadIndexCount>(JOBS_UTILITY "get_ThreadIndexCount");
        BindInternalCall<&GetJobBatchingEnabled>(JOBS_UTILITY "GetJobBatchingEnabled");
        // The return type is spelled out because a bare nullptr would make the lambda return
        // std::nullptr_t instead of a pointer.
        for (const char* name : {JOBS_UTILITY "GetSystemIdCellPtr", JOBS_UTILITY "GetSystemIdMappings"})
            BindInternalCall(name, []() -> void* { return nullptr; });
        BindInternalCall(JOBS_UTILITY "ClearSystemIds", [] {});
    });
} // namespace
