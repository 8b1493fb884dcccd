#include "Runtime/Lighting/Environment/RenderSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Lighting/Environment/SkyboxCapture.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

REGISTER_NATIVE_CLASS(RenderSettings, "Core",
                      {.initialize = &RenderSettings::InitializeClass, .cleanup = &RenderSettings::CleanupClass})

// --- Life ---

static void ApplyThoseOfActiveScene(RuntimeScene*, RuntimeScene*)
{
    GetRenderSettings().ApplyRenderSettings();
}

void RenderSettings::InitializeClass()
{
    RegisterAllowNameConversion("RenderSettings", "m_Ambient", "m_AmbientLight");
    RegisterAllowNameConversion("RenderSettings", "m_AmbientSkyboxAmount", "m_AmbientIntensity");
    GlobalCallbacks::Get().activeSceneChanged.Register(&ApplyThoseOfActiveScene);
}

void RenderSettings::CleanupClass()
{
    GlobalCallbacks::Get().activeSceneChanged.Unregister(&ApplyThoseOfActiveScene);
}

static PPtr<Texture2D> FindUsualSpotCookie()
{
    return PPtr<Texture2D>(GetBuiltinResourceManager().FindInstanceID(Texture2D::GetClassType(), "Soft.psd"));
}

void RenderSettings::Reset()
{
    Super::Reset();
    m_Fog = false;
    m_FogColor = ColorRGBAf(0.5F, 0.5F, 0.5F, 1);
    m_FogMode = kFogExp2;
    m_FogDensity = 0.01F;
    m_LinearFogStart = 0;
    m_LinearFogEnd = 300;
    m_AmbientSkyColor = ColorRGBAf(0.212F, 0.227F, 0.259F, 1);
    m_AmbientEquatorColor = ColorRGBAf(0.114F, 0.125F, 0.133F, 1);
    m_AmbientGroundColor = ColorRGBAf(0.047F, 0.043F, 0.035F, 1);
    m_AmbientIntensity = 1;
    m_AmbientMode = kAmbientSkybox;
    m_SubtractiveShadowColor = ColorRGBAf(0.42F, 0.478F, 0.627F, 1);
    m_HaloStrength = 0.5F;
    m_FlareStrength = 1;
    m_FlareFadeSpeed = 3;
    m_HaloTexture = {};
    m_SpotCookie = FindUsualSpotCookie();
    m_DefaultReflectionMode = kReflectSkybox;
    m_DefaultReflectionResolution = 128;
    m_ReflectionBounces = 1;
    m_ReflectionIntensity = 1;
    m_CustomReflection = {};
    m_IndirectSpecularColor = ColorRGBAf(0, 0, 0, 1);
    m_UseRadianceAmbientProbe = false;
}

void RenderSettings::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    ApplyRenderSettings(); // of a new scene, before its scripts awake: they may take pictures
}

/// The middle between two powers goes up.
static int32_t GetClosestPowerOfTwo(int32_t value)
{
    const uint32_t up = std::bit_ceil(uint32_t(std::clamp(value, 1, 1 << 30)));
    return int32_t(uint32_t(value) - up / 2 < up - uint32_t(value) ? up / 2 : up);
}

void RenderSettings::CheckConsistency()
{
    Super::CheckConsistency();
    m_FogDensity = std::clamp(m_FogDensity, 0.0F, 1.0F);
    m_HaloStrength = std::clamp(m_HaloStrength, 0.0F, 1.0F);
    SetDefaultReflectionResolution(m_DefaultReflectionResolution);
    m_LinearFogEnd = std::max(m_LinearFogEnd, m_LinearFogStart + 0.01F);
    SetReflectionBounces(m_ReflectionBounces);
    const Texture* const reflection = m_CustomReflection;
    if (reflection && reflection->GetDimension() != kTexDimCube)
        LogError("RenderSettings customReflection texture has invalid type, %s given while only %s is supported. "
                 "Custom reflection texture will not be used",
                 GetTextureDimensionName(reflection->GetDimension()), GetTextureDimensionName(kTexDimCube));
}

// --- What shaders get ---

