/*
 * Reads and writes lights, with their shadow and baking settings, and brings values from older
 * files up to date. Light::Transfer goes through the fields in file order and hands nested records
 * to their own Transfer methods. Old versions are handled while reading only: some values are
 * worked out in place of a field that the file lacks, others are converted at the end, when all
 * that they depend on has been read. A new conversion must keep to that order.
 */
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// Lights in files of all versions.

template <class TransferFunction>
void ShadowSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Type, "m_Type");
    transfer.Transfer(m_Resolution, "m_Resolution");
    transfer.Transfer(m_CustomResolution, "m_CustomResolution");
    transfer.Transfer(m_Strength, "m_Strength");
    transfer.Transfer(m_Bias, "m_Bias");
    transfer.Transfer(m_NormalBias, "m_NormalBias");
    transfer.Transfer(m_NearPlane, "m_NearPlane");
    transfer.Transfer(m_CullingMatrixOverride, "m_CullingMatrixOverride");
    transfer.Transfer(m_UseCullingMatrixOverride, "m_UseCullingMatrixOverride");
    transfer.Align();
}

namespace
{
/// Two numbers of the baking output, which are a record of their own in files.
struct LightmapBakeMode
{
    static const char* GetTypeString() { return "LightmapBakeMode"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(output.lightmapBakeType, "lightmapBakeType");
        transfer.Transfer(output.mixedLightingMode, "mixedLightingMode");
    }

    // A reference, so that reading through this record fills the baking output itself. It must not
    // outlive that output.
    LightBakingOutput& output;
};

/// Version 1 had a bit for each way of baking.
void UpgradeBakeMask(uint32_t mask, LightBakingOutput& output)
{
    constexpr uint32_t kSubtractive = 1 << 17;
    // Marks the light as baked too, whichever type it gets.
    const auto set = [&](int32_t type, int32_t mode)
    {
        output.lightmapBakeType = type;
        output.mixedLightingMode = mode;
        output.isBaked = true;
    };
    // The lowest bit that is set decides: a mask of 6 means baked, not mixed. Bit 0 means
    // real-time, unless the subtractive bit is there too. With none of the four bits, the output
    // stays as the caller prepared it.
    if (mask & 1)
        mask& kSubtractive ? set(kLightMixed, kMixedSubtractive) : set(kLightRealtime, output.mixedLightingMode);
    else if (mask & 2)
        set(kLightBaked, output.mixedLightingMode);
    else if (mask & 4)
        set(kLightMixed, kMixedIndirect);
    else if (mask & 8)
        set(kLightMixed, kMixedShadowMask);
}

/// The inner part of a spot, as it was before it had an angle of its own.
float GetUsualInnerAngle(float outer)
{
    // The share applies to the radius of the cone and not to its angle, hence the way through the
    // tangent. Dividing by 360 instead of 180 also halves the angle. An outer angle of 90 has a
    // half of 45 and a tangent of 1, so the inner angle is 2 * atan(0.71875), about 71.4 degrees.
    constexpr float kShare = 0.71875F, kHalfToRadians = std::numbers::pi_v<float> / 360;
    return std::atan(kShare * std::tan(outer * kHalfToRadians)) / kHalfToRadians;
}
} // namespace

template <class TransferFunction>
void LightBakingOutput::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(probeOcclusionLightIndex, "probeOcclusionLightIndex");
    transfer.Transfer(occlusionMaskChannel, "occlusionMaskChannel");
    LightmapBakeMode mode{*this};
    transfer.Transfer(mode, "lightmapBakeMode");
    transfer.Transfer(isBaked, "isBaked");
    transfer.Align();
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
    {
        // These must be set before the upgrade, which changes nothing for a mask of 0; such a
        // light ends up real-time and not baked.
        probeOcclusionLightIndex = occlusionMaskChannel = -1;
        lightmapBakeType = kLightRealtime;
        isBaked = false;
        uint32_t mask = 0;
        transfer.Transfer(mask, "lightmapBakeMask");
        UpgradeBakeMask(mask, *this);
    }
}

