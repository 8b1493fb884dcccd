#pragma once

#include <cstdint>

/// The two clocks of the statistics. Any thread may read them.
namespace AnalyticsClock
{
/// Returns the time since the engine started. It is for waits and time-outs, which count whole seconds.
double GetSeconds();
inline uint32_t GetWholeSeconds()
{
    return uint32_t(GetSeconds());
}

/// Returns the time since 1970, for what is stored and sent. The system's clock is read only once, so setting it
/// doesn't change the order of events.
uint64_t GetMilliseconds();

// These are for tests: they stop the clocks at a time, and let them go on.
void Stop(uint64_t milliseconds, double seconds);
void Continue();
} // namespace AnalyticsClock
