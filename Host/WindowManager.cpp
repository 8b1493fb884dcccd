/*
 * Learns from SDL which video driver runs, and under X11 asks the X server itself, over a short
 * connection of its own, whether the root window names a window manager.
 */
#include "Host/WindowManager.h"

#include <SDL2/SDL.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <cstring>
#include <memory>

bool Host::HasWindowManager()
{
    const char* const driver = SDL_GetCurrentVideoDriver();
    if (!driver || strcmp(driver, "x11") != 0)
        return driver; // without X11, the display server manages windows
    const std::unique_ptr<Display, int (*)(Display*)> display(XOpenDisplay(nullptr), &XCloseDisplay);
    if (!display)
        return false;
    const Atom property = XInternAtom(display.get(), "_NET_SUPPORTING_WM_CHECK", False);
    Atom type = None;
    int format;
    unsigned long size, rest;
    unsigned char* bytes = nullptr;
    XGetWindowProperty(display.get(), DefaultRootWindow(display.get()), property, 0, 1, False, XA_WINDOW, &type,
                       &format, &size, &rest, &bytes);
    if (bytes)
        XFree(bytes);
    // The type stays None if the root window lacks the property, so its absence gives false.
    return type == XA_WINDOW;
}
