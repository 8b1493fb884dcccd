#pragma once

#include <cstdint>
#include <ctime>

namespace Host
{
/// Sleeps until somebody wakes the address, if it holds that value. May return early. False once the deadline has
/// passed, which is a time of CLOCK_MONOTONIC, or null for none.
bool WaitOnAddress(const void* address, uint32_t value, const timespec* deadline);

/// Wakes threads that wait for a change at this address. There may be nothing behind it any more, since it is only
/// compared with the addresses of the sleepers.
void WakeByAddress(const void* address, int32_t threadCount);
} // namespace Host
