/*
 * Makes SDL believe that a mouse button is down and checks that TellLostReleases clears it. The
 * press is sent through the X server without any release, and SDL's own button state is read
 * before and after.
 */
#include "Host/LostReleases.h"

#include "Tests/Support/DisplayServer.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <gtest/gtest.h>

TEST(LostReleases, FreeTheNextClick)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_VIDEO), 0);
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1"); // the window wins the focus at about the same time
    SDL_Window* const window = SDL_CreateWindow("", 0, 0, 100, 100, 0);
    SDL_SysWMinfo system;
    SDL_VERSION(&system.version);
    ASSERT_TRUE(SDL_GetWindowWMInfo(window, &system));

    XEvent press = {};
    press.xbutton.type = ButtonPress;
    press.xbutton.window = system.info.x11.window;
    // X11 and SDL both number the right button 3.
    press.xbutton.button = SDL_BUTTON_RIGHT;
    XSendEvent(system.info.x11.display, system.info.x11.window, False, ButtonPressMask, &press);
    XSync(system.info.x11.display, False);
    SDL_PumpEvents();
    EXPECT_EQ(SDL_GetMouseState(nullptr, nullptr), SDL_BUTTON_RMASK) << "nobody holds it";
    Host::TellLostReleases(window);
    // The release takes the way through the server too, so it has to be there before SDL is
    // pumped.
    XSync(system.info.x11.display, False);
    SDL_PumpEvents();
    EXPECT_EQ(SDL_GetMouseState(nullptr, nullptr), 0U);

    SDL_ResetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH);
    SDL_DestroyWindow(window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
}
