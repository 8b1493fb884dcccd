#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/ProfilerManager.h"

#include <algorithm>
#include <atomic>
#include <bit>

// From the description to surfaces, and back.

/// By which numbers shaders find the surfaces.
struct RenderTexture::SurfaceTextureIDs
{
    TextureID color = kNoTextureID;
    TextureID resolvedColor = kNoTextureID;
    TextureID depth = kNoTextureID;
    TextureID resolvedDepth = kNoTextureID;
    bool canBindSamples = false; ///< a texture with samples needs no second surface for them to be brought together
};

static void CountRenderTextures(int64_t count, int64_t bytes)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    if (!profiler)
        return;
    const auto add = [profiler](MemoryCounter counter, int64_t difference)
    {
        std::atomic_ref(profiler->GetCounters().GetMemoryCounter(counter).value)
            .fetch_add(uint64_t(difference), std::memory_order_relaxed);
    };
    add(kRenderTexturesCount, count);
    add(kRenderTexturesBytes, bytes);
}

/// What the device could not make, though it was to. With a render thread that may turn out later.
static bool HasFailed(const RenderSurfaceBase* surface, uint32_t wantedFlags)
{
    return !surface || ((surface->flags & ~wantedFlags) & kSurfaceCreateFailed);
}

bool RenderTexture::HasDepthTexture(const SurfaceFormats& formats, bool canBindSamples) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (formats.depth == kFormatNone || m_Desc.HasFlag(kRTFlagExposeDepth))
        return formats.depth != kFormatNone;
    if (!caps.m_HasDepthStencilTextures)
        return false;
    const bool hasLooseSamples = formats.samples >= 2 && !caps.m_HasMultiSampleResolveDepth;
    switch (m_Desc.dimension)
    {
    case kTexDim2D:
        if (hasLooseSamples)
            return false;
        break;
    case kTexDim2DArray:
        if (hasLooseSamples && (m_Desc.vrUsage == 0 || !canBindSamples))
            return false;
        break;
    default:
        return false;
    }
    return !caps.IsFormatSupported(formats.depth, kUsageRender) || caps.IsFormatSupported(formats.depth, kUsageSample);
}

RenderTexture::SurfaceTextureIDs RenderTexture::ChooseTextureIDs(const SurfaceFormats& formats, bool isDepthOnly)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool hasSamples = formats.samples >= 2;
    const bool bindsMS = m_Desc.HasFlag(kRTFlagBindMS);
    SurfaceTextureIDs ids;
    ids.canBindSamples =
        hasSamples && (bindsMS || (m_Desc.dimension == kTexDim2DArray ? caps.m_HasMultiSampledMultiview
                                                                      : caps.m_HasMultiSampleAutoResolve));
    const bool resolvesDepth = hasSamples && caps.m_HasMultiSampleResolveDepth && !ids.canBindSamples;
    m_UsesSecondaryTexID = false;
    if (isDepthOnly)
    {
        if (!hasSamples || bindsMS || m_Desc.HasFlag(kRTFlagBindDepthMS))
            ids.depth = GetTextureID();
        else if (caps.m_HasMultiSampleResolveDepth)
            (resolvesDepth ? ids.resolvedDepth : ids.depth) = GetTextureID();
        return ids;
    }
    (hasSamples && !ids.canBindSamples ? ids.resolvedColor : ids.color) = GetTextureID();
    m_UsesSecondaryTexID = HasDepthTexture(formats, ids.canBindSamples);
    if (m_UsesSecondaryTexID)
        (resolvesDepth ? ids.resolvedDepth : ids.depth) = m_SecondaryTexID;
    return ids;
}

