#pragma once

namespace Host
{
/// Ends the program as soon as the X server is gone, whichever thread notices first. Left to itself, Xlib would run the
/// destructors on that thread while others still use the objects, and they might wait for each other for ever.
void EndWithX11Server();
} // namespace Host
