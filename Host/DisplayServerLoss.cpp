#include "Host/DisplayServerLoss.h"

#include <X11/Xlib.h>

#include <cstdio>
#include <cstdlib>
#include <poll.h>
#include <thread>
#include <unistd.h>

static int End(Display* display)
{
    fprintf(stderr, "The display server %s is gone.\n", XDisplayString(display));
    _exit(EXIT_FAILURE);
    return 0;
}

void Host::EndWithX11Server()
{
    XSetIOErrorHandler(&End);
    // OpenGL drivers have connections that Xlib knows nothing of, and may wait for ever for an answer.
    Display* const display = XOpenDisplay(nullptr);
    if (!display)
        return;
    std::thread(
        [display]
        {
            pollfd connection = {.fd = ConnectionNumber(display), .events = POLLRDHUP, .revents = 0};
            while (poll(&connection, 1, -1) != 1)
            {
            }
            End(display);
        })
        .detach();
}
