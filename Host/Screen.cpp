#include "Host/Screen.h"

// Provisional: there are no windows yet, so every run is one without a display server.
std::vector<Host::Screen> Host::GetScreens()
{
    return {};
}
