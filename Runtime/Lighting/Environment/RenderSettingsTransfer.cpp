/*
 * Reads and writes the render settings through one list of fields, shared by all transfer
 * functions. After the list, data of an older version is upgraded in steps, from the oldest
 * version to the newest. The steps build on one another: a file of version 1 runs through all of
 * them, and later ones use values that earlier ones have changed. When writing, none of the steps
 * runs.
 */
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"

// Render settings in files of all versions.

template <class TransferFunction>
void RenderSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(9);
    transfer.Transfer(m_Fog, "m_Fog");
    // Part of the stored layout, like the one further down: moving it changes where later fields
    // are found in existing binary data.
    transfer.Align();
    transfer.Transfer(m_FogColor, "m_FogColor");
    transfer.Transfer(m_FogMode, "m_FogMode");
    transfer.Transfer(m_FogDensity, "m_FogDensity");
    transfer.Transfer(m_LinearFogStart, "m_LinearFogStart");
    transfer.Transfer(m_LinearFogEnd, "m_LinearFogEnd");
    transfer.Transfer(m_AmbientSkyColor, "m_AmbientSkyColor");
    transfer.Transfer(m_AmbientEquatorColor, "m_AmbientEquatorColor");
    transfer.Transfer(m_AmbientGroundColor, "m_AmbientGroundColor");
    transfer.Transfer(m_AmbientIntensity, "m_AmbientIntensity");
    transfer.Transfer(m_AmbientMode, "m_AmbientMode");
    transfer.Align();
    transfer.Transfer(m_SubtractiveShadowColor, "m_SubtractiveShadowColor");
    transfer.Transfer(m_SkyboxMaterial, "m_SkyboxMaterial");
    transfer.Transfer(m_HaloStrength, "m_HaloStrength");
    transfer.Transfer(m_FlareStrength, "m_FlareStrength");
    transfer.Transfer(m_FlareFadeSpeed, "m_FlareFadeSpeed");
    transfer.Transfer(m_HaloTexture, "m_HaloTexture");
    transfer.Transfer(m_SpotCookie, "m_SpotCookie");
    transfer.Transfer(m_DefaultReflectionMode, "m_DefaultReflectionMode");
    transfer.Transfer(m_DefaultReflectionResolution, "m_DefaultReflectionResolution");
    transfer.Transfer(m_ReflectionBounces, "m_ReflectionBounces");
    transfer.Transfer(m_ReflectionIntensity, "m_ReflectionIntensity");
    transfer.Transfer(m_CustomReflection, "m_CustomReflection");
    transfer.Transfer(m_AmbientProbe, "m_AmbientProbe");
    transfer.Transfer(m_GeneratedSkyboxReflection, "m_GeneratedSkyboxReflection");
    transfer.Transfer(m_Sun, "m_Sun");
    transfer.Transfer(m_IndirectSpecularColor, "m_IndirectSpecularColor");
    transfer.Transfer(m_UseRadianceAmbientProbe, "m_UseRadianceAmbientProbe");

    // Asks for reading first, so the steps below can't change live settings during a write.
    const auto isOld = [&transfer](int32_t version)
    { return TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(version); };
    // Version 1 had one ambient colour, which now fills all three fields.
    if (isOld(1))
    {
        transfer.Transfer(m_AmbientSkyColor, "m_AmbientLight");
        m_AmbientEquatorColor = m_AmbientGroundColor = m_AmbientSkyColor;
        m_AmbientMode = kAmbientFlat;
    }
    // Flat mode uses the sky colour, which these versions kept as the equator colour. For version
    // 1 both are equal by now, so nothing changes.
    if (isOld(4) && m_AmbientMode == kAmbientFlat)
        m_AmbientSkyColor = m_AmbientEquatorColor;
    if (isOld(5))
    {
        if (m_AmbientMode != kAmbientTrilight && GetActiveColorSpace() == kLinearColorSpace)
            m_AmbientIntensity = LinearToGammaSpace(m_AmbientIntensity);
        m_ReflectionIntensity = LinearToGammaSpace(m_ReflectionIntensity);
    }
    // Has to follow the step for version 5, as it needs the converted intensity. With an intensity
    // of 2, a channel of 0.25 becomes 0.5.
    if (isOld(6))
        for (ColorRGBAf* color : {&m_AmbientSkyColor, &m_AmbientEquatorColor, &m_AmbientGroundColor})
            *color = *color * m_AmbientIntensity;
    if (isOld(7))
        transfer.Transfer(m_SubtractiveShadowColor, "m_MixedShadowColor");
    if (isOld(8))
        m_UseRadianceAmbientProbe = false;
}
IMPLEMENT_OBJECT_TRANSFER(RenderSettings)
