#include "Runtime/Graphics/RenderTexture.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"

// Provisional: render textures have no surfaces yet, so that all draws go to the back buffer.
void RenderTexture::SetActive(RenderTexture*, int32_t, int32_t, int32_t, uint32_t)
{
    GfxDevice* device = GetGfxDevice();
    RenderTargetSetup backBuffer;
    backBuffer.colorCount = 1;
    backBuffer.color[0] = device->GetBackBufferColorSurface();
    backBuffer.depth = device->GetBackBufferDepthSurface();
    device->SetRenderTargets(backBuffer);
    ++g_GfxDeviceStats.m_Counters.renderTextureChanges;
}
