/*
 * Runs work in the order in which it came, never two pieces at once. Add puts it into m_Waiting,
 * and if nobody is at work, it schedules RunAll or calls it directly. RunAll takes batch after
 * batch until nothing waits.
 */
#include "Modules/Analytics/Upload/CloudJobs.h"

#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Threads/Thread.h"

static BootConfigParameter<uint64_t> s_TempAllocatorSize("memorysetup-temp-allocator-size-cloud-worker", 32768);

void CloudJobs::Start()
{
    if (m_Queue)
        return;
    if (GetJobQueue())
        m_Queue.emplace(1, s_TempAllocatorSize.Get(), "CloudJob", Thread::kNormalPriority);
    else
        m_Queue.emplace();
    Mutex::AutoLock lock(m_Mutex);
    m_IsOpen = true;
}

void CloudJobs::Shutdown()
{
    if (!m_Queue)
        return;
    {
        Mutex::AutoLock lock(m_Mutex);
        m_IsOpen = false;
    }
    m_Queue->Shutdown(JobQueue::kWaitForWorkers);
    m_Queue.reset();
}

bool CloudJobs::Add(std::unique_ptr<AnyWork> work)
{
    {
        Mutex::AutoLock lock(m_Mutex);
        if (!m_IsOpen)
            return false;
        m_Waiting.push_back(std::move(work));
        // Whoever is in RunAll will find the new work, also when that work was added by work that
        // is running.
        if (m_IsRunning)
            return true;
        m_IsRunning = true;
        if (m_Queue->GetScheduler())
        {
            // Under the lock, since the queue goes once this is closed
            m_Queue->ScheduleJob([](void* self) { static_cast<CloudJobs*>(self)->RunAll(); }, this);
            return true;
        }
    }
    RunAll();
    return true;
}

void CloudJobs::RunAll()
{
    for (;;)
    {
        dynamic_array<std::unique_ptr<AnyWork>> batch;
        {
            Mutex::AutoLock lock(m_Mutex);
            if (m_Waiting.empty())
            {
                // Happens under the same lock as the check. Otherwise an Add in between would rely
                // on a RunAll that is about to return.
                m_IsRunning = false;
                return;
            }
            batch = std::move(m_Waiting);
        }
        for (std::unique_ptr<AnyWork>& work : batch)
        {
            work->Run();
            work.reset();
        }
    }
}
