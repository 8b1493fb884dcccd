#pragma once

#include <cstdint>
#include <ctime>

namespace Host
{
/// Sleeps until somebody wakes the address, unless it holds another value than this. May return early. Returns false
/// once the deadline has passed, which is a time of CLOCK_MONOTONIC; null stands for no deadline.
bool WaitOnAddress(const void* address, uint32_t value, const timespec* deadline);

/// Wakes up to so many of the threads that sleep on this address. The memory may be gone already: the address is only
/// compared with those of the sleepers.
void WakeByAddress(const void* address, int32_t threadCount);
} // namespace Host
