/*
 * Binds the job functions that scripts call by name to native code. Most entries lead straight to
 * the script job scheduler or the job system; the small functions here adapt arguments, or start
 * the thread's batched jobs before a handle is waited for or asked about. Calls that concern the
 * job debugger or system ids get fixed answers, so scripts that use them still find a function. A
 * reflection record made here is what scripts later pass back when they schedule.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Transform/TransformAccessArray.h"

namespace
{
// Turns the two type objects into classes and passes the functions on in order. The order matters:
// a function's place, 0 to 2, is its entry point index. A null function leaves its entry point
// empty.
JobReflectionData* CreateJobReflectionData(ScriptingObjectPtr wrapperType, ScriptingObjectPtr userType,
                                           ScriptingObjectPtr function0, ScriptingObjectPtr function1,
                                           ScriptingObjectPtr function2)
{
    return JobReflectionData::Create(scripting_class_from_system_type(wrapperType),
                                     scripting_class_from_system_type(userType), {function0, function1, function2});
}

void ScheduleBatchedJobsAndComplete(JobFence& handle)
{
    // The handle may belong to a job that this thread has batched but not yet started, so the
    // batch has to go out before the wait.
    GetThreadJobBatchDispatcher().KickJobs();
    SyncFence(handle);
}

bool ScheduleBatchedJobsAndIsCompleted(const JobFence& handle)
{
    // Without the kick, a script that polls a job from its own batch could keep getting false, as
    // nothing else here would start it.
    GetThreadJobBatchDispatcher().KickJobs();
    return IsFenceDone(handle);
}

// One kick is enough for the whole array, because it starts the thread's batch and not a single
// job. It comes before the wait for the same reason as with one handle.
void ScheduleBatchedJobsAndCompleteAll(const JobFence* handles, int32_t count)
{
    GetThreadJobBatchDispatcher().KickJobs();
    SyncFences(handles, size_t(count));
}

JobFence CombineDependencies2(const JobFence& a, const JobFence& b)
{
    // The script passes separate handles while the combining function takes an array, so they are
    // copied side by side. The count given below must match the array.
    const JobFence handles[] = {a, b};
    return CombineScriptJobHandles(handles, 2);
}

JobFence CombineDependencies3(const JobFence& a, const JobFence& b, const JobFence& c)
{
    const JobFence handles[] = {a, b, c};
    return CombineScriptJobHandles(handles, 3);
}

// The safety handle is accepted but not passed on. It keeps its place among the arguments so that
// the exception pointer behind it arrives in the right position.
JobFence ScheduleParallelForDeferArraySize(const ScriptJobParameters& parameters, int32_t batchSize, void* list,
                                           void* safetyHandle, ScriptingExceptionPtr* exception)
{
    return ScheduleScriptJobParallelForDeferArraySize(parameters, batchSize, list, exception);
}

// Scripts reach these functions by the strings alone, so a name has to match its script
// declaration to the letter, and the parameters have to match in order and type. Whoever changes a
// native signature must change the script side with it.
const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("Quarn.Jobs.JobHandle::ScheduleBatchedJobs", [] { GetThreadJobBatchDispatcher().KickJobs(); });
        BindInternalCall<&ScheduleBatchedJobsAndComplete>("Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndComplete");
        BindInternalCall<&ScheduleBatchedJobsAndIsCompleted>("Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndIsCompleted");
        BindInternalCall<&ScheduleBatchedJobsAndCompleteAll>("Quarn.Jobs.JobHandle::ScheduleBatchedJobsAndCompleteAll");
        BindInternalCall<&CombineDependencies2>("Quarn.Jobs.JobHandle::CombineDependenciesInternal2_Injected");
        BindInternalCall<&CombineDependencies3>("Quarn.Jobs.JobHandle::CombineDependenciesInternal3_Injected");
        // Unlike the two fixed forms above, this one gets the script's own array, so nothing is
        // copied first; only the count is converted.
        BindInternalCall("Quarn.Jobs.JobHandle::CombineDependenciesInternalPtr_Injected",
                         [](const JobFence* handles, int32_t count)
                         { return CombineScriptJobHandles(handles, size_t(count)); });
        BindInternalCall("Quarn.Jobs.JobHandle::CheckFenceIsDependencyOrDidSyncFence_Injected",
                         [](const JobFence&, const JobFence&) { return true; }); // only a debugger would know

        BindInternalCall<&CreateJobReflectionData>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData");
        BindInternalCall<&ScheduleScriptJob>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::Schedule_Injected");
        BindInternalCall<&ScheduleScriptJobParallelFor>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelFor_Injected");
        BindInternalCall<&ScheduleParallelForDeferArraySize>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForDeferArraySize_Injected");
        BindInternalCall<&ScheduleScriptJobParallelForTransform>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForTransform_Injected");
        BindInternalCall<&ScheduleScriptJobParallelForTransformReadOnly>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ScheduleParallelForTransformReadOnly_Injected");
        BindInternalCall<&GetWorkStealingRange>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetWorkStealingRange");
        // Containers know their ranges only where a job debugger checks them.
        BindInternalCall("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::PatchBufferMinMaxRanges",
                         [](void*, void*, int32_t, int32_t) {});

        BindInternalCall<&IsExecutingScriptJob>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_IsExecutingJob");
        // The debugger always reads as off. The setter below drops its value, so a script that
        // sets true still reads false.
        BindInternalCall("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_JobDebuggerEnabled", [] { return false; });
        BindInternalCall("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::set_JobDebuggerEnabled", [](bool) {});
        BindInternalCall<&IsJobCompilerEnabled>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_JobCompilerEnabled");
        BindInternalCall<&SetJobCompilerEnabled>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::set_JobCompilerEnabled");
        BindInternalCall<&GetJobQueueWorkerCount>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetJobQueueWorkerThreadCount");
        BindInternalCall<&SetJobQueueMaximumActiveThreadCount>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::SetJobQueueMaximumActiveThreadCount");
        BindInternalCall<&ResetJobWorkerCount>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ResetJobWorkerCount");
        BindInternalCall<&GetJobWorkerMaximumCount>(
            "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_JobWorkerMaximumCount");
        BindInternalCall<&GetScriptJobThreadIndex>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_ThreadIndex");
        BindInternalCall<&GetJobThreadIndexCount>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::get_ThreadIndexCount");
        BindInternalCall<&GetJobBatchingEnabled>("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetJobBatchingEnabled");
        // Both names share one answer, a null pointer. The return type is written out because the
        // lambda would otherwise return nullptr_t and not a pointer.
        for (const char* name : {"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetSystemIdCellPtr",
                                 "Quarn.Jobs.LowLevel.Unsafe.JobsUtility::GetSystemIdMappings"})
            BindInternalCall(name, []() -> void* { return nullptr; });
        BindInternalCall("Quarn.Jobs.LowLevel.Unsafe.JobsUtility::ClearSystemIds", [] {});
    });
} // namespace
