#pragma once

#include <cstdint>
#include <ctime>

namespace Host
{
/// Sleeps until somebody wakes the address, if it holds that value. May return early. False once the deadline has
/// passed, which is a time of CLOCK_MONOTONIC, or null for none.
bool WaitOnAddress(const void* address, uint32_t value, const timespec* deadline);

/// There may be nothing behind the address any more: it is only compared with those of the sleepers.
void WakeByAddress(const void* address, int32_t threadCount);
} // namespace Host
