/*
 * Passes one right from thread to thread. Its state changes under a short mutex, but what keeps
 * others out is the holder's ID, so the mutex is free while the holder works. All waiters share
 * one condition variable, and each checks for itself whether it may go on.
 */
#include "Runtime/Serialize/LoadingTurn.h"

#include "Runtime/Core/Assert.h"
#include "Runtime/Threads/CurrentThread.h"

void LoadingTurn::Take(uint32_t depth)
{
    m_Holder.store(pthread_self(), std::memory_order_relaxed);
    m_Depth = depth;
}

void LoadingTurn::Lock(Entry entry)
{
    // No lock is needed: a thread's own ID is stored and cleared by that thread alone, so a match
    // can't be stale.
    if (m_Holder.load(std::memory_order_relaxed) == pthread_self())
    {
        ++m_Depth;
        return;
    }
    const bool mayInterrupt = entry == kBetweenObjects && CurrentThread::IsMainThread();
    std::unique_lock lock(m_Mutex);
    if (mayInterrupt)
        m_IsMainThreadWaiting = true;
    m_Changed.wait(lock, [&] { return m_Holder == pthread_t() && (mayInterrupt || !m_IsBatchInterrupted); });
    if (mayInterrupt)
        m_IsMainThreadWaiting = false;
    Take(1);
}

void LoadingTurn::Unlock()
{
    Assert(m_Holder == pthread_self(), "only the holder gives the turn back");
    if (--m_Depth > 0)
        return;
    {
        std::unique_lock lock(m_Mutex);
        m_Holder = pthread_t();
    }
    m_Changed.notify_all();
}

void LoadingTurn::LetMainThreadIn()
{
    if (!m_IsMainThreadWaiting.load(std::memory_order_relaxed))
        return;
    std::unique_lock lock(m_Mutex);
    // The main thread's Take(1) overwrites the depth. A batch that was 2 deep gets 2 back.
    const uint32_t depth = m_Depth;
    m_IsBatchInterrupted = true;
    m_Holder = pthread_t();
    m_Changed.notify_all();
    m_Changed.wait(lock, [this] { return m_Holder == pthread_t() && !m_IsMainThreadWaiting; });
    m_IsBatchInterrupted = false;
    Take(depth);
}
