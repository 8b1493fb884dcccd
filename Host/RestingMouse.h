#pragma once

#include <SDL2/SDL_events.h>
#include <SDL2/SDL_rect.h>
#include <optional>

namespace Host
{
/// Knows where the mouse is in the window below it. SDL remembers the place from the last movement, and doesn't notice
/// when a window moves below a mouse that rests.
class RestingMouse
{
public:
    SDL_Point GetLocation(SDL_Window* window);
    void OnWarp() { m_WindowLocation.reset(); }
    /// Returns how far the mouse has moved. SDL measures from the window's corner: when the corner itself has moved,
    /// the distance is unknown, and this returns 0.
    SDL_Point GetMovement(SDL_Window* window, const SDL_MouseMotionEvent& motion);

private:
    std::optional<SDL_Point> m_WindowLocation; // when the display server was last asked
    SDL_Point m_Told = {};                     // what SDL said at that time
    SDL_Point m_Actual = {};
    SDL_Point m_WindowWhenMoved = {};
    bool m_HasWindowMoved = false; // since the last movement of the mouse
};
} // namespace Host
