#pragma once

#include "Runtime/Core/Assert.h"

#include <cstddef>
#include <cstdint>

struct JobRanges;

/// Names a scheduled job, so that others can wait for it or depend on it. All zero names nothing, and counts as done.
///
///     JobFence fence;
///     ScheduleJobForEach(fence, &SkinVertices, &data, data.blockCount);
///     ...                                  // the calling thread goes on
///     SyncFence(fence);                    // helps with what is left, then clears the fence
///
/// A fence may be copied: every copy names the same job, also long after it is done. Any thread may schedule, depend
/// and wait. The user data must stay alive until the job is done.
///
/// Where there is no job system (before its start, after its end, in most tests) every job runs within the call that
/// schedules it.
struct JobFence
{
    uint64_t group = 0;  ///< the job's slot in the low half, the slot's version in the high half
    uint32_t manual = 0; ///< 1 when made by CreateManualJobFence

    bool IsEmpty() const { return group == 0; }
};
static_assert(sizeof(JobFence) == 16); // scripts pass arrays of them

using JobFunction = void (*)(void* userData);
using JobForEachFunction = void (*)(void* userData, uint32_t index);

/// One of several different jobs that are scheduled together.
struct JobFunctionAndData
{
    JobFunction function;
    void* userData;
};

// Scheduling. Each call first waits for what the fence still holds, then puts the new job into it.

void ScheduleJob(JobFence& fence, JobFunction function, void* userData);
JobFence ScheduleJob(JobFunction function, void* userData);
void ScheduleJobDepends(JobFence& fence, JobFunction function, void* userData, const JobFence& dependsOn);
void ScheduleJobMultipleDependencies(JobFence& fence, JobFunction function, void* userData, const JobFence* dependsOn,
                                     size_t dependencyCount);

/// Calls the function once for each index from 0 to `iterationCount` - 1, on several threads at once, then `completion`
/// once. A thread takes at least `minimumBlockSize` neighbouring indices at a time. With `ranges` the function is
/// called with the number of a participant instead, and divides the work itself: see GetWorkStealingRange.
void ScheduleJobForEach(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                        JobFunction completion = nullptr, uint32_t minimumBlockSize = 1, JobRanges* ranges = nullptr);
void ScheduleJobForEachDepends(JobFence& fence, JobForEachFunction function, void* userData, uint32_t iterationCount,
                               const JobFence& dependsOn, JobFunction completion = nullptr,
                               uint32_t minimumBlockSize = 1, JobRanges* ranges = nullptr);

/// The jobs are copied. With a count of 0 the fence stays as it is.
void ScheduleDifferentJobsConcurrent(JobFence& fence, const JobFunctionAndData* jobs, size_t count);

// Waiting. The waiting thread runs other jobs meanwhile, unless `noSteal` asks it to keep to the awaited one and to its
// own: for callers that hold what some other job may need.

/// Waits for the job, then clears the fence.
void SyncFence(JobFence& fence, bool noSteal = false);

/// Waits for the job, and leaves the fence as it is.
void WaitForFence(const JobFence& fence, bool noSteal = false);

/// Waits for all of the jobs, and leaves the fences as they are.
void SyncFences(const JobFence* fences, size_t count, bool noSteal = false);

bool IsFenceDone(const JobFence& fence);

/// Whether the calling thread is at work on a job. So is the main thread while it helps.
[[gnu::pure]] bool IsWithinJob();

/// For data that belong to a job until somebody has waited for it with SyncFence:
///
///     Bounds& GetBounds()
///     {
///         AssertSynced(m_Fence);
///         return m_Bounds;
///     }
inline void AssertSynced(const JobFence& fence, const char* file = __builtin_FILE(), int line = __builtin_LINE())
{
    Assert(fence.IsEmpty() || IsWithinJob(), "what a job works on is the job's until somebody has waited for it", file,
           line);
}

/// Forgets the job without waiting for it.
inline void ClearFenceWithoutSync(JobFence& fence)
{
    fence = JobFence();
}

/// Makes one fence that is done when all of the given ones are.
void CombineDependencies(JobFence& result, const JobFence* fences, size_t count);

/// A fence without a job: it is done when somebody completes it.
JobFence CreateManualJobFence();

/// Releases everything that depends on the manual fence, and clears it. Returns false, with an error in the log, when
/// the fence has been completed before or is not manual; false without one when it is empty.
bool CompleteManualJobFence(JobFence& fence);
