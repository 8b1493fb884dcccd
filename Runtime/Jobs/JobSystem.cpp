#include "Runtime/Jobs/JobSystem.h"

#include "Platform/macOS/SystemInfo.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Jobs/Scheduler/JobScheduler.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>

namespace
{
BootConfigParameter<int32_t> s_WorkerCountSetting("job-worker-count", -1);

JobQueue* s_JobQueue = nullptr;
Mutex s_WorkerCountMutex;
int32_t s_DefaultWorkerCount = 0;

/// -1: automatic.
int32_t ReadWorkerCount()
{
    const int32_t count = s_WorkerCountSetting.Get();
    if (count == -1)
        return -1;
    const int32_t processors = SystemInfo::GetProcessorCount();
    const int32_t limit = processors <= 256 ? processors - 1 : 256;
    if (count >= 0 && count <= limit)
    {
        LogMessage("JobSystem: Creating JobQueue using job-worker-count value %d\n", count);
        return count;
    }
    LogMessage("JobSystem: Invalid job-worker-count value %d must be between %d->%d\n", count, 0, limit);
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

void InitializeJobSystem()
{
    s_JobQueue = JobQueue::Create("Job", ReadWorkerCount(), true);
    s_DefaultWorkerCount = s_JobQueue->GetMaximumWorkerCount();
}

void ShutdownJobSystem()
{
    if (s_JobQueue)
        s_JobQueue->Shutdown(JobQueue::kWaitForWorkers);
}

void DestroyJobSystem()
{
    JobQueue::Destroy(s_JobQueue);
    s_JobQueue = nullptr;
}

int32_t GetJobQueueWorkerCount()
{
    return s_JobQueue ? s_JobQueue->GetWorkerCount() : 0;
}

int32_t GetJobWorkerMaximumCount()
{
    return s_JobQueue ? s_JobQueue->GetMaximumWorkerCount() : 0;
}

int32_t GetCurrentJobThreadIndex()
{
    return int32_t(JobScheduler::GetCurrentContextIndex());
}

int32_t GetJobThreadIndexCount()
{
    return s_JobQueue && s_JobQueue->GetScheduler() ? int32_t(s_JobQueue->GetScheduler()->GetContextCount()) : 1;
}

void SetJobQueueMaximumActiveThreadCount(int32_t count)
{
    Mutex::AutoLock lock(s_WorkerCountMutex);
    if (s_JobQueue)
        s_JobQueue->SetActiveWorkerCount(count);
}

void ResetJobWorkerCount()
{
    SetJobQueueMaximumActiveThreadCount(s_DefaultWorkerCount);
}
