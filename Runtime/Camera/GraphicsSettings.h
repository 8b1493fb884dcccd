#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/Vector3f.h"

class Material;
class MonoBehaviour;
class Shader;
class ShaderVariantCollection;

/// The features that the built-in render loops run a shader for. The numbers are those of the script API.
enum BuiltinShaderType : int32_t
{
    kDeferredShading = 0,
    kDeferredReflections = 1,
    kScreenSpaceShadows = 3,
    kDepthNormals = 4,
    kMotionVectors = 5,
    kLightHalo = 6,
    kLensFlare = 7,
};

struct BuiltinShaderSettings
{
    PPtr<Shader> m_Shader;
    int32_t m_Mode = 1; ///< 0: the feature is off

    static const char* GetTypeString() { return "BuiltinShaderSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

/// The settings for machines of one graphics tier.
struct TierGraphicsSettings
{
    int32_t renderingPath = 0;
    int32_t hdrMode = 0;
    int32_t realtimeGICPUUsage = 0;
    bool useCascadedShadowMaps = false;
    bool prefer32BitShadowMaps = false;
    bool enableLPPV = false;
    bool useHDR = false;

    static const char* GetTypeString() { return "TierGraphicsSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

constexpr int32_t kGraphicsTierCount = 3;

/// The defines that shaders were built with for one platform, a bit for each.
struct PlatformShaderDefines
{
    int32_t shaderPlatform = 0;
    uint64_t defines[kGraphicsTierCount] = {};

    static const char* GetTypeString() { return "PlatformShaderDefines"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
};

/// The project's settings for rendering: shaders of the built-in render loops, choices by graphics tier, the render
/// pipeline, how transparent objects are sorted. Main thread only. Setters tell everybody concerned.
class GraphicsSettings : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(GraphicsSettings, GlobalGameManager, 30)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    /// Keeps the shaders, the pipelines and the layer mask.
    void ResetFromComponents() override;

    /// Any unknown number means deferred shading, too.
    const BuiltinShaderSettings& GetBuiltinShaderSettings(int32_t type) const
    {
        return const_cast<GraphicsSettings*>(this)->FindBuiltinShaderSettings(type);
    }
    void SetShaderMode(int32_t type, int32_t mode);
    void SetCustomShader(int32_t type, const Shader* shader);

    /// The settings of the graphics tier that the device has.
    const TierGraphicsSettings& GetCurrentTierSettings() const;

    void SetTransparencySortMode(int32_t mode) { Set(m_TransparencySortMode, mode); }
    void SetTransparencySortAxis(const Vector3f& axis) { Set(m_TransparencySortAxis, axis); }
    void SetLightProbeOutsideHullStrategy(int32_t strategy) { Set(m_LightProbeOutsideHullStrategy, strategy); }
    void SetRealtimeDirectRectangularAreaLights(bool value);
    void SetLightsUseLinearIntensity(bool value);
    void SetLightsUseColorTemperature(bool value);

    /// The asset of the quality level, or else the project's. Null when the engine renders by itself.
    static MonoBehaviour* GetCurrentRenderPipeline();
    void SetDefaultRenderPipeline(const MonoBehaviour* asset);
    /// Adds the object that holds a render pipeline's own settings, by the pipeline's name.
    void RegisterRenderPipeline(core::string_ref name, const Object* settings);
    void UnregisterRenderPipeline(core::string_ref name);
    Object* GetSettingsForRenderPipeline(core::string_ref name) const;
    /// Whether render pipelines may draw in batches.
    static bool GetUseSRPBatching() { return s_UseSRPBatching; }
    static void SetUseSRPBatching(bool use) { s_UseSRPBatching = use; }

    /// Makes the preloaded shaders ready: at once when the first scene begins to load, or over the next frames.
    void InstallShaderWarmup();

    /// Switches to the defines of the device's shaders.
    void SelectPlatformShaderDefines();
    /// Tiers count from 0, defines from 0 to 63. Returns false for all others.
    bool HasShaderDefine(int32_t tier, int32_t define) const;

    BuiltinShaderSettings m_Deferred;
    BuiltinShaderSettings m_DeferredReflections;
    BuiltinShaderSettings m_ScreenSpaceShadows;
    BuiltinShaderSettings m_MotionVectors;
    BuiltinShaderSettings m_DepthNormals;
    BuiltinShaderSettings m_LightHalo;
    BuiltinShaderSettings m_LensFlare;
    int32_t m_VideoShadersIncludeMode = 2;
    dynamic_array<PPtr<Shader>> m_AlwaysIncludedShaders;
    dynamic_array<PPtr<ShaderVariantCollection>> m_PreloadedShaders; ///< made ready after the start
    PPtr<Material> m_SpritesDefaultMaterial;
    PPtr<MonoBehaviour> m_CustomRenderPipeline; ///< unless the quality level has one
    core::hash_map<core::string, PPtr<Object>> m_SRPDefaultSettings;
    TierGraphicsSettings m_TierSettings[kGraphicsTierCount];
    dynamic_array<PlatformShaderDefines> m_ShaderDefinesPerShaderCompiler;
    int32_t m_PreloadShadersBatchTimeLimit = -1; ///< in milliseconds a frame
    int32_t m_TransparencySortMode = 0;          ///< of new cameras
    Vector3f m_TransparencySortAxis = Vector3f::kZAxis;
    bool m_LightsUseLinearIntensity = false;
    bool m_LightsUseColorTemperature = false;
    uint32_t m_DefaultRenderingLayerMask = 1;
    bool m_LogWhenShaderIsCompiled = false;
    int32_t m_LightProbeOutsideHullStrategy = 1;
    bool m_CameraRelativeLightCulling = false;
    bool m_CameraRelativeShadowCulling = false;

    // These are not stored.
    bool m_RealtimeDirectRectangularAreaLights = false;
    bool m_DisableBuiltinCustomRenderTextureUpdate = false;

private:
    static inline bool s_UseSRPBatching = false;

    BuiltinShaderSettings& FindBuiltinShaderSettings(int32_t type);
    void ReportChange();
    void WarmupPreloadedShaders();
    template <class T>
    void Set(T& field, const T& value)
    {
        if (field == value)
            return;
        field = value;
        ReportChange();
    }
    void SetForLights(bool& field, bool value);

    PlatformShaderDefines m_SelectedPlatformDefines;
    uint32_t m_WarmupCursor = 0; // the next of the preloaded shaders
};

/// Returns null until the global managers are loaded.
inline GraphicsSettings* GetGraphicsSettingsPtr()
{
    return static_cast<GraphicsSettings*>(GetManagerFromContext(kGraphicsSettings));
}
inline GraphicsSettings& GetGraphicsSettings()
{
    return *GetGraphicsSettingsPtr();
}
