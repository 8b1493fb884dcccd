#include "Runtime/Jobs/JobFence.h"

// Provisional: every job runs within the call that schedules it. The scheduler with its worker threads is missing.

void ScheduleJob(JobFence& fence, JobFunction function, void* userData)
{
    ClearFenceWithoutSync(fence);
    function(userData);
}

JobFence ScheduleJob(JobFunction function, void* userData)
{
    function(userData);
    return JobFence();
}

void ScheduleJobDepends(JobFence& fence, JobFunction function, void* userData, const JobFence&)
{
    ScheduleJob(fence, function, userData);
}

void ScheduleJobMultipleDependencies(JobFence& fence, JobFunction function, void* userData, const JobFence*, size_t)
{
    ScheduleJob(fence, function, userData);
}

void ScheduleJobForEach(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                        JobFunction completion, uint32_t, JobRanges*)
{
    ClearFenceWithoutSync(fence);
    for (uint32_t i = 0; i < iterationCount; ++i)
        function(userData, i);
    if (completion)
        completion(userData);
}

void ScheduleJobForEachDepends(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                               const JobFence&, JobFunction completion, uint32_t minimumBlockSize, JobRanges* ranges)
{
    ScheduleJobForEach(fence, function, userData, iterationCount, completion, minimumBlockSize, ranges);
}

void ScheduleDifferentJobsConcurrent(JobFence& fence, const JobFunctionAndData* jobs, size_t count)
{
    for (size_t i = 0; i < count; ++i)
        ScheduleJob(fence, jobs[i].function, jobs[i].userData);
}

void SyncFence(JobFence& fence, bool)
{
    ClearFenceWithoutSync(fence);
}

void WaitForFence(const JobFence&, bool) {}

void SyncFences(const JobFence*, size_t, bool) {}

bool IsFenceDone(const JobFence&)
{
    return true;
}

void CombineDependencies(JobFence& result, const JobFence*, size_t)
{
    ClearFenceWithoutSync(result);
}

JobFence CreateManualJobFence()
{
    return JobFence();
}

bool CompleteManualJobFence(JobFence& fence)
{
    return false;
}
