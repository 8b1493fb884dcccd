#include "Host/WindowBackground.h"

#include <SDL2/SDL_syswm.h>

void Host::MakeBackgroundBlack(SDL_Window* window)
{
    SDL_SysWMinfo system;
    SDL_VERSION(&system.version);
    constexpr unsigned long kBlack = 0;
    if (SDL_GetWindowWMInfo(window, &system) && system.subsystem == SDL_SYSWM_X11)
        XSetWindowBackground(system.info.x11.display, system.info.x11.window, kBlack);
}
