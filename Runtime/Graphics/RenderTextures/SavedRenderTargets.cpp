#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"

SavedRenderTargets::SavedRenderTargets(GfxDevice& device)
    : m_Device(device)
    , m_MipLevel(device.GetActiveMipLevel())
    , m_CubeFace(device.GetActiveCubeFace())
    , m_DepthSlice(device.GetActiveDepthSlice())
    , m_Viewport(device.GetViewport())
{
    RenderSurfaceHandle colors[kMaxSupportedRenderTargets] = {};
    RenderSurfaceHandle depth = nullptr;
    m_ColorCount = uint32_t(device.GetActiveRenderSurfaces(colors, &depth));
    for (uint32_t i = 0; i < m_ColorCount; ++i)
        m_Colors[i] = {colors[i], RenderSurfaceRegistry::Find(colors[i]) != nullptr};
    m_Depth = {depth, RenderSurfaceRegistry::Find(depth) != nullptr};
}

RenderSurfaceHandle SavedRenderTargets::Surface::GetLiving() const
{
    return isOfTexture && !RenderSurfaceRegistry::Find(handle) ? nullptr : handle;
}

RenderTexture* SavedRenderTargets::GetTexture() const
{
    RenderTexture* const texture = RenderSurfaceRegistry::Find(m_Colors[0].handle);
    return texture ? texture : RenderSurfaceRegistry::Find(m_Depth.handle);
}

void SavedRenderTargets::Restore() const
{
    RenderSurfaceHandle colors[kMaxSupportedRenderTargets];
    for (uint32_t i = 0; i < m_ColorCount; ++i)
        colors[i] = m_Colors[i].GetLiving();
    RenderTexture::SetRenderTargets(m_ColorCount, colors, m_Depth.GetLiving(), GetTexture(), m_MipLevel, m_CubeFace,
                                    m_DepthSlice, kSetTargetKeepViewport);
    m_Device.SetViewport(m_Viewport);
}
