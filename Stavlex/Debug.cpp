/*
 * Answers from a flag that the threads share, and renews it once a second's worth of ticks has
 * passed.
 */
#include "Stavlex/Debug.h"

#include "Host/Debugger.h"
#include "Stavlex/Timer.h"

#include <atomic>

bool Stavlex_Debug_IsDebuggerAttached()
{
    static constexpr uint64_t kTicksPerSecond = 1000000000;
    static std::atomic<uint64_t> s_NextQuery = 0;
    static std::atomic<bool> s_IsAttached = false;

    const uint64_t now = Stavlex_Timer_GetHighPrecisionTimerTicks();
    if (now >= s_NextQuery.load(std::memory_order_acquire))
    {
        s_IsAttached = Host::IsDebuggerAttached();
        // Comes after the flag, so a thread that sees this time sees the answer too.
        s_NextQuery.store(now + kTicksPerSecond, std::memory_order_release);
    }
    return s_IsAttached;
}
