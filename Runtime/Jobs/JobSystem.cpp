/*
 * Owns the process-wide job queue and the background queue, and answers questions about the
 * threads of the former. InitializeJobSystem makes both, ShutdownJobSystem completes their jobs
 * but keeps the objects, and DestroyJobSystem deletes them; the calls must come in that order.
 * Code that schedules in between reaches the queues through the getters, which return null before
 * the first step and after the last.
 */
#include "Runtime/Jobs/JobSystem.h"

#include "Host/SystemInformation.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Jobs/Scheduler/JobScheduler.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Mutex.h"

#include <utility>

namespace
{
/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {
    {"Create Job System", kProfilerJobs}, {"Create Job Queue", kProfilerJobs}, {"Idle", kProfilerJobs},
    {"JobStealing", kProfilerJobs},       {"CompleteAllJobs", kProfilerJobs},  {"CombineJobResults", kProfilerJobs},
};

BootConfigParameter<int32_t> s_WorkerCountSetting("job-worker-count", -1);

JobQueue* s_JobQueue = nullptr;
BackgroundJobQueue* s_BackgroundJobQueue = nullptr;
Mutex s_WorkerCountMutex;
int32_t s_DefaultWorkerCount = 0;

/// Returns -1 when the number is to be chosen automatically.
int32_t ReadWorkerCount()
{
    const int32_t count = s_WorkerCountSetting.Get();
    if (count == -1)
        return -1;
    // An unknown processor count is taken as 1, which makes the limit 0 workers.
    const int32_t processors = Host::SystemInformation::Get().GetProcessorCount().value_or(1);
    // One processor is left to the main thread: 8 give a limit of 7. From 257 on the limit stays
    // at 256.
    const int32_t limit = processors <= 256 ? processors - 1 : 256;
    if (count >= 0 && count <= limit)
    {
        LogMessage("JobSystem: Creating JobQueue using job-worker-count value %d\n", count);
        return count;
    }
    LogMessage("JobSystem: Invalid job-worker-count value %d must be between %d->%d\n", count, 0, limit);
    // Numbers below -1 fall back to the automatic choice, while those above the limit are clamped:
    // 12 becomes 7 on 8 processors.
    if (count < 0)
        return -1;
    LogMessage("JobSystem: Clamping job-worker-count value %d to %d\n", count, limit);
    return limit;
}
} // namespace

JobQueue* GetJobQueue()
{
    return s_JobQueue;
}

BackgroundJobQueue* GetBackgroundJobQueue()
{
    return s_BackgroundJobQueue;
}

JobQueue& GetJobQueueOrStandIn()
{
    if (s_JobQueue)
        return *s_JobQueue;
    // Made at the first call that needs it. It has no scheduler, so it starts no threads.
    static JobQueue s_StandIn;
    return s_StandIn;
}

void InitializeJobSystem()
{
    s_JobQueue = JobQueue::Create("Job", ReadWorkerCount(), true);
    // Kept for ResetJobWorkerCount, which has to undo later changes of the active count.
    s_DefaultWorkerCount = s_JobQueue->GetMaximumWorkerCount();
    s_BackgroundJobQueue = NewWithLabel<BackgroundJobQueue>(kMemThread);
}

void ShutdownJobSystem()
{
    if (!s_JobQueue)
        return;
    // Jobs that are still held back start only once they are released, so this has to come before
    // the waiting.
    s_JobQueue->KickBatchedJobs();
    s_BackgroundJobQueue->CompleteAllJobs(); // they may use the other queue
    s_JobQueue->Shutdown(JobQueue::kWaitForWorkers);
    s_BackgroundJobQueue->Shutdown();
}

void DestroyJobSystem()
{
    DestroyThreadJobBatchDispatchers();
    // The pointers become null before the deletion begins, so the getters no longer return a queue
    // that is being destroyed.
    DeleteWithLabel(std::exchange(s_BackgroundJobQueue, nullptr), kMemThread);
    JobQueue::Destroy(std::exchange(s_JobQueue, nullptr));
}

int32_t GetJobQueueWorkerCount()
{
    return s_JobQueue ? s_JobQueue->GetWorkerCount() : 0;
}

int32_t GetJobWorkerMaximumCount()
{
    return s_JobQueue ? s_JobQueue->GetMaximumWorkerCount() : 0;
}

// A thread that is in no job context gets 0 as well, so 0 alone doesn't identify the main thread.
int32_t GetCurrentJobThreadIndex()
{
    return int32_t(JobScheduler::GetCurrentContextIndex());
}

int32_t GetJobThreadIndexCount()
{
    // After the shutdown the queue is still there but has no scheduler, hence both checks. Jobs
    // then run in the calling thread, and one index is enough.
    return s_JobQueue && s_JobQueue->GetScheduler() ? int32_t(s_JobQueue->GetScheduler()->GetContextCount()) : 1;
}

void SetJobQueueMaximumActiveThreadCount(int32_t count)
{
    // Lets one thread at a time change the count. Without a queue the call does nothing.
    Mutex::AutoLock lock(s_WorkerCountMutex);
    if (s_JobQueue)
        s_JobQueue->SetActiveWorkerCount(count);
}

void ResetJobWorkerCount()
{
    SetJobQueueMaximumActiveThreadCount(s_DefaultWorkerCount);
}
