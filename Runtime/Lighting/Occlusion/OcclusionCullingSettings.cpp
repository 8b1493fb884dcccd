/*
 * Links the numbers in baked occlusion data to the objects of loaded scenes. Each scene's settings
 * store their renderers and portals in baked order, and FindBakedObjects collects them from all
 * loaded scenes into one map from number to instance ID. The settings also mark the renderer scene
 * dirty when they are loaded or cleaned up, so that it binds its occlusion data anew.
 */
#include "Runtime/Lighting/Occlusion/OcclusionCullingSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/Occlusion/OcclusionCullingData.h"
#include "Runtime/Lighting/Occlusion/OcclusionPortal.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(OcclusionCullingSettings, "Core")

template <class TransferFunction>
void OcclusionCullingSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_SceneGUID, "m_SceneGUID");
    transfer.Transfer(m_OcclusionCullingData, "m_OcclusionCullingData");
    transfer.Transfer(m_StaticRenderers, "m_StaticRenderers");
    transfer.Align();
    transfer.Transfer(m_Portals, "m_Portals");
    transfer.Align();
    // Up to version 1 the settings held the bytes themselves. They are read just to find out
    // whether to warn, and then dropped.
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
    {
        dynamic_array<uint8_t> oldData(kMemTempAlloc);
        transfer.Transfer(oldData, "m_PVSData");
        if (!oldData.empty())
            LogError("Occlusion culling data is out of date. Please rebake");
    }
}
IMPLEMENT_OBJECT_TRANSFER(OcclusionCullingSettings)

OcclusionCullingSettings* GetOcclusionCullingSettings()
{
    return static_cast<OcclusionCullingSettings*>(GetManagerFromContext(kOcclusionCullingSettings));
}

void OcclusionCullingSettings::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    GetRendererScene().MarkOcclusionDirty();
}

void OcclusionCullingSettings::MainThreadCleanup()
{
    GetRendererScene().MarkOcclusionDirty();
    Super::MainThreadCleanup();
}

bool OcclusionCullingSettings::ShouldBeLoaded()
{
    return static_cast<OcclusionCullingData*>(m_OcclusionCullingData) != nullptr;
}

void OcclusionCullingSettings::AddBakedObjects(const OcclusionCullingData& data,
                                               core::hash_map<uint32_t, int32_t>& objects) const
{
    // A scene joins in only if its settings refer to this very data object and its GUID is in the
    // table. Otherwise the map stays as it was.
    const OcclusionScene* const scene =
        static_cast<OcclusionCullingData*>(m_OcclusionCullingData) == &data ? data.FindScene(m_SceneGUID) : nullptr;
    if (!scene)
        return;
    // The position in the list is the offset from the scene's first number: with indexRenderers 2,
    // the entries 0 and 1 get the numbers 2 and 3.
    for (size_t i = 0; i < m_StaticRenderers.size(); ++i)
        objects.insert(uint32_t(scene->indexRenderers + i), m_StaticRenderers[i].GetInstanceID());
    // Portals are numbered after the renderers of all scenes, not just of this one. With 5 static
    // renderers in total and indexPortals 1, this scene's first portal is number 6.
    const uint32_t firstPortal = data.GetStaticRendererCount() + uint32_t(scene->indexPortals);
    for (size_t i = 0; i < m_Portals.size(); ++i)
        objects.insert(uint32_t(firstPortal + i), m_Portals[i].GetInstanceID());
}

core::hash_map<uint32_t, int32_t> FindBakedObjects(const OcclusionCullingData& data)
{
    core::hash_map<uint32_t, int32_t> objects;
    for (uint32_t i = 0; i < GetSceneManager().GetSceneCount(); ++i)
        if (const auto* const settings = dynamic_object_cast<OcclusionCullingSettings>(
                GetSceneManager().GetSceneAt(i)->GetLevelManager(kOcclusionCullingSettings)))
            settings->AddBakedObjects(data, objects);
    return objects;
}
