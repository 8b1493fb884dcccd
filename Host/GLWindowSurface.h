#pragma once

#include "Host/GLContext.h"

struct SDL_Window;

namespace Host
{
/// Null when OpenGL cannot draw into the window. It must go before the window does.
std::unique_ptr<GLSurface> MakeGLWindowSurface(SDL_Window* window);
} // namespace Host
