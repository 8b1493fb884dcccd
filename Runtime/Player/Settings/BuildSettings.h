#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// The contents of the build: its scenes, its plug-ins, the features it was built with. Main thread only; once loaded,
/// only the tags change.
///
///     const int32_t level = GetBuildSettings().GetSceneBuildIndex("Levels/Forest");
///     if (level >= 0)
///         Load(GetBuildSettings().m_LevelNames[level]);
class BuildSettings : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(BuildSettings, GlobalGameManager, 141)
    DECLARE_OBJECT_TRANSFER()

public:
    BuildSettings(MemLabelId label, ObjectCreationMode mode);

    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    /// Returns an empty text when there is no such scene.
    core::string GetScenePathName(int32_t buildIndex) const;

    /// Takes a file name ("Forest"), a path below "Assets" ("Levels/Forest") or the whole path, in any case of letters.
    /// Returns -1 when no scene has that name; the first one when several do.
    int32_t GetSceneBuildIndex(core::string_ref name) const;

    /// Returns false when the build has no scene.
    bool GetFirstScenePath(core::string& path) const;

    /// Makes "Assets/Forest.quarn" of "Forest".
    static core::string ToSceneAssetPath(core::string_ref name);

    dynamic_array<core::string> scenes;       ///< asset paths by build index
    dynamic_array<core::string> m_LevelNames; ///< the data file of each scene. Not stored.
    dynamic_array<core::string> preloadedPlugins;
    dynamic_array<core::string> enabledVRDevices;
    dynamic_array<core::string> buildTags;
    bool enableDynamicBatching = true;
    bool hasShadows = true;
    bool hasSoftShadows = true;
    bool hasLocalLightShadows = true; ///< of point and spot lights
    bool usesOnMouseEvents = true;
    bool hasClusterRendering = false;
    core::string m_Version = "1.6.0";      ///< of the engine that built the data
    dynamic_array<int32_t> m_GraphicsAPIs; ///< graphics device types, the preferred one first

private:
    bool m_Reserved[8] = {}; // stored for players on other platforms
};

/// Returns null until the global managers are loaded.
inline BuildSettings* GetBuildSettingsPtr()
{
    return static_cast<BuildSettings*>(GetManagerFromContext(kBuildSettings));
}
inline BuildSettings& GetBuildSettings()
{
    return *GetBuildSettingsPtr();
}
