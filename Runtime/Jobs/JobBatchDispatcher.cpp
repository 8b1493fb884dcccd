/*
 * Holds jobs back on the queue, each chained behind the one before, until their weight reaches the
 * threshold or somebody kicks. Without batching, the calls go straight on to ordinary scheduling.
 * m_LastJob and m_Weight describe the current batch, and KickJobs resets both. Each thread gets a
 * dispatcher of its own on first use, from a shared list that owns them all and is emptied in one
 * go.
 */
#include "Runtime/Jobs/JobBatchDispatcher.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobDescription.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

#include <algorithm>

namespace
{
BootConfigParameter<bool> s_JobBatching("job-batching", false);

struct ThreadDispatchers
{
    // Guards `all`, which owns the dispatchers; the pointers of the threads only borrow them.
    ReadWriteSpinLock lock;
    dynamic_array<JobBatchDispatcher*> all{kMemDynamicArray};
    std::atomic<uint32_t> generation{1}; // changes when they are destroyed, since no thread can clear another's pointer
};

ThreadDispatchers& GetThreadDispatchers()
{
    static ThreadDispatchers s_Dispatchers;
    return s_Dispatchers;
}

thread_local JobBatchDispatcher* t_Dispatcher = nullptr;
// 0 differs from the first shared generation, 1, so a thread's first call makes its dispatcher.
thread_local uint32_t t_DispatcherGeneration = 0;
} // namespace

bool GetJobBatchingEnabled()
{
    return s_JobBatching.Get();
}

JobBatchDispatcher::JobBatchDispatcher(int32_t kickThreshold)
{
    // No real weight reaches UINT64_MAX. Without workers the threshold is 1, so that each plain
    // job is kicked as it comes.
    if (kickThreshold == kNeverByItself)
        m_KickThreshold = UINT64_MAX;
    else
        m_KickThreshold = kickThreshold == kAsManyAsWorkers ? std::max(GetJobQueueWorkerCount(), 1) : kickThreshold;
}

JobBatchDispatcher::~JobBatchDispatcher()
{
    // Jobs still held would otherwise wait for a kick from somewhere else.
    if (!m_LastJob.IsEmpty())
        KickJobs();
}

void JobBatchDispatcher::ScheduleJobDepends(JobFence& fence, JobFunction function, void* userData,
                                            const JobFence& dependsOn)
{
    if (!GetJobBatchingEnabled())
        return ::ScheduleJobDepends(fence, function, userData, dependsOn);
    JobDescription job;
    job.function = function;
    job.userData = userData;
    AddToBatch(fence, job, dependsOn, 1);
}

void JobBatchDispatcher::ScheduleJobForEachDepends(JobFence& fence, JobForEachFunction function, void* userData,
                                                   uint32_t iterationCount, const JobFence& dependsOn,
                                                   JobFunction completion, JobFunction readyFunction,
                                                   uint32_t minimumBlockSize, JobRanges* ranges)
{
    if (!GetJobBatchingEnabled())
    {
        const JobFence dependency = dependsOn; // may be the very fence that is cleared now
        SyncFence(fence);
        fence = GetJobQueueOrStandIn().ScheduleJobForEach(function, userData, iterationCount, completion, dependency,
                                                          readyFunction, minimumBlockSize, ranges);
        return;
    }
    JobDescription job;
    job.forEachFunction = function;
    job.userData = userData;
    job.completion = completion;
    job.iterationCount = iterationCount;
    job.ranges = ranges;
    AddToBatch(fence, job, dependsOn, iterationCount);
}

void JobBatchDispatcher::AddToBatch(JobFence& fence, const JobDescription& job, const JobFence& dependsOn,
                                    uint64_t weight)
{
    const JobFence dependency = dependsOn; // may be the very fence that is cleared now
    SyncFence(fence);
    fence = GetJobQueueOrStandIn().CreateBatchedJob(job, m_LastJob, dependency);
    m_LastJob = fence;
    // A plain job weighs 1, a parallel-for its iteration count. With a threshold of 8, three plain
    // jobs and one of 5 iterations reach it, and the fourth call kicks.
    m_Weight += weight;
    if (m_Weight >= m_KickThreshold)
        KickJobs();
}

void JobBatchDispatcher::ScheduleJobMultipleDependencies(JobFence& fence, JobFunction function, void* userData,
                                                         const JobFence* dependsOn, size_t dependencyCount)
{
    // Fences of the same group are as good as one, so the job can still join the batch. No fences
    // at all also count as the same, and then an empty one stands in for them.
    const bool allTheSame = std::all_of(dependsOn, dependsOn + dependencyCount,
                                        [&](const JobFence& other) { return other.group == dependsOn->group; });
    if (function && allTheSame)
        return ScheduleJobDepends(fence, function, userData, dependencyCount > 0 ? *dependsOn : JobFence());
    // The dependencies may be held jobs. What is scheduled below isn't part of the batch, so
    // without this kick it could wait for jobs that nobody has released.
    if (!allTheSame)
        KickJobs();
    if (function)
        ::ScheduleJobMultipleDependencies(fence, function, userData, dependsOn, dependencyCount);
    else
        CombineDependencies(fence, dependsOn, dependencyCount);
}

void JobBatchDispatcher::KickJobs()
{
    if (m_LastJob.IsEmpty())
        return;
    GetJobQueueOrStandIn().KickBatchedJobs();
    // The next batch starts without a predecessor, and counts its weight from 0.
    m_LastJob = JobFence();
    m_Weight = 0;
}

JobBatchDispatcher& GetThreadJobBatchDispatcher()
{
    ThreadDispatchers& dispatchers = GetThreadDispatchers();
    // The usual path compares two numbers and takes no lock. After a mismatch the old pointer is
    // null or already deleted, so it is simply replaced.
    if (t_DispatcherGeneration != dispatchers.generation)
    {
        ReadWriteSpinLock::AutoWriteLock lock(dispatchers.lock);
        t_Dispatcher = dispatchers.all.emplace_back(NewWithLabel<JobBatchDispatcher>(kMemJobScheduler));
        t_DispatcherGeneration = dispatchers.generation;
    }
    return *t_Dispatcher;
}

void DestroyThreadJobBatchDispatchers()
{
    ThreadDispatchers& dispatchers = GetThreadDispatchers();
    ReadWriteSpinLock::AutoWriteLock lock(dispatchers.lock);
    // The destructor kicks what a dispatcher still holds.
    for (JobBatchDispatcher* dispatcher : dispatchers.all)
        DeleteWithLabel(dispatcher, kMemJobScheduler);
    dispatchers.all.clear_dealloc();
    ++dispatchers.generation;
}
