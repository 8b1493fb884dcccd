#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <bit>

// Turns a description into one that the device can have.

namespace
{
constexpr int kMostSamples = 32;

core::string Describe(GraphicsFormat format)
{
    return core::Format("%s (%d)", GetFormatString(format).c_str(), int(format));
}

bool IsSupported(GraphicsFormat format, FormatUsage usage)
{
    return GetGraphicsCaps().IsFormatSupported(format, usage);
}

/// A depth format with as many bits, or more.
GraphicsFormat FindDepthFormat(GraphicsFormat format)
{
    return GetSupportedDepthStencilFormat(format, kUsageRender, true);
}
} // namespace

// --- Formats ---

GraphicsFormat RenderTexture::GetColorFormat(bool quiet) const
{
    const GraphicsFormat wanted = m_Desc.colorFormat;
    if (!m_Desc.HasColor())
        return kFormatNone;
    const GraphicsFormat found = GetGraphicsCaps().GetCompatibleFormat(wanted, kUsageRender);
    const bool isGammaSRGB = IsSRGBFormat(wanted) && GetActiveColorSpace() == kGammaColorSpace;

    if (m_Desc.HasFlag(kRTFlagNoCompatibleFormat))
    {
        if (quiet)
            return wanted;
        if (isGammaSRGB)
            LogErrorObject(GetInstanceID(), "Failed to create RenderTexture with an sRGB format. sRGB formats are not "
                                            "supported in gamma mode.");
        else if (!IsSupported(wanted, kUsageRender) && found != kFormatNone)
            LogErrorObject(GetInstanceID(),
                           "Failed to create RenderTexture with %s format. That format isn't supported. You can use "
                           "%s format instead.",
                           Describe(wanted).c_str(), Describe(found).c_str());
        else if (!IsSupported(wanted, kUsageRender))
            LogErrorObject(GetInstanceID(),
                           "Failed to create RenderTexture with %s format. The format is not supported on this "
                           "platform.",
                           Describe(wanted).c_str());
        return wanted;
    }

    if (!quiet && found == kFormatNone)
        LogErrorObject(GetInstanceID(),
                       "Failed to create RenderTexture with %s format. The platform doesn't support that format, and "
                       "it doesn't have a compatible format.",
                       Describe(wanted).c_str());
    else if (!quiet && isGammaSRGB)
        LogWarningObject(GetInstanceID(),
                         "Requested RenderTexture with sRGB format. sRGB formats are not supported in gamma mode, "
                         "fallback to a UNorm format. Use a UNorm format instead of sRGB to silence this warning.");
    else if (!quiet && found != wanted)
        LogWarningObject(GetInstanceID(),
                         "Requested RenderTexture format %s is not supported on this platform, using %s fallback "
                         "format.",
                         Describe(wanted).c_str(), Describe(found).c_str());
    return isGammaSRGB ? GetLinearFormat(found) : found;
}

GraphicsFormat RenderTexture::GetDepthStencilFormat(bool quiet) const
{
    const GraphicsFormat wanted = m_Desc.depthStencilFormat;
    if (wanted == kFormatDepthAuto || wanted == kFormatShadowAuto)
    {
        if (!quiet)
            LogErrorObject(GetInstanceID(),
                           "Failed to create RenderTexture with %s format. depthStencilFormat cannot be set to "
                           "DepthAuto or ShadowAuto.",
                           Describe(wanted).c_str());
        return kFormatNone;
    }
    if (wanted == kFormatNone || m_Desc.HasFlag(kRTFlagNoCompatibleFormat))
        return wanted;
    const GraphicsFormat found = FindDepthFormat(wanted);
    if (found == kFormatNone) // the device can't, or it is no depth format
        return IsSupported(wanted, kUsageRender) ? kFormatNone : wanted;
    if (!quiet && found != wanted)
        LogWarningObject(GetInstanceID(),
                         "Requested RenderTexture format %s is not supported on this platform, using %s fallback "
                         "format.",
                         Describe(wanted).c_str(), Describe(found).c_str());
    return found;
}

RenderTexture::SurfaceFormats RenderTexture::ComputeSamplesAndFormats(const RenderTextureDesc& desc,
                                                                      const RenderTexture* texture)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    SurfaceFormats formats = {std::clamp(desc.antiAliasing, 1, kMostSamples), desc.colorFormat,
                              desc.depthStencilFormat};
    if (texture)
    {
        formats.color = texture->GetColorFormat();
        formats.depth = texture->GetDepthStencilFormat();
    }
    else if (!desc.HasFlag(kRTFlagNoCompatibleFormat))
    {
        formats.color = caps.GetCompatibleFormat(desc.colorFormat, kUsageRender);
        formats.depth = FindDepthFormat(desc.depthStencilFormat);
    }

    const bool canHaveSamples =
        desc.dimension == kTexDim2D || (desc.dimension == kTexDim2DArray && caps.m_HasMultiSampled2DArrayTextures);
    if (!caps.m_HasMultiSampledRenderTextures || !canHaveSamples)
        formats.samples = 1;
    const auto supports = [&](GraphicsFormat format)
    {
        return format == kFormatNone ||
               IsSupported(format, kSampleCountUsages[GetSampleCountIndex(formats.samples)].usage);
    };
    while (formats.samples >= 2 && !(supports(formats.color) && supports(formats.depth)))
        formats.samples /= 2;
    return formats;
}

