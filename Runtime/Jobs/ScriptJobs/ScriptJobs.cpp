/*
 * Turns structs from scripts into jobs for the calling thread's dispatcher. A schedule function
 * first checks the job's type, then copies the struct into a ScriptJobData block and hands that
 * block to one of the Run functions. These lead to ExecuteScriptJob, which marks the thread, fills
 * in the prepared fields and calls either compiled code or the scripting runtime.
 * ReleaseScriptJobData comes last, since it frees the buffers named in the struct and then the
 * block itself. Batch queries bring a native function and a block of their own.
 */
#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Allocator/NativeLeakDetection.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/DSPGraphModuleInterface.h"
#include "Runtime/Mono/KrallCompilerService.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Transform/TransformAccessArray.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

namespace
{
// Used for the struct's copy in the block and for the copies of participants, so the job's body
// sees the same alignment on either.
constexpr uint64_t kStructAlignment = 64;

/// The further data that jobs on transforms get. Scripts know the layout.
struct TransformJobData
{
    TransformAccessArray* transforms;
    int32_t isReadOnly;
};

/// A scheduled script job, in one block with its struct and ranges.
struct ScriptJobData
{
    JobReflectionData* reflectionData;
    // Null, the caller's pointer, the list of a deferred job, or the address of transformData
    // below.
    void* additionalData;
    void* phasesBlock; ///< of ranges that did not come with the job
    // Points into this same block. Participants copy from it, and the owned buffers are found
    // through it at the end.
    void* jobStruct;
    MemLabelId label;
    JobRanges ranges;
    TransformJobData transformData;
};

/// A list that turns into an array. The lowest bit of the pointer marks it until then.
struct DeferredContainer
{
    // While marked, the address of a ListHeader plus one: 0x1001 stands for a header at 0x1000.
    uint64_t buffer;
    uint32_t word; ///< copied from the list's header
    uint32_t length;
};
struct ListHeader
{
    // PrepareStruct reads the header when the job runs, so the list has to stay in place until
    // then.
    uint64_t buffer;
    uint32_t word;
    uint32_t unused;
    uint32_t length;
};

/// The data of a job that runs over a list of unknown length.
struct ListData
{
    void* elements;
    int32_t length;
};

using CompiledFunction = void (*)(void* jobStruct, void* additionalData, ScriptJobData* data, JobRanges* ranges,
                                  int32_t jobIndex);
using CompiledFunctionOfOne = void (*)(void* struct0, uint64_t a, uint64_t b, uint64_t none, int64_t index);
using CompiledFunctionOfTwo = void (*)(void* struct0, void* struct1, uint64_t a, uint64_t b, uint64_t none);
using CompiledFunctionOfThree = void (*)(void* struct0, void* struct1, void* struct2, uint64_t a, uint64_t b);

// Keeps the word of a marked thread apart from 0, even with thread index 0 and neither of the
// kinds below.
constexpr uint32_t kInJob = 0x10000000;
constexpr uint32_t kScripting = 0x20000000; // the job runs through the scripting runtime
constexpr uint32_t kCompiled = 0x40000000;  // the job is compiled code
// Takes the flags off: 0x50000003, compiled code on thread 3, gives 3.
constexpr uint32_t kIndexMask = ~(kInJob | kScripting | kCompiled);

/// The thread's index with the bits above; 0 outside of jobs.
thread_local uint32_t t_ThreadWord = 0;

// Read when a function is about to run, so a change also reaches jobs that are already scheduled.
std::atomic<bool> s_JobCompilerEnabled{true};

/// Marks the calling thread as running a job. A job inside of another keeps the index.
class JobThreadScope
{
public:
    explicit JobThreadScope(uint32_t kind) : m_Previous(t_ThreadWord)
    {
        // A nested call drops the outer kind and takes its own: 0x30000003 with kCompiled becomes
        // 0x50000003.
        const uint32_t index =
            m_Previous ? m_Previous & ~(kScripting | kCompiled) : GetCurrentJobThreadIndex() | kInJob;
        t_ThreadWord = index | kind;
    }
    JobThreadScope(const JobThreadScope&) = delete;
    ~JobThreadScope() { t_ThreadWord = m_Previous; }

private:
    uint32_t m_Previous;
};

template <class T>
T& At(void* jobStruct, uint32_t offset)
{
    return *reinterpret_cast<T*>(static_cast<char*>(jobStruct) + offset);
}

/// Prepares the fields of the struct for the job's body.
void PrepareStruct(const JobStructLayout& layout, void* jobStruct)
{
    // Written anew for each run, since participants on different threads need different numbers in
    // their copies.
    for (const uint32_t offset : layout.threadIndices)
        At<int32_t>(jobStruct, offset) = GetScriptJobThreadIndex();
    for (const uint32_t offset : layout.deferredLists)
    {
        DeferredContainer& container = At<DeferredContainer>(jobStruct, offset);
        // A length or a missing mark means that nothing is left to convert. Participants meet this
        // when they copy a struct that the prepare function has already been through.
        if (container.length != 0 || !(container.buffer & 1))
            continue;
        const ListHeader& list = *reinterpret_cast<const ListHeader*>(container.buffer & ~uint64_t(1));
        // Copies the list's state of this moment. If the list grows afterwards, the job does not
        // see it.
        container = {list.buffer, list.word, list.length};
    }
}

// Null sends the job to the scripting runtime, or skips the prepare function. The answer can
// change between two calls, so ExecuteScriptJob is given the pointer instead of asking again.
void* GetCompiled(const JobReflectionData& reflectionData, int entryPoint)
{
    return IsJobCompilerEnabled() ? reflectionData.GetEntryPoint(entryPoint).compiled.load() : nullptr;
}

// The body works directly on jobStruct. A jobIndex of -1 stands for a run that is no participant:
// a plain job or the prepare function.
void ExecuteScriptJob(ScriptJobData& data, void* compiled, int32_t jobIndex, void* jobStruct)
{
    // Comes before PrepareStruct, which takes the thread index from the word set here.
    const JobThreadScope thread(compiled ? kCompiled : kScripting);
    PrepareStruct(data.reflectionData->GetLayout(), jobStruct);
    if (compiled)
    {
        ManagedTempMemScope scope;
        // The previous mode is put back after the call, so that a job run from within another
        // leaves the outer one's mode as it was.
        const uint32_t mode = KrallCompilerService::GetCurrentExecutionMode();
        KrallCompilerService::SetCurrentExecutionMode(data.reflectionData->GetExecutionMode());
        reinterpret_cast<CompiledFunction>(compiled)(jobStruct, data.additionalData, &data, &data.ranges, jobIndex);
        KrallCompilerService::SetCurrentExecutionMode(mode);
        return;
    }
    // The scripting runtime must know a thread before managed code runs on it. The compiled path
    // does without.
    ScopedThreadAttach attach;
    // Only the first function gets here, because RunPrepareFunction stops when nothing is
    // compiled.
    const JobReflectionData::EntryPoint& entryPoint = data.reflectionData->GetEntryPoint(0);
    // Takes the same five arguments in the same order as CompiledFunction, two of the pointers as
    // integers.
    ScriptingInvocation invocation(entryPoint.delegate.Resolve(), entryPoint.invoke);
    invocation.AddStruct(jobStruct);
    invocation.AddInt64(reinterpret_cast<int64_t>(data.additionalData));
    invocation.AddInt64(reinterpret_cast<int64_t>(&data));
    invocation.AddStruct(&data.ranges);
    invocation.AddInt(jobIndex);
    invocation.Invoke();
}

// Neither failure stops the caller: it is logged, and the remaining buffers are still freed.
void FreeAudioKernelMemory(void* memory)
{
    DSPGraphModuleInterface* audioGraph = GetDSPGraphModuleInterface();
    if (!audioGraph)
        LogError("DSPGraph module is no longer loaded");
    else if (!audioGraph->FreeKernelMemory(memory))
        LogError("Invalid context for freeing audio kernel memory");
}

/// Frees what the script handed over for the time of the job.
void FreeOwnedBuffers(const JobStructLayout& layout, void* jobStruct)
{
    // The numbers as containers hold them. Another number, such as 0, matches no case below, and
    // its buffer is left alone.
    enum ScriptAllocator
    {
        kTempJob = 3,
        kPersistent = 4,
        kAudioKernel = 5
    };
    for (const JobStructLayout::OwnedBuffer& owned : layout.ownedBuffers)
    {
        void* buffer = At<void*>(jobStruct, owned.buffer);
        switch (At<int32_t>(jobStruct, owned.allocatorLabel))
        {
        case kTempJob:
            // The record goes before the memory: after the free, another thread could be given the
            // same address and record it anew.
            NativeLeakDetection::Erase(buffer, NativeLeakDetection::kTempJob);
            FreeWithLabel(buffer, kMemTempJobAlloc);
            break;
        case kPersistent:
            NativeLeakDetection::Erase(buffer, NativeLeakDetection::kPersistent);
            FreeWithLabel(buffer, kMemNativeArray);
            break;
        case kAudioKernel:
            FreeAudioKernelMemory(buffer);
            break;
        }
    }
}

void ReleaseScriptJobData(void* userData)
{
    // The order matters: the owned buffers are found through the struct, which lies inside the
    // block freed last.
    ScriptJobData& data = *static_cast<ScriptJobData*>(userData);
    FreeOwnedBuffers(data.reflectionData->GetLayout(), data.jobStruct);
    // Set by jobs over deferred lists and by transform groups, which allocate more once the main
    // block exists.
    if (data.phasesBlock)
        FreeWithLabel(data.phasesBlock, data.label);
    FreeWithLabel(&data, data.label);
}

// A single run needs no copy, so the body gets the struct in the block. The block is gone when
// this returns.
void RunScriptJob(void* userData)
{
    ScriptJobData& data = *static_cast<ScriptJobData*>(userData);
    ExecuteScriptJob(data, GetCompiled(*data.reflectionData, 0), -1, data.jobStruct);
    ReleaseScriptJobData(userData);
}

/// Each participant works on a struct of its own.
void RunScriptJobParticipant(void* userData, uint32_t participant)
{
    ScriptJobData& data = *static_cast<ScriptJobData*>(userData);
    // Happens for empty lists, and for arrays of length 0 that are scheduled to get their owned
    // buffers freed.
    if (data.ranges.iterationCount == 0)
        return;
    constexpr size_t kLargestOnStack = 1936;
    alignas(kStructAlignment) char onStack[kLargestOnStack];
    const size_t size = data.reflectionData->GetLayout().structSize;
    // A struct of 1936 bytes still goes on the stack; one of 1937 is allocated, and freed below.
    void* copy = size <= kLargestOnStack ? onStack : AllocateWithLabel(size, kStructAlignment, kMemTempAlloc);
    // Taken when the participant starts, so it includes what the prepare function wrote. What the
    // body writes into plain fields of its copy is lost.
    memcpy(copy, data.jobStruct, size);
    ExecuteScriptJob(data, GetCompiled(*data.reflectionData, 0), int32_t(participant), copy);
    if (copy != onStack)
        FreeWithLabel(copy, kMemTempAlloc);
}

/// The second function of a parallel job prepares the struct for all participants. Only a compiled one is called.
void RunPrepareFunction(void* userData)
{
    ScriptJobData& data = *static_cast<ScriptJobData*>(userData);
    // Asks again although GetPrepareFunction did so at scheduling, because the compiler may have
    // been switched off in between. Then nothing is prepared.
    if (void* compiled = GetCompiled(*data.reflectionData, 1))
        ExecuteScriptJob(data, compiled, -1, data.jobStruct);
}

JobFunction GetPrepareFunction(const JobReflectionData& reflectionData)
{
    return GetCompiled(reflectionData, 1) ? &RunPrepareFunction : nullptr;
}

// Leaves *exception alone on success, so a caller that tests it afterwards relies on it being null
// from the start.
bool CheckJob(const ScriptJobParameters& parameters, ScriptingExceptionPtr* exception)
{
    parameters.reflectionData->EnsureReady();
    const core::string& error = parameters.reflectionData->GetLayout().error;
    if (!error.empty())
        *exception = CreateInvalidOperationException("%s", error.c_str());
    return error.empty();
}

/// There are ranges when there is a batch size.
ScriptJobData* CreateScriptJobData(const ScriptJobParameters& parameters, void* additionalData, int32_t length = 0,
                                   int32_t batchSize = 0)
{
    constexpr MemLabelId kLabel = kMemTempBackgroundJobAlloc;
    const uint64_t structSize = parameters.reflectionData->GetLayout().structSize;
    ScriptJobData* data;
    // A local, as the block has no address until Commit. Prepare adds its arrays to the batch, and
    // the ranges are copied into the block afterwards.
    JobRanges ranges = {};
    BatchAllocator batch;
    const int32_t root = batch.Add(&data, 1);
    // Places a copy of the script's struct in the same block and names the member that receives
    // its address.
    batch.Add(offsetof(ScriptJobData, jobStruct), root, 1, structSize, kStructAlignment, parameters.jobStruct,
              structSize);
    if (batchSize > 0)
        ranges.Prepare(batch, length, batchSize);
    batch.Commit(kLabel);

    data->reflectionData = parameters.reflectionData;
    data->additionalData = additionalData;
    data->label = kLabel;
    data->ranges = ranges;
    // Comes after Commit, because the phases lie in the memory that it allocates.
    if (batchSize > 0)
        data->ranges.InitPhases();
    for (const uint32_t offset : parameters.reflectionData->GetLayout().clearedReferences)
        At<void*>(data->jobStruct, offset) = nullptr; // the collector does not see the copy
    return data;
}

/// Makes the ranges once the length of the list is known.
void BuildDeferredScriptJobRanges(void* userData)
{
    ScriptJobData& data = *static_cast<ScriptJobData*>(userData);
    // Read here and not at scheduling, because the jobs that this one depends on may change the
    // list's length.
    const int32_t length = static_cast<const ListData*>(data.additionalData)->length;
    BatchAllocator batch;
    // ScheduleScriptJobParallelForDeferArraySize left the block size and participant count here.
    // The count is passed on because that many participants are already scheduled.
    data.ranges.Prepare(batch, length, data.ranges.blockSize, data.ranges.participantCount);
    data.phasesBlock = batch.Commit(data.label);
    data.ranges.InitPhases();
}
} // namespace

