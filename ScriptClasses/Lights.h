#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct Material;
struct Renderer;
struct RenderTexture;
struct Texture;
struct Texture2D;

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
    kSoft, ///< used if the quality level allows them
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
    /// The angle is that of the whole cone, in degrees.
    float GetSpotAngle() { return CallEngine<"QuarnEngine.Light::get_spotAngle", float>(this); }
    void SetSpotAngle(float angle) { CallEngine<"QuarnEngine.Light::set_spotAngle">(this, angle); }
    /// The mask has a bit for each layer that the light shines on.
    int32_t GetCullingMask() { return CallEngine<"QuarnEngine.Light::get_cullingMask", int32_t>(this); }
    void SetCullingMask(int32_t layers) { CallEngine<"QuarnEngine.Light::set_cullingMask">(this, layers); }

    LightShadows GetShadows() { return CallEngine<"QuarnEngine.Light::get_shadows", LightShadows>(this); }
    void SetShadows(LightShadows shadows) { CallEngine<"QuarnEngine.Light::set_shadows">(this, shadows); }
    /// Makes the light shine through the texture's alpha, as through a window. Lights of type kPoint need a cube.
    void SetCookie(Texture* cookie) { CallEngine<"QuarnEngine.Light::set_cookie">(this, cookie); }
    /// The strength of shadows goes from 0, for none, to 1.
    float GetShadowStrength() { return CallEngine<"QuarnEngine.Light::get_shadowStrength", float>(this); }
    void SetShadowStrength(float strength) { CallEngine<"QuarnEngine.Light::set_shadowStrength">(this, strength); }

    /// Returns the enabled lights that shine on a layer, in the order in which they were switched on.
    static Array<Light*>* GetLights(LightType type, int32_t layer)
    {
        return CallEngine<"QuarnEngine.Light::GetLights", Array<Light*>*>(type, layer);
    }
};

enum class FogMode : int32_t
{
    kLinear = 1, ///< grows from where the fog begins to where it ends
    kExponential,
    kExponentialSquared,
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
    static void SetFogMode(FogMode mode) { CallEngine<"QuarnEngine.RenderSettings::set_fogMode">(mode); }
    /// Sets the density of fog with an exponential mode.
    static void SetFogDensity(float density) { CallEngine<"QuarnEngine.RenderSettings::set_fogDensity">(density); }
    /// Sets the distances of linear fog: where it begins, and where nothing else is seen.
    static void SetFogDistances(float start, float end)
    {
        CallEngine<"QuarnEngine.RenderSettings::set_fogStartDistance">(start);
        CallEngine<"QuarnEngine.RenderSettings::set_fogEndDistance">(end);
    }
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
    /// Returns the chosen light, or the brightest directional one. It may be null.
    static Light* GetSun() { return CallEngine<"QuarnEngine.RenderSettings::get_sun", Light*>(); }
    static void SetSun(Light* sun) { CallEngine<"QuarnEngine.RenderSettings::set_sun">(sun); }
};

/// Says how the light of scenes is baked, and which part of it is computed while the game runs.
struct LightingSettings : Object
{
    LightingSettings() {}
    explicit LightingSettings(std::string_view name)
    {
        CallEngine<"QuarnEngine.LightingSettings::Internal_Create">(this);
        SetName(name);
    }

    bool GetRealtimeGI() { return CallEngine<"QuarnEngine.LightingSettings::get_realtimeGI", bool>(this); }
    void SetRealtimeGI(bool isOn) { CallEngine<"QuarnEngine.LightingSettings::set_realtimeGI">(this, isOn); }
};