// --- Descriptions ---

void RenderTexture::SanitizeDesc(RenderTextureDesc& desc)
{
    for (GraphicsFormat* format : {&desc.colorFormat, &desc.depthStencilFormat})
        if (uint32_t(*format) >= kGraphicsFormatCount)
            *format = kFormatNone;
    for (int32_t* size : {&desc.width, &desc.height, &desc.volumeDepth})
        *size = std::max(*size, 1);
    desc.antiAliasing = std::clamp(desc.antiAliasing, 1, kMostSamples);
    if (desc.IsDepthOnly())
        desc.flags &= ~kRTFlagMipMap;
    if (desc.dimension == kTexDimCube)
        desc.height = desc.width;
    if (desc.mipCount == 0)
        desc.mipCount = -1;
    if (desc.dimension == kTexDim3D)
        desc.depthStencilFormat = kFormatNone;
}

void RenderTexture::UpgradeAutoDepthFormats(RenderTextureDesc& desc, const RenderTexture* texture)
{
    if (desc.colorFormat == kFormatVideoAuto)
        desc.colorFormat = kFormatYUV;
    if (desc.colorFormat != kFormatDepthAuto && desc.colorFormat != kFormatShadowAuto)
        return;
    if (desc.depthStencilFormat == kFormatNone)
    {
        LogWarningObject(Object::PointerToID(texture),
                         "AutoDepth|AutoShadowMap RenderTexture requested without a depth buffer. Changing to a 16 bit "
                         "depth buffer. To resolve this warning, please specify the desired number of depth bits when "
                         "creating the render texture.");
        desc.depthStencilFormat = kFormatD16_UNorm;
    }
    if (desc.colorFormat == kFormatShadowAuto)
        desc.shadowSamplingMode = kShadowSamplingCompareDepths;
    desc.colorFormat = kFormatNone;
}

namespace
{
/// These say what is wrong with a description. The text is empty if all is well.
core::string CheckSize(RenderTextureDesc& desc)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const int largestSlices = int(caps.m_MaxTextureArraySlices);
    const auto isPowerOfTwo = [](int size) { return std::has_single_bit(uint32_t(size)); };
    desc.volumeDepth = std::max(desc.volumeDepth, 1);
    switch (desc.dimension)
    {
    case kTexDim2D:
        break;
    case kTexDim3D:
    {
        const int largest = int(caps.m_MaxTexture3DSize);
        if (desc.width > largest || desc.height > largest)
            return "failed: requested size is too large.";
        return desc.volumeDepth > largest ? "failed: requested volume depth is too large." : "";
    }
    case kTexDimCubeArray:
        if (desc.volumeDepth % 6 != 0)
            return "failed: cube map arrays must have a volumeDepth that is a multiple of 6";
        [[fallthrough]];
    case kTexDim2DArray:
        if (desc.volumeDepth > largestSlices)
            return "failed: requested volume depth is too large.";
        break;
    case kTexDimCube:
        if (desc.width != desc.height || !isPowerOfTwo(desc.width))
            return "failed: cube maps must be power of two and width must match height";
        break;
    default:
        return core::Format("failed: unsupported dimension %d", int(desc.dimension));
    }

    constexpr int kSmallest = 4;
    const int largest = int(caps.m_MaxRenderTextureSize);
    if (desc.width <= largest && desc.height <= largest)
        return "";
    if (!isPowerOfTwo(desc.width) || !isPowerOfTwo(desc.height))
        return "failed: requested size is too large.";
    if (largest < kSmallest)
        return core::Format("failed: maxRenderTextureSize(%d) is too small", largest);
    while (desc.width > largest || desc.height > largest)
    {
        desc.width = std::max(desc.width / 2, kSmallest);
        desc.height = std::max(desc.height / 2, kSmallest);
    }
    return "";
}

