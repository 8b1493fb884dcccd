#include "Runtime/Graphics/RenderTexture.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"

#include <cmath>

void RenderTexture::MainThreadCleanup()
{
    Release();
    Camera::OnRenderTextureReleased(this);
    Super::MainThreadCleanup();
}

bool RenderTexture::Create()
{
    if (m_ColorSurface || m_DepthSurface)
        return true;
    GfxDevice* device = GetGfxDevice();
    if (!device)
        return false;
    RenderSurfaceDesc desc;
    desc.width = m_Desc.width;
    desc.height = m_Desc.height;
    desc.samples = m_Desc.antiAliasing;
    desc.flags = GetUseDynamicScale() * kSurfaceCreateDynamicallyScaled;
    if (m_Desc.colorFormat != kFormatNone)
    {
        desc.format = m_Desc.colorFormat;
        m_ColorSurface = device->CreateRenderColorSurfaceFromDesc(desc);
        RenderSurfaceRegistry::Register(m_ColorSurface, this);
    }
    if (m_Desc.depthStencilFormat != kFormatNone)
    {
        desc.format = m_Desc.depthStencilFormat;
        m_DepthSurface = device->CreateRenderDepthSurfaceFromDesc(desc);
        RenderSurfaceRegistry::Register(m_DepthSurface, this);
    }
    return m_ColorSurface || m_DepthSurface;
}

void RenderTexture::Release()
{
    for (RenderSurfaceHandle* surface : {&m_ColorSurface, &m_DepthSurface})
        if (*surface)
        {
            Camera::OnRenderSurfaceReleased(*surface, this);
            RenderSurfaceRegistry::Unregister(*surface);
            GetGfxDevice()->DestroyRenderSurface(*surface);
        }
}

bool RenderTexture::GetUseDynamicScale() const
{
    return m_Desc.HasFlag(kRTFlagDynamicallyScalable) && GetGraphicsCaps().m_HasDynamicResolution;
}

int RenderTexture::GetScaledWidth() const
{
    return GetUseDynamicScale() ? int(std::ceil(m_Desc.width * GetScalableBufferManager().GetWidthScaleFactor()))
                                : m_Desc.width;
}

int RenderTexture::GetScaledHeight() const
{
    return GetUseDynamicScale() ? int(std::ceil(m_Desc.height * GetScalableBufferManager().GetHeightScaleFactor()))
                                : m_Desc.height;
}

void RenderTexture::SetRenderTargets(uint32_t colorCount, const RenderSurfaceHandle* colors, RenderSurfaceHandle depth,
                                     int32_t mipLevel, int32_t cubeFace, int32_t depthSlice)
{
    GfxDevice* device = GetGfxDevice();
    RenderTargetSetup setup;
    setup.colorCount = colorCount;
    for (uint32_t i = 0; i < colorCount; ++i)
        setup.color[i] = colors[i] ? colors[i] : device->GetBackBufferColorSurface();
    setup.depth = depth ? depth : device->GetBackBufferDepthSurface();
    setup.mipLevel = mipLevel;
    setup.cubeFace = cubeFace;
    setup.depthSlice = depthSlice;
    device->SetRenderTargets(setup);
    ++g_GfxDeviceStats.m_Counters.renderTextureChanges;
}

void RenderTexture::SetActive(RenderTexture* texture, int32_t mipLevel, int32_t cubeFace, int32_t depthSlice, uint32_t)
{
    const bool isTexture = texture && texture->Create();
    const RenderSurfaceHandle color = isTexture ? texture->m_ColorSurface : nullptr;
    SetRenderTargets(1, &color, isTexture ? texture->m_DepthSurface : nullptr, mipLevel, cubeFace, depthSlice);
}

RenderTexture* RenderTexture::GetActive()
{
    GfxDevice* device = GetGfxDevice();
    RenderTexture* texture = RenderSurfaceRegistry::Find(device->GetActiveRenderColorSurface(0));
    return texture ? texture : RenderSurfaceRegistry::Find(device->GetActiveRenderDepthSurface());
}
