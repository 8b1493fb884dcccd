#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/HashMap.h"

class OcclusionCullingData;
class OcclusionPortal;
class Renderer;

/// Tells which objects of a scene the baked occlusion data know. The active scene's settings name the data that are
/// used; other scenes that were baked with it join in.
class OcclusionCullingSettings : public LevelGameManager
{
    DECLARE_NATIVE_CLASS(OcclusionCullingSettings, LevelGameManager, 29)
    DECLARE_OBJECT_TRANSFER()

public:
    using LevelGameManager::LevelGameManager;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;
    bool ShouldBeLoaded() override; ///< it has data

    PPtr<OcclusionCullingData> GetData() const { return m_OcclusionCullingData; }

    /// Adds the instance IDs of the scene's renderers and portals, by their numbers in the data.
    void AddBakedObjects(const OcclusionCullingData& data, core::hash_map<uint32_t, int32_t>& objects) const;

protected:
    ~OcclusionCullingSettings() override = default;

private:
    GUID m_SceneGUID;
    PPtr<OcclusionCullingData> m_OcclusionCullingData;
    dynamic_array<PPtr<Renderer>> m_StaticRenderers; ///< as they were baked
    dynamic_array<PPtr<OcclusionPortal>> m_Portals;  ///< these as well
};

/// The settings of the active scene. May be null.
OcclusionCullingSettings* GetOcclusionCullingSettings();

/// Finds what all loaded scenes have of the data.
core::hash_map<uint32_t, int32_t> FindBakedObjects(const OcclusionCullingData& data);
