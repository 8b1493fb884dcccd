#pragma once

#include <cstdint>

namespace Host
{
/// Names the calling thread to SetThreadPriority. Never 0.
int32_t GetCurrentThreadNumber();

/// Takes the target's priorities: 15 is the lowest that a game uses, 25 the usual one, 45 the highest. Done as far as
/// the user may, and only where it can be undone.
void SetThreadPriority(int32_t thread, int32_t priority);
} // namespace Host