template <class TransferFunction>
void Light::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(10);
    // Reading and remapping change values, so they ask for writable data; writing takes the shared
    // data as it is.
    SharedLightData& data =
        TransferFunction::kIsReading || TransferFunction::kIsRemapping ? GetWritableData() : *m_Data;
    // False whenever a file is written, so the `else` branches below write the current fields.
    const auto isOld = [&transfer](int32_t version)
    { return TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(version); };

    transfer.Transfer(data.m_Type, "m_Type");
    transfer.Transfer(data.m_Shape, "m_Shape");
    transfer.Transfer(data.m_Color, "m_Color");
    transfer.Transfer(data.m_Intensity, "m_Intensity");
    transfer.Transfer(data.m_Range, "m_Range");
    transfer.Transfer(data.m_SpotAngle, "m_SpotAngle");
    // Needs the spot angle, which has to be read before this.
    if (isOld(8))
        data.m_InnerSpotAngle = GetUsualInnerAngle(data.m_SpotAngle);
    else
        transfer.Transfer(data.m_InnerSpotAngle, "m_InnerSpotAngle");
    if (isOld(2))
        data.m_CookieSize = data.m_SpotAngle * 2;
    else
        transfer.Transfer(data.m_CookieSize, "m_CookieSize");
    transfer.Transfer(data.m_Shadows, "m_Shadows");
    // The light keeps a bare instance ID, but files hold a reference. The ID goes through a PPtr
    // and comes back, as reading or remapping may have changed it.
    PPtr<Texture> cookie(data.m_Cookie);
    transfer.Transfer(cookie, "m_Cookie");
    data.m_Cookie = cookie.GetInstanceID();
    transfer.Transfer(data.m_DrawHalo, "m_DrawHalo");
    transfer.Align();
    transfer.Transfer(data.m_BakingOutput, "m_BakingOutput");
    // Up to version 6 one flag told whether a light was baked. It decides the type here and
    // replaces what the record above left behind. Lights that weren't baked get the shadow mask
    // mode.
    if (isOld(6))
    {
        LightBakingOutput& output = data.m_BakingOutput;
        transfer.Transfer(output.isBaked, "m_ActuallyLightmapped");
        output.probeOcclusionLightIndex = output.occlusionMaskChannel = -1;
        output.lightmapBakeType = output.isBaked ? kLightBaked : kLightRealtime;
        output.mixedLightingMode = output.isBaked ? output.mixedLightingMode : int32_t(kMixedShadowMask);
    }
    transfer.Transfer(m_Flare, "m_Flare");
    transfer.Transfer(data.m_RenderMode, "m_RenderMode");
    transfer.Transfer(data.m_CullingMask, "m_CullingMask");
    transfer.Transfer(data.m_RenderingLayerMask, "m_RenderingLayerMask");
    transfer.Transfer(data.m_Lightmapping, "m_Lightmapping");
    transfer.Transfer(data.m_LightShadowCasterMode, "m_LightShadowCasterMode");
    transfer.Transfer(data.m_AreaSize, "m_AreaSize");
    transfer.Transfer(data.m_BounceIntensity, "m_BounceIntensity");
    transfer.Transfer(data.m_ColorTemperature, "m_ColorTemperature");
    transfer.Transfer(data.m_UseColorTemperature, "m_UseColorTemperature");
    transfer.Align();
    transfer.Transfer(data.m_BoundingSphereOverride, "m_BoundingSphereOverride");
    transfer.Transfer(data.m_UseBoundingSphereOverride, "m_UseBoundingSphereOverride");
    transfer.Transfer(data.m_UseViewFrustumForShadowCasterCull, "m_UseViewFrustumForShadowCasterCull");
    transfer.Align();

    // Has to come before the range of rectangles is worked out below, which uses the converted
    // intensity. In linear color space the doubled value is converted as well, so the result
    // depends on the project's setting at loading.
    if (isOld(5))
    {
        data.m_Intensity *= 2;
        if (GetActiveColorSpace() == kLinearColorSpace)
            data.m_Intensity = LinearToGammaSpace(data.m_Intensity);
    }
    if (isOld(7))
    {
        data.m_ColorTemperature = 6570;
        data.m_UseColorTemperature = false;
    }
    if (isOld(8) && data.m_Type == kLightRectangle)
    {
        constexpr float kDarkest = 0.005F; // where its light counts as gone
        const float size = std::max(data.m_AreaSize.x, data.m_AreaSize.y) * 0.5F;
        // Solves intensity / (1 + (range / size)²) = kDarkest for the range. An area of 4 x 2 with
        // intensity 1 has size 2 and gets sqrt(199) * 2, about 28.2. The condition keeps the root
        // from a negative number.
        data.m_Range = data.m_Intensity > kDarkest ? std::sqrt(data.m_Intensity / kDarkest - 1) * size : 0;
    }
}
IMPLEMENT_OBJECT_TRANSFER(Light)