// --- Scheduling ---

JobFence ScheduleScriptJob(const ScriptJobParameters& parameters, ScriptingExceptionPtr* exception)
{
    return ScheduleScriptJobWithData(parameters, nullptr, exception);
}

JobFence ScheduleScriptJobWithData(const ScriptJobParameters& parameters, void* additionalData,
                                   ScriptingExceptionPtr* exception)
{
    JobFence fence;
    if (!CheckJob(parameters, exception))
        return fence;
    ScriptJobData* data = CreateScriptJobData(parameters, additionalData);
    // The job is over when this returns, so the fence stays empty: there is nothing to wait for.
    if (parameters.mode == ScriptJobParameters::kRunAtOnce)
    {
        WaitForFence(parameters.dependsOn);
        RunScriptJob(data);
        return fence;
    }
    GetThreadJobBatchDispatcher().ScheduleJobDepends(fence, &RunScriptJob, data, parameters.dependsOn);
    return fence;
}

/// Runs over an array of the script's own, or over transforms that it only reads.
static JobFence ScheduleParallelFor(const ScriptJobParameters& parameters, TransformAccessArray* transforms,
                                    int32_t length, int32_t batchSize, ScriptingExceptionPtr* exception)
{
    JobFence fence;
    if (!CheckJob(parameters, exception))
        return fence;
    // With nothing to iterate, the dependency stands in for the job. If the struct owns buffers, a
    // job without iterations is still needed to free them.
    if (length <= 0 && parameters.reflectionData->GetLayout().ownedBuffers.empty())
        return parameters.dependsOn;
    // A length of -5 becomes 0. A batch size of 0 becomes 1, since CreateScriptJobData would
    // otherwise make no ranges.
    ScriptJobData* data = CreateScriptJobData(parameters, nullptr, std::max(length, 0), std::max(batchSize, 1));
    if (transforms)
    {
        data->transformData = {transforms, true};
        // Points into the block itself, so it can be set only now and lives as long as the job.
        data->additionalData = &data->transformData;
    }
    if (parameters.mode == ScriptJobParameters::kRunAtOnce)
    {
        WaitForFence(parameters.dependsOn);
        RunScriptJobParticipant(data, 0); // takes over everybody's share
        ReleaseScriptJobData(data);
        return fence;
    }
    // Participants share the block, so none of them frees it. ReleaseScriptJobData is handed over
    // separately, to run after them.
    GetThreadJobBatchDispatcher().ScheduleJobForEachDepends(
        fence, &RunScriptJobParticipant, data, uint32_t(data->ranges.participantCount), parameters.dependsOn,
        &ReleaseScriptJobData, GetPrepareFunction(*parameters.reflectionData), 1, &data->ranges);
    return fence;
}

