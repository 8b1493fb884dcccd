#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Serialize/TransferBase.h"
#include "Runtime/Serialize/TransferEnum.h"

class GfxDevice;

/// How the owner of a texture wants it to be sampled. What the device cannot do is left out on the way there:
///
///     m_TextureSettings.RestrictFilterModeForFormat(format);
///     m_TextureSettings.Apply(id, kTexDim2D, hasMipMap, isSRGB, kShadowSamplingNone, isNonPowerOfTwo);
struct GLTextureSettings
{
    TextureFilterMode m_FilterMode = kTexFilterBilinear;
    int32_t m_Aniso = 1; ///< 0: never anisotropic, also when the project forces it. 1: not by itself
    float m_MipBias = 0.0F;
    TextureWrapMode m_WrapU = kTexWrapRepeat;
    TextureWrapMode m_WrapV = kTexWrapRepeat;
    TextureWrapMode m_WrapW = kTexWrapRepeat;

    void Reset() { *this = GLTextureSettings(); }
    void CheckConsistency();
    void SetWrapMode(TextureWrapMode mode) { m_WrapU = m_WrapV = m_WrapW = mode; }

    // These keep the filtering only if the device can do it with this format, or with the one that takes its place.
    void RestrictFilterModeForFormat(GraphicsFormat format);
    void RestrictFilterModeForRenderFormat(GraphicsFormat format);
    void RestrictFilterModeForDepthFormat(GraphicsFormat format, ShadowSamplingMode shadowSampling);

    /// Without a device, the calling thread's is used.
    void Apply(TextureID texture, TextureDimension dimension, bool hasMipMap, bool isSRGB,
               ShadowSamplingMode shadowSampling, bool isNonPowerOfTwo, GfxDevice* device = nullptr) const;

    /// Sets the limits for all textures, from their next Apply on. At first they are 1 and 16.
    static void SetAnisoLimits(int32_t minimum, int32_t maximum);
    static void GetAnisoLimits(int32_t& minimum, int32_t& maximum);

    static const char* GetTypeString() { return "GLTextureSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        TransferEnum(transfer, m_FilterMode, "m_FilterMode");
        transfer.Transfer(m_Aniso, "m_Aniso");
        transfer.Transfer(m_MipBias, "m_MipBias");
        if (transfer.IsVersionSmallerOrEqual(1))
        {
            TransferEnum(transfer, m_WrapU, "m_WrapMode");
            SetWrapMode(m_WrapU);
            return;
        }
        TransferEnum(transfer, m_WrapU, "m_WrapU");
        TransferEnum(transfer, m_WrapV, "m_WrapV");
        TransferEnum(transfer, m_WrapW, "m_WrapW");
    }
};
