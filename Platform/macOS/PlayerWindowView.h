#pragma once

#include "Platform/Metal/MetalSurface.h"
#include "Platform/OpenGL/GraphicsContext.h"

/// Where the game is seen: it fills the window. What the user does there goes to the application's delegate, and what
/// is typed also to the immediate-mode GUI.
///
/// It has what the graphics device draws into: a layer and its surface with Metal, a context with OpenGL.
// Provisional: the text that an input method is composing is not shown.
class PlayerWindowView final : public Host::View
{
public:
    PlayerWindowView();
    ~PlayerWindowView() override;

    /// The view owns it. Null takes the old one away.
    void SetContext(GraphicsContextHandle context);
    GraphicsContextHandle GetContext() const { return m_Context; }

    /// The image's size in pixels, which the window may stretch. Only for Metal.
    void SetDrawableSize(int32_t width, int32_t height);

protected:
    void Draw() override;
    void HandleEvent(const Host::Event& event) override;
    void SizeChanged() override;
    void LiveResizeChanged(bool isResizing) override;

private:
    MetalLayer m_MetalLayer;
    MetalSurfaceHelper m_MetalSurface; // without a layer unless Metal draws
    GraphicsContextHandle m_Context = nullptr;
};