bool RenderTexture::CreateSurfaces(const RenderSurfaceBase* sharedColor, const RenderSurfaceBase* sharedDepth,
                                   bool validates)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (IsCreated())
        return true;
    if (!device || (validates && !ValidateDesc(m_Desc, this)))
        return false;

    const GraphicsCaps& caps = GetGraphicsCaps();
    const SurfaceFormats formats = ComputeSamplesAndFormats(m_Desc, this);
    const bool hasSamples = formats.samples >= 2;
    const bool hasDepth = formats.depth != kFormatNone;
    const bool isDepthOnly = formats.color == kFormatNone && IsDepthFormat(formats.depth);
    const bool isSRGB =
        m_Desc.HasFlag(kRTFlagSRGB) && GetActiveColorSpace() == kLinearColorSpace && !IsIEEE754Format(formats.color);
    const bool isPowerOfTwo =
        std::has_single_bit(uint32_t(m_Desc.width)) && std::has_single_bit(uint32_t(m_Desc.height));
    const bool hasMipMaps =
        !hasSamples && m_Desc.HasFlag(kRTFlagMipMap) && (isPowerOfTwo || caps.m_NPOTSupport == kNPOTFull);
    const bool bindsMS = m_Desc.HasFlag(kRTFlagBindMS);
    const SurfaceTextureIDs ids = ChooseTextureIDs(formats, isDepthOnly);
    const auto flag = [](uint32_t bit, bool isSet) { return isSet ? bit : 0; };
    const auto isMemoryless = [&](RenderTextureMemoryless surface)
    { return (m_Desc.memorylessMode & (hasSamples ? kRTMemorylessMSAA : surface)) != 0; };

    RenderSurfaceDesc desc;
    desc.width = m_Desc.width;
    desc.height = m_Desc.height;
    desc.depth = m_Desc.dimension == kTexDim2D || m_Desc.dimension == kTexDimCube ? 1 : m_Desc.volumeDepth;
    desc.samples = formats.samples;
    desc.mipCount = m_Desc.mipCount;
    desc.dimension = m_Desc.dimension;
    const uint32_t commonFlags = flag(kSurfaceCreateDynamicallyScaled, GetUseDynamicScale()) |
                                 flag(kSurfaceCreateMultiview, m_Desc.vrUsage != 0) |
                                 flag(kSurfaceCreateNeverFlip, !m_Desc.HasFlag(kRTFlagAllowVerticalFlip));
    const auto create = [&](TextureID id, const RenderSurfaceBase* shared, RenderSurfaceHandle source, bool isColor)
    {
        desc.textureID = id;
        if (shared && !(shared->flags & kSurfaceCreateFailed))
            return device->CloneRenderSurface(*shared, id);
        return isColor ? device->CreateRenderColorSurface(desc, source)
                       : device->CreateRenderDepthSurface(desc, source);
    };
    const auto createResolved = [&](TextureID id, RenderSurfaceHandle source)
    {
        desc.samples = 1;
        source->resolveSurface = create(id, nullptr, source, source->isColor);
        desc.samples = formats.samples;
        return source->resolveSurface;
    };

    // A depth-only texture has a colour surface as well, with nothing behind it.
    desc.format = isDepthOnly ? kFormatRGBA8_UNorm : formats.color;
    const uint32_t colorFlags = desc.flags =
        commonFlags | flag(kSurfaceCreateMipmap, hasMipMaps) | flag(kSurfaceCreateSRGB, isSRGB) |
        flag(kSurfaceCreateRandomWrite, GetEnableRandomWrite()) | flag(kSurfaceCreateFailed, isDepthOnly) |
        flag(kSurfaceCreateAutoGenerateMips, m_Desc.HasFlag(kRTFlagAutoGenerateMips)) |
        flag(kSurfaceCreateStorageFromXR, m_AllocateColorWithVRDevice) |
        flag(kSurfaceCreateMemoryless, isMemoryless(kRTMemorylessColor)) | flag(kSurfaceCreateNeverResolve, bindsMS);
    m_ColorSurface = create(ids.color, sharedColor, nullptr, true);
    if (ids.resolvedColor != kNoTextureID && !m_Desc.HasFlag(kRTFlagNoResolvedColorSurface))
        m_ResolvedColorSurface = createResolved(ids.resolvedColor, m_ColorSurface);
    if (hasSamples && !caps.m_UVStartsAtBottom)
        m_FlipState = true;

    m_BindDepthMS = bindsMS || (hasSamples && m_Desc.HasFlag(kRTFlagExposeDepth));
    desc.format = formats.depth;
    desc.mipCount = -1;
    const uint32_t depthFlags = desc.flags =
        commonFlags | flag(kSurfaceCreateShadowMap, m_Desc.shadowSamplingMode != kShadowSamplingNone) |
        flag(kSurfaceCreateFailed, !hasDepth) |
        flag(kSurfaceCreateStorageFromXR, m_AllocateDepthWithVRDevice && m_Desc.vrUsage != 0) |
        flag(kSurfaceCreateMemoryless, isMemoryless(kRTMemorylessDepth)) |
        flag(kSurfaceCreateNeverResolve, m_BindDepthMS) |
        flag(kSurfaceCreateFormatViews, m_Desc.stencilFormat != kFormatNone);
    m_DepthSurface = create(ids.depth, sharedDepth, nullptr, false);
    if (hasDepth && hasSamples && !ids.canBindSamples && !m_Desc.HasFlag(kRTFlagBindDepthMS) &&
        caps.m_HasMultiSampleResolveDepth)
        m_ResolvedDepthSurface = createResolved(ids.resolvedDepth, m_DepthSurface);

    if ((formats.color == kFormatNone && !isDepthOnly) || HasFailed(m_ColorSurface, colorFlags) ||
        HasFailed(m_DepthSurface, depthFlags))
    {
        LogErrorObject(GetInstanceID(), "RenderTexture.Create failed");
        CountRenderTextures(1, int64_t(GetGPUMemorySize())); // DestroySurfaces takes them off again
        DestroySurfaces();
        return false;
    }
    CreateStencilView(*device);
    RegisterSurfaces(*device);
    m_ColorSpace = isSRGB;
    UpdateTexelSizeAndMipCount(hasMipMaps);
    ApplySettings();
    ReportObjectChanged(this);
    return true;
}

