#include "Host/DisplayServerLoss.h"

#include <X11/Xlib.h>

#include <cstdio>
#include <cstdlib>
#include <unistd.h>

void Host::EndWithX11Server()
{
    XSetIOErrorHandler(
        [](Display* display)
        {
            fprintf(stderr, "The display server %s is gone.\n", XDisplayString(display));
            _exit(EXIT_FAILURE);
            return 0;
        });
}
