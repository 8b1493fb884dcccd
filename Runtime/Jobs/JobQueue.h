#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Threads/AtomicStack.h"
#include "Runtime/Threads/CurrentThread.h"

class JobScheduler;
struct JobDescription;

/// Jobs with their own worker threads. Most code uses the process-wide queue, through the functions of JobFence.h; a
/// few subsystems keep a queue of their own for work that must not get in the way of the frame:
///
///     JobQueue queue(2, 65536, "NavMesh Builder", Thread::kNormalPriority);
///     JobFence fence = queue.ScheduleJob(&BuildTile, tile);
///     queue.WaitForJobGroup(fence);
///
/// A fence belongs to the queue that made it. The thread that makes a queue is the main thread to it. Any thread may
/// call the other functions.
class JobQueue
{
public:
    /// A queue that has shut down already: every job runs within the call that schedules it.
    JobQueue() = default;

    JobQueue(int32_t workerCount, uint64_t tempAllocatorSize, core::string_ref name, int32_t workerPriority);
    JobQueue(const JobQueue&) = delete;
    ~JobQueue();

    /// Makes a queue whose workers have the usual settings. A worker count of -1 leaves one processor to the main
    /// thread.
    static JobQueue* Create(core::string_ref name, int32_t workerCount, bool isMainQueue);
    static void Destroy(JobQueue* queue);

    JobFence ScheduleJob(JobFunction function, void* userData, const JobFence& dependsOn = JobFence());

    /// See the function of that name in JobFence.h. `readyFunction` is called once when the dependency is done, before
    /// the job starts.
    JobFence ScheduleJobForEach(JobForEachFunction function, void* userData, uint32_t iterationCount,
                                JobFunction completion = nullptr, const JobFence& dependsOn = JobFence(),
                                JobFunction readyFunction = nullptr, uint32_t minimumBlockSize = 1,
                                JobRanges* ranges = nullptr);

    /// Without a function, the fence just combines the others.
    JobFence ScheduleJobMultipleDependencies(JobFunction function, void* userData, const JobFence* dependsOn,
                                             size_t dependencyCount);
    JobFence ScheduleDifferentJobsConcurrent(const JobFunctionAndData* jobs, size_t count,
                                             const JobFence& dependsOn = JobFence());

    void WaitForJobGroup(const JobFence& fence, bool noSteal = false);
    bool IsJobGroupDone(const JobFence& fence) const;

    JobFence CreateManualJobFenceGroup();
    bool CompleteManualJobFenceGroup(const JobFence& fence);

    // Jobs that are released together: see JobBatchDispatcher.

    /// The job is held back until any thread calls KickBatchedJobs, waits for the job, or makes another depend on it.
    /// It depends on `previous`, the job batched before it, and so releases that one.
    JobFence CreateBatchedJob(const JobDescription& job, const JobFence& previous, const JobFence& dependsOn);
    void KickBatchedJobs(); ///< of all dispatchers

    void CompleteAllJobs();

    enum ShutdownMode
    {
        kWaitForWorkers = 1, ///< leaves the rest of the jobs to the workers
        kHelpWorkers = 2
    };

    /// Completes all jobs and ends the workers.
    void Shutdown(ShutdownMode mode);

    int32_t GetWorkerCount() const;        ///< how many may take work at the moment
    int32_t GetMaximumWorkerCount() const; ///< how many there are
    void SetActiveWorkerCount(int32_t count);
    void SetWorkerThreadPriority(CurrentThread::ThreadID worker, int32_t priority);

    /// Returns null after the shutdown. For the job system's own parts.
    JobScheduler* GetScheduler() const { return m_Scheduler; }

private:
    struct JobList;

    JobFence Schedule(const JobDescription& job, const JobFence* dependsOn, size_t dependencyCount);
    JobList* TakeJobList(size_t count);
    static void ReturnJobList(void* list);
    void KickBatchedJob(uint32_t index);

    static constexpr uint32_t kBatchedJobCount = 4096;

    JobScheduler* m_Scheduler = nullptr;
    AtomicStack m_FreeJobLists;                                 // of ScheduleDifferentJobsConcurrent
    std::atomic<uint64_t> m_BatchedJobs[kBatchedJobCount] = {}; // a ring of held jobs; 0 once they are released
    std::atomic<uint32_t> m_NextBatchedJob{0};                  // indices that count on for ever
    std::atomic<uint32_t> m_FirstHeldJob{0};
};

/// The process-wide queue. Null while there is no job system.
JobQueue* GetJobQueue();

/// The process-wide queue, or without a job system one where every job runs at once.
JobQueue& GetJobQueueOrStandIn();
