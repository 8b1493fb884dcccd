#pragma once

#include <cstdint>

namespace Host
{
/// The time in nanoseconds, by a clock that never goes back and stands still while the machine sleeps. The times of
/// events are read from it, too.
uint64_t GetClockTicks();
} // namespace Host
