#pragma once

#include "Runtime/Jobs/JobFence.h"

/// Sorts the IDs in ascending order, spread over the job workers, once `dependsOn` is done. Returns at once; the range
/// belongs to the sort until the fence is done:
///
///     JobFence fence;
///     ParallelSortInstanceIDs(fence, ids.begin(), ids.end());
///     SyncFence(fence);
void ParallelSortInstanceIDs(JobFence& fence, int32_t* begin, int32_t* end, const JobFence& dependsOn = JobFence());
