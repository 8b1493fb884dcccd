#pragma once

struct SDL_Window;

namespace Host
{
/// Makes everything black that hasn't been drawn yet. Otherwise it would show what was on the screen before.
void MakeBackgroundBlack(SDL_Window* window);
} // namespace Host
