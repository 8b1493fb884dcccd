#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/MetalSurface.h"
#include "Platform/Metal/MetalSymbols.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Screens/HDROutputSettings.h"
#include "Runtime/System/SystemInfo.h"

#include <algorithm>
#include <tuple>
#include <utility>

QuarnDisplaySurfaceMTL::QuarnDisplaySurfaceMTL(MetalSurfaceHelper& helper) : m_Helper(helper) {}

static void DestroySurface(RenderSurfaceMetal* surface)
{
    if (!surface)
        return;
    const TextureID id = surface->textureID;
    GfxDeviceMetal& device = *GetMainMetalDevice();
    device.DestroyRenderSurfacePlatform(surface);
    device.DeallocRenderSurface(surface);
    FreeTextureID(id);
}

QuarnDisplaySurfaceMTL::~QuarnDisplaySurfaceMTL()
{
    const std::lock_guard lock(m_Mutex);
    if (GfxDeviceMetal* device = GetMainMetalDevice())
        device->ForgetDisplaySurface(*this);
    for (RenderSurfaceMetal* surface :
         {m_Color, m_DisplayColor, m_Depth, m_DisplayDepth, m_Drawn.surface, m_Finished.surface})
        DestroySurface(surface);
}

// --- Making it ---

bool QuarnDisplaySurfaceMTL::RecreateSurface(const MetalSurfaceParams& params)
{
    const std::lock_guard lock(m_Mutex);
    MetalSurfaceParams wanted = params;
    if (wanted.drawableSize == Host::Size{})
        wanted.drawableSize = wanted.size;
    const double largest = GetGraphicsCaps().m_MaxRenderTextureSize;
    for (Host::Size* size : {&wanted.drawableSize, &wanted.size})
        *size = {std::min(size->width, largest), std::min(size->height, largest)};
    const uint32_t width = uint32_t(wanted.size.width > 0 ? wanted.size.width : wanted.drawableSize.width);
    const uint32_t height = uint32_t(wanted.size.height > 0 ? wanted.size.height : wanted.drawableSize.height);
    if (width == 0 || height == 0 || wanted.drawableSize.width < 1 || wanted.drawableSize.height < 1)
        return false;

    const MetalSurfaceParams old = std::exchange(m_Params, wanted);
    const auto getSizes = [](const MetalSurfaceParams& p)
    { return std::tuple(p.drawableSize.width, p.drawableSize.height); };
    const auto getColors = [](const MetalSurfaceParams& p)
    { return std::tuple(p.isSRGB, p.isWideColor, p.isHDR, p.isHDR && p.hasTenBits); };
    const bool isNew = !m_Drawn.texture;
    const bool isResized = width != m_Width || height != m_Height;
    const bool hasNewLayer = isNew || getSizes(old) != getSizes(wanted) || getColors(old) != getColors(wanted);
    const bool hasNewColor = hasNewLayer || isResized || old.sampleCount != wanted.sampleCount;
    const bool hasNewDepth = isNew || getSizes(old) != getSizes(wanted) || isResized ||
                             old.sampleCount != wanted.sampleCount || old.hasDepth != wanted.hasDepth ||
                             old.hasMemorylessDepth != wanted.hasMemorylessDepth;
    if (isResized)
        PrintfConsole("Metal RecreateSurface[%p]: surface size %ux%u\n", static_cast<void*>(this),
                      uint32_t(wanted.drawableSize.width), uint32_t(wanted.drawableSize.height));
    m_Width = width;
    m_Height = height;
    if (hasNewLayer)
        ConfigureLayer();
    if (hasNewColor)
        CreateColorTargets();
    if (hasNewDepth)
        CreateDepthTexture();
    if (hasNewColor || hasNewDepth)
        RebuildRenderSurfaces();
    if (hasNewLayer || GetSurfaceHDROutputSettings(m_Helper).m_HDRModeChangeRequested)
        UpdateHDROutput();
    return hasNewColor || hasNewDepth;
}

