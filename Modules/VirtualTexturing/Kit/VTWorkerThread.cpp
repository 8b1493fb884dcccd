/*
 * Runs queued items on one thread, the highest priority number first. Enqueue stores an item under
 * the mutex and then signals the semaphore; the thread wakes for each signal, pops one item and
 * runs it outside the lock. Stop uses the same semaphore to wake the thread for its exit.
 */
#include "Modules/VirtualTexturing/Kit/VTWorkerThread.h"

#include <algorithm>

void VTWorkerThread::Start(core::string_ref name, const Functions& functions)
{
    constexpr size_t kLongestName = 31;
    m_Functions = functions;
    m_Stops = false;
    m_IsRunning = true;
    m_Thread.SetName(name.substr(0, kLongestName));
    m_Thread.Run(&ThreadMain, this);
}

void* VTWorkerThread::ThreadMain(void* data)
{
    auto& worker = *static_cast<VTWorkerThread*>(data);
    if (worker.m_Functions.start)
        worker.m_Functions.start(worker);
    while (true)
    {
        worker.m_WakeUp.WaitForSignal();
        if (worker.m_Stops)
            return nullptr;
        if (void* const item = worker.Pop())
            worker.m_Functions.run(item);
    }
}

void* VTWorkerThread::Pop()
{
    const Mutex::AutoLock lock(m_Mutex);
    if (m_Count == 0)
        return nullptr;
    void** const end = m_Items + m_Count;
    // Of equal maxima, max_element finds the first: with priorities 2, 5, 5 the item at index 1 is
    // taken. getPriority runs with the lock held.
    void** const best = std::max_element(
        m_Items, end, [&](void* a, void* b) { return m_Functions.getPriority(a) < m_Functions.getPriority(b); });
    void* const item = *best;
    std::copy(best + 1, end, best); // those of equal priority keep their order
    --m_Count;
    return item;
}

bool VTWorkerThread::Enqueue(void* item)
{
    {
        const Mutex::AutoLock lock(m_Mutex);
        if (m_Count == kCapacity)
            return false;
        m_Items[m_Count++] = item;
    }
    m_WakeUp.Signal();
    return true;
}

bool VTWorkerThread::Stop()
{
    if (!m_IsRunning)
        return false;
    // Set before the signal; otherwise the thread could wake, find no item and wait again, and the
    // wait for its exit would not end.
    m_Stops = true;
    m_WakeUp.Signal();
    m_Thread.WaitForExit(Thread::kSignalQuit);
    while (m_WakeUp.TryWaitForSignal()) // signals of items that nobody took
        ;
    m_Count = 0;
    m_IsRunning = false;
    return true;
}
