#include "Runtime/Network/SocketPoll.h"

#include "Stavlex/Timer.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <poll.h>

int PollSocket(int descriptor, SocketPollDirection direction, uint64_t timeoutMicroseconds)
{
    static constexpr uint64_t kLongestWait = uint64_t(1000000) * 60 * 60 * 24 * 365;
    static constexpr uint64_t kTicksPerSecond = 1000000000;

    pollfd polled = {descriptor, short(direction == kPollForReading ? POLLIN : POLLOUT), 0};
    const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
    const uint64_t end = start + std::min(timeoutMicroseconds, kLongestWait) * 1000;
    while (true)
    {
        const uint64_t now = Stavlex_Timer_GetHighPrecisionTimerTicks();
        const uint64_t ticks = end > now ? end - now : 0;
        const timespec time = {time_t(ticks / kTicksPerSecond), long(ticks % kTicksPerSecond)};
        const int ready = ppoll(&polled, 1, &time, nullptr);
        if (ready >= 0 || errno != EINTR)
            return ready;
    }
}
