#pragma once

#include <cstdint>

namespace Host
{
/// In nanoseconds, by a clock that never goes back and stands still while the machine sleeps. Events carry their times
/// so.
uint64_t GetClockTicks();
} // namespace Host
