/*
 * Passes the free scheduling and waiting functions on to whichever queue GetJobQueueOrStandIn
 * returns. Scheduling into a fence waits for its old job, clears it, and only then stores the new
 * one. Empty fences are dealt with here, without asking the queue, when waiting or testing.
 * Combining makes a new job only when the fences name different ones.
 */
#include "Runtime/Jobs/JobFence.h"

#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Jobs/Scheduler/JobScheduler.h"

#include <algorithm>

void ScheduleJob(JobFence& fence, JobFunction function, void* userData)
{
    // Storing the new job over an unfinished one would lose track of it while it may still use its
    // data.
    SyncFence(fence);
    fence = ScheduleJob(function, userData);
}

JobFence ScheduleJob(JobFunction function, void* userData)
{
    return GetJobQueueOrStandIn().ScheduleJob(function, userData);
}

void ScheduleJobDepends(JobFence& fence, JobFunction function, void* userData, const JobFence& dependsOn)
{
    const JobFence dependency = dependsOn; // may be the very fence that is cleared now
    SyncFence(fence);
    fence = GetJobQueueOrStandIn().ScheduleJob(function, userData, dependency);
}

void ScheduleJobMultipleDependencies(JobFence& fence, JobFunction function, void* userData, const JobFence* dependsOn,
                                     size_t dependencyCount)
{
    // The fence may itself be among the dependencies. It is then empty when the queue reads them,
    // which is right, as its job has just been waited for.
    SyncFence(fence);
    fence = GetJobQueueOrStandIn().ScheduleJobMultipleDependencies(function, userData, dependsOn, dependencyCount);
}

void ScheduleJobForEach(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                        JobFunction completion, uint32_t minimumBlockSize, JobRanges* ranges)
{
    // An empty fence counts as done, so the job depends on nothing.
    ScheduleJobForEachDepends(fence, function, userData, iterationCount, JobFence(), completion, minimumBlockSize,
                              ranges);
}

void ScheduleJobForEachDepends(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                               const JobFence& dependsOn, JobFunction completion, uint32_t minimumBlockSize,
                               JobRanges* ranges)
{
    const JobFence dependency = dependsOn; // may be the very fence that is cleared now
    SyncFence(fence);
    fence = GetJobQueueOrStandIn().ScheduleJobForEach(function, userData, iterationCount, completion, dependency,
                                                      nullptr, minimumBlockSize, ranges);
}

void ScheduleDifferentJobsConcurrent(JobFence& fence, const JobFunctionAndData* jobs, size_t count)
{
    // Must come before the sync, which would clear the fence.
    if (count == 0)
        return;
    SyncFence(fence);
    fence = GetJobQueueOrStandIn().ScheduleDifferentJobsConcurrent(jobs, count);
}

void SyncFence(JobFence& fence, bool noSteal)
{
    WaitForFence(fence, noSteal);
    // AssertSynced takes an empty fence as the sign that somebody has waited.
    ClearFenceWithoutSync(fence);
}

void WaitForFence(const JobFence& fence, bool noSteal)
{
    if (!fence.IsEmpty())
        GetJobQueueOrStandIn().WaitForJobGroup(fence, noSteal);
}

void SyncFences(const JobFence* fences, size_t count, bool noSteal)
{
    // Waiting goes through a fence of its own, so the given ones are only read.
    JobFence all;
    CombineDependencies(all, fences, count);
    WaitForFence(all, noSteal);
}

bool IsFenceDone(const JobFence& fence)
{
    return fence.IsEmpty() || GetJobQueueOrStandIn().IsJobGroupDone(fence);
}

void CombineDependencies(JobFence& result, const JobFence* fences, size_t count)
{
    // An empty array has to be handled first: all_of is true for it, and the next branch would
    // read a first fence that isn't there. Two copies of one fence give that fence again, while
    // two different ones need a job without a function that depends on both.
    if (count == 0)
        result = JobFence();
    else if (std::all_of(fences, fences + count, [&](const JobFence& fence) { return fence.group == fences->group; }))
        result = *fences;
    else
        result = GetJobQueueOrStandIn().ScheduleJobMultipleDependencies(nullptr, nullptr, fences, count);
}

JobFence CreateManualJobFence()
{
    return GetJobQueueOrStandIn().CreateManualJobFenceGroup();
}

bool CompleteManualJobFence(JobFence& fence)
{
    // After a failure the fence keeps what it names; only a completed one is cleared.
    if (!GetJobQueueOrStandIn().CompleteManualJobFenceGroup(fence))
        return false;
    ClearFenceWithoutSync(fence);
    return true;
}

bool IsWithinJob()
{
    return JobScheduler::IsWithinJob();
}
