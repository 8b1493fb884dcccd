#include "Runtime/Jobs/BackgroundJobQueue.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigParameter.h"

#include <algorithm>

namespace
{
BootConfigParameter<int32_t> s_WorkerCount("background-job-worker-count", 16);
BootConfigParameter<uint64_t> s_TempAllocatorSize("memorysetup-temp-allocator-size-background-worker", 32768);

constexpr int32_t kBackgroundPriority = 0;

struct MainThreadTask
{
    JobFunction function;
    void* userData;
    JobFunction dropped;
};

/// A negative count asks for as many as there can be: with the other threads they make 256.
int32_t ReadWorkerCount()
{
    constexpr int32_t kMostWorkers = 251;
    const int32_t count = s_WorkerCount.Get();
    return count < 0 ? kMostWorkers : std::min(count, kMostWorkers);
}
} // namespace

void BackgroundJobWithPriority::SetPriority(int32_t priority)
{
    Mutex::AutoLock lock(m_Mutex);
    if (priority == m_Priority)
        return;
    m_Priority = priority;
    if (m_Running)
        GetBackgroundJobQueue()->SetWorkerPriority(m_Thread, priority);
}

void BackgroundJobWithPriority::Run()
{
    const auto setRunning = [this](bool running)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Running = running;
        m_Thread = CurrentThread::GetID();
        if (m_Priority != kBackgroundPriority)
            GetBackgroundJobQueue()->SetWorkerPriority(m_Thread, running ? m_Priority : kBackgroundPriority);
    };
    setRunning(true);
    m_Function(m_UserData);
    setRunning(false);
}

BackgroundJobQueue::BackgroundJobQueue()
    : m_Queue(ReadWorkerCount(), s_TempAllocatorSize.Get(), "Background Job", kBackgroundPriority)
{
    m_Tasks.Initialize(kMemThread);
}

BackgroundJobQueue::~BackgroundJobQueue()
{
    Shutdown();
    while (AtomicQueueNode* node = m_Tasks.Dequeue())
    {
        const MainThreadTask task = node->GetPayload<MainThreadTask>();
        if (task.dropped)
            task.dropped(task.userData);
        DeleteWithLabel(node, kMemThread);
    }
    m_Tasks.Destroy();
    while (AtomicNode* node = m_FreeTaskNodes.Pop())
        DeleteWithLabel(static_cast<AtomicQueueNode*>(node), kMemThread);
}

JobFence BackgroundJobQueue::ScheduleJob(JobFunction function, void* userData, const JobFence& dependsOn)
{
    return m_Queue.ScheduleJob(function, userData, dependsOn);
}

JobFence BackgroundJobQueue::ScheduleJobWithPriority(BackgroundJobWithPriority& job, const JobFence& dependsOn)
{
    return ScheduleJob([](void* userData) { static_cast<BackgroundJobWithPriority*>(userData)->Run(); }, &job,
                       dependsOn);
}

void BackgroundJobQueue::ScheduleTask(JobFunction function, void* userData, JobFunction dropped)
{
    AtomicQueueNode* node = static_cast<AtomicQueueNode*>(m_FreeTaskNodes.Pop());
    if (!node)
        node = NewWithLabel<AtomicQueueNode>(kMemThread);
    node->SetPayload(MainThreadTask{function, userData, dropped});
    m_Tasks.Enqueue(node);
}

void BackgroundJobQueue::ExecuteMainThreadTasks()
{
    while (AtomicQueueNode* node = m_Tasks.Dequeue())
    {
        const MainThreadTask task = node->GetPayload<MainThreadTask>();
        m_FreeTaskNodes.Push(node);
        task.function(task.userData);
    }
}