JobFence ScheduleScriptJobParallelFor(const ScriptJobParameters& parameters, int32_t length, int32_t batchSize,
                                      ScriptingExceptionPtr* exception)
{
    return ScheduleParallelFor(parameters, nullptr, length, batchSize, exception);
}

JobFence ScheduleScriptJobParallelForTransformReadOnly(const ScriptJobParameters& parameters,
                                                       TransformAccessArray& transforms, int32_t batchSize,
                                                       ScriptingExceptionPtr* exception)
{
    transforms.UpdateSortedGroups();
    // The job waits for the script's dependency and for the fences that the array hands out,
    // merged into one because ScheduleParallelFor takes a single dependency.
    dynamic_array<JobFence> dependencies(kMemTempAlloc);
    dependencies.push_back(parameters.dependsOn);
    transforms.CollectFences(dependencies);
    ScriptJobParameters afterAll = parameters;
    afterAll.dependsOn = CombineScriptJobHandles(dependencies.data(), dependencies.size());

    const JobFence fence =
        ScheduleParallelFor(afterAll, &transforms, int32_t(transforms.GetLength()), batchSize, exception);
    // A refused job has an empty fence and is not recorded.
    if (!*exception)
        transforms.RecordJob(fence);
    return fence;
}

namespace
{
/// A group of transforms that share no hierarchy with others.
struct TransformGroupJob
{
    ScriptJobData* data;
    uint32_t group;
};

// The group number doubles as the participant index, by which the job finds its share of the
// ranges from FillJobRanges.
void RunTransformGroup(void* userData)
{
    const TransformGroupJob& job = *static_cast<TransformGroupJob*>(userData);
    RunScriptJobParticipant(job.data, job.group);
}
} // namespace

