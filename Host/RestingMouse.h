#pragma once

#include <SDL2/SDL_rect.h>
#include <optional>

struct SDL_Window;

namespace Host
{
/// Where the mouse is in the window below it. SDL knows that from the last move that it was told of, and doesn't notice
/// when the window moves below a mouse that rests.
class RestingMouse
{
public:
    SDL_Point GetLocation(SDL_Window* window);
    void OnWarp() { m_WindowLocation.reset(); }

private:
    std::optional<SDL_Point> m_WindowLocation; // when the display server was asked
    SDL_Point m_Told = {};                     // by SDL then
    SDL_Point m_Actual = {};
};
} // namespace Host
