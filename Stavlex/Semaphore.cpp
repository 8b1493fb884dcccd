#include "Stavlex/Semaphore.h"

#include <algorithm>
#include <sched.h>

bool Stavlex_Semaphore::TryTimedAcquire(uint32_t milliseconds)
{
    if (m_Count.fetch_sub(1) > 0 || Stavlex_SystemSemaphore_TryTimedAcquire(m_Handle, milliseconds))
        return true;

    // Withdraw this waiter. Once the count is no longer negative, a release has seen us: its unit is on the way.
    while (true)
    {
        int32_t count = m_Count.load();
        while (count < 0)
            if (m_Count.compare_exchange_weak(count, count + 1))
                return false;
        sched_yield();
        if (Stavlex_SystemSemaphore_TryAcquire(m_Handle))
            return true;
    }
}

void Stavlex_Semaphore::ResetCount()
{
    int32_t count = m_Count.load();
    while (count >= kCountLimit && !m_Count.compare_exchange_weak(count, kCountAfterLimit))
        ;
}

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
