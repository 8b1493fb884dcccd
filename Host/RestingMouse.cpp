/*
 * Tells where a resting mouse is within a window and how far a moving one has gone, although the
 * window itself may have moved in between. GetLocation keeps the display server's answer until the
 * window moves, OnWarp drops it or SDL reports another place. GetMovement tracks the window's
 * corner in fields of its own, so the two methods don't disturb each other.
 */
#include "Host/RestingMouse.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <utility>

static bool AreSame(const SDL_Point& a, const SDL_Point& b)
{
    return a.x == b.x && a.y == b.y;
}

/// Leaves the location alone where only SDL can tell.
static void AskDisplayServer(SDL_Window* window, SDL_Point& location)
{
    SDL_SysWMinfo system;
    SDL_VERSION(&system.version);
    if (!SDL_GetWindowWMInfo(window, &system) || system.subsystem != SDL_SYSWM_X11)
        return;
    ::Window root, child;
    int rootX, rootY;
    unsigned buttons;
    XQueryPointer(system.info.x11.display, system.info.x11.window, &root, &child, &rootX, &rootY, &location.x,
                  &location.y, &buttons);
}

SDL_Point Host::RestingMouse::GetLocation(SDL_Window* window)
{
    SDL_Point told, windowLocation;
    SDL_GetMouseState(&told.x, &told.y);
    SDL_GetWindowPosition(window, &windowLocation.x, &windowLocation.y);
    if (!m_WindowLocation || !AreSame(windowLocation, *m_WindowLocation))
    {
        m_WindowLocation = windowLocation;
        // SDL's answer stands wherever AskDisplayServer leaves m_Actual alone.
        m_Told = m_Actual = told;
        AskDisplayServer(window, m_Actual);
    }
    if (!AreSame(told, m_Told)) // the mouse has moved since, and may come back to where it was told to be
        m_Told = m_Actual = told;
    return m_Actual;
}

SDL_Point Host::RestingMouse::GetMovement(SDL_Window* window, const SDL_MouseMotionEvent& motion)
{
    SDL_Point windowLocation;
    SDL_GetWindowPosition(window, &windowLocation.x, &windowLocation.y);
    // The |= remembers a window's move across events without movement, until a real movement uses
    // it up.
    m_HasWindowMoved |= !AreSame(std::exchange(m_WindowWhenMoved, windowLocation), windowLocation);
    const SDL_Point movement = {motion.xrel, motion.yrel};
    if (AreSame(movement, {0, 0})) // comes when the window changes
        return movement;
    // The exchange stands first so that the flag is cleared in relative mode, too.
    const bool isJump = std::exchange(m_HasWindowMoved, false) && !SDL_GetRelativeMouseMode();
    return isJump ? SDL_Point() : movement;
}
