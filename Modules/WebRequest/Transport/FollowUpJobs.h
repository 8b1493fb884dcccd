#pragma once

#include "Runtime/Jobs/JobQueue.h"

/// A row of short background jobs, of which each schedules the next. They stay on one thread: to wake another takes
/// longer than what most of them do.
///
///     ScheduleFollowUp(&Prepare, request);   // and Prepare ends with ScheduleFollowUp(&Transfer, request)
///
/// When such a job calls it, the next one begins at the end of that job, and there is no fence. Any thread.
JobFence ScheduleFollowUp(JobFunction function, void* userData);

/// Call this in such a job if it doesn't end yet. What it has scheduled begins now, on other threads.
void ReleaseFollowUps();