JobFence ScheduleScriptJobParallelForTransform(const ScriptJobParameters& parameters, TransformAccessArray& transforms,
                                               ScriptingExceptionPtr* exception)
{
    JobFence fence;
    if (!CheckJob(parameters, exception))
        return fence;
    if (transforms.GetLength() == 0 && parameters.reflectionData->GetLayout().ownedBuffers.empty())
        return parameters.dependsOn;
    ScriptJobData* data = CreateScriptJobData(parameters, nullptr);
    data->transformData = {&transforms, false};
    data->additionalData = &data->transformData;

    transforms.UpdateSortedGroups();
    const uint32_t groupCount = transforms.GetGroupCount();
    JobBatchDispatcher& dispatcher = GetThreadJobBatchDispatcher();
    // Only the release is left. It still waits for the dependency, since earlier jobs may be using
    // the buffers that it frees.
    if (groupCount == 0)
    {
        dispatcher.ScheduleJobDepends(fence, &ReleaseScriptJobData, data, parameters.dependsOn);
        dispatcher.KickJobs();
        return fence;
    }

    // Workers read the jobs after this function has returned. Held by phasesBlock, they live until
    // ReleaseScriptJobData.
    TransformGroupJob* jobs;
    uint32_t* ends;
    BatchAllocator batch;
    batch.Add(&jobs, groupCount);
    batch.Add(&ends, 2 * groupCount);
    data->phasesBlock = batch.Commit(data->label);
    transforms.FillJobRanges(data->ranges, ends);

    dynamic_array<JobFence> groupFences(groupCount, kMemTempAlloc);
    dynamic_array<JobFence> dependencies(kMemTempAlloc);
    for (uint32_t group = 0; group < groupCount; ++group)
    {
        // Filled before scheduling, as a worker may start on it right away.
        jobs[group] = {data, group};
        dependencies.clear();
        // Gathered per group, so that a group does not wait for jobs that concern only the
        // transforms of others.
        dependencies.push_back(parameters.dependsOn);
        transforms.CollectGroupFences(group, dependencies);
        dispatcher.ScheduleJobMultipleDependencies(groupFences[group], &RunTransformGroup, &jobs[group],
                                                   dependencies.data(), dependencies.size());
    }
    // Frees the shared block once, after the groups. The returned fence is that of the release, so
    // waiting for it covers the groups too.
    dispatcher.ScheduleJobMultipleDependencies(fence, &ReleaseScriptJobData, data, groupFences.data(), groupCount);
    transforms.RecordGroupJobs(groupFences.data(), fence);
    dispatcher.KickJobs();
    return fence;
}