/// Light that goes from surface to surface while the game runs. Here it is told what the engine can't see by itself:
///
///     DynamicGI::SetEmissive(lamp->GetComponent<MeshRenderer>(), {1, 0.8F, 0.5F, 1});
struct DynamicGI
{
    static float GetIndirectScale() { return CallEngine<"QuarnEngine.DynamicGI::get_indirectScale", float>(); }
    static void SetIndirectScale(float scale) { CallEngine<"QuarnEngine.DynamicGI::set_indirectScale">(scale); }
    static float GetUpdateThreshold() { return CallEngine<"QuarnEngine.DynamicGI::get_updateThreshold", float>(); }
    static void SetUpdateThreshold(float percent) { CallEngine<"QuarnEngine.DynamicGI::set_updateThreshold">(percent); }
    static int32_t GetMaterialUpdateTimeSlice()
    {
        return CallEngine<"QuarnEngine.DynamicGI::get_materialUpdateTimeSlice", int32_t>();
    }
    static void SetMaterialUpdateTimeSlice(int32_t milliseconds)
    {
        CallEngine<"QuarnEngine.DynamicGI::set_materialUpdateTimeSlice">(milliseconds);
    }
    static void SetEmissive(Renderer* renderer, const Color& color)
    {
        CallEngine<"QuarnEngine.DynamicGI::SetEmissive_Injected">(renderer, color);
    }
    /// Call this when the renderer's materials look different.
    static void UpdateMaterials(Renderer* renderer)
    {
        CallEngine<"QuarnEngine.RendererExtensions::UpdateGIMaterialsForRenderer">(renderer);
    }
    /// Sets the light from all around. It has six faces of 8 by 8 texels. Each texel is red, green, blue and a spare
    /// number.
    static void SetEnvironmentData(Array<float>* texels)
    {
        CallEngine<"QuarnEngine.DynamicGI::SetEnvironmentData">(texels);
    }
    static void UpdateEnvironment() { CallEngine<"QuarnEngine.DynamicGI::UpdateEnvironment">(); }
    /// Returns whether each frame waits until light has arrived everywhere.
    static bool GetSynchronousMode() { return CallEngine<"QuarnEngine.DynamicGI::get_synchronousMode", bool>(); }
    static void SetSynchronousMode(bool isOn) { CallEngine<"QuarnEngine.DynamicGI::set_synchronousMode">(isOn); }
    static bool IsConverged() { return CallEngine<"QuarnEngine.DynamicGI::get_isConverged", bool>(); }
    static int32_t GetScheduledMaterialUpdatesCount()
    {
        return CallEngine<"QuarnEngine.DynamicGI::get_scheduledMaterialUpdatesCount", int32_t>();
    }
    static bool GetAsyncMaterialUpdates()
    {
        return CallEngine<"QuarnEngine.DynamicGI::get_asyncMaterialUpdates", bool>();
    }
    static void SetAsyncMaterialUpdates(bool isOn)
    {
        CallEngine<"QuarnEngine.DynamicGI::set_asyncMaterialUpdates">(isOn);
    }
};

/// The light that was baked for things that move. Those of the active scene stand for those of all scenes:
///
///     LightProbes::needsRetetrahedralization = [] { LightProbes::TetrahedralizeAsync(); };
struct LightProbes : Object
{
    LightProbes() {}

    using Listener = void (*)();
    static inline Listener lightProbesUpdated = nullptr;
    /// Called when scenes have come or gone. Their probes don't light anything together yet.
    static inline Listener needsRetetrahedralization = nullptr;
    static inline Listener tetrahedralizationCompleted = nullptr;

    static void Tetrahedralize() { CallEngine<"QuarnEngine.LightProbes::Tetrahedralize">(); }
    static void TetrahedralizeAsync() { CallEngine<"QuarnEngine.LightProbes::TetrahedralizeAsync">(); }
    /// Returns the light that comes from everywhere at a place. With a renderer that is near, it is found sooner.
    static SphericalHarmonicsL2 GetInterpolatedProbe(const Vector3& position, Renderer* renderer = nullptr)
    {
        return CallEngine<"QuarnEngine.LightProbes::GetInterpolatedProbe_Injected", SphericalHarmonicsL2>(position,
                                                                                                          renderer);
    }

    int32_t GetCount() { return CallEngine<"QuarnEngine.LightProbes::get_count", int32_t>(this); }
    int32_t GetCellCount() { return CallEngine<"QuarnEngine.LightProbes::get_cellCount", int32_t>(this); }
    Array<Vector3>* GetPositions()
    {
        return CallEngine<"QuarnEngine.LightProbes::get_positions", Array<Vector3>*>(this);
    }
    Array<SphericalHarmonicsL2>* GetBakedProbes()
    {
        return CallEngine<"QuarnEngine.LightProbes::get_bakedProbes", Array<SphericalHarmonicsL2>*>(this);
    }
    void SetBakedProbes(Array<SphericalHarmonicsL2>* probes)
    {
        CallEngine<"QuarnEngine.LightProbes::set_bakedProbes">(this, probes);
    }
};

/// Light that was baked onto what stands still.
struct LightmapData : System::Object
{
    Texture2D* lightmapColor = nullptr;
    Texture2D* lightmapDir = nullptr; ///< the directions from which the light comes
    Texture2D* shadowMask = nullptr;
};

