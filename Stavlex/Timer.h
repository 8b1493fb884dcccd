#pragma once

#include <cstdint>

/// What turns ticks into nanoseconds: ticks * numerator / denominator. One tick is one nanosecond here.
struct Stavlex_Timer_TickToNanosecondsConversionRatio
{
    uint64_t numerator;
    uint64_t denominator;
};

Stavlex_Timer_TickToNanosecondsConversionRatio Stavlex_Timer_GetTicksToNanosecondsConversionRatio();

/// A clock that never goes back, and stands while the machine sleeps.
uint64_t Stavlex_Timer_GetHighPrecisionTimerTicks();

/// Sleeps, never for less than asked.
void Stavlex_Timer_WaitForAtLeast(uint32_t milliseconds);

/// The time since the library was loaded. Goes on while the machine sleeps.
double Stavlex_Timer_GetTimeSinceStartupInSeconds();