void RenderTexture::CreateStencilView(GfxDevice& device)
{
    if (m_Desc.stencilFormat == kFormatNone || m_DepthSurface->textureID == kNoTextureID ||
        !IsStencilFormat(m_DepthSurface->format))
        return;
    if (m_StencilTexID == kNoTextureID)
        m_StencilTexID = CreateTextureID();
    if (!device.CreateRenderSurfaceViewFromHandle(m_StencilTexID, m_DepthSurface, m_Desc.stencilFormat))
    {
        FreeTextureID(m_StencilTexID);
        m_StencilTexID = kNoTextureID;
    }
}

void RenderTexture::RegisterSurfaces(GfxDevice& device)
{
    CountRenderTextures(1, int64_t(GetGPUMemorySize()));
    RegisterTextureID();
    if (m_UsesSecondaryTexID)
        RegisterTextureID(m_SecondaryTexID);
    if (m_StencilTexID != kNoTextureID)
        RegisterTextureID(m_StencilTexID);
    ForEachSurface([&](RenderSurfaceHandle surface) { device.SetRenderSurfaceName(surface, GetName()); });
    RenderSurfaceRegistry::Register(m_ColorSurface, this);
    RenderSurfaceRegistry::Register(m_DepthSurface, this);
}

template <class Function>
void RenderTexture::ForEachSurface(Function function) const
{
    for (RenderSurfaceHandle surface : {m_ColorSurface, m_ResolvedColorSurface, m_DepthSurface, m_ResolvedDepthSurface})
        if (surface)
            function(surface);
}

void RenderTexture::DestroySurfaces()
{
    if (!IsCreated())
        return;
    GfxDevice* device = GetGfxDevice();
    CountRenderTextures(-1, -int64_t(GetGPUMemorySize()));
    RenderSurfaceRegistry::Unregister(m_ColorSurface);
    RenderSurfaceRegistry::Unregister(m_DepthSurface);
    if (m_StencilTexID != kNoTextureID)
        device->ReleaseRenderSurfaceView(m_StencilTexID, m_DepthSurface);
    for (RenderSurfaceHandle* surface :
         {&m_ColorSurface, &m_ResolvedColorSurface, &m_DepthSurface, &m_ResolvedDepthSurface})
        if (*surface)
        {
            Camera::OnRenderSurfaceReleased(*surface, this);
            device->DestroyRenderSurface(*surface);
        }
}

void RenderTexture::Release()
{
    if (!IsCreated())
        return;
    ActivateBackBufferIfBound();
    DestroySurfaces();
}

void RenderTexture::ActivateBackBufferIfBound()
{
    GfxDevice& device = *GetGfxDevice();
    RenderSurfaceHandle colors[kMaxSupportedRenderTargets] = {};
    RenderSurfaceHandle depth = nullptr;
    device.GetActiveRenderSurfaces(colors, &depth);
    bool isColorBound = false;
    bool isDepthBound = false;
    ForEachSurface(
        [&](RenderSurfaceHandle surface)
        {
            isColorBound |= std::find(std::begin(colors), std::end(colors), surface) != std::end(colors);
            isDepthBound |= depth == surface;
        });

    if (GetActive() == this)
        LogWarningObject(GetInstanceID(), "Releasing render texture that is set to be RenderTexture.active!");
    else if (isColorBound)
        LogWarningObject(GetInstanceID(),
                         "Releasing render texture that has a target bound as an active color surface!");
    else if (isDepthBound)
        LogWarningObject(GetInstanceID(),
                         "Releasing render texture that has a target bound as an active depth surface!");
    else
        return;
    SetActive(nullptr, 0, -1, 0, 0);
}

void RenderTexture::ReleaseAll(bool onlySRGBCapable)
{
    SetActive(nullptr, 0, -1, 0, 0);
    for (RenderTexture& texture : s_RenderTextures)
    {
        const GraphicsFormat format = texture.GetColorFormat();
        if (!onlySRGBCapable || GetLinearFormat(format) != GetSRGBFormat(format))
            texture.Release();
    }
}

uint64_t RenderTexture::GetGPUMemorySize() const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const uint64_t pixels = uint64_t(m_Desc.width) * m_Desc.height;
    const uint64_t colorSize = pixels * GetBlockSize(GetColorFormat());
    const uint64_t depthSize = pixels * GetBlockSize(GetDepthStencilFormat());
    const auto hasMemory = [&](const RenderSurfaceBase* surface)
    {
        const bool staysOnChip = surface && (surface->flags & kSurfaceCreateMemoryless) &&
                                 (surface->samples > 1 ? caps.m_HasMemorylessMSAA : caps.m_HasMemorylessTargets);
        return surface && !(surface->flags & kSurfaceCreateFailed) && !staysOnChip;
    };

    uint64_t size = 0;
    if (hasMemory(m_ColorSurface))
        size = colorSize * GetSliceCount();
    if (m_Desc.HasFlag(kRTFlagMipMap))
        size += size / 3;
    if (hasMemory(m_DepthSurface))
        size += depthSize;
    size *= std::max(m_Desc.antiAliasing, 1);
    return size + (m_ResolvedColorSurface ? colorSize : 0) + (m_ResolvedDepthSurface ? depthSize : 0);
}
