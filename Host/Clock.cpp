#include "Host/Clock.h"

#include <ctime>

uint64_t Host::GetClockTicks()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return uint64_t(now.tv_sec) * 1000000000 + now.tv_nsec;
}
