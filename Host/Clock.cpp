#include "Host/Clock.h"

#include <ctime>

static uint64_t ReadNanoseconds(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return uint64_t(now.tv_sec) * 1000000000 + now.tv_nsec;
}

uint64_t Host::GetClockTicks()
{
    return ReadNanoseconds(CLOCK_MONOTONIC);
}

Host::ClockTickBase Host::GetClockTickBase()
{
    return {1, 1};
}

uint64_t Host::GetNanosecondsSinceBoot()
{
    return ReadNanoseconds(CLOCK_BOOTTIME);
}