/// Has the baked light of all loaded scenes. Renderers have the numbers of their lightmaps.
struct LightmapSettings : Object
{
    LightmapSettings() {}

    static Array<LightmapData*>* GetLightmaps()
    {
        return CallEngine<"QuarnEngine.LightmapSettings::get_lightmaps", Array<LightmapData*>*>();
    }
    static void SetLightmaps(Array<LightmapData*>* lightmaps)
    {
        CallEngine<"QuarnEngine.LightmapSettings::set_lightmaps">(lightmaps);
    }
    static LightProbes* GetLightProbes()
    {
        return CallEngine<"QuarnEngine.LightmapSettings::get_lightProbes", LightProbes*>();
    }
    static void SetLightProbes(LightProbes* probes)
    {
        CallEngine<"QuarnEngine.LightmapSettings::set_lightProbes">(probes);
    }
};

enum class ReflectionProbeMode : int32_t
{
    kBaked,
    kRealtime,
    kCustom,
};

enum class ReflectionProbeRefreshMode : int32_t
{
    kOnAwake,
    kEveryFrame,
    kViaScripting,
};

enum class ReflectionProbeTimeSlicingMode : int32_t
{
    kAllFacesAtOnce,
    kIndividualFaces,
    kNoTimeSlicing,
};

/// Shows what is around it to those that reflect. In real time it does so only if the quality level allows it: in the
/// game's data, each has `realtimeReflectionProbes`.
///
///     ReflectionProbe* probe = New<GameObject>("mirror")->AddComponent<ReflectionProbe>();
///     probe->SetMode(ReflectionProbeMode::kRealtime);
///     probe->SetRefreshMode(ReflectionProbeRefreshMode::kEveryFrame);
struct ReflectionProbe : Behaviour
{
    ReflectionProbe() {}

    /// Called with true for each probe that is enabled, and with false for each that is disabled.
    using Listener = void (*)(ReflectionProbe* probe, bool isAdded);
    static inline Listener reflectionProbeChanged = nullptr;
    using DefaultListener = void (*)(Texture* texture);
    static inline DefaultListener defaultReflectionTexture = nullptr;

    ReflectionProbeMode GetMode()
    {
        return CallEngine<"QuarnEngine.ReflectionProbe::get_mode", ReflectionProbeMode>(this);
    }
    void SetMode(ReflectionProbeMode mode) { CallEngine<"QuarnEngine.ReflectionProbe::set_mode">(this, mode); }
    void SetRefreshMode(ReflectionProbeRefreshMode mode)
    {
        CallEngine<"QuarnEngine.ReflectionProbe::set_refreshMode">(this, mode);
    }
    void SetTimeSlicingMode(ReflectionProbeTimeSlicingMode mode)
    {
        CallEngine<"QuarnEngine.ReflectionProbe::set_timeSlicingMode">(this, mode);
    }
    /// Sets the size of the box in which renderers have the probe's reflections.
    void SetSize(const Vector3& size) { CallEngine<"QuarnEngine.ReflectionProbe::set_size_Injected">(this, size); }
    Bounds GetBounds() { return CallEngine<"QuarnEngine.ReflectionProbe::get_bounds_Injected", Bounds>(this); }
    int32_t GetImportance() { return CallEngine<"QuarnEngine.ReflectionProbe::get_importance", int32_t>(this); }
    void SetImportance(int32_t importance)
    {
        CallEngine<"QuarnEngine.ReflectionProbe::set_importance">(this, importance);
    }
    /// Sets the length of each side, in pixels.
    void SetResolution(int32_t size) { CallEngine<"QuarnEngine.ReflectionProbe::set_resolution">(this, size); }
    /// Sets whether reflected things stand as far away as the probe's box.
    void SetBoxProjection(bool isOn) { CallEngine<"QuarnEngine.ReflectionProbe::set_boxProjection">(this, isOn); }
    void SetIntensity(float intensity) { CallEngine<"QuarnEngine.ReflectionProbe::set_intensity">(this, intensity); }

    /// Returns the texture that the probe shows now. It may be null.
    Texture* GetTexture() { return CallEngine<"QuarnEngine.ReflectionProbe::get_texture", Texture*>(this); }
    void SetCustomBakedTexture(Texture* cube)
    {
        CallEngine<"QuarnEngine.ReflectionProbe::set_customBakedTexture">(this, cube);
    }

