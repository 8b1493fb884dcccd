#pragma once

#include "Stavlex/SystemSemaphore.h"

/// Takes a unit from a count, or waits for one. Returns false when none came in time. A release that races with the
/// time-out is not lost: it succeeds.
template <class Count>
bool Stavlex_TryTimedAcquire(std::atomic<Count>& count, Stavlex_SystemSemaphore_Handle sleepers, uint32_t milliseconds);

/// A counting semaphore whose acquire and release are one atomic operation each while nobody waits.
///
/// A semaphore that is released far more often than acquired keeps a bounded count: from 0x1FFFF units on it falls back
/// to 0xFFFF.
class Stavlex_Semaphore
{
public:
    Stavlex_Semaphore() : m_Handle(Stavlex_SystemSemaphore_Create(&m_SystemSemaphoreData)) {}
    Stavlex_Semaphore(const Stavlex_Semaphore&) = delete;
    Stavlex_Semaphore& operator=(const Stavlex_Semaphore&) = delete;
    ~Stavlex_Semaphore() { Stavlex_SystemSemaphore_Free(m_Handle); }

    void Acquire()
    {
        if (m_Count.fetch_sub(1) <= 0)
            Stavlex_SystemSemaphore_Acquire(m_Handle);
    }

    /// Takes a unit that is there, without waiting.
    bool TryAcquire()
    {
        int32_t count = m_Count.load();
        while (count > 0)
            if (m_Count.compare_exchange_weak(count, count - 1))
                return true;
        return false;
    }

    bool TryTimedAcquire(uint32_t milliseconds) { return Stavlex_TryTimedAcquire(m_Count, m_Handle, milliseconds); }

    void Release()
    {
        const int32_t old = m_Count.fetch_add(1);
        if (old < 0)
            Stavlex_SystemSemaphore_Release(m_Handle, 1);
        else if (old >= kCountLimit)
            ResetCount();
    }

    /// Wakes every waiting thread, and forgets units that nobody waits for.
    void ReleaseAllWaiters()
    {
        const int32_t old = m_Count.exchange(0);
        if (old < 0)
            Stavlex_SystemSemaphore_Release(m_Handle, -old);
    }

    int32_t GetCount() const { return m_Count.load(); }

private:
    static constexpr int32_t kCountLimit = 0x1FFFF;
    static constexpr int32_t kCountAfterLimit = 0xFFFF;

    void ResetCount();

    Stavlex_SystemSemaphore_Handle m_Handle;
    std::atomic<int32_t> m_Count{0}; // units available, or minus the number of waiting threads
    char m_CachelineSpacer[52];      // keeps the hot count off the line of the record below
    Stavlex_SystemSemaphore m_SystemSemaphoreData;
};

/// A semaphore that never holds more than its cap; with cap 1 it makes a signal, or a lock.
class Stavlex_CappedSemaphore
{
public:
    explicit Stavlex_CappedSemaphore(int32_t cap, int32_t count = 0)
        : m_Handle(Stavlex_SystemSemaphore_Create(&m_SystemSemaphoreData)), m_Count(count), m_Cap(cap)
    {
    }
    Stavlex_CappedSemaphore(const Stavlex_CappedSemaphore&) = delete;
    Stavlex_CappedSemaphore& operator=(const Stavlex_CappedSemaphore&) = delete;
    ~Stavlex_CappedSemaphore() { Stavlex_SystemSemaphore_Free(m_Handle); }

    void Acquire()
    {
        if (m_Count.fetch_sub(1) <= 0)
            Stavlex_SystemSemaphore_Acquire(m_Handle);
    }

    void Release(int32_t units = 1);

private:
    Stavlex_SystemSemaphore m_SystemSemaphoreData;
    Stavlex_SystemSemaphore_Handle m_Handle;
    std::atomic<int32_t> m_Count;
    const int32_t m_Cap;
};

/// A semaphore for more units than can be counted in 32 bits.
class Stavlex_Semaphore64
{
public:
    Stavlex_Semaphore64() : m_Handle(Stavlex_SystemSemaphore_Create(&m_SystemSemaphoreData)) {}
    Stavlex_Semaphore64(const Stavlex_Semaphore64&) = delete;
    ~Stavlex_Semaphore64() { Stavlex_SystemSemaphore_Free(m_Handle); }

    bool TryAcquire();
    bool TryTimedAcquire(uint32_t milliseconds) { return Stavlex_TryTimedAcquire(m_Count, m_Handle, milliseconds); }
    void Release(uint32_t units = 1);

private:
    std::atomic<int64_t> m_Count{0}; // as in Stavlex_Semaphore
    Stavlex_SystemSemaphore_Handle m_Handle;
    Stavlex_SystemSemaphore m_SystemSemaphoreData;
};
