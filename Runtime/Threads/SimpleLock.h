#pragma once

#include "Runtime/Core/Assert.h"
#include "Runtime/Threads/Semaphore.h"

/// A small lock that is not recursive; one atomic operation while nobody contends.
class SimpleLock
{
public:
    void Lock()
    {
        if (m_Count.fetch_add(1) > 0)
            m_Semaphore.WaitForSignal();
    }

    void Unlock()
    {
        const int32_t count = m_Count.fetch_sub(1);
        Assert(count > 0, "who unlocks has locked");
        if (count > 1)
            m_Semaphore.Signal();
    }

    class AutoLock
    {
    public:
        explicit AutoLock(SimpleLock& lock) : m_Lock(lock) { m_Lock.Lock(); }
        AutoLock(const AutoLock&) = delete;
        ~AutoLock() { m_Lock.Unlock(); }

    private:
        SimpleLock& m_Lock;
    };

private:
    std::atomic<int32_t> m_Count{0}; // threads that hold or want the lock
    Semaphore m_Semaphore;
};