static FastPropertyName s_LightTexture("_LightTexture0"), s_LightTextureB("_LightTextureB0"),
    s_ShadowMap("_ShadowMapTexture"), s_LightAsQuad("_LightAsQuad"), s_LightPos("_LightPos"), s_LightDir("_LightDir"),
    s_LightColor("_LightColor"), s_LightmapHDR("quarn_Lightmap_HDR"), s_DynamicLightmapHDR("quarn_DynamicLightmap_HDR");

static void SetShaderDefaults(ShaderPropertySheet& properties)
{
    properties.SetTexture(s_LightTextureB, GetBuiltinAttenuationTexture());
    properties.SetTexture(s_LightTexture, GetBuiltinWhiteTexture());
    properties.SetTexture(s_ShadowMap, GetBuiltinWhiteTexture());
    properties.SetFloat(s_LightAsQuad, 0);
    properties.SetVector(s_LightPos, Vector4f(0, 0, 0, 1));
    properties.SetVector(s_LightDir, Vector4f(0, 0, 1, 0));
    for (const FastPropertyName name : {s_LightColor, s_LightmapHDR, s_DynamicLightmapHDR})
        properties.SetVector(name, Vector4f(0, 0, 0, 0));
}

void RenderSettings::ApplyRenderSettings()
{
    if (GetManagerFromContext(kRenderSettings) != this || !GetUncheckedGfxDevice())
        return;
    SetShaderDefaults(GetGlobalShaderProperties().sheet);
    if (!GetSpotCookie())
        m_SpotCookie = FindUsualSpotCookie();
    UpdateFinalAmbientProbe();
    ApplyFog();
    ApplyHaloTexture();
    UpdateHalos();
    UpdateFlares();
    UpdateDefaultReflection();
    UpdateIndirectSpecularColor();
}

static Vector4f ToVector(const ColorRGBAf& color)
{
    return {color.r, color.g, color.b, color.a};
}

static const FastPropertyName s_FogIsExponential("quarn_FogIsExponential");

void RenderSettings::ApplyFog()
{
    const auto all = [](float value) { return Vector4f(value, value, value, value); };
    BuiltinShaderParams& constants = GetGfxDevice()->GetBuiltinParams();
    const int32_t mode = m_Fog ? m_FogMode : kFogDisabled;
    // Scripts that thin it out go below 0.
    const float density = mode != kFogDisabled ? std::max(m_FogDensity, 0.0F) : 0;
    Vector4f params(density / std::sqrt(std::numbers::ln2_v<float>), density / std::numbers::ln2_v<float>, 0, 0);
    if (mode == kFogLinear)
    {
        const float range = m_LinearFogEnd - m_LinearFogStart;
        const float inverse = std::abs(range) > 0.0001F ? 1 / range : 0;
        params.z = -inverse;
        params.w = inverse * m_LinearFogEnd;
    }
    constants.SetVector(kShaderVecFogStart, all(mode ? m_LinearFogStart : 10000));
    constants.SetVector(kShaderVecFogEnd, all(mode ? m_LinearFogEnd : 20000));
    constants.SetVector(kShaderVecFogDensity, all(density));
    constants.SetVector(kShaderVecFogParams, params);
    constants.SetVector(kShaderVecFogColor, ToVector(GammaToActiveColorSpace(m_FogColor)));

    // Keywords are for shaders that a game brings. The engine's own have no variants for them.
    GetGlobalShaderProperties().sheet.SetFloat(s_FogIsExponential, mode == kFogExp ? 1 : 0);
    GlobalKeywordState& keywords = GetGlobalShaderProperties().keywords;
    keywords.Set(kBuiltinKeywordFogLinear, mode == kFogLinear);
    keywords.Set(kBuiltinKeywordFogExp, mode == kFogExp);
    keywords.Set(kBuiltinKeywordFogExp2, mode == kFogExp2);
}

void RenderSettings::ApplyHaloTexture()
{
    static const FastPropertyName s_HaloFalloff("_HaloFalloff");
    const Texture2D* const texture = m_HaloTexture;
    RememberTextureAsset(texture);
    GetGlobalShaderProperties().sheet.SetTexture(s_HaloFalloff, texture ? texture : GetBuiltinHaloTexture());
}

