#pragma once

#include "Platform/macOS/SecondaryDisplayWindow.h"

/// A further display that OpenGL draws for. The OpenGL device has one for each:
///
///     GfxDisplayGLES display;
///     if (display.Initialize(*GetDisplayInfo(1), 1))
///         ...
///     display.Present();
///
/// Main thread only.
class GfxDisplayGLES
{
public:
    GfxDisplayGLES() = default;
    GfxDisplayGLES(const GfxDisplayGLES&) = delete;
    ~GfxDisplayGLES() { Shutdown(); }

    /// Returns false when it is there already, or OpenGL has no context for it.
    bool Initialize(const DisplayRecord& record, uint32_t index);
    bool Present();
    void Shutdown();
    /// Returns null without a window.
    GraphicsContextHandle GetContext() const { return m_Window.GetView() ? m_Window.GetView()->GetContext() : nullptr; }
    uint32_t GetIndex() const { return m_Window.GetDisplayIndex(); } ///< 0 when its display has gone

private:
    SecondaryDisplayWindow m_Window;
};
