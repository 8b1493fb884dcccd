#pragma once

#include "Runtime/Jobs/JobFence.h"

struct JobDescription;

/// Schedules many jobs and releases them together:
///
///     JobBatchDispatcher dispatcher;
///     for (Item& item : items)
///         dispatcher.ScheduleJobDepends(item.fence, &UpdateItem, &item, dependency);
///     dispatcher.KickJobs();               // or when it goes out of scope
///
/// Only with "job-batching" in the boot configuration are the jobs held back, each then also waiting for the one before
/// it. Otherwise they may start at once. A dispatcher belongs to one thread. A fence that still names a job is synced
/// first.
class JobBatchDispatcher
{
public:
    static constexpr int32_t kNeverByItself = -1;
    static constexpr int32_t kAsManyAsWorkers = -2;

    /// Kicks by itself as soon as that many jobs are held; each iteration of a parallel-for counts.
    explicit JobBatchDispatcher(int32_t kickThreshold = kNeverByItself);
    JobBatchDispatcher(const JobBatchDispatcher&) = delete;
    ~JobBatchDispatcher();

    void ScheduleJobDepends(JobFence& fence, JobFunction function, void* userData, const JobFence& dependsOn);

    /// `readyFunction` is called once when the dependency is done, before the job starts, but not for a job that is
    /// held back.
    void ScheduleJobForEachDepends(JobFence& fence, JobForEachFunction function, void* userData,
                                   uint32_t iterationCount, const JobFence& dependsOn, JobFunction completion = nullptr,
                                   JobFunction readyFunction = nullptr, uint32_t minimumBlockSize = 1,
                                   JobRanges* ranges = nullptr);

    /// A job that depends on several others isn't held back, and releases those that are. Without a function, the fence
    /// just combines the others.
    void ScheduleJobMultipleDependencies(JobFence& fence, JobFunction function, void* userData,
                                         const JobFence* dependsOn, size_t dependencyCount);

    /// Releases the jobs that are held, also by other dispatchers.
    void KickJobs();

private:
    void AddToBatch(JobFence& fence, const JobDescription& job, const JobFence& dependsOn, uint64_t weight);

    JobFence m_LastJob; // of the batch; empty without one
    uint64_t m_KickThreshold;
    uint64_t m_Weight = 0;
};

/// Whether jobs are held back until they are kicked.
bool GetJobBatchingEnabled();

/// The calling thread's own dispatcher, through which scripts schedule. It lives as long as the job system.
JobBatchDispatcher& GetThreadJobBatchDispatcher();

/// Called at the end of the job system, when no other thread schedules any more.
void DestroyThreadJobBatchDispatchers();
