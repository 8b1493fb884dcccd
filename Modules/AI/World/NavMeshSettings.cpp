#include "Modules/AI/World/NavMeshSettings.h"

#include "Modules/AI/Data/NavMeshData.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(NavMeshSettings, "AI",
                      {.initialize = &NavMeshSettings::InitializeClass, .cleanup = &NavMeshSettings::CleanupClass})

template <class TransferFunction>
void NavMeshSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_NavMeshData, "m_NavMeshData");
}
IMPLEMENT_OBJECT_TRANSFER(NavMeshSettings)

// --- The one manager ---

/// Lives as long as the class is known, and has its turns in each frame: WorldUpdate.cpp tells of them.
static NavMeshManager* s_Manager;

NavMeshManager& GetNavMeshManager()
{
    return *s_Manager;
}

static void OnSceneLoaded(int32_t scene, AwakeFromLoadQueue& objects, LoadSceneMode mode, uint8_t)
{
    s_Manager->OnSceneLoaded(scene, objects, mode);
}
static void OnSceneUnloaded(int32_t scene)
{
    s_Manager->OnSceneUnloaded(scene);
}
static void OnScenesMerged(RuntimeScene* source, RuntimeScene* destination)
{
    s_Manager->OnScenesMerged(source->GetHandle(), destination->GetHandle());
}
static void MarkNavMeshDataAsUsed(dynamic_array<int32_t>& instanceIDs)
{
    s_Manager->MarkNavMeshDataAsUsed(instanceIDs);
}

void NavMeshSettings::InitializeClass()
{
    s_Manager = NewWithLabel<NavMeshManager>(kMemAI);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_AIUpdate, [] { s_Manager->AIUpdate(); });
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_AIUpdatePostScript, [] { s_Manager->AIUpdatePostScript(); });
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneAwake.Register(&OnSceneLoaded);
    callbacks.sceneUnloaded.Register(&OnSceneUnloaded);
    callbacks.scenesMerged.Register(&OnScenesMerged);
    GetGCRootCallbacks().Register(&MarkNavMeshDataAsUsed);
}

void NavMeshSettings::CleanupClass()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneAwake.Unregister(&OnSceneLoaded);
    callbacks.sceneUnloaded.Unregister(&OnSceneUnloaded);
    callbacks.scenesMerged.Unregister(&OnScenesMerged);
    GetGCRootCallbacks().Unregister(&MarkNavMeshDataAsUsed);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_AIUpdate, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::PreLateUpdate_AIUpdatePostScript, nullptr);
    DeleteWithLabel(s_Manager, kMemAI);
    s_Manager = nullptr;
}

// --- Scenes ---

/// Finds the settings of a scene that is being loaded. A scene that joins others has them among its objects, since the
/// context still has those of the active scene.
static const NavMeshSettings* FindSettings(AwakeFromLoadQueue& objects, LoadSceneMode mode)
{
    if (mode != kLoadSceneAdditive)
        return static_cast<const NavMeshSettings*>(GetManagerFromContext(kNavMeshSettings));
    const NavMeshSettings* found = nullptr;
    objects.ForEachInQueue(AwakeFromLoadQueue::kGameManagerQueue,
                           [&](Object& object)
                           {
                               if (!found)
                                   found = dynamic_object_cast<NavMeshSettings>(&object);
                           });
    return found;
}

void NavMeshManager::OnSceneLoaded(int32_t sceneHandle, AwakeFromLoadQueue& objects, LoadSceneMode mode)
{
    const NavMeshSettings* settings = FindSettings(objects, mode);
    NavMeshData* data = settings ? settings->GetNavMeshData() : nullptr;
    if (!data)
        return;
    const int32_t surfaceId = AddSceneData(*data);
    m_SceneData.push_back({data, sceneHandle, surfaceId});
}

/// Scenes with the same data share their surface.
int32_t NavMeshManager::AddSceneData(NavMeshData& data)
{
    for (const SceneNavMeshDataEntry& entry : m_SceneData)
        if (entry.m_Data == PPtr<NavMeshData>(&data) && IsValidInstance(entry.m_SurfaceId)) // scripts may remove it
            return entry.m_SurfaceId;
    return AddNavMeshData(data);
}

/// Looks for scenes whose data are gone. Agents who walk there go on if a script has only unloaded the data.
void NavMeshManager::FindLostSceneData()
{
    for (SceneNavMeshDataEntry& entry : m_SceneData)
        if (entry.m_SurfaceId == SceneNavMeshDataEntry::kLost)
        {
            NavMeshData* const data = entry.m_Data;
            entry.m_SurfaceId = data ? AddSceneData(*data) : 0;
        }
}

/// Forgets a scene's data. A scene with which others were merged has the data of all of them.
void NavMeshManager::OnSceneUnloaded(int32_t sceneHandle)
{
    for (size_t i = m_SceneData.size(); i-- > 0;)
    {
        if (m_SceneData[i].m_SceneHandle != sceneHandle)
            continue;
        const int32_t surfaceId = m_SceneData[i].m_SurfaceId;
        m_SceneData.erase_swap_back(&m_SceneData[i]);
        if (std::ranges::none_of(m_SceneData, [surfaceId](const SceneNavMeshDataEntry& other)
                                 { return other.m_SurfaceId == surfaceId; }))
            RemoveNavMeshData(surfaceId);
    }
}

void NavMeshManager::OnScenesMerged(int32_t source, int32_t destination)
{
    for (SceneNavMeshDataEntry& entry : m_SceneData)
        if (entry.m_SceneHandle == source)
            entry.m_SceneHandle = destination;
}

void NavMeshManager::MarkNavMeshDataAsUsed(dynamic_array<int32_t>& instanceIDs) const
{
    for (const NavMeshDataInstance& instance : m_Instances)
        instanceIDs.push_back(instance.m_Data->GetInstanceID());
}
