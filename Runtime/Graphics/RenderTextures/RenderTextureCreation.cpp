/*
 * Makes the device surfaces that a description asks for, and destroys them again. CreateSurfaces
 * validates the description, lets ChooseTextureIDs decide which surfaces shaders read, builds up
 * to four surfaces with a RenderSurfaceBuilder, and registers them only if all went well. Release
 * moves the device to the back buffer if the texture is still bound, then calls DestroySurfaces.
 * The profiler's totals balance only if GetGPUMemorySize gives the same number at creation and at
 * destruction, so the size and formats in m_Desc must not change in between.
 */
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceBuilder.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerManager.h"

#include <algorithm>
#include <atomic>

// These lead from the description to surfaces, and back.

/// The numbers by which shaders find the surfaces.
struct RenderTexture::SurfaceTextureIDs
{
    // A surface whose ID stays kNoTextureID can still be made and drawn into; shaders just have no
    // number for it.
    TextureID color = kNoTextureID;
    TextureID resolvedColor = kNoTextureID;
    TextureID depth = kNoTextureID;
    TextureID resolvedDepth = kNoTextureID;
    bool canBindSamples = false; ///< a texture with samples needs no second surface for them to be brought together
};

// Negative numbers take textures off the totals again. Without a ProfilerManager nothing is
// counted.
static void CountRenderTextures(int64_t count, int64_t bytes)
{
    ProfilerManager* profiler = ProfilerManager::Get();
    if (!profiler)
        return;
    const auto add = [profiler](MemoryCounter counter, int64_t difference)
    {
        // The counter is unsigned: -1 becomes 2^64 - 1, and adding that wraps round to one less.
        // Relaxed order will do, as the sums need atomic additions but order no other memory.
        std::atomic_ref(profiler->GetCounters().GetMemoryCounter(counter).value)
            .fetch_add(uint64_t(difference), std::memory_order_relaxed);
    };
    add(kRenderTexturesCount, count);
    add(kRenderTexturesBytes, bytes);
}

// Tells whether depth gets a texture of its own beside the colour. kRTFlagExposeDepth skips the
// questions to the device, but without a depth format the answer is still no.
bool RenderTexture::HasDepthTexture(const SurfaceFormats& formats, bool canBindSamples) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (formats.depth == kFormatNone || m_Desc.HasFlag(kRTFlagExposeDepth))
        return formats.depth != kFormatNone;
    if (!caps.m_HasDepthStencilTextures)
        return false;
    // True for 4 samples on a device that cannot resolve depth. That rules out plain 2D textures;
    // arrays still pass if they are for VR and their samples can be bound.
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
    // Refuses just those formats that can be rendered but not sampled.
    return !caps.IsFormatSupported(formats.depth, kUsageRender) || caps.IsFormatSupported(formats.depth, kUsageSample);
}

