#include "Stavlex/SystemSemaphore.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <ctime>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace
{
constexpr uint32_t kMaximumUnits = 0x7FFFFFFF;
constexpr int64_t kNanosecondsPerSecond = 1000000000;

/// Sleeps while the semaphore is empty. False once the deadline has passed. Signals and stray wake-ups return early.
bool SleepWhileEmpty(Stavlex_SystemSemaphore& semaphore, const timespec* deadline)
{
    semaphore.sleepers.fetch_add(1);
    const long result =
        syscall(SYS_futex, &semaphore.units, FUTEX_WAIT_BITSET_PRIVATE, 0, deadline, nullptr, FUTEX_BITSET_MATCH_ANY);
    const bool timedOut = result == -1 && errno == ETIMEDOUT;
    semaphore.sleepers.fetch_sub(1);
    return !timedOut;
}
} // namespace

Stavlex_SystemSemaphore_Handle Stavlex_SystemSemaphore_Create(void* memory)
{
    return new (memory) Stavlex_SystemSemaphore{};
}

void Stavlex_SystemSemaphore_Free(Stavlex_SystemSemaphore_Handle) {}

Stavlex_SystemSemaphore_Handle Stavlex_SystemSemaphore_Allocate()
{
    return NewWithLabel<Stavlex_SystemSemaphore>(kMemStavlex);
}

void Stavlex_SystemSemaphore_Deallocate(Stavlex_SystemSemaphore_Handle semaphore)
{
    DeleteWithLabel(semaphore, kMemStavlex);
}

bool Stavlex_SystemSemaphore_TryAcquire(Stavlex_SystemSemaphore_Handle semaphore)
{
    uint32_t units = semaphore->units.load();
    while (units > 0)
        if (semaphore->units.compare_exchange_weak(units, units - 1))
            return true;
    return false;
}

void Stavlex_SystemSemaphore_Acquire(Stavlex_SystemSemaphore_Handle semaphore)
{
    while (!Stavlex_SystemSemaphore_TryAcquire(semaphore))
        SleepWhileEmpty(*semaphore, nullptr);
}

bool Stavlex_SystemSemaphore_TryTimedAcquire(Stavlex_SystemSemaphore_Handle semaphore, uint32_t milliseconds)
{
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    const int64_t nanoseconds = deadline.tv_nsec + int64_t(milliseconds) * 1000000;
    deadline.tv_sec += nanoseconds / kNanosecondsPerSecond;
    deadline.tv_nsec = nanoseconds % kNanosecondsPerSecond;

    while (!Stavlex_SystemSemaphore_TryAcquire(semaphore))
        if (!SleepWhileEmpty(*semaphore, &deadline))
            return Stavlex_SystemSemaphore_TryAcquire(semaphore); // a unit may have come with the last tick
    return true;
}

void Stavlex_SystemSemaphore_Release(Stavlex_SystemSemaphore_Handle semaphore, uint32_t count)
{
    uint32_t units = semaphore->units.load();
    uint32_t added;
    do
        added = std::min(count, kMaximumUnits - units);
    while (!semaphore->units.compare_exchange_weak(units, units + added));

    if (added > 0 && semaphore->sleepers.load() > 0)
        syscall(SYS_futex, &semaphore->units, FUTEX_WAKE_PRIVATE, std::min<uint32_t>(added, INT_MAX), nullptr, nullptr,
                0);
}
