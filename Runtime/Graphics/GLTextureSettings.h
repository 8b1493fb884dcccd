#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/TextureSamplerDesc.h"

/// How the owner of a texture wants it to be sampled.
// Provisional: it is not stored, and Apply asks for things that the device may lack.
struct GLTextureSettings
{
    TextureFilterMode m_FilterMode = kTexFilterBilinear;
    int32_t m_Aniso = 1;
    float m_MipBias = 0.0F;
    TextureWrapMode m_WrapU = kTexWrapRepeat;
    TextureWrapMode m_WrapV = kTexWrapRepeat;
    TextureWrapMode m_WrapW = kTexWrapRepeat;

    /// Not between pixels when the device can't do that with the format.
    void RestrictFilterModeForFormat(GraphicsFormat format)
    {
        if (GetGraphicsCaps().FindFormatWithUsageMask(format, 1 << kUsageSample | 1 << kUsageLinear) == kFormatNone)
            m_FilterMode = kTexFilterPoint;
    }

    void Apply(TextureID texture, TextureDimension dimension, bool hasMipMap, bool sRGB,
               ShadowSamplingMode shadowSampling, bool isNonPowerOfTwo, GfxDevice& device) const
    {
        device.SetTextureParams(texture, {.dimension = dimension,
                                          .filterMode = m_FilterMode,
                                          .wrapU = m_WrapU,
                                          .wrapV = m_WrapV,
                                          .wrapW = m_WrapW,
                                          .anisoLevel = m_Aniso,
                                          .mipBias = m_MipBias,
                                          .hasMipMaps = hasMipMap,
                                          .isSRGB = sRGB,
                                          .shadowSampling = shadowSampling});
    }
};
