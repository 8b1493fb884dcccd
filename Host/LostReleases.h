#pragma once

struct SDL_Window;

namespace Host
{
/// Lets go of the mouse buttons that only SDL still takes for held. The display server tells nobody that a button was
/// released while its window was hidden, and SDL would ignore the next click. Call it when the user comes back to the
/// window.
void TellLostReleases(SDL_Window* window);
} // namespace Host