void RenderSettings::SetupAmbient() const
{
    BuiltinShaderParams& constants = GetGfxDevice()->GetBuiltinParams();
    const Vector4f sky = ToVector(GammaToActiveColorSpace(m_AmbientSkyColor));
    constants.SetVector(kShaderVecLightmodelAmbient, sky * 0.5F);
    constants.SetVector(kShaderVecAmbient, sky);
    constants.SetVector(kShaderVecAmbientSky, sky);
    constants.SetVector(kShaderVecAmbientEquator, ToVector(GammaToActiveColorSpace(m_AmbientEquatorColor)));
    constants.SetVector(kShaderVecAmbientGround, ToVector(GammaToActiveColorSpace(m_AmbientGroundColor)));
    constants.SetVector(kShaderVecIndirectSpecColor, ToVector(m_IndirectSpecularColor));
    constants.SetVector(kShaderVecShadowColor, ToVector(GammaToActiveColorSpace(m_SubtractiveShadowColor)));
}

// --- Ambient light ---

void RenderSettings::AddTrilight(SphericalHarmonicsL2& probe) const
{
    const ColorRGBAf sky = GammaToLinearSpace(m_AmbientSkyColor);
    const ColorRGBAf equator = GammaToLinearSpace(m_AmbientEquatorColor);
    const ColorRGBAf ground = GammaToLinearSpace(m_AmbientGroundColor);
    if (m_UseRadianceAmbientProbe)
    {
        probe.AddAmbient(equator);
        probe.AddDirectionalLight(Vector3f(0, 1, 0), sky - equator);
        probe.AddDirectionalLight(Vector3f(0, -1, 0), ground - equator);
        return;
    }
    Image face(2, 2, kFormatRGBA32_SFloat, kMemTempAlloc);
    for (int i = 0; i < kCubeFaceCount; ++i)
    {
        const ColorRGBAf& color = i == kCubeFacePositiveY ? sky : i == kCubeFaceNegativeY ? ground : equator;
        for (int pixel = 0; pixel < 4; ++pixel)
            std::copy_n(color.GetPtr(), 4, reinterpret_cast<float*>(face.GetPixels()) + 4 * pixel);
        AddCubeFace(face, CubeFace(i), false, probe);
    }
}

void RenderSettings::UpdateFinalAmbientProbe()
{
    m_FinalAmbientProbe.SetZero();
    if (UsesSkyboxAmbient())
        m_FinalAmbientProbe.AddWeighted(m_AmbientProbe, GammaToLinearSpace(m_AmbientIntensity));
    else if (m_AmbientMode == kAmbientCustom)
        m_FinalAmbientProbe = m_AmbientProbe;
    else if (m_AmbientMode == kAmbientFlat || m_AmbientMode == kAmbientSkybox)
        m_FinalAmbientProbe.AddAmbient(GammaToLinearSpace(m_AmbientSkyColor));
    else
        AddTrilight(m_FinalAmbientProbe);
}

void RenderSettings::SetAmbientProbe(const SphericalHarmonicsL2& probe)
{
    constexpr float kSmallestChange = 1e-5F; // the sky, drawn again, is never quite the same
    if (std::ranges::equal(probe.sh, m_AmbientProbe.sh,
                           [](float a, float b) { return std::abs(a - b) <= kSmallestChange; }))
        return;
    m_AmbientProbe = probe;
    UpdateIndirectSpecularColor();
    UpdateFinalAmbientProbe();
}

void RenderSettings::UpdateAmbientProbeFromSkybox()
{
    SphericalHarmonicsL2 probe;
    if (UsesSkyboxAmbient() && ComputeSkyboxAmbientProbe(GetSkyboxMaterial(), probe))
        SetAmbientProbe(probe);
    UpdateFinalAmbientProbe(); // also for the same probe: the sky may have been away
}

