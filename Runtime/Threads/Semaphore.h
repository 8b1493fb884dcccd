#pragma once

#include "Stavlex/Semaphore.h"

/// The engine's counting semaphore: wakes threads, and hands out units. Starts empty.
///
///     queue.Push(item);
///     m_ItemsAvailable.Signal();
class Semaphore
{
public:
    void WaitForSignal() { m_Semaphore.Acquire(); }
    bool TryWaitForSignal() { return m_Semaphore.TryAcquire(); }
    bool WaitForSignal(uint32_t milliseconds) { return m_Semaphore.TryTimedAcquire(milliseconds); }
    void Signal() { m_Semaphore.Release(); }
    void SignalAllWaiters() { m_Semaphore.ReleaseAllWaiters(); }

private:
    Stavlex_Semaphore m_Semaphore;
};
