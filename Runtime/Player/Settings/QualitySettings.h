#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Player/Settings/QualitySetting.h"

#include <algorithm>

/// The quality levels, and the one that holds now. Read a value from there each time that you need it:
///
///     const float distance = GetQualitySettings().GetCurrent().shadowDistance;
///
/// A few values are handed to others instead, whenever a level is applied. The player preferences remember the level.
/// Main thread only.
class QualitySettings : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(QualitySettings, GlobalGameManager, 47)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    static void InitializeClass();

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    const QualitySetting& GetCurrent() const { return m_QualitySettings[m_CurrentQuality]; }
    const dynamic_array<QualitySetting>& GetLevels() const { return m_QualitySettings; }
    int32_t GetCurrentIndex() const { return m_CurrentQuality; }
    dynamic_array<core::string> GetNames() const;
    float GetShadowDistance() const { return GetCurrent().shadowDistance; }

    /// The instance ID of the level's render pipeline asset; 0 when there is none.
    int32_t GetRenderPipelineAssetAt(int32_t level) const;

    /// Takes the nearest level there is. Expensive changes are those for which the screen is set up again.
    void SetQualityLevel(int32_t level, bool applyExpensiveChanges);

    /// Hands the present level's values to those who keep a copy.
    static constexpr int32_t kNoPreviousLevel = -1;
    void ApplySettings(int32_t previousLevel = kNoPreviousLevel, bool applyExpensiveChanges = false);

    // --- Texture groups with a mipmap limit of their own. What the build left out counts, too. ---

    const dynamic_array<core::string>& GetTextureMipmapLimitGroupNames() const
    {
        return m_TextureMipmapLimitGroupNames;
    }
    bool HasMipmapLimitGroup(core::string_ref name) const;
    int32_t GetEffectiveGlobalTextureMipmapLimit() const;

    // Both return false when there is no such group. Script calls then raise an argument exception, "Mipmap limit for
    // group '%s' does not exist.".
    bool SetTextureMipmapLimitSettings(core::string_ref groupName, const MipmapLimitSettings& settings);
    bool GetTextureMipmapLimitSettings(core::string_ref groupName, MipmapLimitSettings& settings) const;

    // --- Changing the present level. Values out of range are set to the nearest valid one. ---

    // clang-format off
    void SetPixelLightCount(int32_t value) { Set(&QualitySetting::pixelLightCount, value); }
    void SetShadows(int32_t value) { Set(&QualitySetting::shadows, std::clamp(value, 0, 2)); }
    void SetShadowResolution(int32_t value) { Set(&QualitySetting::shadowResolution, std::clamp(value, 0, 3)); }
    void SetShadowProjection(int32_t value) { Set(&QualitySetting::shadowProjection, std::clamp(value, 0, 1)); }
    void SetShadowCascades(int32_t value) { Set(&QualitySetting::shadowCascades, QualitySetting::GetValidShadowCascades(value)); }
    void SetShadowDistance(float value) { Set(&QualitySetting::shadowDistance, std::max(value, 0.0F)); }
    void SetShadowNearPlaneOffset(float value) { Set(&QualitySetting::shadowNearPlaneOffset, std::max(value, 0.0F)); }
    void SetShadowCascade2Split(float value) { Set(&QualitySetting::shadowCascade2Split, std::clamp(value, 0.0F, 1.0F)); }
    void SetShadowCascade4Split(const Vector3f& value) { Set(&QualitySetting::shadowCascade4Split, Min(Max(value, Vector3f::kZero), Vector3f::kOne)); }
    void SetShadowmaskMode(int32_t value) { Set(&QualitySetting::shadowmaskMode, std::clamp(value, 0, 1)); }
    void SetSkinWeights(int32_t value) { Set(&QualitySetting::skinWeights, value, kApply); }
    void SetGlobalTextureMipmapLimit(int32_t value) { Set(&QualitySetting::globalTextureMipmapLimit, value, kApply); }
    void SetAnisotropicTextures(int32_t value) { Set(&QualitySetting::anisotropicTextures, value, kApply); }
    void SetAntiAliasing(int32_t sampleCount);
    void SetRealtimeGICPUUsage(int32_t value) { Set(&QualitySetting::realtimeGICPUUsage, value); }
    void SetSoftParticles(bool value) { Set(&QualitySetting::softParticles, value); }
    void SetSoftVegetation(bool value) { Set(&QualitySetting::softVegetation, value); }
    void SetRealtimeReflectionProbes(bool value) { Set(&QualitySetting::realtimeReflectionProbes, value); }
    void SetBillboardsFaceCameraPosition(bool value) { Set(&QualitySetting::billboardsFaceCameraPosition, value); }
    void SetUseLegacyDetailDistribution(bool value) { Set(&QualitySetting::useLegacyDetailDistribution, value); }
    void SetLODBias(float value) { Set(&QualitySetting::lodBias, value, kApply); }
    void SetMaximumLODLevel(int32_t value) { Set(&QualitySetting::maximumLODLevel, value, kApply); }
    void SetEnableLODCrossFade(bool value) { Set(&QualitySetting::enableLODCrossFade, value, kApply); }
    void SetParticleRaycastBudget(int32_t value) { Set(&QualitySetting::particleRaycastBudget, value, kApply); }
    void SetStreamingMipmapsActive(bool value) { Set(&QualitySetting::streamingMipmapsActive, value, kApply); }
    void SetStreamingMipmapsAddAllCameras(bool value) { Set(&QualitySetting::streamingMipmapsAddAllCameras, value, kValidate); }
    void SetStreamingMipmapsMemoryBudget(float value) { Set(&QualitySetting::streamingMipmapsMemoryBudget, value, kApply); }
    void SetStreamingMipmapsRenderersPerFrame(int32_t value) { Set(&QualitySetting::streamingMipmapsRenderersPerFrame, value, kApply); }
    void SetStreamingMipmapsMaxLevelReduction(int32_t value) { Set(&QualitySetting::streamingMipmapsMaxLevelReduction, value, kValidate); }
    void SetStreamingMipmapsMaxFileIORequests(int32_t value) { Set(&QualitySetting::streamingMipmapsMaxFileIORequests, value, kValidate); }
    void SetAsyncUploadTimeSlice(int32_t value) { Set(&QualitySetting::asyncUploadTimeSlice, std::clamp(value, 1, 33)); }
    void SetAsyncUploadBufferSize(int32_t value) { Set(&QualitySetting::asyncUploadBufferSize, std::clamp(value, 2, 2047)); }
    void SetAsyncUploadPersistentBuffer(bool value) { Set(&QualitySetting::asyncUploadPersistentBuffer, value); }
    void SetResolutionScalingFixedDPIFactor(float value) { Set(&QualitySetting::resolutionScalingFixedDPIFactor, std::clamp(value, 0.1F, 10.0F)); }
    void SetTerrainQualityOverrides(int32_t value) { Set(&QualitySetting::terrainQualityOverrides, value); }
    void SetTerrainDetailDensityScale(float value) { Set(&QualitySetting::terrainDetailDensityScale, value); }
    void SetTerrainPixelError(float value) { Set(&QualitySetting::terrainPixelError, value); }
    void SetTerrainDetailDistance(float value) { Set(&QualitySetting::terrainDetailDistance, value); }
    void SetTerrainTreeDistance(float value) { Set(&QualitySetting::terrainTreeDistance, value); }
    void SetTerrainBasemapDistance(float value) { Set(&QualitySetting::terrainBasemapDistance, value); }
    void SetTerrainBillboardStart(float value) { Set(&QualitySetting::terrainBillboardStart, value); }
    void SetTerrainFadeLength(float value) { Set(&QualitySetting::terrainFadeLength, value); }
    void SetTerrainMaxTrees(int32_t value) { Set(&QualitySetting::terrainMaxTrees, value); }
    void SetCustomRenderPipeline(int32_t assetInstanceID) { Set(&QualitySetting::customRenderPipeline, PPtr<MonoBehaviour>(assetInstanceID)); }
    // clang-format on

    void SetLODSettings(float lodBias, int32_t maximumLODLevel, bool reportChange);
    /// With `force` the graphics device is told even when nothing changed.
    void SetVSyncCount(int32_t count, bool force = false);
    /// Sets it for a while, and tells nobody.
    void SetShadowDistanceTemporary(float distance) { GetCurrentForChange().shadowDistance = std::max(distance, 0.0F); }

