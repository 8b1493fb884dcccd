/*
 * Keeps the semaphores' counts in user space, so that the system semaphore is needed just for
 * threads that wait. A count above zero is units at hand; below zero it is minus the waiters. An
 * acquire that finds nothing left waits on the handle, and a release that finds a negative count
 * passes units there.
 */
#include "Stavlex/Semaphore.h"

#include <algorithm>
#include <sched.h>

template <class Count>
bool Stavlex_TryTimedAcquire(std::atomic<Count>& count, Stavlex_SystemSemaphore_Handle sleepers, uint32_t milliseconds)
{
    if (count.fetch_sub(1) > 0 || Stavlex_SystemSemaphore_TryTimedAcquire(sleepers, milliseconds))
        return true;

    // Withdraw this waiter. Once the count is no longer negative, a release has seen us: its unit is on the way.
    while (true)
    {
        Count waiters = count.load();
        while (waiters < 0)
            if (count.compare_exchange_weak(waiters, waiters + 1))
                return false;
        sched_yield();
        if (Stavlex_SystemSemaphore_TryAcquire(sleepers))
            return true;
    }
}
template bool Stavlex_TryTimedAcquire(std::atomic<int32_t>&, Stavlex_SystemSemaphore_Handle, uint32_t);
template bool Stavlex_TryTimedAcquire(std::atomic<int64_t>&, Stavlex_SystemSemaphore_Handle, uint32_t);

void Stavlex_Semaphore::ResetCount()
{
    int32_t count = m_Count.load();
    while (count >= kCountLimit && !m_Count.compare_exchange_weak(count, kCountAfterLimit))
        ;
}

// Holds back units that would go over the cap. With cap 1, count -2 and 5 units, 3 are added, the
// count becomes 1 and 2 threads wake.
void Stavlex_CappedSemaphore::Release(int32_t units)
{
    int32_t old = m_Count.load();
    int32_t added;
    do
        added = std::min(units, m_Cap - old);
    while (added > 0 && !m_Count.compare_exchange_weak(old, old + added));

    if (added > 0 && old < 0)
        Stavlex_SystemSemaphore_Release(m_Handle, std::min(added, -old));
}

bool Stavlex_Semaphore64::TryAcquire()
{
    int64_t count = m_Count.load();
    while (count > 0)
        if (m_Count.compare_exchange_weak(count, count - 1))
            return true;
    return false;
}

void Stavlex_Semaphore64::Release(uint32_t units)
{
    static constexpr int64_t kCountLimit = 0x4000000000000000;
    static constexpr int64_t kCountAfterLimit = 0x2000000000000000;

    const int64_t old = m_Count.fetch_add(units);
    if (old < 0)
        Stavlex_SystemSemaphore_Release(m_Handle, uint32_t(std::min<int64_t>(units, -old)));
    // This value is from before the addition, so the first exchange fails when units were added,
    // and loads the fresh count for the next test.
    int64_t count = old;
    while (count > kCountLimit && !m_Count.compare_exchange_weak(count, kCountAfterLimit))
        ;
}
