#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/GfxDevice/VRTextureUsage.h"

enum RenderTextureFlags : uint32_t
{
    kRTFlagMipMap = 0x1,
    kRTFlagAutoGenerateMips = 0x2, ///< after each rendering
    kRTFlagSRGB = 0x4,             ///< as the colour format says
    kRTFlagEyeTexture = 0x8,       ///< of an XR display
    kRTFlagEnableRandomWrite = 0x10,
    kRTFlagCreatedFromScript = 0x20,
    kRTFlagNoAttachmentHints = 0x40,       ///< a lent texture gives the device no hints about its surfaces
    kRTFlagAllowVerticalFlip = 0x80,       ///< the device may draw upside down into it
    kRTFlagNoResolvedColorSurface = 0x100, ///< samples are never brought together
    kRTFlagBindDepthMS = 0x200,            ///< shaders read the samples of a texture that has depth alone
    kRTFlagDynamicallyScalable = 0x400,
    kRTFlagBindMS = 0x800,              ///< shaders read the samples of the colours
    kRTFlagExposeDepth = 0x1000,        ///< shaders read the depth, also where devices would not allow it
    kRTFlagNoCompatibleFormat = 0x2000, ///< takes this format or none
    kRTFlagsDefault = kRTFlagAutoGenerateMips | kRTFlagAllowVerticalFlip
};

/// The surfaces that live only as long as a render pass.
enum RenderTextureMemoryless : uint32_t
{
    kRTMemorylessNone = 0,
    kRTMemorylessColor = 1,
    kRTMemorylessDepth = 2,
    kRTMemorylessMSAA = 4
};

/// The device's.
GraphicsFormat GetDefaultDepthStencilFormat();

/// The description of a render texture. Scripts have the same record; the pool of temporary textures compares its
/// bytes.
///
///     RenderTextureDesc desc;
///     desc.width = desc.height = 1024;
///     desc.flags |= kRTFlagMipMap;
struct RenderTextureDesc
{
    int32_t width = 256;
    int32_t height = 256;
    int32_t antiAliasing = 1; ///< samples of a pixel
    int32_t volumeDepth = 1;  ///< slices of a volume or an array; 6 for each cube of an array of cubes
    int32_t mipCount = -1;    ///< -1: down to a single pixel
    GraphicsFormat colorFormat = kFormatRGBA8_UNorm; ///< none, or one of the automatic depth formats: no colour
    GraphicsFormat stencilFormat = kFormatNone;      ///< of a further texture through which shaders read the stencil
    GraphicsFormat depthStencilFormat = GetDefaultDepthStencilFormat();
    TextureDimension dimension = kTexDim2D;
    ShadowSamplingMode shadowSamplingMode = kShadowSamplingNone;
    uint32_t vrUsage = kVRUsageNone; ///< a VRTextureUsage
    uint32_t flags = kRTFlagsDefault;
    uint32_t memorylessMode = kRTMemorylessNone;

    bool HasFlag(RenderTextureFlags flag) const { return (flags & flag) != 0; }
    bool HasColor() const
    {
        return colorFormat != kFormatNone && colorFormat != kFormatDepthAuto && colorFormat != kFormatShadowAuto;
    }
    bool IsDepthOnly() const { return !HasColor() && IsDepthFormat(depthStencilFormat); }
    bool operator==(const RenderTextureDesc&) const = default;
};
static_assert(sizeof(RenderTextureDesc) == 13 * 4);
