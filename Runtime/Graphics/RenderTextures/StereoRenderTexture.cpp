#include "Runtime/Graphics/RenderTextures/StereoRenderTexture.h"

#include "Runtime/Camera/StereoView.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Logging/LogEntry.h"

#include <utility>

static bool HasTextureForEachEye(uint32_t vrUsage)
{
    const StereoView view = GetStereoView();
    return vrUsage == kVRUsageOneEye ||
           (vrUsage == kVRUsageDeviceSpecific && view.drawsStereo && !view.hasBothEyesInOneTexture);
}

void StereoRenderTexture::Allocate(const RenderTextureDesc& desc)
{
    if (m_IsAllocated)
    {
        LogError("StereoRenderTexture already allocated.");
        return;
    }
    m_IsAllocated = true;
    m_Left = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (HasTextureForEachEye(desc.vrUsage))
        m_Right = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
}

void StereoRenderTexture::Release()
{
    if (m_IsAllocated)
        ReleaseIfAllocated();
    else
        LogError("Can't release a temp StereoRenderTexture that is not allocated.");
}

void StereoRenderTexture::ReleaseIfAllocated()
{
    if (!std::exchange(m_IsAllocated, false))
        return;
    RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(m_Left, nullptr));
    RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(m_Right, nullptr));
}
