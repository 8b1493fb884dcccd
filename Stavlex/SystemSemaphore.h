#pragma once

#include <atomic>
#include <cstdint>

/// The only place where a thread sleeps on a semaphore. Everything that counts in user space stands on it and calls it
/// just when a thread must sleep or be woken: see Stavlex/Semaphore.h.
struct Stavlex_SystemSemaphore
{
    /// Low half: units released and not yet taken, at most 0x7FFFFFFF. High half: threads in or near the system's wait,
    /// so that a release wakes nobody in vain. One word, since the thread that takes a unit may free the semaphore at
    /// once: a release looks at it no more once the unit is there.
    std::atomic<uint64_t> state;
    uint64_t reserved;
};
static_assert(sizeof(Stavlex_SystemSemaphore) == 16); // scripts reserve this much

using Stavlex_SystemSemaphore_Handle = Stavlex_SystemSemaphore*;

Stavlex_SystemSemaphore_Handle Stavlex_SystemSemaphore_Create(void* memory);
void Stavlex_SystemSemaphore_Free(Stavlex_SystemSemaphore_Handle semaphore); ///< the memory stays the caller's
Stavlex_SystemSemaphore_Handle Stavlex_SystemSemaphore_Allocate();
void Stavlex_SystemSemaphore_Deallocate(Stavlex_SystemSemaphore_Handle semaphore);

void Stavlex_SystemSemaphore_Acquire(Stavlex_SystemSemaphore_Handle semaphore);
bool Stavlex_SystemSemaphore_TryAcquire(Stavlex_SystemSemaphore_Handle semaphore);
bool Stavlex_SystemSemaphore_TryTimedAcquire(Stavlex_SystemSemaphore_Handle semaphore, uint32_t milliseconds);
void Stavlex_SystemSemaphore_Release(Stavlex_SystemSemaphore_Handle semaphore, uint32_t count);
