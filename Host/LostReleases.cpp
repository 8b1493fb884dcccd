/*
 * Compares the buttons that SDL takes for held with the real state, and sends the window an X11
 * release for each one that differs.
 */
#include "Host/LostReleases.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

void Host::TellLostReleases(SDL_Window* window)
{
    // Bits remain where SDL sees a button held and the server does not: 101 & ~001 leaves 100, the
    // right button.
    const uint32_t lost = SDL_GetMouseState(nullptr, nullptr) & ~SDL_GetGlobalMouseState(nullptr, nullptr);
    SDL_SysWMinfo system;
    // SDL_GetWindowWMInfo fails unless the version is filled in first.
    SDL_VERSION(&system.version);
    if (lost == 0 || !SDL_GetWindowWMInfo(window, &system) || system.subsystem != SDL_SYSWM_X11)
        return;
    // SDL gets the lost releases as normal events. X11 and SDL number these buttons alike.
    for (unsigned button = SDL_BUTTON_LEFT; button <= SDL_BUTTON_RIGHT; ++button)
    {
        if (!(lost & SDL_BUTTON(button)))
            continue;
        XEvent event = {};
        event.xbutton.type = ButtonRelease;
        event.xbutton.window = system.info.x11.window;
        event.xbutton.button = button;
        XSendEvent(system.info.x11.display, system.info.x11.window, False, ButtonReleaseMask, &event);
    }
}
