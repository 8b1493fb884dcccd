#pragma once

#include <cstdint>

namespace Host
{
/// The number of the calling thread for SetThreadPriority. It is never 0.
int32_t GetCurrentThreadNumber();

/// Sets the priority of a thread on the scale of macOS: games use 15 to 45, and 25 is the usual one. Does nothing
/// unless the user may also raise priorities, since the change could not be undone.
void SetThreadPriority(int32_t thread, int32_t priority);
} // namespace Host
