#pragma once

#include <SDL2/SDL_events.h>
#include <SDL2/SDL_rect.h>
#include <optional>

namespace Host
{
/// Knows where the mouse is in the window below it. SDL knows that only from the last move that it was told of, and
/// doesn't notice when the window moves below a mouse that rests.
class RestingMouse
{
public:
    SDL_Point GetLocation(SDL_Window* window);
    void OnWarp() { m_WindowLocation.reset(); }
    /// SDL counts from the window's corner. When this has moved, nobody can tell how far the mouse has: that is 0 then.
    SDL_Point GetMovement(SDL_Window* window, const SDL_MouseMotionEvent& motion);

private:
    std::optional<SDL_Point> m_WindowLocation; // when the display server was asked
    SDL_Point m_Told = {};                     // by SDL then
    SDL_Point m_Actual = {};
    SDL_Point m_WindowWhenMoved = {};
    bool m_HasWindowMoved = false; // since the mouse has
};
} // namespace Host
