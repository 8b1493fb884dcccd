#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Jobs/JobDescription.h"
#include "Runtime/Jobs/Scheduler/JobThreadContext.h"
#include "Runtime/Math/Rounding.h"

/// The engine under a JobQueue: fixed tables of jobs and ready jobs, and the worker threads. Nothing here takes a lock,
/// and nothing but the ranges of a parallel-for is allocated while jobs run.
///
/// Each thread that runs jobs does so in a context: the thread that made the scheduler in context 0, the workers in the
/// next ones. Any other thread borrows one of the last four for as long as a call takes.
///
/// A worker without work searches all contexts for some, then goes to sleep. Adding a job wakes another worker only
/// when none is searching: SearchForJob tells why no job is overlooked.
class JobScheduler
{
public:
    static constexpr uint32_t kMaximumWorkerCount = 255;
    static constexpr uint32_t kForeignContextCount = 4;

    JobScheduler(core::string_ref name, uint32_t workerCount, uint64_t tempAllocatorSize, int32_t priority);
    ~JobScheduler();
    JobScheduler(const JobScheduler&) = delete;

    /// Schedules a job that starts once all of the given groups are done. Returns its group.
    uint64_t ScheduleJob(const JobDescription& job, const uint64_t* dependencies, size_t dependencyCount);

    /// The same, but the job also waits for KickJob. A manual one waits for nothing else; any other is kicked as well
    /// when somebody waits for it or schedules a job that depends on it.
    uint64_t CreateHeldJob(const JobDescription& job, const uint64_t* dependencies, size_t dependencyCount,
                           bool manual = false);

    /// Releases a held job. Returns true when that completed it: it had no function, and nothing to wait for.
    bool KickJob(uint64_t group);

    bool IsJobGroupDone(uint64_t group) const
    {
        const uint32_t slot = uint32_t(group), version = uint32_t(group >> 32);
        return slot >= kJobRecordCount || version == 0 ||
               JobRecord::GetVersion(m_Records[slot].state.load()) != version;
    }

    /// Runs jobs until the group is done. Only the main thread ever sleeps here.
    void WaitForJobGroup(uint64_t group, bool maySteal);

    /// Runs jobs until none is left that has been released.
    void CompleteAllJobs(bool maySteal);

    uint32_t GetActiveWorkerCount() const { return m_ActiveWorkerCount.load(); }
    uint32_t GetMaximumWorkerCount() const { return m_MaxWorkerCount; }
    uint32_t GetContextCount() const { return m_ContextCount; }

    /// Sets how many workers may take work from others. With 0, jobs run within the call that makes them ready.
    void SetActiveWorkerCount(uint32_t count);

    void SetWorkerThreadPriority(CurrentThread::ThreadID worker, int32_t priority);

    /// The context in which the calling thread runs jobs, of any scheduler; 0 for the main thread, and outside of jobs.
    static uint32_t GetCurrentContextIndex();
    static bool IsWithinJob();

private:
    /// A participant's place in a job.
    struct Share
    {
        uint32_t slot;
        uint32_t participant;
        uint32_t placesLeft; ///< how many more may join
    };

    /// The caller's next step after it has released a job. A thread that goes on to run its own ready jobs takes the
    /// first one itself, and needs others only for the rest.
    enum Afterwards
    {
        kCallerReturns,
        kCallerRunsOwnJobs
    };

    /// Who may change a job's record at the moment: only the calling thread, until others get the job's group.
    enum RecordAccess
    {
        kOnlyCaller,
        kAnyThread
    };

    class ContextScope;

    static void* WorkerLoop(void* context);
    bool HelpOthers(JobThreadContext& context);
    void SearchForJob(JobThreadContext& context);
    void Sleep(JobThreadContext& context);
    bool IsActive(const JobThreadContext& worker) const { return worker.index <= m_ActiveWorkerCount.load(); }
    bool IsForeign(const JobThreadContext& context) const { return context.index > m_MaxWorkerCount; }
    bool HasReadyJobs() const;

    uint32_t CreateJob(JobThreadContext& context, const JobDescription& job, const uint64_t* dependencies,
                       size_t dependencyCount, uint64_t flags, uint32_t guard, uint32_t& alreadyDone);
    uint32_t TakeFreeRecord(JobThreadContext& context);
    uint64_t GetGroup(uint32_t slot) const;
    bool AddDependent(uint64_t dependency, uint32_t slot);

    bool StartJob(JobThreadContext& context, uint32_t slot, RecordAccess access);
    uint32_t MakeReady(JobThreadContext& context, uint32_t slot, RecordAccess access);
    void PushReadyJob(JobThreadContext& context, uint64_t entry);
    void FindRunners(JobThreadContext& context, uint32_t count, Afterwards afterwards);
    void WakeWorkers(JobThreadContext& context, int32_t count);

    bool JoinJob(uint64_t group, Share& share);
    bool TakeJob(JobThreadContext& context, bool maySteal, Share& share);
    bool TakeOwnJob(ReadyJobs& jobs, Share& share);
    static void RemoveEntry(ReadyJobs& jobs, uint64_t group);
    static void RemoveLastEntry(ReadyJobs& jobs);
    bool TakeOldestJob(ReadyJobs& jobs, Share& share);
    bool StealJob(JobThreadContext& context, Share& share);

    bool ExecuteOneJob(JobThreadContext& context, bool maySteal, Afterwards afterwards);
    void ExecuteJob(JobThreadContext& context, const Share& share, Afterwards afterwards);
    void CompleteJob(JobThreadContext& context, uint32_t slot, Afterwards afterwards);
    void RunQueuedJobs(JobThreadContext& context);

    uint64_t CountActiveJobs() const;
    bool HelpWith(uint64_t group, bool isMainThread, bool maySteal);
    void SleepUntilDone(uint64_t group);

    JobThreadContext* m_Contexts;
    DependentsBitmap* m_DependentsBitmaps; // one for each record
    uint32_t m_ContextCount;
    uint32_t m_MaxWorkerCount;
    CurrentThread::ThreadID m_MainThread; // the one in context 0
    bool m_MainThreadMayHelp;
    std::atomic<bool> m_ShuttingDown{false};
    std::atomic<uint32_t> m_ActiveWorkerCount;

    alignas(64) std::atomic<uint64_t> m_SleepingWorkers[DivideUp(kMaximumWorkerCount, 64)] = {}; // a bit for each
    std::atomic<int32_t> m_SearchingWorkerCount{0};
    alignas(64) std::atomic<uint64_t> m_MainWaitGroup{0}; // what the main thread sleeps for; 0 while it is awake
    alignas(64) std::atomic<uint64_t> m_FreeForeignSlots{(1 << kForeignContextCount) - 1};

    FreeRecordQueue m_FreeRecords;
    JobRecord m_Records[kJobRecordCount];
};
