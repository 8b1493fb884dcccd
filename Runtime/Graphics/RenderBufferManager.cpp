#include "Runtime/Graphics/RenderBufferManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <bit>

namespace
{
Mutex s_ReleasedMutex;
dynamic_array<GfxBuffer*> s_Released{kMemGfxDevice}; // guarded by the mutex

void DeleteBuffer(GfxDevice& device, GfxBuffer* buffer)
{
    const GfxBufferID id = buffer->GetDesc().id;
    device.DeleteBuffer(buffer);
    FreeGfxResourceID(id);
}

void DeleteReleasedBuffers()
{
    GfxDevice* device = GetGfxDeviceThreadLocal();
    if (!device)
        return;
    const Mutex::AutoLock lock(s_ReleasedMutex);
    for (GfxBuffer* buffer : s_Released)
        DeleteBuffer(*device, buffer);
    s_Released.clear_dealloc();
}
} // namespace

void RenderBufferManager::Initialize()
{
    s_Instance = NewWithLabel<RenderBufferManager>(kMemTexture);
}

void RenderBufferManager::Shutdown()
{
    if (!s_Instance)
        return;
    for (const FreeBuffer& free : s_Instance->m_FreeBuffers)
        ReleaseGraphicsBufferDeferred(free.buffer);
    DeleteReleasedBuffers();
    DeleteWithLabel(s_Instance, kMemTexture);
    s_Instance = nullptr;
}

// --- Render textures ---

/// Replaces sizes below 1 by a part of the present camera's: -2 is half of it, -4 a quarter. Returns false without a
/// camera.
static bool ResolveCameraSize(RenderTextureDesc& desc)
{
    if (desc.width >= 1 && desc.height >= 1)
        return true;
    Camera* camera = GetRenderManagerPtr() ? GetRenderManager().GetCurrentCamera() : nullptr;
    if (!camera || desc.dimension == kTexDimCube)
        return false;
    const RectInt rect = camera->GetPixelRectInt();
    desc.width = desc.width < 0 ? rect.width / -desc.width : rect.width;
    desc.height = desc.height < 0 ? rect.height / -desc.height : rect.height;
    return true;
}

/// Makes one slice of two in textures that are like the eyes'. While a camera draws one eye after the other, shaders
/// read no slices.
static void FitToSingleEye(RenderTextureDesc& desc)
{
    if (!desc.HasFlag(kRTFlagEyeTexture) || desc.dimension != kTexDim2DArray)
        return;
    const Camera* const camera = GetRenderManagerPtr() ? GetRenderManager().GetCurrentCamera() : nullptr;
    if (!camera || !camera->IsRendering() || !camera->GetStereoEnabled() ||
        camera->GetSinglePassStereoMode() != kSinglePassStereoNone)
        return;
    desc.dimension = kTexDim2D;
    desc.volumeDepth = 1;
    desc.vrUsage = kVRUsageOneEye;
}

RenderTexture* RenderBufferManager::GetTempBufferFromDesc(RenderTextureDesc desc)
{
    AssertMainThread();
    const auto setFlag = [&desc](RenderTextureFlags flag, bool isSet)
    { desc.flags = isSet ? desc.flags | flag : desc.flags & ~flag; };
    if (!ResolveCameraSize(desc) || desc.volumeDepth < 1)
        return nullptr;
    FitToSingleEye(desc);
    if (desc.dimension == kTexDimCube && (desc.width != desc.height || !std::has_single_bit(uint32_t(desc.width))))
        return nullptr;
    // Textures are found again by their descriptions, which have these flags set in this way.
    setFlag(kRTFlagSRGB, IsSRGBFormat(desc.colorFormat));
    setFlag(kRTFlagDynamicallyScalable,
            desc.HasFlag(kRTFlagDynamicallyScalable) && GetGraphicsCaps().m_HasDynamicResolution);
    RenderTexture::SanitizeDesc(desc);
    const bool isValid = RenderTexture::ValidateDesc(desc, nullptr);

    RenderTexture* texture = TakeFreeTexture(desc);
    if (!texture)
        texture = MakeTexture(desc);
    // What a script has asked for gets its surfaces later, since the script may still change it. Even a texture that
    // was used before may need new ones, after the device has lost its memory.
    if (isValid && !desc.HasFlag(kRTFlagCreatedFromScript))
        texture->CreateSurfaces(nullptr, nullptr, false);
    texture->m_TemporaryState = RenderTexture::kLentTemporary;
    texture->m_TextureSettings.Reset();
    texture->m_TextureSettings.SetWrapMode(kTexWrapClamp);
    texture->m_TextureSettings.m_Aniso = 0;
    texture->ApplySettings();
    if (!desc.HasFlag(kRTFlagNoAttachmentHints))
        texture->SetSurfaceAttachmentHints(
            kRTSurfaceColor | kRTSurfaceResolvedColor | kRTSurfaceDepth | kRTSurfaceResolvedDepth, 0, 1, false, 1.0F);
    return texture;
}

RenderTexture* RenderBufferManager::GetTempBuffer(int32_t width, int32_t height, GraphicsFormat depthStencilFormat,
                                                  GraphicsFormat colorFormat, int32_t antiAliasing)
{
    RenderTextureDesc desc;
    desc.width = width;
    desc.height = height;
    desc.depthStencilFormat = depthStencilFormat;
    desc.colorFormat = colorFormat;
    desc.antiAliasing = antiAliasing;
    return GetTempBufferFromDesc(desc);
}

