#pragma once

#include <cstdint>

/// The two clocks of the statistics. Any thread.
namespace AnalyticsClock
{
/// Since the engine started. For waits and time-outs, which count whole ones.
double GetSeconds();
inline uint32_t GetWholeSeconds()
{
    return uint32_t(GetSeconds());
}

/// Since 1970, for what is stored and sent. It is read once and then goes on by itself: whoever sets the system's
/// clock doesn't change the order of events.
uint64_t GetMilliseconds();

// For tests: the clocks stand at a time, or go on.
void Stop(uint64_t milliseconds, double seconds);
void Continue();
} // namespace AnalyticsClock
