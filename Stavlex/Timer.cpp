/*
 * Measures time in nanoseconds with two system clocks: the monotonic one for ticks and sleeping,
 * the boot-time one for the seconds since loading.
 */
#include "Stavlex/Timer.h"

#include <cerrno>
#include <ctime>

namespace
{
constexpr uint64_t kNanosecondsPerSecond = 1000000000;

uint64_t ReadClock(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return uint64_t(now.tv_sec) * kNanosecondsPerSecond + uint64_t(now.tv_nsec);
}

uint64_t GetStartTime()
{
    static const uint64_t s_StartTime = ReadClock(CLOCK_BOOTTIME);
    return s_StartTime;
}

// Fixes the start while the library loads; otherwise the first call that asks for the time would
// set it.
[[maybe_unused]] const uint64_t s_TakeStartTimeAtLoad = GetStartTime();
} // namespace

Stavlex_Timer_TickToNanosecondsConversionRatio Stavlex_Timer_GetTicksToNanosecondsConversionRatio()
{
    return {1, 1};
}

uint64_t Stavlex_Timer_GetHighPrecisionTimerTicks()
{
    return ReadClock(CLOCK_MONOTONIC);
}

void Stavlex_Timer_WaitForAtLeast(uint32_t milliseconds)
{
    if (milliseconds == 0)
        return;
    const uint64_t end = Stavlex_Timer_GetHighPrecisionTimerTicks() + uint64_t(milliseconds) * 1000000;
    // The deadline is absolute, so a sleep that a signal interrupts can simply be repeated without
    // making the whole wait longer.
    const timespec deadline = {time_t(end / kNanosecondsPerSecond), long(end % kNanosecondsPerSecond)};
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &deadline, nullptr) == EINTR)
        ;
}

double Stavlex_Timer_GetTimeSinceStartupInSeconds()
{
    const uint64_t start = GetStartTime();
    return double(ReadClock(CLOCK_BOOTTIME) - start) * 1e-9;
}
