#pragma once

#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Threads/AtomicQueue.h"
#include "Runtime/Threads/Mutex.h"

/// A background job whose thread priority can be changed while it runs. Owned by the caller, until the job is done.
/// That is after its function has returned, so no task that the function schedules may destroy it:
///
///     BackgroundJobWithPriority m_Decode = {&DecodeMovie, this};
///     m_Fence = GetBackgroundJobQueue()->ScheduleJobWithPriority(m_Decode);
///     m_Decode.SetPriority(4);
class BackgroundJobWithPriority
{
public:
    BackgroundJobWithPriority(JobFunction function, void* userData) : m_Function(function), m_UserData(userData) {}

    /// A level of Thread::SetPriority; 0 is that of the other background jobs. Any thread may call it.
    void SetPriority(int32_t priority);

private:
    friend class BackgroundJobQueue;

    void Run();

    JobFunction m_Function;
    void* m_UserData;
    Mutex m_Mutex; // guards what follows; never held while the job runs
    int32_t m_Priority = 0;
    bool m_Running = false;
    CurrentThread::ThreadID m_Thread = 0;
};

/// Runs jobs that take long or block: its many low-priority workers leave those of the frame alone. Results go back to
/// the main thread as tasks, which run once per frame:
///
///     GetBackgroundJobQueue()->ScheduleJob(&ReadIndex, this);
///     ...                                  // at the end of ReadIndex
///     GetBackgroundJobQueue()->ScheduleTask(&UseIndex, this);
class BackgroundJobQueue
{
public:
    BackgroundJobQueue();
    BackgroundJobQueue(const BackgroundJobQueue&) = delete;
    ~BackgroundJobQueue(); ///< tasks that have not run are dropped

    /// The fences belong to this queue: test them here.
    JobFence ScheduleJob(JobFunction function, void* userData, const JobFence& dependsOn = JobFence());
    JobFence ScheduleJobWithPriority(BackgroundJobWithPriority& job, const JobFence& dependsOn = JobFence());
    bool IsFenceDone(const JobFence& fence) const { return m_Queue.IsJobGroupDone(fence); }
    void WaitForFence(const JobFence& fence) { m_Queue.WaitForJobGroup(fence); }
    int32_t GetWorkerCount() const { return m_Queue.GetWorkerCount(); }
    void SetWorkerPriority(CurrentThread::ThreadID worker, int32_t priority)
    {
        m_Queue.SetWorkerThreadPriority(worker, priority);
    }

    /// Queues a function for the main thread. Any thread may call it. If the queue goes before it has run, `dropped` is
    /// called in its place, to free the data.
    void ScheduleTask(JobFunction function, void* userData, JobFunction dropped = nullptr);

    /// Runs the queued tasks in the order in which they came, and those that they queue. Main thread only.
    void ExecuteMainThreadTasks();

    void CompleteAllJobs() { m_Queue.CompleteAllJobs(); }

    /// Completes all jobs and ends the workers.
    void Shutdown() { m_Queue.Shutdown(JobQueue::kHelpWorkers); }

private:
    JobQueue m_Queue;
    AtomicQueue m_Tasks;
    AtomicStack m_FreeTaskNodes;
};

/// Returns null while there is no job system.
BackgroundJobQueue* GetBackgroundJobQueue();
