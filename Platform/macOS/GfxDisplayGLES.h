#pragma once

#include "Platform/macOS/PlayerWindow.h"
#include "Platform/macOS/PlayerWindowView.h"

#include <memory>

struct DisplayRecord;

/// A further display that OpenGL draws for: a window without borders that covers it. The OpenGL device has one for
/// each:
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

    /// False when it is there already, or OpenGL has no context for it.
    bool Initialize(const DisplayRecord& record, uint32_t index);
    bool Present();
    void Shutdown();
    /// Null without a window.
    GraphicsContextHandle GetContext() const { return m_View ? m_View->GetContext() : nullptr; }

private:
    void CreateWindow(const DisplayRecord& record);

    uint32_t m_DisplayIndex = 0;
    std::unique_ptr<PlayerWindowView> m_View;
    std::unique_ptr<PlayerWindow> m_Window;
};
