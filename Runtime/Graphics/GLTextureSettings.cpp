#include "Runtime/Graphics/GLTextureSettings.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
int32_t s_UserMinAniso = 1;
int32_t s_UserMaxAniso = 16;

TextureWrapMode Clamp(TextureWrapMode mode)
{
    return std::clamp(mode, kTexWrapRepeat, kTexWrapMirrorOnce);
}
} // namespace

void GLTextureSettings::CheckConsistency()
{
    m_FilterMode = std::clamp(m_FilterMode, kTexFilterPoint, kTexFilterTrilinear);
    for (TextureWrapMode* wrap : {&m_WrapU, &m_WrapV, &m_WrapW})
        *wrap = Clamp(*wrap);
}

void GLTextureSettings::RestrictFilterModeForFormat(GraphicsFormat format)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const uint32_t usages = 1 << kUsageSample | (m_FilterMode != kTexFilterPoint ? 1 << kUsageLinear : 0);
    if (!caps.IsFormatSupported(caps.FindFormatWithUsageMask(format, usages), kUsageLinear))
        m_FilterMode = kTexFilterPoint;
}

void GLTextureSettings::RestrictFilterModeForRenderFormat(GraphicsFormat format)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (!caps.IsFormatSupported(caps.FindFormatWithUsage(format, kUsageRender), kUsageLinear))
        m_FilterMode = kTexFilterPoint;
}

void GLTextureSettings::RestrictFilterModeForDepthFormat(GraphicsFormat format, ShadowSamplingMode shadowSampling)
{
    if (shadowSampling != kShadowSamplingCompareDepths)
        RestrictFilterModeForRenderFormat(format);
    else if (!GetGraphicsCaps().m_HasShadows)
        m_FilterMode = kTexFilterPoint;
}

void GLTextureSettings::Apply(TextureID texture, TextureDimension dimension, bool hasMipMap, bool isSRGB,
                              ShadowSamplingMode shadowSampling, bool isNonPowerOfTwo, GfxDevice* device) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    TextureWrapMode wraps[] = {Clamp(m_WrapU), Clamp(m_WrapV), Clamp(m_WrapW)};
    if (isNonPowerOfTwo && dimension == kTexDim2D && caps.m_NPOTSupport == kNPOTWithoutMipMaps)
        std::fill(std::begin(wraps), std::end(wraps), kTexWrapClamp);
    if (!caps.m_HasMirrorOnce && std::count(std::begin(wraps), std::end(wraps), kTexWrapMirrorOnce))
    {
        LogWarning("Using mirror once texture wrap mode which is not supported by the platform. Using mirror wrap mode "
                   "instead, check SystemInfo.supportsTextureWrapMirrorOnce before using.\n");
        std::replace(std::begin(wraps), std::end(wraps), kTexWrapMirrorOnce, kTexWrapMirror);
    }

    const TextureFilterMode filterMode = std::clamp(m_FilterMode, kTexFilterPoint, kTexFilterTrilinear);
    const bool neverAnisotropic = filterMode == kTexFilterPoint || m_Aniso == 0;
    const TextureSamplerDesc desc = {
        .dimension = dimension,
        .filterMode = filterMode == kTexFilterTrilinear && !hasMipMap ? kTexFilterBilinear : filterMode,
        .wrapU = wraps[0],
        .wrapV = wraps[1],
        .wrapW = wraps[2],
        .anisoLevel = neverAnisotropic ? 1 : std::max(std::min(m_Aniso, s_UserMaxAniso), s_UserMinAniso),
        .mipBias = m_MipBias,
        .hasMipMaps = hasMipMap,
        .isSRGB = isSRGB,
        .shadowSampling = shadowSampling};
    if (!device)
        device = GetUncheckedGfxDevice();
    if (device)
        device->SetTextureParams(texture, desc);
}

void GLTextureSettings::SetAnisoLimits(int32_t minimum, int32_t maximum)
{
    if (minimum < 1)
        LogError("gUserMinAniso < 1");
    if (maximum > 16)
        LogError("gUserMaxAniso > 16");
    s_UserMinAniso = minimum;
    s_UserMaxAniso = maximum;
}

void GLTextureSettings::GetAnisoLimits(int32_t& minimum, int32_t& maximum)
{
    minimum = s_UserMinAniso;
    maximum = s_UserMaxAniso;
}
