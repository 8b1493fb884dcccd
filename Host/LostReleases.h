#pragma once

struct SDL_Window;

namespace Host
{
/// Releases the mouse buttons that SDL wrongly takes for held. The display server tells nobody when a button is
/// released while its window is hidden, and SDL would ignore the next click. Call it when the user comes back to the
/// window.
void TellLostReleases(SDL_Window* window);
} // namespace Host
