#pragma once

#include "Host/GLContext.h"
#include "Runtime/GfxDevice/RenderSurface.h"

/// Takes the place of the window's framebuffer when the game's image has another size than the window, or linear
/// colours that the window can't convert. Only OpenGL needs it, whose device calls Blit before it shows a frame:
///
///     backBuffer.Create(1280, 720);
///     ... the game is drawn ...
///     backBuffer.Blit(*window);
///
/// Main thread only.
class OffscreenBackBuffer
{
public:
    OffscreenBackBuffer() = default;
    OffscreenBackBuffer(const OffscreenBackBuffer&) = delete;
    ~OffscreenBackBuffer() { Release(); }

    void Create(int32_t width, int32_t height);
    /// Makes the device draw into the window again.
    void Release();

    /// Copies the image into the middle of the window. Nothing happens without an image.
    void Blit(const Host::GLSurface& window) const;

private:
    RenderSurfaceHandle m_Color = nullptr;
    RenderSurfaceHandle m_Depth = nullptr;
    RenderSurfaceHandle m_WindowColor = nullptr; // the device's own, while these two stand for it
    RenderSurfaceHandle m_WindowDepth = nullptr;
};
