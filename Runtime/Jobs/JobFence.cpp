#include "Runtime/Jobs/JobFence.h"

#include "Runtime/Jobs/JobQueue.h"

#include <algorithm>

namespace
{
/// Never null: without a job system, a queue that runs every job at once.
JobQueue& GetQueue()
{
    static JobQueue s_WithoutWorkers;
    JobQueue* queue = GetJobQueue();
    return queue ? *queue : s_WithoutWorkers;
}
} // namespace

void ScheduleJob(JobFence& fence, JobFunction function, void* userData)
{
    SyncFence(fence);
    fence = ScheduleJob(function, userData);
}

JobFence ScheduleJob(JobFunction function, void* userData)
{
    return GetQueue().ScheduleJob(function, userData);
}

void ScheduleJobDepends(JobFence& fence, JobFunction function, void* userData, const JobFence& dependsOn)
{
    const JobFence dependency = dependsOn; // may be the very fence that is cleared now
    SyncFence(fence);
    fence = GetQueue().ScheduleJob(function, userData, dependency);
}

void ScheduleJobMultipleDependencies(JobFence& fence, JobFunction function, void* userData, const JobFence* dependsOn,
                                     size_t dependencyCount)
{
    SyncFence(fence);
    fence = GetQueue().ScheduleJobMultipleDependencies(function, userData, dependsOn, dependencyCount);
}

void ScheduleJobForEach(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                        JobFunction completion, uint32_t minimumBlockSize, JobRanges* ranges)
{
    ScheduleJobForEachDepends(fence, function, userData, iterationCount, JobFence(), completion, minimumBlockSize,
                              ranges);
}

void ScheduleJobForEachDepends(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                               const JobFence& dependsOn, JobFunction completion, uint32_t minimumBlockSize,
                               JobRanges* ranges)
{
    const JobFence dependency = dependsOn; // may be the very fence that is cleared now
    SyncFence(fence);
    fence = GetQueue().ScheduleJobForEach(function, userData, iterationCount, completion, dependency, nullptr,
                                          minimumBlockSize, ranges);
}

void ScheduleDifferentJobsConcurrent(JobFence& fence, const JobFunctionAndData* jobs, size_t count)
{
    if (count == 0)
        return;
    SyncFence(fence);
    fence = GetQueue().ScheduleDifferentJobsConcurrent(jobs, count);
}

void SyncFence(JobFence& fence, bool noSteal)
{
    WaitForFence(fence, noSteal);
    ClearFenceWithoutSync(fence);
}

void WaitForFence(const JobFence& fence, bool noSteal)
{
    if (!fence.IsEmpty())
        GetQueue().WaitForJobGroup(fence, noSteal);
}

void SyncFences(const JobFence* fences, size_t count, bool noSteal)
{
    JobFence all;
    CombineDependencies(all, fences, count);
    WaitForFence(all, noSteal);
}

bool IsFenceDone(const JobFence& fence)
{
    return fence.IsEmpty() || GetQueue().IsJobGroupDone(fence);
}

void CombineDependencies(JobFence& result, const JobFence* fences, size_t count)
{
    if (count == 0)
        result = JobFence();
    else if (std::all_of(fences, fences + count, [&](const JobFence& fence) { return fence.group == fences->group; }))
        result = *fences;
    else
        result = GetQueue().ScheduleJobMultipleDependencies(nullptr, nullptr, fences, count);
}

JobFence CreateManualJobFence()
{
    return GetQueue().CreateManualJobFenceGroup();
}

bool CompleteManualJobFence(JobFence& fence)
{
    if (!GetQueue().CompleteManualJobFenceGroup(fence))
        return false;
    ClearFenceWithoutSync(fence);
    return true;
}
