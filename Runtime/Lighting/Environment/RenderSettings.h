#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Mono/ScriptingException.h"

class Cubemap;
class Light;
class Material;
class Texture;
class Texture2D;

/// Where the light that is everywhere comes from.
enum AmbientMode : int32_t
{
    kAmbientSkybox,
    kAmbientTrilight, ///< from the sky, the horizon and the ground
    kAmbientFlat = 3, ///< from the sky's colour alone
    kAmbientCustom
};

enum FogMode : int32_t
{
    kFogDisabled,
    kFogLinear,
    kFogExp,
    kFogExp2
};

enum DefaultReflectionMode : int32_t
{
    kReflectSkybox,
    kReflectCustom
};

/// The environment of a scene: its sky, its fog, its ambient colours. Those of the active scene hold:
///
///     GetRenderSettings().SetFogColor(dusk);
///
/// What shaders need of it goes to the graphics device when the scene becomes active, and whenever it changes; the
/// ambient colours go there with each camera. Main thread only.
class RenderSettings : public LevelGameManager
{
    DECLARE_NATIVE_CLASS(RenderSettings, LevelGameManager, 104)
    DECLARE_OBJECT_TRANSFER()

public:
    using LevelGameManager::LevelGameManager;
    static void InitializeClass();
    static void CleanupClass();

    void Reset() override;
    void CheckConsistency() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    // Fog
    bool GetUseFog() const { return m_Fog; }
    void SetUseFog(bool useFog) { SetAndApply(m_Fog, useFog, &RenderSettings::ApplyFog); }
    int32_t GetFogMode() const { return m_FogMode; }
    void SetFogMode(int32_t mode) { SetAndApply(m_FogMode, mode, &RenderSettings::ApplyFog); }
    const ColorRGBAf& GetFogColor() const { return m_FogColor; }
    void SetFogColor(const ColorRGBAf& color) { SetAndApply(m_FogColor, color, &RenderSettings::ApplyFog); }
    float GetFogDensity() const { return m_FogDensity; }
    void SetFogDensity(float density) { SetAndApply(m_FogDensity, density, &RenderSettings::ApplyFog); }
    float GetLinearFogStart() const { return m_LinearFogStart; }
    void SetLinearFogStart(float distance) { SetAndApply(m_LinearFogStart, distance, &RenderSettings::ApplyFog); }
    float GetLinearFogEnd() const { return m_LinearFogEnd; }
    void SetLinearFogEnd(float distance) { SetAndApply(m_LinearFogEnd, distance, &RenderSettings::ApplyFog); }

    // Ambient light
    int32_t GetAmbientMode() const { return m_AmbientMode; }
    void SetAmbientMode(int32_t mode) { SetAndApply(m_AmbientMode, mode, &RenderSettings::UpdateFinalAmbientProbe); }
    const ColorRGBAf& GetAmbientSkyColor() const { return m_AmbientSkyColor; }
    void SetAmbientSkyColor(const ColorRGBAf& color) { SetAmbientColor(m_AmbientSkyColor, color); }
    const ColorRGBAf& GetAmbientEquatorColor() const { return m_AmbientEquatorColor; }
    void SetAmbientEquatorColor(const ColorRGBAf& color) { SetAmbientColor(m_AmbientEquatorColor, color); }
    const ColorRGBAf& GetAmbientGroundColor() const { return m_AmbientGroundColor; }
    void SetAmbientGroundColor(const ColorRGBAf& color) { SetAmbientColor(m_AmbientGroundColor, color); }
    float GetAmbientIntensity() const { return m_AmbientIntensity; }
    void SetAmbientIntensity(float intensity)
    {
        SetAndApply(m_AmbientIntensity, intensity, &RenderSettings::UpdateFinalAmbientProbe);
    }
    const ColorRGBAf& GetSubtractiveShadowColor() const { return m_SubtractiveShadowColor; }
    void SetSubtractiveShadowColor(const ColorRGBAf& color) { m_SubtractiveShadowColor = color; }
    /// The light that surrounds everything, with all of its parts. In some modes, the ambient probe is only one of
    /// them.
    const SphericalHarmonicsL2& GetFinalAmbientProbe() const { return m_FinalAmbientProbe; }
    void SetAmbientProbe(const SphericalHarmonicsL2& probe);
    bool GetUseRadianceAmbientProbe() const { return m_UseRadianceAmbientProbe; }
    void SetUseRadianceAmbientProbe(bool use) { m_UseRadianceAmbientProbe = use; } ///< holds from the next change on
    bool UsesSkyboxAmbient() const { return m_AmbientMode == kAmbientSkybox && GetSkyboxMaterial(); }
    /// Call it after the sky has changed.
    void UpdateAmbientProbeFromSkybox();
    /// Gives the device the ambient colours. Render loops call it before they draw.
    void SetupAmbient() const;

