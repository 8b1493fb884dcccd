/*
 * Ties the window's content to the graphics device and the player's loop. With Metal the
 * constructor makes a surface on the view's layer, and a surface without a layer marks the other
 * case throughout; OpenGL uses the context given to SetContext. Draw runs one update of the
 * player, while size changes and events go on to the screen manager and the application delegate.
 */
#include "Platform/macOS/PlayerWindowView.h"

#include "Platform/macOS/Player/PlayerAppDelegate.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"

PlayerWindowView::PlayerWindowView()
{
    if (GetChosenRenderer() != kGfxDeviceMetal)
        return;
    m_MetalLayer.isMagnifiedSmoothly = false;
    // Lets the layer's textures be used for more than rendering, such as being read or copied
    // from.
    m_MetalLayer.isFramebufferOnly = false;
    // Held to the end of the constructor, so it covers all three surface calls below.
    const ScopedDeviceOwnership ownership;
    InitMetalSurface(m_MetalSurface, m_MetalLayer);
    SetActiveMetalSurface(m_MetalSurface);
    UpdateMetalSurface(m_MetalSurface);
}

PlayerWindowView::~PlayerWindowView()
{
    if (m_MetalSurface.layer)
        ReleaseMetalSurface(m_MetalSurface);
    SetContext(nullptr);
}

void PlayerWindowView::SetContext(GraphicsContextHandle context)
{
    // The old context is destroyed first, so passing the one already held would leave a dead
    // handle.
    if (m_Context)
        DestroyGraphicsContext(m_Context);
    m_Context = context;
    if (m_Context)
        m_Context->context->SetSurface(GetWindow()->GetGLSurface());
}

void PlayerWindowView::SetDrawableSize(int32_t width, int32_t height)
{
    if (!m_MetalSurface.layer)
        return;
    m_MetalSurface.size = {double(width), double(height)};
    UpdateMetalSurface(m_MetalSurface);
}

void PlayerWindowView::UpdateHDRDisplaySupport()
{
    if (m_MetalSurface.layer)
        UpdateHDRDisplayCapabilities(GetSurfaceHDROutputSettings(m_MetalSurface), GetWindow());
}

void PlayerWindowView::Draw()
{
    PlayerAppDelegate* delegate = PlayerAppDelegate::Get();
    if (!delegate)
        return;
    // The player's frame comes first, and the flush then sends on what it has drawn. The device is
    // looked up afterwards, as it may be missing.
    delegate->UpdatePlayer();
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->Flush();
}

void PlayerWindowView::SizeChanged()
{
    ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    if (!screenManager)
        return;
    if (m_MetalSurface.layer)
    {
        const double scale = GetBackingScaleFactor(screenManager->GetDisplayID(), GetWindow());
        // Turns points into pixels: 800 by 600 at a scale of 2 gives 1600 by 1200.
        const Host::Size size = {GetSize().width * scale, GetSize().height * scale};
        m_MetalLayer.SetSurface(GetWindow()->GetPictureSurface());
        m_MetalLayer.contentsScale = scale;
        if (m_MetalLayer.drawableSize != size)
            SetMetalDrawableSize(m_MetalSurface, size);
    }
    // Runs without Metal too, and after the drawable has its new size.
    screenManager->SetTargetModeFromWindow(ScreenManagerOSXStandalone::kOnlySizeChanged);
}

void PlayerWindowView::LiveResizeChanged(bool isResizing)
{
    m_MetalSurface.isInLiveResize = isResizing;
    GetScreenManager().SetCursorLockSuspended(isResizing, kWindowIsBeingDragged);
}

void PlayerWindowView::HandleEvent(const Host::Event& event)
{
    if (event.type == Host::kMouseEntered || event.type == Host::kMouseExited)
    {
        GetScreenManager().SetCursorInsideWindow(event.type == Host::kMouseEntered);
        // Enter and exit events end here; neither the delegate nor the base class gets them.
        return;
    }
    if (PlayerAppDelegate* delegate = PlayerAppDelegate::Get())
        delegate->DidSendEvent(event);
    UnicodeInputView::HandleEvent(event);
}
