#pragma once

#include <SDL2/SDL_rect.h>

struct SDL_Window;

namespace Host
{
/// Where the mouse is in the window below it. SDL knows that from the mouse's last move, and doesn't notice when the
/// window moves below a mouse that rests.
class RestingMouse
{
public:
    SDL_Point GetLocation(SDL_Window* window);

private:
    SDL_Point m_WindowLocation = {};
    SDL_Point m_Told = {}; // by SDL when the window moved
    SDL_Point m_Actual = {};
};
} // namespace Host