JobFence ScheduleScriptJobParallelForDeferArraySize(const ScriptJobParameters& parameters, int32_t batchSize,
                                                    void* list, ScriptingExceptionPtr* exception)
{
    JobFence fence, ranges;
    if (!CheckJob(parameters, exception))
        return fence;
    ScriptJobData* data = CreateScriptJobData(parameters, list);
    data->ranges.blockSize = batchSize;
    // Fixed before the length is known, because the dispatcher takes the count now: with 7 workers
    // it is 8, even if the list turns out to have one element.
    data->ranges.participantCount = GetJobQueueWorkerCount() + 1;

    JobBatchDispatcher& dispatcher = GetThreadJobBatchDispatcher();
    // The ranges are built after the dependency, and the participants wait for that step through
    // its own fence.
    dispatcher.ScheduleJobDepends(ranges, &BuildDeferredScriptJobRanges, data, parameters.dependsOn);
    dispatcher.ScheduleJobForEachDepends(fence, &RunScriptJobParticipant, data, uint32_t(data->ranges.participantCount),
                                         ranges, &ReleaseScriptJobData, GetPrepareFunction(*parameters.reflectionData),
                                         1, &data->ranges);
    return fence;
}

JobFence CombineScriptJobHandles(const JobFence* handles, size_t count)
{
    // No job is needed if one of two handles is empty. For two empty ones the result is
    // handles[1], which is empty as well.
    if (count == 2 && (handles[0].IsEmpty() || handles[1].IsEmpty()))
        return handles[0].IsEmpty() ? handles[1] : handles[0];
    JobFence fence;
    GetThreadJobBatchDispatcher().ScheduleJobMultipleDependencies(fence, nullptr, nullptr, handles, count);
    return fence;
}

