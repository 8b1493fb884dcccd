#pragma once

#include <cstdint>

struct SDL_SysWMEvent;

namespace Host
{
/// The time at which the user pressed or moved something, by GetClockTicks. SDL itself only tells when it read the
/// event, which is late in a slow frame. Returns 0 when the display server doesn't tell.
uint64_t GetEventTicks(const SDL_SysWMEvent& event);
} // namespace Host
