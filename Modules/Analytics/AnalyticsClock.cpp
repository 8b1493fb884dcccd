/*
 * Derives both clocks from the time since startup, with the system time read once as the base for
 * milliseconds. While stopped, they return fixed values.
 */
#include "Modules/Analytics/AnalyticsClock.h"

#include "Runtime/Core/DateTime.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <atomic>

static std::atomic<bool> s_IsStopped{false};
static std::atomic<uint64_t> s_StoppedMilliseconds;
static std::atomic<double> s_StoppedSeconds;

double AnalyticsClock::GetSeconds()
{
    return s_IsStopped ? s_StoppedSeconds.load() : GetTimeSinceStartup();
}

uint64_t AnalyticsClock::GetMilliseconds()
{
    struct FirstUse
    {
        // A tick is 100 nanoseconds, so 10000 make a millisecond.
        uint64_t milliseconds = uint64_t(DateTime::Now().ticks - DateTime::kUnixEpoch) / 10000;
        double seconds = GetTimeSinceStartup();
    };
    static const FirstUse s_First;
    if (s_IsStopped)
        return s_StoppedMilliseconds;
    return s_First.milliseconds + uint64_t((GetTimeSinceStartup() - s_First.seconds) * 1000);
}

void AnalyticsClock::Stop(uint64_t milliseconds, double seconds)
{
    s_StoppedMilliseconds = milliseconds;
    s_StoppedSeconds = seconds;
    // Set last, so a reader that sees the flag also sees both values.
    s_IsStopped = true;
}

void AnalyticsClock::Continue()
{
    s_IsStopped = false;
}
