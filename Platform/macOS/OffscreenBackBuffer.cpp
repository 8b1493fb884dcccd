#include "Platform/macOS/OffscreenBackBuffer.h"

#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

static void DrawIntoBackBuffer()
{
    RenderTexture::SetActive(nullptr);
}

void OffscreenBackBuffer::Create(int32_t width, int32_t height)
{
    Release();
    GfxDevice& device = *GetGfxDevice();
    RenderSurfaceDesc desc;
    desc.width = width;
    desc.height = height;
    desc.flags = kSurfaceCreateBackBuffer;
    desc.format = GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
    m_Depth = device.CreateRenderDepthSurfaceFromDesc(desc);
    const bool isLinear = GetActiveColorSpace() == kLinearColorSpace;
    if (isLinear)
        desc.flags |= kSurfaceCreateSRGB;
    desc.format = isLinear ? kFormatRGBA8_SRGB : kFormatRGBA8_UNorm;
    m_Color = device.CreateRenderColorSurfaceFromDesc(desc);

    m_WindowColor = device.CloneRenderSurface(*device.GetBackBufferColorSurface());
    m_WindowDepth = device.CloneRenderSurface(*device.GetBackBufferDepthSurface());
    device.SetBackBufferColorDepthSurface(m_Color, m_Depth);
    DrawIntoBackBuffer();
}

void OffscreenBackBuffer::Release()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (!m_Color || !device)
        return;
    {
        const ScopedDeviceOwnership ownership;
        device->SetBackBufferColorDepthSurface(m_WindowColor, m_WindowDepth);
        device->DeallocRenderSurface(m_WindowColor);
        device->DeallocRenderSurface(m_WindowDepth);
        m_WindowColor = m_WindowDepth = nullptr;
    }
    DrawIntoBackBuffer();
    device->DestroyRenderSurface(m_Color);
    device->DestroyRenderSurface(m_Depth);
}

void OffscreenBackBuffer::Blit(const Host::GLSurface& window) const
{
    if (!m_Color)
        return;
    const Host::Size size = window.GetSize(); // asks the display server, and waits
    static_cast<GfxDeviceGLES*>(GetRealGfxDevice())
        ->BlitBackBufferToWindow(
            FitRectKeepingAspect(m_Color->width, m_Color->height, int32_t(size.width), int32_t(size.height)));
}