Gpu::PixelFormat QuarnDisplaySurfaceMTL::GetBackbufferFormat() const
{
    if (m_Params.isHDR && GetOperatingSystemVersionNumber() >= kMacCatalina)
        return m_Params.hasTenBits ? Gpu::PixelFormat::RGB10A2Unorm : Gpu::PixelFormat::RGBA16Float;
    if (!m_Params.isHDR && m_Params.isWideColor)
        return Gpu::PixelFormat::RGBA16Float;
    return m_Params.isSRGB ? Gpu::PixelFormat::BGRA8Unorm_sRGB : Gpu::PixelFormat::BGRA8Unorm;
}

static Gpu::LayerColorSpace GetLayerColorSpace(const MetalSurfaceParams& params)
{
    using enum Gpu::LayerColorSpace;
    if (params.isHDR && !params.hasTenBits)
        return ExtendedLinearITUR_2020;
    if (params.isHDR)
        return GetOperatingSystemVersionNumber() >= kMacBigSur ? ITUR_2100_PQ : ITUR_2020_PQ_EOTF;
    if (params.isWideColor)
        return params.isSRGB ? ExtendedLinearSRGB : ExtendedSRGB;
    return SRGB;
}

void QuarnDisplaySurfaceMTL::SetDrawableSize(Host::Size size)
{
    const std::lock_guard lock(m_Mutex);
    m_Helper.layer->drawableSize = size;
}

/// Returns null when the card has no memory for it.
static Gpu::Ref<Gpu::Texture> NewWindowTexture(const Gpu::TextureDescriptor& descriptor, const char* label)
{
    Gpu::Ref<Gpu::Texture> texture = GetMetalDevice()->NewTexture(descriptor);
    if (texture)
        texture->label = label;
    else
        LogError("Metal: there is no memory for the window's %s of %ux%u with %u samples", label, descriptor.width,
                 descriptor.height, descriptor.sampleCount);
    return texture;
}

Gpu::Ref<Gpu::Texture> QuarnDisplaySurfaceMTL::CreateTarget(Gpu::PixelFormat format, uint32_t sampleCount,
                                                            const char* label) const
{
    Gpu::TextureDescriptor descriptor;
    descriptor.pixelFormat = format;
    descriptor.width = m_Width;
    descriptor.height = m_Height;
    descriptor.sampleCount = sampleCount;
    descriptor.usage = Gpu::kTextureUsageShaderRead | Gpu::kTextureUsageRenderTarget;
    if (sampleCount >= 2)
        descriptor.type = Gpu::TextureType::Type2DMultisample;
    if (sampleCount >= 2 || format == Gpu::PixelFormat::Depth32Float_Stencil8)
        descriptor.resourceOptions = Gpu::kStorageModePrivate;
    return NewWindowTexture(descriptor, label);
}

void QuarnDisplaySurfaceMTL::ConfigureLayer()
{
    Gpu::Layer& layer = *m_Helper.layer;
    layer.device = GetMetalDevice();
    layer.pixelFormat = GetBackbufferFormat();
    layer.colorSpace = GetLayerColorSpace(m_Params);
    layer.drawableSize = m_Params.drawableSize;
    layer.isFramebufferOnly = m_Params.isFramebufferOnly;

    m_SwappedFrames = 0;
    m_IsFrameReady = m_IsPresented = false;
    m_IsSynced = true;
    Gpu::TextureDescriptor descriptor;
    descriptor.pixelFormat = layer.pixelFormat;
    descriptor.width = uint32_t(m_Params.drawableSize.width);
    descriptor.height = uint32_t(m_Params.drawableSize.height);
    descriptor.usage = Gpu::kTextureUsageShaderRead | Gpu::kTextureUsageRenderTarget;
    for (Proxy* proxy : {&m_Drawn, &m_Finished})
    {
        proxy->texture = NewWindowTexture(descriptor, "DrawableProxy");
        if (proxy->texture && !s_DisplayLinkBlit)
            proxy->texture->SetPurgeableState(Gpu::PurgeableState::Empty);
    }
    ApplyQualityVSyncCount();
}