private:
    enum Consequence
    {
        kStore,
        kValidate,
        kApply, ///< and validate
    };
    template <class T>
    void Set(T QualitySetting::*field, T value, Consequence consequence = kStore)
    {
        T& stored = GetCurrentForChange().*field;
        if (stored == value)
            return;
        stored = value;
        Changed(consequence);
    }
    void Changed(Consequence consequence, bool report = true);

    QualitySetting& GetCurrentForChange() { return m_QualitySettings[m_CurrentQuality]; }
    int32_t GetNearestLevel(int32_t level) const { return std::clamp<int32_t>(level, 0, m_QualitySettings.size() - 1); }
    int32_t FindMipmapLimitGroup(core::string_ref name) const;
    void ApplyVSyncCount();
    static void ApplyAntiAliasing();

    dynamic_array<QualitySetting> m_QualitySettings;            // at least one, once consistent
    dynamic_array<core::string> m_TextureMipmapLimitGroupNames; // every level has settings for each, in this order
    int32_t m_StrippedMaximumLODLevel = 0;                      // the build has nothing finer
    int32_t m_CurrentQuality = 0;
};

/// Returns null until the global managers are loaded.
inline QualitySettings* GetQualitySettingsPtr()
{
    return static_cast<QualitySettings*>(GetManagerFromContext(kQualitySettings));
}
inline QualitySettings& GetQualitySettings()
{
    return *GetQualitySettingsPtr();
}
