#pragma once

#include "Platform/Metal/MetalSurface.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/macOS/UnicodeInputView.h"

/// The view that shows the game. It fills the window. What the user does there goes to the application's delegate.
///
/// It has what the graphics device draws into: a layer and its surface with Metal, a context with OpenGL.
class PlayerWindowView final : public UnicodeInputView
{
public:
    PlayerWindowView();
    ~PlayerWindowView() override;

    /// Sets the view's context, which the view owns. Null takes the old one away.
    void SetContext(GraphicsContextHandle context);
    GraphicsContextHandle GetContext() const { return m_Context; }

    /// Sets the image's size in pixels, which the window may stretch. Only for Metal.
    void SetDrawableSize(int32_t width, int32_t height);

    MetalSurfaceHelper& GetMetalSurface() { return m_MetalSurface; }
    /// Takes down what the screen can show beyond white. Only Metal makes use of it.
    void UpdateHDRDisplaySupport();

protected:
    void Draw() override;
    void HandleEvent(const Host::Event& event) override;
    void SizeChanged() override;
    void LiveResizeChanged(bool isResizing) override;

private:
    Host::Gpu::Layer m_MetalLayer;
    MetalSurfaceHelper m_MetalSurface; // without a layer unless Metal draws
    GraphicsContextHandle m_Context = nullptr;
};
