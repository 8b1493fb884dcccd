#pragma once

#include "Runtime/Core/Assert.h"

#include <atomic>
#include <cstdint>
#include <pthread.h>

/// The engine's recursive lock. A thread that holds it may lock it again, and unlocks it as often.
///
///     Mutex::AutoLock lock(m_Mutex);
class Mutex
{
public:
    Mutex();
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;
    ~Mutex() { pthread_mutex_destroy(&m_Mutex); }

    void Lock()
    {
        if (!TryLock())
            LockContended();
    }
    void Unlock()
    {
        NoteUnlock();
        pthread_mutex_unlock(&m_Mutex);
    }
    bool TryLock()
    {
        const bool isLocked = pthread_mutex_trylock(&m_Mutex) == 0;
        if (isLocked)
            NoteLock();
        return isLocked;
    }

    /// Call it in functions whose header says that the caller holds the lock.
    void AssertHeld(const char* file = __builtin_FILE(), int line = __builtin_LINE()) const;

    /// Waits until the present holder lets go.
    void BlockUntilUnlocked()
    {
        Lock();
        Unlock();
    }

    class AutoLock
    {
    public:
        explicit AutoLock(Mutex& mutex) : m_Mutex(mutex) { m_Mutex.Lock(); }
        AutoLock(const AutoLock&) = delete;
        ~AutoLock() { m_Mutex.Unlock(); }

    private:
        Mutex& m_Mutex;
    };

private:
    void LockContended();
    void NoteLock();
    void NoteUnlock();

    pthread_mutex_t m_Mutex;
#if ENGINE_ASSERTIONS
    std::atomic<pthread_t> m_Holder{};
    uint32_t m_Depth = 0; // the holder's
#endif
};

#if ENGINE_ASSERTIONS
inline void Mutex::AssertHeld(const char* file, int line) const
{
    Assert(m_Holder.load(std::memory_order_relaxed) == pthread_self(), "the calling thread holds the lock", file, line);
}
inline void Mutex::NoteLock()
{
    if (++m_Depth == 1)
        m_Holder.store(pthread_self(), std::memory_order_relaxed);
}
inline void Mutex::NoteUnlock()
{
    AssertHeld();
    if (--m_Depth == 0)
        m_Holder.store({}, std::memory_order_relaxed);
}
#else
inline void Mutex::AssertHeld(const char*, int) const {}
inline void Mutex::NoteLock() {}
inline void Mutex::NoteUnlock() {}
#endif