    // Sky and sun
    Material* GetSkyboxMaterial() const; ///< may be null
    void SetSkyboxMaterial(Material* material);
    /// The sun that was chosen, or the brightest directional light of these scenes. May be null.
    Light* FindSun(uint64_t sceneCullingMask) const;
    void SetSun(Light* sun);

    // Reflections of what lies outside of all reflection probes
    int32_t GetDefaultReflectionMode() const { return m_DefaultReflectionMode; }
    void SetDefaultReflectionMode(int32_t mode)
    {
        SetAndApply(m_DefaultReflectionMode, mode, &RenderSettings::UpdateDefaultReflection);
    }
    int32_t GetDefaultReflectionResolution() const { return m_DefaultReflectionResolution; }
    void SetDefaultReflectionResolution(int32_t resolution);
    int32_t GetReflectionBounces() const { return m_ReflectionBounces; }
    void SetReflectionBounces(int32_t bounces);
    float GetReflectionIntensity() const { return m_ReflectionIntensity; }
    void SetReflectionIntensity(float intensity);
    Cubemap* GetDefaultReflection() const;
    Texture* GetCustomReflection() const;
    /// Textures that are no cubes are kept, but not used.
    void SetCustomReflection(Texture* texture, ScriptingExceptionPtr* exception);

    // Halos and flares
    float GetHaloStrength() const { return m_HaloStrength; }
    void SetHaloStrength(float strength) { SetAndApply(m_HaloStrength, strength, &RenderSettings::UpdateHalos); }
    float GetFlareStrength() const { return m_FlareStrength; }
    void SetFlareStrength(float strength) { SetAndApply(m_FlareStrength, strength, &RenderSettings::UpdateFlares); }
    float GetFlareFadeSpeed() const { return m_FlareFadeSpeed; }
    void SetFlareFadeSpeed(float speed) { SetAndApply(m_FlareFadeSpeed, speed, &RenderSettings::UpdateFlares); }
    /// The cookie of spot lights that have none of their own.
    Texture2D* GetSpotCookie() const;

    /// Gives shaders all settings, if these are the active scene's.
    void ApplyRenderSettings();

private:
    template <class T>
    void SetAndApply(T& field, const T& value, void (RenderSettings::*apply)())
    {
        if (field == value)
            return;
        field = value;
        (this->*apply)();
    }
    void SetAmbientColor(ColorRGBAf& field, const ColorRGBAf& color)
    {
        SetAndApply(field, color, &RenderSettings::UpdateFinalAmbientProbe);
    }

    void ApplyFog();
    void ApplyHaloTexture();
    void UpdateFinalAmbientProbe();
    void AddTrilight(SphericalHarmonicsL2& probe) const;
    void UpdateIndirectSpecularColor();
    void UpdateDefaultReflection();
    void UpdateHalos();
    void UpdateFlares();

    bool m_Fog = false;
    ColorRGBAf m_FogColor;
    int32_t m_FogMode = kFogExp2;
    float m_FogDensity = 0;
    float m_LinearFogStart = 0;
    float m_LinearFogEnd = 0;
    ColorRGBAf m_AmbientSkyColor;
    ColorRGBAf m_AmbientEquatorColor;
    ColorRGBAf m_AmbientGroundColor;
    float m_AmbientIntensity = 1;
    int32_t m_AmbientMode = kAmbientSkybox;
    ColorRGBAf m_SubtractiveShadowColor;
    PPtr<Material> m_SkyboxMaterial;
    float m_HaloStrength = 0;
    float m_FlareStrength = 0;
    float m_FlareFadeSpeed = 0;
    PPtr<Texture2D> m_HaloTexture;
    PPtr<Texture2D> m_SpotCookie;
    int32_t m_DefaultReflectionMode = kReflectSkybox;
    int32_t m_DefaultReflectionResolution = 0;
    int32_t m_ReflectionBounces = 0;
    float m_ReflectionIntensity = 0;
    PPtr<Texture> m_CustomReflection;
    SphericalHarmonicsL2 m_AmbientProbe; ///< of the sky, or the game's own
    PPtr<Cubemap> m_GeneratedSkyboxReflection;
    PPtr<Light> m_Sun;
    ColorRGBAf m_IndirectSpecularColor;
    bool m_UseRadianceAmbientProbe = false;

    SphericalHarmonicsL2 m_FinalAmbientProbe;
};

/// The settings of the active scene.
inline RenderSettings& GetRenderSettings()
{
    return *static_cast<RenderSettings*>(GetManagerFromContext(kRenderSettings));
}
