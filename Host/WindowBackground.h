#pragma once

struct SDL_Window;

namespace Host
{
/// What nobody has drawn yet is black. SDL would show what was on the screen before.
void MakeBackgroundBlack(SDL_Window* window);
} // namespace Host
