/*
 * Lets threads sleep and wake on one 64-bit word that holds both the free units and the number of
 * sleepers. An acquire takes a unit by compare-and-exchange, or counts itself as a sleeper, waits
 * and tries again. A release adds units and learns from the same exchange whether there is anyone
 * to wake.
 */
#include "Stavlex/SystemSemaphore.h"

#include "Host/AddressWait.h"
#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <bit>
#include <climits>

namespace
{
constexpr uint32_t kMaximumUnits = 0x7FFFFFFF;
constexpr int64_t kNanosecondsPerSecond = 1000000000;

// One thread in the high half of the state: 0x200000003 is 2 sleepers and 3 units.
constexpr uint64_t kSleeper = uint64_t(1) << 32;

uint32_t UnitsOf(uint64_t state)
{
    return uint32_t(state);
}

/// The half of the state on which the system lets threads sleep.
const void* AddressOfUnits(Stavlex_SystemSemaphore_Handle semaphore)
{
    static_assert(std::endian::native == std::endian::little);
    return &semaphore->state;
}

/// Sleeps while the semaphore is empty. Returns false once the deadline has passed. Signals and stray wake-ups return
/// early.
bool SleepWhileEmpty(Stavlex_SystemSemaphore& semaphore, const timespec* deadline)
{
    // The order matters: a release after this line sees a sleeper and wakes it, and one before it
    // has already changed the 0 that the wait expects.
    semaphore.state.fetch_add(kSleeper);
    const bool isInTime = Host::WaitOnAddress(AddressOfUnits(&semaphore), 0, deadline);
    semaphore.state.fetch_sub(kSleeper);
    return isInTime;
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
    uint64_t state = semaphore->state.load();
    while (UnitsOf(state) > 0)
        if (semaphore->state.compare_exchange_weak(state, state - 1))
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
    // At 900000000 ns, 250 ms more give 1150000000, so 1 s is carried and 150000000 ns stay. The
    // deadline is absolute, so an early return does not lengthen the wait.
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
    // The limit keeps units from carrying into the sleepers: with 0x7FFFFFFE there, releasing 5
    // adds 1. After the exchange, state still holds the old value.
    uint64_t state = semaphore->state.load();
    uint32_t added;
    do
        added = std::min(count, kMaximumUnits - UnitsOf(state));
    while (!semaphore->state.compare_exchange_weak(state, state + added));

    // The semaphore may be gone by now.
    if (added > 0 && state >= kSleeper)
        Host::WakeByAddress(AddressOfUnits(semaphore), int32_t(std::min<uint32_t>(added, INT_MAX)));
}
