/*
 * Measures from a local static on a steady clock, initialised once even when threads race.
 */
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <chrono>

double GetTimeSinceStartup()
{
    using Clock = std::chrono::steady_clock;
    static const Clock::time_point start = Clock::now();
    return std::chrono::duration<double>(Clock::now() - start).count();
}