// The type in parameters is only checked and its jobStruct is not read, so that may be null. The
// function receives a BatchQueryJobData.
JobFence ScheduleBatchQueryJob(const ScriptJobParameters& parameters, void* commands, int32_t commandCount,
                               void* results, uint64_t value, int32_t minimumCommandsPerJob,
                               JobForEachFunction function, ScriptingExceptionPtr* exception)
{
    JobFence fence;
    // Comes before the check, so without commands even a type that breaks the rules gives no
    // exception.
    if (commandCount < 1)
        return parameters.dependsOn;
    if (!CheckJob(parameters, exception))
        return fence;

    BatchQueryJobData* data;
    JobRanges ranges;
    BatchAllocator batch;
    batch.Add(&data, 1);
    ranges.Prepare(batch, commandCount, std::max(minimumCommandsPerJob, 1));
    batch.Commit(kMemTempJobAlloc, true);
    *data = {ranges, commands, results, value};
    data->ranges.InitPhases();
    // The data was added to the batch first, so its address is that of the whole block and one
    // free is enough.
    const auto release = [](void* data) { FreeWithLabel(data, kMemTempJobAlloc); };
    GetThreadJobBatchDispatcher().ScheduleJobForEachDepends(fence, function, data, uint32_t(ranges.participantCount),
                                                            parameters.dependsOn, release, nullptr, 1, &data->ranges);
    return fence;
}

