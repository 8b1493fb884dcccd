#pragma once

#include <cstdint>

// Start and end of the process-wide job queues, and how many threads work for them. To schedule jobs see JobFence.h.

/// The engine's start-up calls it, on the main thread, before anything schedules jobs. The number of workers is set by
/// "job-worker-count" in the boot configuration; without it one processor is left to the main thread.
void InitializeJobSystem();

/// Completes all jobs and ends the workers. Jobs that are scheduled later run within the call that schedules them.
void ShutdownJobSystem();

/// Comes last, once nothing refers to jobs any more.
void DestroyJobSystem();

int32_t GetJobQueueWorkerCount();   ///< the workers that may take work at the moment
int32_t GetJobWorkerMaximumCount(); ///< the workers there are
int32_t GetCurrentJobThreadIndex(); ///< 0 on the main thread; below GetJobThreadIndexCount in every job
int32_t GetJobThreadIndexCount();

/// Lets fewer workers take work, or all of them again. With 0, jobs run within the call that schedules them.
void SetJobQueueMaximumActiveThreadCount(int32_t count);
void ResetJobWorkerCount();
