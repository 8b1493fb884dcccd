#include "Host/EventTicks.h"

#include "Host/Clock.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

/// When the event happened, in milliseconds of the display server. 0 for events that don't tell.
static uint32_t GetServerTime(const XEvent& event)
{
    switch (event.type)
    {
    case KeyPress:
    case KeyRelease:
        return uint32_t(event.xkey.time);
    case ButtonPress:
    case ButtonRelease:
        return uint32_t(event.xbutton.time);
    case MotionNotify:
        return uint32_t(event.xmotion.time);
    case EnterNotify:
    case LeaveNotify:
        return uint32_t(event.xcrossing.time);
    default:
        return 0;
    }
}

uint64_t Host::GetEventTicks(const SDL_SysWMEvent& event)
{
    if (event.msg->subsystem != SDL_SYSWM_X11)
        return 0;
    const uint32_t time = GetServerTime(event.msg->msg.x11.event);
    constexpr uint32_t kMillisecond = 1'000'000, kLongest = 60'000;
    const uint64_t now = GetClockTicks();
    const uint32_t age = uint32_t(now / kMillisecond) - time;
    // Display servers on this machine share its clock. Others may have any time.
    return time != 0 && age < kLongest ? now - uint64_t(age) * kMillisecond : 0;
}
