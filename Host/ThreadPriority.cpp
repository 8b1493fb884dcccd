#include "Host/ThreadPriority.h"

#include <sys/resource.h>
#include <unistd.h>

// The target shares out time by priority. Here niceness does that. A real-time policy would not: a thread that spins
// under one shuts out whomever it waits for.

namespace
{
constexpr int32_t kUsualPriority = 25;

int GetNiceness(int32_t priority)
{
    return priority < kUsualPriority ? kUsualPriority - priority : (kUsualPriority - priority) / 2;
}

/// Lowers the niceness and raises it again. Without the right to do so, a thread that was nice once would stay nice.
bool TryToLowerNiceness()
{
    const int current = getpriority(PRIO_PROCESS, 0);
    return setpriority(PRIO_PROCESS, 0, current - 1) == 0 && setpriority(PRIO_PROCESS, 0, current) == 0;
}
} // namespace

int32_t Host::GetCurrentThreadNumber()
{
    return gettid();
}

void Host::SetThreadPriority(int32_t thread, int32_t priority)
{
    static const bool s_MayLowerNiceness = TryToLowerNiceness();
    if (s_MayLowerNiceness)
        setpriority(PRIO_PROCESS, thread, GetNiceness(priority));
}