RenderTexture* RenderBufferManager::TakeFreeTexture(const RenderTextureDesc& desc)
{
    for (size_t i = m_FreeTextures.size(); i-- > 0;)
    {
        RenderTexture* texture = m_FreeTextures[i].texture;
        if (!(texture->GetDescriptor() == desc)) // a script may have changed it since it came back
            continue;
        m_FreeTextures.erase(m_FreeTextures.begin() + i);
        if (desc.HasFlag(kRTFlagCreatedFromScript) && !texture->IsBoundAsRenderTarget())
            texture->DiscardContents();
        texture->SetTexelHeightSign(true);
        return texture;
    }
    return nullptr;
}

RenderTexture* RenderBufferManager::MakeTexture(const RenderTextureDesc& desc)
{
    auto* texture = CreateEngineObject<RenderTexture>(kHiddenAndNeverSaved | kHideFlagIsResetting);
    ++m_CreatedCount;
    texture->SetName(core::Format("TempBuffer %d %ix%i", m_CreatedCount, desc.width, desc.height).c_str());
    texture->SetRenderTextureDesc(desc);
    return texture;
}

void RenderBufferManager::ReleaseTempBuffer(RenderTexture* texture)
{
    AssertMainThread();
    if (!texture)
        return;
    if (texture->m_TemporaryState == RenderTexture::kNotTemporary)
    {
        LogErrorObject(texture->GetInstanceID(),
                       "Attempting to release a non-temporary RenderTexture as a temporary texture.");
        return;
    }
    if (texture->m_TemporaryState == RenderTexture::kFreeTemporary)
        ForgetTexture(*texture);
    m_FreeTextures.push_back({texture, m_CollectionCount});
    texture->m_TemporaryState = RenderTexture::kFreeTemporary;
    texture->SetSurfaceUseHint(false);
}

void RenderBufferManager::ForgetTexture(const RenderTexture& texture)
{
    const auto found = std::find_if(m_FreeTextures.begin(), m_FreeTextures.end(),
                                    [&](const FreeTexture& free) { return free.texture == &texture; });
    if (found != m_FreeTextures.end())
        m_FreeTextures.erase(found);
}

// --- Buffers ---

GfxBuffer* RenderBufferManager::TakeFreeBuffer(size_t size, uint32_t target, uint32_t stride)
{
    const Mutex::AutoLock lock(m_BufferMutex);
    for (size_t i = m_FreeBuffers.size(); i-- > 0;)
    {
        GfxBuffer* buffer = m_FreeBuffers[i].buffer;
        const GfxBufferDesc& desc = buffer->GetDesc();
        bool isCompleted = false;
        if (desc.size != size || desc.target != target || desc.stride != stride || buffer->IsBusy(isCompleted))
            continue;
        m_FreeBuffers.erase(m_FreeBuffers.begin() + i);
        return buffer;
    }
    return nullptr;
}

GfxBuffer* RenderBufferManager::GetTempGraphicsBuffer(size_t size, uint32_t target, uint32_t stride)
{
    if (GfxBuffer* buffer = TakeFreeBuffer(size, target, stride))
        return buffer;
    GfxBufferDesc desc;
    desc.size = size;
    desc.target = target;
    desc.stride = stride;
    desc.mode = !(target & kGfxBufferComputeMask) ? kGfxBufferModeDiscard
                : target & kGfxBufferStructured   ? kGfxBufferModeInPlace
                                                  : kGfxBufferModeImmutable;
    desc.id = AllocateGfxResourceID();
    return GetGfxDevice()->CreateAndInitBuffer(desc, nullptr);
}

void RenderBufferManager::ReleaseTempGraphicsBuffer(GfxBuffer* buffer)
{
    const Mutex::AutoLock lock(m_BufferMutex);
    m_FreeBuffers.push_back({buffer, m_CollectionCount});
}

void RenderBufferManager::ReleaseGraphicsBufferDeferred(GfxBuffer* buffer)
{
    if (!buffer)
        return;
    // The render thread has a device, too, but what the main thread has recorded may still draw the buffer there.
    if (GfxDevice* device = CurrentThread::IsMainThread() ? GetGfxDeviceThreadLocal() : nullptr)
        return DeleteBuffer(*device, buffer);
    const Mutex::AutoLock lock(s_ReleasedMutex);
    s_Released.push_back(buffer);
}

// --- What nobody wants ---

void RenderBufferManager::GarbageCollect(uint32_t maximumAge)
{
    ++m_CollectionCount;
    const auto isOld = [&](const auto& free) { return m_CollectionCount - free.releasedIn > maximumAge; };

    // The oldest stand in front.
    while (!m_FreeTextures.empty() && isOld(m_FreeTextures.front()))
        DeleteObjectInternal(m_FreeTextures.front().texture); // and so it leaves the array
    DeleteReleasedBuffers();
    const Mutex::AutoLock lock(m_BufferMutex);
    GfxDevice* device = GetUncheckedGfxDevice();
    const auto young = std::find_if_not(m_FreeBuffers.begin(), m_FreeBuffers.end(), isOld);
    std::for_each(m_FreeBuffers.begin(), young, [&](const FreeBuffer& free) { DeleteBuffer(*device, free.buffer); });
    m_FreeBuffers.erase(m_FreeBuffers.begin(), young);
}

void RenderBufferManager::Cleanup()
{
    GarbageCollect(0);
    dynamic_array<RenderTexture*> lent(kMemTempAlloc);
    for (RenderTexture& texture : RenderTexture::s_RenderTextures)
        if (texture.m_TemporaryState == RenderTexture::kLentTemporary)
            lent.push_back(&texture);
    for (RenderTexture* texture : lent)
        DeleteObjectInternal(texture);
}