// --- Calls at once ---

void ExecuteScriptJobEntryPoint(const ScriptJobStruct* structs, int structCount, int entryPoint, uint64_t a, uint64_t b,
                                bool isJob)
{
    // The first struct's type chooses the function; the other types only lend their layouts for
    // preparing.
    const JobReflectionData& reflectionData = *structs[0].reflectionData;
    void* compiled = GetCompiled(reflectionData, entryPoint);
    // A call that is no job gets kind 0: IsExecutingScriptJob is then false even inside of a job,
    // while the thread index is kept.
    const JobThreadScope thread(!isJob ? 0 : compiled ? kCompiled : kScripting);
    for (int i = 0; i < structCount; ++i)
        PrepareStruct(structs[i].reflectionData->GetLayout(), structs[i].data);

    if (compiled)
    {
        ManagedTempMemScope scope;
        // The signature has five places. Each further struct moves a and b back by one and pushes
        // a filler off the end: one struct leaves 0 and -1, two leave 0, three leave none. So
        // structCount must be 1 to 3.
        void* const first = structs[0].data;
        if (structCount == 1)
            reinterpret_cast<CompiledFunctionOfOne>(compiled)(first, a, b, 0, -1);
        else if (structCount == 2)
            reinterpret_cast<CompiledFunctionOfTwo>(compiled)(first, structs[1].data, a, b, 0);
        else
            reinterpret_cast<CompiledFunctionOfThree>(compiled)(first, structs[1].data, structs[2].data, a, b);
        return;
    }
    ScopedThreadAttach attach;
    const JobReflectionData::EntryPoint& function = reflectionData.GetEntryPoint(entryPoint);
    ScriptingInvocation invocation(function.delegate.Resolve(), function.invoke);
    for (int i = 0; i < structCount; ++i)
        invocation.AddStruct(structs[i].data);
    invocation.AddInt64(int64_t(a));
    invocation.AddInt64(int64_t(b));
    // The same fillers as for compiled code, added whatever the number of structs. Three structs
    // make seven arguments, which AdjustCountToMethod fits to the method.
    invocation.AddStruct(nullptr);
    invocation.AddInt(-1);
    invocation.AdjustCountToMethod(function.invoke);
    invocation.Invoke();
}

// --- The state of scripts' jobs ---

bool IsJobCompilerEnabled()
{
    return s_JobCompilerEnabled;
}

void SetJobCompilerEnabled(bool enabled)
{
    s_JobCompilerEnabled = enabled;
}

bool IsExecutingScriptJob()
{
    return t_ThreadWord & (kScripting | kCompiled);
}

bool IsExecutingCompiledJob()
{
    return t_ThreadWord & kCompiled;
}

int32_t GetScriptJobThreadIndex()
{
    // Gives 0 outside of jobs as well, so it cannot tell that from thread index 0.
    return int32_t(t_ThreadWord & kIndexMask);
}

void ReportKrallJobException(const char* name, const char* message)
{
    constexpr const char* kAdvice =
        "This Exception was thrown from a job compiled with Krall, which has limited exception support. Turn off krall "
        "(Jobs -> Krall -> Enable Compilation) to inspect full exceptions & stacktraces. In this standalone build "
        "configuration krall will now abort the Application.";
    // Logged before the abort, which would otherwise end the process without naming the exception.
    SubmitLogFormat(kError | kDebugBreak, 0, __FILE__, __LINE__, "%s: %s\n%s", name, message, kAdvice);
    abort();
}
