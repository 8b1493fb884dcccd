#pragma once

#include <cstdint>

struct SDL_SysWMEvent;

namespace Host
{
/// The time at which the user pressed or moved something, by GetClockTicks. SDL itself only knows when it heard of
/// that, which is late in a slow frame. 0 when the display server doesn't tell.
uint64_t GetEventTicks(const SDL_SysWMEvent& event);
} // namespace Host
