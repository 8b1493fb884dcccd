/*
 * Turns a render texture's description into surface descriptions and has the device create or
 * clone the surfaces. The constructor settles what holds for the whole texture: size, samples,
 * common flags, sRGB and mipmaps. One description is then refilled for each surface, so what a
 * call leaves in it carries over to the next. MakeColor and MakeDepth also note the flags they
 * asked for, which HasFailed later compares with those the surfaces have.
 */
#include "Runtime/Graphics/RenderTextures/RenderSurfaceBuilder.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <bit>

static uint32_t FlagIf(bool isSet, SurfaceCreateFlags flag)
{
    return isSet ? uint32_t(flag) : 0;
}

static bool CanHaveMipMaps(const RenderTextureDesc& desc)
{
    // A size such as 256 x 128 passes on any device, while 300 x 256 needs full support for other
    // sizes. Zero is not a power of two.
    const bool isPowerOfTwo = std::has_single_bit(uint32_t(desc.width)) && std::has_single_bit(uint32_t(desc.height));
    return isPowerOfTwo || GetGraphicsCaps().m_NPOTSupport == kNPOTFull;
}

// Keeps a reference to the texture's descriptor, so the texture must outlive the builder, but
// copies the formats. The initialisers build on one another: mipmaps depend on the sample count,
// as a multisampled texture gets none.
RenderSurfaceBuilder::RenderSurfaceBuilder(GfxDevice& device, const RenderTexture& texture,
                                           const RenderTexture::SurfaceFormats& formats)
    : m_Device(device)
    , m_TextureDesc(texture.GetDescriptor())
    , m_Formats(formats)
    , m_HasSamples(formats.samples >= 2)
    , m_IsDepthOnly(formats.color == kFormatNone && IsDepthFormat(formats.depth))
    , m_IsSRGB(m_TextureDesc.HasFlag(kRTFlagSRGB) && GetActiveColorSpace() == kLinearColorSpace &&
               !IsIEEE754Format(formats.color))
    , m_HasMipMaps(!m_HasSamples && m_TextureDesc.HasFlag(kRTFlagMipMap) && CanHaveMipMaps(m_TextureDesc))
    , m_CommonFlags(FlagIf(texture.GetUseDynamicScale(), kSurfaceCreateDynamicallyScaled) |
                    FlagIf(m_TextureDesc.vrUsage != 0, kSurfaceCreateMultiview) |
                    FlagIf(!m_TextureDesc.HasFlag(kRTFlagAllowVerticalFlip), kSurfaceCreateNeverFlip))
{
    const bool isFlat = m_TextureDesc.dimension == kTexDim2D || m_TextureDesc.dimension == kTexDimCube;
    m_Desc.width = m_TextureDesc.width;
    m_Desc.height = m_TextureDesc.height;
    // Only 2D and cube textures ignore volumeDepth.
    m_Desc.depth = isFlat ? 1 : m_TextureDesc.volumeDepth;
    m_Desc.samples = formats.samples;
    m_Desc.dimension = m_TextureDesc.dimension;
}

RenderSurfaceHandle RenderSurfaceBuilder::MakeColor(TextureID id, const RenderSurfaceBase* shared, bool isFromXR)
{
    // Without colour the surface still gets a real format, but is marked as failed on purpose
    // below. HasFailed lets that pass because the mark was asked for.
    m_Desc.format = m_IsDepthOnly ? kFormatRGBA8_UNorm : m_Formats.color;
    m_Desc.mipCount = m_TextureDesc.mipCount;
    m_Desc.flags = m_CommonFlags | FlagIf(m_HasMipMaps, kSurfaceCreateMipmap) | FlagIf(m_IsSRGB, kSurfaceCreateSRGB) |
                   FlagIf(m_TextureDesc.HasFlag(kRTFlagEnableRandomWrite), kSurfaceCreateRandomWrite) |
                   FlagIf(m_IsDepthOnly, kSurfaceCreateFailed) |
                   FlagIf(m_TextureDesc.HasFlag(kRTFlagAutoGenerateMips), kSurfaceCreateAutoGenerateMips) |
                   FlagIf(isFromXR, kSurfaceCreateStorageFromXR) |
                   FlagIf(IsMemoryless(kRTMemorylessColor), kSurfaceCreateMemoryless) |
                   FlagIf(m_TextureDesc.HasFlag(kRTFlagBindMS), kSurfaceCreateNeverResolve);
    const RenderSurfaceHandle surface = Make(id, shared, nullptr, true);
    m_Color = {surface, m_Desc.flags};
    return surface;
}

RenderSurfaceHandle RenderSurfaceBuilder::MakeDepth(TextureID id, const RenderSurfaceBase* shared, bool isFromXR,
                                                    bool bindsSamples)
{
    m_Desc.format = m_Formats.depth;
    m_Desc.mipCount = -1;
    m_Desc.flags = m_CommonFlags |
                   FlagIf(m_TextureDesc.shadowSamplingMode != kShadowSamplingNone, kSurfaceCreateShadowMap) |
                   FlagIf(m_Formats.depth == kFormatNone, kSurfaceCreateFailed) |
                   FlagIf(isFromXR && m_TextureDesc.vrUsage != 0, kSurfaceCreateStorageFromXR) |
                   FlagIf(IsMemoryless(kRTMemorylessDepth), kSurfaceCreateMemoryless) |
                   FlagIf(bindsSamples, kSurfaceCreateNeverResolve) |
                   FlagIf(m_TextureDesc.stencilFormat != kFormatNone, kSurfaceCreateFormatViews);
    const RenderSurfaceHandle surface = Make(id, shared, nullptr, false);
    m_Depth = {surface, m_Desc.flags};
    return surface;
}

// Takes format, flags and mip count as the last call left them, so it must directly follow the
// making of its source, which must not be null. Only the sample count changes, and it is put back
// for the next surface.
RenderSurfaceHandle RenderSurfaceBuilder::MakeResolved(TextureID id, RenderSurfaceHandle source)
{
    m_Desc.samples = 1;
    source->resolveSurface = Make(id, nullptr, source, source->isColor);
    m_Desc.samples = m_Formats.samples;
    return source->resolveSurface;
}

RenderSurfaceHandle RenderSurfaceBuilder::Make(TextureID id, const RenderSurfaceBase* shared,
                                               RenderSurfaceHandle source, bool isColor)
{
    m_Desc.textureID = id;
    // A shared surface marked as failed has nothing to lend, so a new one is created from the
    // description instead.
    if (shared && !(shared->flags & kSurfaceCreateFailed))
        return m_Device.CloneRenderSurface(*shared, id);
    return isColor ? m_Device.CreateRenderColorSurface(m_Desc, source)
                   : m_Device.CreateRenderDepthSurface(m_Desc, source);
}

bool RenderSurfaceBuilder::IsMemoryless(RenderTextureMemoryless surface) const
{
    // With samples, only the MSAA bit decides: at 4 samples, a mode with just the colour bit gives
    // false, at 1 sample it gives true for colour.
    return (m_TextureDesc.memorylessMode & (m_HasSamples ? kRTMemorylessMSAA : surface)) != 0;
}

bool RenderSurfaceBuilder::HasFailed() const
{
    // A failed mark counts only if it was not wanted. A surface not made yet counts as missing, so
    // ask after both MakeColor and MakeDepth.
    const auto isMissing = [](const Made& made)
    { return !made.surface || (made.surface->flags & ~made.wantedFlags & kSurfaceCreateFailed); };
    return (m_Formats.color == kFormatNone && !m_IsDepthOnly) || isMissing(m_Color) || isMissing(m_Depth);
}