void QuarnDisplaySurfaceMTL::CreateColorTargets()
{
    m_OffscreenTarget = m_MultisampledTarget = {};
    if (HasImageOfOtherSize())
        m_OffscreenTarget = CreateTarget(GetBackbufferFormat(), 1, "targetColorRT");
    if (m_Params.sampleCount >= 2)
        m_MultisampledTarget = CreateTarget(GetBackbufferFormat(), m_Params.sampleCount, "targetAAColorRT");
    if (!m_MultisampledTarget)
        m_Params.sampleCount = 1; // rather rough edges than no image
}

void QuarnDisplaySurfaceMTL::CreateDepthTexture()
{
    m_DepthTexture = {};
    if (m_Params.hasDepth)
        m_DepthTexture = CreateTarget(Gpu::PixelFormat::Depth32Float_Stencil8, m_Params.sampleCount, "targetDepthRT");
}

// --- What the engine knows of it ---

bool QuarnDisplaySurfaceMTL::HasImageOfOtherSize() const
{
    return m_Width != uint32_t(m_Params.drawableSize.width) || m_Height != uint32_t(m_Params.drawableSize.height);
}

MetalSurfaceDescription QuarnDisplaySurfaceMTL::GetDrawableDescription() const
{
    return {uint32_t(m_Params.drawableSize.width), uint32_t(m_Params.drawableSize.height)};
}

MetalSurfaceDescription QuarnDisplaySurfaceMTL::GetImageDescription() const
{
    return {m_Width, m_Height, 1, m_Params.sampleCount};
}

static void UpdateSurface(RenderSurfaceMetal*& surface, bool isColor, const Gpu::Texture& texture,
                          const MetalSurfaceDescription& description)
{
    const TextureID id = surface && surface->textureID != kNoTextureID ? surface->textureID : CreateTextureID();
    surface = SetupSurfaceFromDescription(surface, isColor, kTexDim2D, id, texture.GetPixelFormat(), 0, description);
}

/// Makes or updates a surface that nothing is drawn into.
static void UpdateProxySurface(RenderSurfaceMetal*& surface, bool isColor, const MetalSurfaceDescription& description)
{
    if (!surface)
    {
        surface = AllocateProxySurface(isColor, description);
        return;
    }
    if (surface->textureID != kNoTextureID)
    {
        DeleteTextureRecord(surface->textureID);
        FreeTextureID(surface->textureID);
        surface->textureID = kNoTextureID;
    }
    MakeProxySurface(*surface, description);
}

void QuarnDisplaySurfaceMTL::UpdateColor(RenderSurfaceMetal*& surface, Gpu::Texture* texture,
                                         Gpu::Texture* resolveTexture, const MetalSurfaceDescription& description,
                                         bool isLinked)
{
    if (!texture)
        return UpdateProxySurface(surface, true, description);
    UpdateSurface(surface, true, *texture, description);
    surface->texture = texture;
    surface->resolveTexture = resolveTexture;
    surface->displaySurface = isLinked ? this : nullptr;
    SetTexturePair(surface->textureID, texture, resolveTexture);
}

void QuarnDisplaySurfaceMTL::RebuildRenderSurfaces()
{
    for (Proxy* proxy : {&m_Drawn, &m_Finished})
        UpdateColor(proxy->surface, proxy->texture, nullptr, GetDrawableDescription(), true);
    UpdateImageSurface();
    if (m_DepthTexture)
    {
        UpdateSurface(m_Depth, false, *m_DepthTexture, GetImageDescription());
        m_Depth->texture = m_Depth->stencilTexture = m_DepthTexture;
        SetTexturePair(m_Depth->textureID, m_DepthTexture, nullptr);
    }
    else
    {
        UpdateProxySurface(m_Depth, false, GetImageDescription());
    }
    UpdateProxySurface(m_DisplayDepth, false, GetDrawableDescription());
}