// Gives the main ID to the colour that shaders read and the secondary ID to depth. With 1 sample
// these are color and depth. With 4 samples that cannot be bound, on a device that resolves depth,
// they are resolvedColor and resolvedDepth. Also sets m_UsesSecondaryTexID, which RegisterSurfaces
// relies on.
RenderTexture::SurfaceTextureIDs RenderTexture::ChooseTextureIDs(const SurfaceFormats& formats, bool isDepthOnly)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool hasSamples = formats.samples >= 2;
    const bool bindsMS = m_Desc.HasFlag(kRTFlagBindMS);
    SurfaceTextureIDs ids;
    // Arrays depend on another capability than the rest; kRTFlagBindMS settles it for both. With a
    // single sample this is false.
    ids.canBindSamples =
        hasSamples && (bindsMS || (m_Desc.dimension == kTexDim2DArray ? caps.m_HasMultiSampledMultiview
                                                                      : caps.m_HasMultiSampleAutoResolve));
    const bool resolvesDepth = hasSamples && caps.m_HasMultiSampleResolveDepth && !ids.canBindSamples;
    m_UsesSecondaryTexID = false;
    if (isDepthOnly)
    {
        // Without colour, depth takes the main ID. If there are samples, no flag to bind them and
        // no way to resolve depth, every ID stays empty.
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

// Surfaces that exist already are kept, and the call succeeds without looking at the description
// again.
bool RenderTexture::CreateSurfaces(const RenderSurfaceBase* sharedColor, const RenderSurfaceBase* sharedDepth,
                                   bool validates)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (IsCreated())
        return true;
    if (!device)
        return false;
    if (validates && !ValidateDesc(m_Desc, this))
    {
        // Remembers what was refused until an attempt gets past the validation.
        m_RefusedDesc = m_Desc;
        return false;
    }
    m_RefusedDesc.reset();

    const GraphicsCaps& caps = GetGraphicsCaps();
    const SurfaceFormats formats = ComputeSamplesAndFormats(m_Desc, this);
    const bool hasSamples = formats.samples >= 2;
    RenderSurfaceBuilder builder(*device, *this, formats);
    const SurfaceTextureIDs ids = ChooseTextureIDs(formats, builder.IsDepthOnly());
    m_ColorSurface = builder.MakeColor(ids.color, sharedColor, m_AllocateColorWithVRDevice);
    // Comes after the colour surface, which MakeResolved takes as its source. Failures are not
    // checked at each step but once, by HasFailed.
    if (ids.resolvedColor != kNoTextureID && !m_Desc.HasFlag(kRTFlagNoResolvedColorSurface))
        m_ResolvedColorSurface = builder.MakeResolved(ids.resolvedColor, m_ColorSurface);
    if (hasSamples && !caps.m_UVStartsAtBottom)
        m_FlipState = true;

    m_BindDepthMS = m_Desc.HasFlag(kRTFlagBindMS) || (hasSamples && m_Desc.HasFlag(kRTFlagExposeDepth));
    m_DepthSurface = builder.MakeDepth(ids.depth, sharedDepth, m_AllocateDepthWithVRDevice, m_BindDepthMS);
    // The ID may be kNoTextureID here, as this condition does not ask HasDepthTexture; the
    // resolved surface is made all the same.
    if (formats.depth != kFormatNone && hasSamples && !ids.canBindSamples && !m_Desc.HasFlag(kRTFlagBindDepthMS) &&
        caps.m_HasMultiSampleResolveDepth)
        m_ResolvedDepthSurface = builder.MakeResolved(ids.resolvedDepth, m_DepthSurface);

    if (builder.HasFailed())
    {
        LogErrorObject(GetInstanceID(), "RenderTexture.Create failed");
        CountRenderTextures(1, int64_t(GetGPUMemorySize())); // DestroySurfaces takes them off again
        DestroySurfaces();
        return false;
    }
    // Comes before RegisterSurfaces, which registers m_StencilTexID if there is one.
    CreateStencilView(*device);
    RegisterSurfaces(*device);
    m_ColorSpace = builder.IsSRGB();
    UpdateTexelSizeAndMipCount(builder.HasMipMaps());
    ApplySettings();
    ReportObjectChanged(this);
    return true;
}

// Lets shaders read the stencil through a view of the depth surface. The view is optional: if the
// device refuses it, the ID is freed and the creation still succeeds.
void RenderTexture::CreateStencilView(GfxDevice& device)
{
    if (m_Desc.stencilFormat == kFormatNone || m_DepthSurface->textureID == kNoTextureID ||
        !IsStencilFormat(m_DepthSurface->format))
        return;
    // An ID that is there from before is used again.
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
    // Only these two surfaces can lead Find to the texture. DestroySurfaces has to take out the
    // same two, or the registry would go on naming a texture for surfaces that are gone.
    RenderSurfaceRegistry::Register(m_ColorSurface, this);
    RenderSurfaceRegistry::Register(m_DepthSurface, this);
}

template <class Function>
void RenderTexture::ForEachSurface(Function function) const
{
    // The function gets copies of the handles, so it cannot change the members through them.
    for (RenderSurfaceHandle surface : {m_ColorSurface, m_ResolvedColorSurface, m_DepthSurface, m_ResolvedDepthSurface})
        if (surface)
            function(surface);
}

