#pragma once

struct SDL_Window;

namespace Host
{
/// Makes all places black that nobody has drawn yet. SDL would show what was on the screen before.
void MakeBackgroundBlack(SDL_Window* window);
} // namespace Host
