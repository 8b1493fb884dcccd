#pragma once

namespace Host
{
/// When the X server goes, the program ends at once, whichever thread notices first. Xlib would have that thread run
/// the destructors of all that the others still work with: they might wait for each other for ever.
void EndWithX11Server();
} // namespace Host
