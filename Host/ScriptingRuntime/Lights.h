#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "Host/ScriptingRuntime/QuarnEngine.h"

namespace QuarnEngine
{

struct Material;

enum class LightType : int32_t
{
    kSpot,
    kDirectional,
    kPoint,
    kRectangle,
    kDisc,
};

enum class LightShadows : int32_t
{
    kNone,
    kHard,
    kSoft,
};

/// Lights up what lies in its range. A directional light, like the sun, has no range: only where it looks counts.
///
///     Light* sun = New<GameObject>("Sun")->AddComponent<Light>();
///     sun->SetType(LightType::kDirectional);
struct Light : Behaviour
{
    Light() {}

    LightType GetType() { return CallEngine<"QuarnEngine.Light::get_type", LightType>(this); }
    void SetType(LightType type) { CallEngine<"QuarnEngine.Light::set_type">(this, type); }
    Color GetColor() { return CallEngine<"QuarnEngine.Light::get_color_Injected", Color>(this); }
    void SetColor(const Color& color) { CallEngine<"QuarnEngine.Light::set_color_Injected">(this, color); }
    float GetIntensity() { return CallEngine<"QuarnEngine.Light::get_intensity", float>(this); }
    void SetIntensity(float intensity) { CallEngine<"QuarnEngine.Light::set_intensity">(this, intensity); }
    float GetRange() { return CallEngine<"QuarnEngine.Light::get_range", float>(this); }
    void SetRange(float range) { CallEngine<"QuarnEngine.Light::set_range">(this, range); }
    /// Of the whole cone, in degrees.
    float GetSpotAngle() { return CallEngine<"QuarnEngine.Light::get_spotAngle", float>(this); }
    void SetSpotAngle(float angle) { CallEngine<"QuarnEngine.Light::set_spotAngle">(this, angle); }
    /// A bit for each layer.
    int32_t GetCullingMask() { return CallEngine<"QuarnEngine.Light::get_cullingMask", int32_t>(this); }
    void SetCullingMask(int32_t layers) { CallEngine<"QuarnEngine.Light::set_cullingMask">(this, layers); }

    LightShadows GetShadows() { return CallEngine<"QuarnEngine.Light::get_shadows", LightShadows>(this); }
    void SetShadows(LightShadows shadows) { CallEngine<"QuarnEngine.Light::set_shadows">(this, shadows); }
    /// From 0, none, to 1.
    float GetShadowStrength() { return CallEngine<"QuarnEngine.Light::get_shadowStrength", float>(this); }
    void SetShadowStrength(float strength) { CallEngine<"QuarnEngine.Light::set_shadowStrength">(this, strength); }

    /// The enabled ones that shine on a layer, in the order in which they were switched on.
    static Array<Light*>* GetLights(LightType type, int32_t layer)
    {
        return CallEngine<"QuarnEngine.Light::GetLights", Array<Light*>*>(type, layer);
    }
};

/// What the light of the active scene is like where no lamp shines.
///
///     RenderSettings::SetFogColor(dusk);
///     RenderSettings::SetFog(true);
struct RenderSettings : Object
{
    RenderSettings() {}

    static bool GetFog() { return CallEngine<"QuarnEngine.RenderSettings::get_fog", bool>(); }
    static void SetFog(bool hasFog) { CallEngine<"QuarnEngine.RenderSettings::set_fog">(hasFog); }
    static Color GetFogColor() { return CallEngine<"QuarnEngine.RenderSettings::get_fogColor_Injected", Color>(); }
    static void SetFogColor(const Color& color)
    {
        CallEngine<"QuarnEngine.RenderSettings::set_fogColor_Injected">(color);
    }
    static void SetFogDensity(float density) { CallEngine<"QuarnEngine.RenderSettings::set_fogDensity">(density); }
    static Color GetAmbientLight()
    {
        return CallEngine<"QuarnEngine.RenderSettings::get_ambientLight_Injected", Color>();
    }
    static void SetAmbientLight(const Color& color)
    {
        CallEngine<"QuarnEngine.RenderSettings::set_ambientLight_Injected">(color);
    }
    static Material* GetSkybox() { return CallEngine<"QuarnEngine.RenderSettings::get_skybox", Material*>(); }
    static void SetSkybox(Material* material) { CallEngine<"QuarnEngine.RenderSettings::set_skybox">(material); }
    /// The chosen one, or the brightest directional light. May be null.
    static Light* GetSun() { return CallEngine<"QuarnEngine.RenderSettings::get_sun", Light*>(); }
    static void SetSun(Light* sun) { CallEngine<"QuarnEngine.RenderSettings::set_sun">(sun); }
};

} // namespace QuarnEngine