void QuarnDisplaySurfaceMTL::UpdateImageSurface()
{
    UpdateColor(m_DisplayColor, m_Drawn.texture, nullptr, GetDrawableDescription(), true);
    const bool isLinked = !HasImageOfOtherSize();
    Gpu::Texture* const pixels = isLinked ? m_Drawn.texture : m_OffscreenTarget;
    if (m_MultisampledTarget)
        UpdateColor(m_Color, m_MultisampledTarget, pixels, GetImageDescription(), isLinked);
    else
        UpdateColor(m_Color, pixels, nullptr, GetImageDescription(), isLinked);
}

// --- Colours beyond white ---

/// Describes the display as mastering displays are described: chromaticities in steps of 0.00002, luminances of 0.0001
/// nits.
static std::vector<uint8_t> GetHDR10DisplayInfo(const HDROutputSettings& output)
{
    std::vector<uint8_t> info;
    const auto append = [&](uint32_t value, int bytes)
    {
        while (bytes > 0)
            info.push_back(uint8_t(value >> --bytes * 8));
    };
    const DisplayChromacities& colors = output.m_DisplayChromacities;
    for (const Vector2f& color : {colors.green, colors.blue, colors.red, colors.white})
        for (const float value : {color.x, color.y})
            append(uint32_t(std::clamp(value * 100000.0F * 0.5F, 0.0F, 65535.0F)), 2);
    constexpr uint32_t kStepsPerNit = 10000;
    append(uint32_t(std::max(output.m_MaxToneMapLuminance, 0)) * kStepsPerNit, 4);
    append(uint32_t(std::max(output.m_MinToneMapLuminance, 0)) * kStepsPerNit, 4);
    return info;
}

void QuarnDisplaySurfaceMTL::UpdateHDROutput()
{
    constexpr uint32_t kRec2020 = 2, kHDR10 = 4;                                     // as scripts number the gamuts
    constexpr uint8_t kContentInfo[] = {2000 >> 8, 2000 & 255, 500 >> 8, 500 & 255}; // the brightest pixel and frame

    Gpu::Layer& layer = *m_Helper.layer;
    layer.wantsExtendedDynamicRangeContent = m_Params.isHDR;
    HDROutputSettings& output = GetSurfaceHDROutputSettings(m_Helper);
    output.m_Active = m_Params.isHDR;
    output.m_HDRModeChangeRequested = false;
    output.m_DisplayColorGamut = 0;
    output.m_GraphicsFormat = kFormatNone;
    const bool hasTenBits = layer.pixelFormat == Gpu::PixelFormat::RGB10A2Unorm;
    if (m_Params.isHDR && (hasTenBits || layer.pixelFormat == Gpu::PixelFormat::RGBA16Float))
    {
        output.m_DisplayColorGamut = hasTenBits ? kHDR10 : kRec2020;
        output.m_GraphicsFormat = GetGraphicsFormatFromMetal(layer.pixelFormat);
    }
    layer.displayInfo.clear();
    layer.contentInfo.clear();
    if (output.m_DisplayColorGamut != kHDR10 || !GetMetalSymbols().edrMetadata)
        return;
    layer.displayInfo = GetHDR10DisplayInfo(output);
    layer.contentInfo.assign(std::begin(kContentInfo), std::end(kContentInfo));
}

// --- Frames ---

void QuarnDisplaySurfaceMTL::PrepareBackbuffer()
{
    const std::lock_guard lock(m_Mutex);
    m_Drawable = {};
    if (m_Drawn.texture)
        UpdateImageSurface();
}

Gpu::Texture* QuarnDisplaySurfaceMTL::AcquireDrawableTexture()
{
    const std::lock_guard lock(m_Mutex);
    if (!m_Drawable)
        m_Drawable = m_Helper.layer->NextDrawable();
    return m_Drawable ? m_Drawable->GetTexture() : nullptr;
}

/// Draws the image in the window's size.
void QuarnDisplaySurfaceMTL::PresentOffscreenTarget()
{
    GfxDeviceMetal& device = *GetMainMetalDevice();
    Gpu::Texture* const target = s_DisplayLinkBlit ? m_Drawn.texture.Get() : AcquireDrawableTexture();
    if (target && m_Blitter.PrepareBlitter(target))
        m_Blitter.BlitTexture(&device, nullptr, m_OffscreenTarget, {.keepsAspect = m_Params.keepsAspect});
}