// Does not ask whether the texture is still bound; Release sees to that first.
void RenderTexture::DestroySurfaces()
{
    if (!IsCreated())
        return;
    GfxDevice* device = GetGfxDevice();
    // Counted while the surfaces exist, since GetGPUMemorySize looks at them.
    CountRenderTextures(-1, -int64_t(GetGPUMemorySize()));
    RenderSurfaceRegistry::Unregister(m_ColorSurface);
    RenderSurfaceRegistry::Unregister(m_DepthSurface);
    // The view belongs to the depth surface and so goes before it.
    if (m_StencilTexID != kNoTextureID)
        device->ReleaseRenderSurfaceView(m_StencilTexID, m_DepthSurface);
    // Runs over the addresses of the members, so that the device is given the members themselves
    // and not copies.
    for (RenderSurfaceHandle* surface :
         {&m_ColorSurface, &m_ResolvedColorSurface, &m_DepthSurface, &m_ResolvedDepthSurface})
        if (*surface)
        {
            // Cameras are told while the surface still exists.
            Camera::OnRenderSurfaceReleased(*surface, this);
            device->DestroyRenderSurface(*surface);
        }
}

void RenderTexture::Release()
{
    if (!IsCreated())
        return;
    // Otherwise the device would be left with destroyed surfaces as its targets. The switch may
    // also resolve this texture, which ResolveLeftTargets finds through registry entries that
    // DestroySurfaces removes.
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
            isColorBound |= contains(colors, surface);
            isDepthBound |= depth == surface;
        });

    // Gives one warning at most. GetActive misses a texture that is bound in a further colour
    // slot, or as depth beside another texture's colour, so the other two cases cover those.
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
    SetActive(nullptr);
}

void RenderTexture::ReleaseAll(bool onlySRGBCapable)
{
    // Done once in front, so that the textures below are no longer bound and Release need not warn
    // about them.
    SetActive(nullptr);
    for (RenderTexture& texture : s_RenderTextures)
    {
        const GraphicsFormat format = texture.GetColorFormat();
        // With onlySRGBCapable, formats whose linear and sRGB forms are the same keep their
        // surfaces.
        if (!onlySRGBCapable || GetLinearFormat(format) != GetSRGBFormat(format))
            texture.Release();
    }
}

// Works the size out from the description and does not ask the device. For 1024 x 1024 with 4
// bytes each for colour and depth, 4 samples, one slice, no mips and a resolved colour: (4 + 4)
// MiB * 4 + 4 MiB = 36 MiB.
uint64_t RenderTexture::GetGPUMemorySize() const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // Widened before the multiplication: 65536 * 65536 would not fit into 32 bits.
    const uint64_t pixels = uint64_t(m_Desc.width) * m_Desc.height;
    const uint64_t colorSize = pixels * GetBlockSize(GetColorFormat());
    const uint64_t depthSize = pixels * GetBlockSize(GetDepthStencilFormat());
    const auto hasMemory = [&](const RenderSurfaceBase* surface)
    {
        // The memoryless flag saves memory only where the device has the matching capability;
        // elsewhere the surface counts in full.
        const bool staysOnChip = surface && (surface->flags & kSurfaceCreateMemoryless) &&
                                 (surface->samples > 1 ? caps.m_HasMemorylessMSAA : caps.m_HasMemorylessTargets);
        return surface && !(surface->flags & kSurfaceCreateFailed) && !staysOnChip;
    };

    uint64_t size = 0;
    if (hasMemory(m_ColorSurface))
        size = colorSize * GetSliceCount();
    // Each level has a quarter of the pixels of the one above, and 1/4 + 1/16 + ... approaches
    // 1/3. Depth is added afterwards and so gets no such share.
    if (m_Desc.HasFlag(kRTFlagMipMap))
        size += size / 3;
    if (hasMemory(m_DepthSurface))
        size += depthSize;
    // At least 1, or a description with 0 samples would bring the size to nothing.
    size *= std::max(m_Desc.antiAliasing, 1);
    // Resolved surfaces have one sample a pixel, so they are added after the multiplication.
    return size + (m_ResolvedColorSurface ? colorSize : 0) + (m_ResolvedDepthSurface ? depthSize : 0);
}