    /// Renders the probe once. Returns a number for IsFinishedRendering.
    int32_t RenderProbe(RenderTexture* target = nullptr)
    {
        return CallEngine<"QuarnEngine.ReflectionProbe::ScheduleRender", int32_t>(
            this, CallEngine<"QuarnEngine.ReflectionProbe::get_timeSlicingMode", int32_t>(this), target);
    }
    bool IsFinishedRendering(int32_t render)
    {
        return CallEngine<"QuarnEngine.ReflectionProbe::IsFinishedRendering", bool>(this, render);
    }
};

/// Says how much of a renderer's reflections comes from a probe.
struct ReflectionProbeBlendInfo
{
    ReflectionProbe* probe;
    float weight;
};

/// A box in which large objects are lit by many light probes. Renderers of its game object use it if they ask for a
/// volume:
///
///     volume->SetGridResolution(8, 2, 8);
struct LightProbeProxyVolume : Behaviour
{
    LightProbeProxyVolume() {}

    /// Returns the box in the world. It follows the renderers once a frame.
    Bounds GetBounds()
    {
        return CallEngine<"QuarnEngine.LightProbeProxyVolume::get_boundsGlobal_Injected", Bounds>(this);
    }
    void SetGridResolution(int32_t x, int32_t y, int32_t z)
    {
        CallEngine<"QuarnEngine.LightProbeProxyVolume::set_resolutionMode">(this, 1);
        CallEngine<"QuarnEngine.LightProbeProxyVolume::set_gridResolutionX">(this, x);
        CallEngine<"QuarnEngine.LightProbeProxyVolume::set_gridResolutionY">(this, y);
        CallEngine<"QuarnEngine.LightProbeProxyVolume::set_gridResolutionZ">(this, z);
    }
    /// Computes the light again.
    void Refresh() { CallEngine<"QuarnEngine.LightProbeProxyVolume::SetDirtyFlag">(this, true); }
};

/// What a lens shows of a bright light.
struct Flare : Object
{
    Flare() { CallEngine<"QuarnEngine.Flare::Internal_Create">(this); }
};

/// Has the camera beside it show lens flares.
struct FlareLayer : Behaviour
{
    FlareLayer() {}
};

/// Shines into the lenses of cameras that have a FlareLayer.
struct LensFlare : Behaviour
{
    LensFlare() {}

    float GetBrightness() { return CallEngine<"QuarnEngine.LensFlare::get_brightness", float>(this); }
    void SetBrightness(float brightness) { CallEngine<"QuarnEngine.LensFlare::set_brightness">(this, brightness); }
    void SetColor(const Color& color) { CallEngine<"QuarnEngine.LensFlare::set_color_Injected">(this, color); }
    Flare* GetFlare() { return CallEngine<"QuarnEngine.LensFlare::get_flare", Flare*>(this); }
    void SetFlare(Flare* flare) { CallEngine<"QuarnEngine.LensFlare::set_flare">(this, flare); }
};

/// Shines a material onto everything that lies before it.
struct Projector : Behaviour
{
    Projector() {}

    float GetNearClipPlane() { return CallEngine<"QuarnEngine.Projector::get_nearClipPlane", float>(this); }
    void SetNearClipPlane(float distance) { CallEngine<"QuarnEngine.Projector::set_nearClipPlane">(this, distance); }
    float GetFarClipPlane() { return CallEngine<"QuarnEngine.Projector::get_farClipPlane", float>(this); }
    void SetFarClipPlane(float distance) { CallEngine<"QuarnEngine.Projector::set_farClipPlane">(this, distance); }
    /// Sets the vertical angle, in degrees.
    void SetFieldOfView(float angle) { CallEngine<"QuarnEngine.Projector::set_fieldOfView">(this, angle); }
    Material* GetMaterial() { return CallEngine<"QuarnEngine.Projector::get_material", Material*>(this); }
    void SetMaterial(Material* material) { CallEngine<"QuarnEngine.Projector::set_material">(this, material); }
};

/// A door or a window, through which one sees what lies behind it only while it is open.
struct OcclusionPortal : Component
{
    OcclusionPortal() {}

    bool IsOpen() { return CallEngine<"QuarnEngine.OcclusionPortal::get_open", bool>(this); }
    void SetOpen(bool isOpen) { CallEngine<"QuarnEngine.OcclusionPortal::set_open">(this, isOpen); }
};

} // namespace QuarnEngine