void QuarnDisplaySurfaceMTL::Present()
{
    const std::lock_guard lock(m_Mutex);
    if (!m_Drawn.texture)
        return;
    if (m_OffscreenTarget)
        PresentOffscreenTarget();
    Gpu::CommandBuffer* const commands = GetMainMetalDevice()->GetContext().GetCommandBuffer();
    const bool isStartingUp = m_SwappedFrames == 1 || m_SwappedFrames == 2;
    if (s_DisplayLinkBlit && (m_Helper.isInLiveResize || isStartingUp))
        m_Drawable = BlitToNextDrawable(m_Drawn.texture, commands);
    if (m_Drawable)
        commands->PresentDrawable(m_Drawable);
    m_IsPresented = true;
}

void QuarnDisplaySurfaceMTL::SwapDrawableProxies()
{
    const std::lock_guard lock(m_Mutex);
    m_Drawable = {};
    if (!std::exchange(m_IsPresented, false))
        return;
    std::swap(m_Drawn, m_Finished);
    ++m_SwappedFrames;
    m_IsFrameReady = true;
}

Gpu::Ref<Gpu::Drawable> QuarnDisplaySurfaceMTL::BlitToNextDrawable(Gpu::Texture* source, Gpu::CommandBuffer* commands)
{
    const Host::Size size = m_Helper.layer->drawableSize;
    if (size.width > source->GetWidth() || size.height > source->GetHeight())
        return {}; // the window grows: the next frame fits
    Gpu::Ref<Gpu::Drawable> drawable = m_Drawable ? m_Drawable : m_Helper.layer->NextDrawable();
    if (!drawable)
        return {};
    Gpu::Texture* const target = drawable->GetTexture();
    if (target->IsFramebufferOnly())
    {
        if (m_Blitter.PrepareBlitter(target))
            m_Blitter.BlitTexture(nullptr, commands, source);
        return drawable;
    }
    const Gpu::Ref<Gpu::BlitCommandEncoder> encoder = commands->NewBlitCommandEncoder();
    const Gpu::Extent shared = {std::min(source->GetWidth(), target->GetWidth()),
                                std::min(source->GetHeight(), target->GetHeight()), 1};
    encoder->Copy(source, 0, 0, {}, shared, target, 0, 0, {});
    encoder->EndEncoding();
    return drawable;
}

QuarnDisplaySurfaceMTL::RefreshResult QuarnDisplaySurfaceMTL::PresentProxy()
{
    constexpr uint32_t kFramesToStart = 3;
    std::unique_lock lock(m_Mutex);
    if (!m_IsFrameReady)
        return m_SwappedFrames < kFramesToStart ? RefreshResult::StartsUp : RefreshResult::NothingNew;
    if (m_Drawable || m_SwappedFrames < kFramesToStart)
        return RefreshResult::HasFrame;
    const Gpu::Ref<Gpu::CommandBuffer> commands = GetGlobalCommandQueue()->NewCommandBuffer();
    const Gpu::Ref<Gpu::Drawable> drawable = BlitToNextDrawable(m_Finished.texture, commands);
    if (!drawable)
        return RefreshResult::HasFrame; // it is tried again
    m_IsFrameReady = false;
    commands->Enqueue();
    lock.unlock();
    commands->AddScheduledHandler([drawable] { drawable->Present(); });
    commands->Commit();
    return RefreshResult::HasFrame;
}

void QuarnDisplaySurfaceMTL::SetDisplaySyncEnabled(bool isEnabled)
{
    constexpr int32_t kBigSur1 = 110100;
    const bool isFixed = GetMetalCaps().isAppleGpu && (GetOperatingSystemVersionNumber() < kBigSur1 ||
                                                       GetGraphicsCaps().m_RendererString == "Apple A12Z");
    if (isFixed)
        return;
    const std::lock_guard lock(m_Mutex);
    m_IsSynced = isEnabled;
    m_Helper.layer->isDisplaySyncEnabled = isEnabled;
}
