#pragma once

#include <cstdint>

namespace Host
{
/// A clock that never goes back and stands still while the machine sleeps. Events carry their times in its ticks.
uint64_t GetClockTicks();

/// Ticks times numerator, divided by denominator, are nanoseconds.
struct ClockTickBase
{
    uint32_t numerator;
    uint32_t denominator;
};
ClockTickBase GetClockTickBase();

/// Nanoseconds since the machine started, its sleep included.
uint64_t GetNanosecondsSinceBoot();
} // namespace Host
