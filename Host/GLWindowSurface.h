#pragma once

#include "Host/GLContext.h"

struct SDL_Window;

namespace Host
{
/// Makes the surface of a window, which must go before the window does. Returns null when OpenGL cannot draw into it.
std::unique_ptr<GLSurface> MakeGLWindowSurface(SDL_Window* window);
} // namespace Host