void RenderSettings::UpdateIndirectSpecularColor()
{
    m_IndirectSpecularColor = ColorRGBAf(0, 0, 0, 1);
    if (!GetSkyboxMaterial())
        return;
    m_IndirectSpecularColor.a = m_ReflectionIntensity;
    for (int channel = 0; channel < 3; ++channel)
    {
        const float light =
            m_AmbientProbe.sh[channel * SphericalHarmonicsL2::kCoefficientCount] * m_ReflectionIntensity;
        m_IndirectSpecularColor.GetPtr()[channel] =
            GetActiveColorSpace() == kGammaColorSpace ? LinearToGammaSpace(light) : light;
    }
}

// --- Sky and sun ---

Material* RenderSettings::GetSkyboxMaterial() const
{
    return m_SkyboxMaterial;
}

void RenderSettings::SetSkyboxMaterial(Material* material)
{
    if (material == GetSkyboxMaterial())
        return;
    m_SkyboxMaterial = material;
    UpdateIndirectSpecularColor();
}

void RenderSettings::SetSun(Light* sun)
{
    m_Sun = sun;
}

Light* RenderSettings::FindSun(uint64_t sceneCullingMask) const
{
    constexpr int32_t kNotImportant = 2;
    constexpr float kWithShadows = 16;
    if (Light* const sun = m_Sun)
        return sun;
    Light* best = nullptr;
    float bestWeight = -1;
    for (Light* light : GetLightManager().GetLights())
    {
        const SharedLightData& data = light->GetData();
        if (data.m_Type != kLightDirectional || data.m_RenderMode == kNotImportant ||
            (light->GetGameObject().GetSceneCullingMask() & sceneCullingMask) == 0)
            continue;
        const auto& [r, g, b, a] = data.m_Color;
        const float weight = (0.3F * r + 0.59F * g + 0.11F * b) * data.m_Intensity *
                             (data.m_Shadows.m_Type != kShadowNone ? kWithShadows : 1);
        if (weight <= bestWeight)
            continue;
        best = light;
        bestWeight = weight;
    }
    return best;
}

// --- Reflections ---

void RenderSettings::UpdateDefaultReflection()
{
    if (GetManagerFromContext(kRenderSettings) != this)
        return;
    Texture* texture = GetDefaultReflection();
    if (m_DefaultReflectionMode == kReflectCustom)
    {
        texture = m_CustomReflection;
        if (texture && texture->GetDimension() != kTexDimCube)
            texture = nullptr;
    }
    GetReflectionProbes().SetDefaultTexture(texture, m_ReflectionIntensity);
}

Cubemap* RenderSettings::GetDefaultReflection() const
{
    return m_GeneratedSkyboxReflection;
}

Texture* RenderSettings::GetCustomReflection() const
{
    return m_CustomReflection;
}

void RenderSettings::SetDefaultReflectionResolution(int32_t resolution)
{
    m_DefaultReflectionResolution = std::clamp(GetClosestPowerOfTwo(resolution), 16, 2048);
}

void RenderSettings::SetReflectionBounces(int32_t bounces)
{
    m_ReflectionBounces = std::clamp(bounces, 1, 5);
}

void RenderSettings::SetReflectionIntensity(float intensity)
{
    if (m_ReflectionIntensity == intensity)
        return;
    m_ReflectionIntensity = intensity;
    UpdateDefaultReflection();
    UpdateIndirectSpecularColor();
}

void RenderSettings::SetCustomReflection(Texture* texture, ScriptingExceptionPtr* exception)
{
    if (texture && texture == GetCustomReflection())
        return;
    if (texture && texture->GetDimension() != kTexDimCube)
        *exception = CreateArgumentException(
            "customReflection texture passed in has invalid type, %s given while only %s is supported.",
            GetTextureDimensionName(texture->GetDimension()), GetTextureDimensionName(kTexDimCube));
    m_CustomReflection = texture;
    UpdateDefaultReflection();
}

// --- Halos and flares ---

Texture2D* RenderSettings::GetSpotCookie() const
{
    return m_SpotCookie;
}

void RenderSettings::UpdateHalos()
{
    for (Light* light : GetLightManager().GetLights())
        light->UpdateHalo();
}

void RenderSettings::UpdateFlares()
{
    for (Light* light : GetLightManager().GetLights())
        light->UpdateFlare();
}