core::string CheckFormats(const RenderTextureDesc& desc, GraphicsFormat color, GraphicsFormat depth)
{
    const bool hasRandomWrites = desc.HasFlag(kRTFlagEnableRandomWrite);
    if (IsDepthStencilFormat(desc.colorFormat))
        return "failed: color format is set to a depth/stencil format - " + Describe(desc.colorFormat) + ".";
    if (color != kFormatNone && !IsSupported(color, kUsageRender))
        return "failed: color format unsupported - " + Describe(desc.colorFormat) + ".";
    if (depth != kFormatNone && !IsSupported(depth, kUsageRender))
        return "failed: depth/stencil format unsupported - " + Describe(desc.depthStencilFormat) +
               ". There is no compatible format on this platform or this fallback to a compatible format is disabled "
               "in the import inspector.";
    if (desc.stencilFormat != kFormatNone && !IsSupported(desc.stencilFormat, kUsageStencilSampling))
        return "failed: stencil texture format unsupported - " + Describe(desc.stencilFormat) + ".";
    if (hasRandomWrites && color != kFormatNone && !IsSupported(GetLinearFormat(color), kUsageLoadStore))
        return "failed: format unsupported for random writes - " + Describe(color) + ".";
    if (hasRandomWrites && desc.IsDepthOnly())
        return "failed: random writes are not supported for depth only textures - format " + Describe(depth) + ".";
    return "";
}

core::string CheckDimension(const RenderTextureDesc& desc)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool isVolume = desc.dimension == kTexDim3D;
    if (isVolume && !(caps.m_Has3DTextures && (caps.m_Has3DRenderTextures || desc.HasFlag(kRTFlagEnableRandomWrite))))
        return "failed: volume texture not supported.";
    if (desc.dimension == kTexDimCube && desc.IsDepthOnly() && !caps.m_HasDepthCubeMaps)
        return "failed: depth cubemap not supported.";
    if (desc.dimension == kTexDim2DArray && !caps.HasShaderCapabilities(kShaderCaps2DArray))
        return "failed: 2DArray textures are not supported.";
    if (desc.dimension == kTexDimCubeArray && !caps.HasShaderCapabilities(kShaderCapsCubeArray))
        return "failed: CubeArray textures are not supported.";
    if (isVolume && (!desc.HasColor() || desc.depthStencilFormat != kFormatNone))
        return "failed: 3D textures with depth are not supported.";
    return "";
}

core::string CheckSamples(const RenderTextureDesc& desc, GraphicsFormat color, GraphicsFormat depth)
{
    const int samples = desc.antiAliasing;
    if (desc.HasFlag(kRTFlagBindMS))
    {
        const int index = GetSampleCountIndex(samples);
        if (index == 0)
            return core::Format("with bindMS failed: antiAliasing %d unsupported.", samples);
        const FormatUsage usage = kSampleCountUsages[index].usage;
        for (const GraphicsFormat format : {color, depth})
            if (format != kFormatNone && !IsSupported(format, usage))
                return core::Format("with bindMS failed: antiAliasing %d in combination with %s format %s is not "
                                    "supported.",
                                    samples, format == color ? "color" : "depth/stencil",
                                    GetFormatString(format).c_str());
    }
    if (desc.HasFlag(kRTFlagEnableRandomWrite) && samples >= 2)
        return ": Requested anti-aliasing with random write flag. This is not supported.";
    if (desc.shadowSamplingMode != kShadowSamplingNone && !GetGraphicsCaps().m_HasRenderTextureShadowSampling)
        return "with shadow sampling failed: Hardware does not support shadow compare sampling.";
    return "";
}
} // namespace

bool RenderTexture::ValidateDesc(RenderTextureDesc& desc, const RenderTexture* texture)
{
    const auto passes = [texture](const core::string& fault)
    {
        if (!fault.empty())
            LogErrorObject(Object::PointerToID(texture), "RenderTexture.Create%s%s", fault[0] == ':' ? "" : " ",
                           fault.c_str());
        return fault.empty();
    };
    if (desc.width < 1 || desc.height < 1)
        return passes("failed: width & height must be larger than 0");
    UpgradeAutoDepthFormats(desc, texture);
    if (desc.colorFormat == kFormatNone && desc.depthStencilFormat == kFormatNone)
        return passes("failed: colorFormat & depthStencilFormat cannot both be none.");
    if (!passes(CheckSize(desc)))
        return false;

    const GraphicsFormat color = texture ? texture->GetColorFormat(false) : desc.colorFormat;
    const GraphicsFormat depth =
        texture ? texture->GetDepthStencilFormat(false) : FindDepthFormat(desc.depthStencilFormat);
    if (!passes(CheckFormats(desc, color, depth)) || !passes(CheckDimension(desc)))
        return false;
    if (desc.HasFlag(kRTFlagEnableRandomWrite) && (desc.memorylessMode & kRTMemorylessColor))
        LogWarningObject(Object::PointerToID(texture),
                         "RenderTexture.Create: enableRandomWrite and RenderTextureMemoryless.Color are not "
                         "compatible, excluding RenderTextureMemoryles.Color.");
    if (desc.HasFlag(kRTFlagBindMS) && desc.antiAliasing < 2)
        return false; // there are no samples to read; that isn't worth an error
    return passes(CheckSamples(desc, color, depth));
}
