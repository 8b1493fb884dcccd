#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Lighting/Lightmaps/EnlightenSceneMapping.h"
#include "Runtime/Lighting/Lightmaps/LightingSettings.h"
#include "Runtime/Lighting/Lightmaps/LightmapSettingsData.h"
#include "Runtime/Mono/ScriptingException.h"

class LightProbes;
class Texture2D;

/// Light that was worked out beforehand, and lies on surfaces like paint.
struct LightmapData
{
    static const char* GetTypeString() { return "LightmapData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    PPtr<Texture2D> m_Lightmap;
    PPtr<Texture2D> m_DirLightmap; ///< where it comes from
    PPtr<Texture2D> m_ShadowMask;
};

/// The baked light of a scene. Those of the active scene hold the lightmaps of all scenes that are loaded; the numbers
/// of renderers lead there:
///
///     const SharedObjectRef<const LightmapSettingsData> data = GetLightmapSettingsData();      // for a frame
///     data->GetLightmap(renderer.lightmapIndex[kStaticLightmap]).color
///
/// SceneLightingRegistry brings them together. Main thread only.
class LightmapSettings : public LevelGameManager
{
    DECLARE_NATIVE_CLASS(LightmapSettings, LevelGameManager, 157)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr int32_t kMostLightmaps = 65533; ///< the numbers behind have a meaning of their own

    LightmapSettings(MemLabelId label, ObjectCreationMode mode);

    void Reset() override; ///< resets only what has to do with global illumination
    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    /// Loads lightmaps again that were only unloaded.
    SharedObjectRef<const LightmapSettingsData> GetSharedData();

    const dynamic_array<LightmapData>& GetLightmaps() const { return m_Lightmaps; }
    void SetLightmaps(const dynamic_array<LightmapData>& lightmaps);
    int32_t GetLightmapsMode() const { return m_Data->mode; }
    void SetLightmapsMode(int32_t mode);
    void SetLightmapsModeChecked(int32_t mode, ScriptingExceptionPtr* exception);
    /// Call it when real-time global illumination has made new ones.
    void SetRealtimeLightmapTextures(const dynamic_array<LightmapTextureIDs>& lightmaps);

    // The lightmaps of several scenes

    /// Makes all present lightmaps belong to the scene.
    void AssignAllToScene(int32_t sceneHandle);
    /// Returns false, with an error in the log, when there would be too many.
    bool AppendLightmaps(int32_t sceneHandle, const dynamic_array<LightmapData>& lightmaps);
    /// Removes the first part that belongs to the scene. Returns false when there is none. `shift` is for the lightmap
    /// numbers of all renderers.
    bool RemoveLightmapsOfScene(int32_t sceneHandle, LightmapIndexShift& shift);
    /// Makes the first scene's lightmaps, and all else that it has here, the second's.
    void GiveSceneTo(int32_t sceneHandle, int32_t newSceneHandle);
    /// Takes over the lightmaps of all scenes. Keeps its own probes and settings, and the mode if it had any lightmaps.
    void CopyFrom(const LightmapSettings& other);

    EnlightenSceneMapping& GetEnlightenSceneMapping() { return m_EnlightenSceneMapping; }
    const EnlightenSceneMapping& GetEnlightenSceneMapping() const { return m_EnlightenSceneMapping; }

    LightProbes* GetLightProbes() const; ///< may be null
    void SetLightProbes(LightProbes* probes);

    const PPtr<LightingSettings>& GetLightingSettings() const { return m_LightingSettings; }
    LightingSettings* GetLightingSettingsOrDefault() const; ///< null before graphics start

    /// Call it to change them.
    GISettings& GetGISettingsForWrite() { return GetWritableData().gi; }

protected:
    ~LightmapSettings() override { m_Data->Release(); }

private:
    LightmapSettingsData& GetWritableData();
    void UpdateLightmapData();

    LightmapSettingsData* m_Data; // a reference; never null
    uint32_t m_DestroyedTextureCount = 0;
    PPtr<LightProbes> m_LightProbes;
    dynamic_array<LightmapData> m_Lightmaps;
    dynamic_array<SceneDataRange> m_SceneRanges; // of m_Lightmaps
    EnlightenSceneMapping m_EnlightenSceneMapping;
    PPtr<LightingSettings> m_LightingSettings;
};

/// The settings of the active scene.
inline LightmapSettings* GetLightmapSettingsIfExists()
{
    return static_cast<LightmapSettings*>(GetManagerFromContext(kLightmapSettings));
}
inline LightmapSettings& GetLightmapSettings()
{
    return *GetLightmapSettingsIfExists();
}
/// The active scene's lightmaps, for those who draw. Never null: without a scene, it has no lightmaps.
SharedObjectRef<const LightmapSettingsData> GetLightmapSettingsData();
/// The active scene's settings, or the usual ones. Null before graphics start.
const LightingSettings* GetLightingSettings();

/// Makes the IDs in LightmapTextureIDs.
TextureID GetTextureIDOrBlack(const Texture2D* texture);

/// How shaders read lightmaps that are made while the game runs.
Vector4f GetRealtimeLightmapDecodeValues();
