#pragma once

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
    void Unlock() { pthread_mutex_unlock(&m_Mutex); }
    bool TryLock() { return pthread_mutex_trylock(&m_Mutex) == 0; }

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

    pthread_mutex_t m_Mutex;
};
