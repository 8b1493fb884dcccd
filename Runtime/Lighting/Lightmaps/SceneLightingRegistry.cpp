#include "Runtime/Lighting/Lightmaps/SceneLightingRegistry.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/AwakeOrderTable.h"

namespace
{
/// The light probes that each scene has added, by the scene's handle. When it goes, the asset may be gone already.
core::hash_map<int32_t, dynamic_array<Hash128>>* s_LightProbes;

void AddLightProbes(int32_t sceneHandle, LightProbes* probes)
{
    if (!probes)
        return;
    (*s_LightProbes)[sceneHandle].push_back(ComputeLightProbesHash(*probes));
    GetCurrentLightProbes().AddLightProbes(*probes);
}

/// Renderers and terrains whose numbers move.
struct LightmapUsers
{
    void Add(Object& object)
    {
        static const NativeTypeRecord* const s_TerrainType = TypeRegistry::FindTypeByName("Terrain");
        if (auto* renderer = dynamic_object_cast<Renderer>(&object))
            renderers.push_back(renderer);
        else if (s_TerrainType && object.IsDerivedFrom(*s_TerrainType))
            terrains.push_back(&object);
    }

    void Shift(const LightmapIndexShift& baked, const LightmapIndexShift& realtime)
    {
        if (baked.delta == 0 && realtime.delta == 0)
            return;
        for (Renderer* renderer : renderers)
            for (const LightmapKind kind : {kStaticLightmap, kDynamicLightmap})
            {
                uint16_t index = renderer->GetRendererData().lightmapIndex[kind];
                if (index >= LightmapIndexShift::kFirstSpecial)
                    continue;
                (kind == kStaticLightmap ? baked : realtime).Apply(index);
                renderer->SetLightmapIndex(index, kind);
            }
        if (TerrainModuleInterface* module = GetTerrainModuleInterface())
            module->ShiftLightmapIndices(terrains, baked, realtime);
    }

    dynamic_array<Renderer*> renderers{kMemTempAlloc};
    dynamic_array<Object*> terrains{kMemTempAlloc};
};

// --- A scene comes ---

const char* GetModeName(int32_t mode)
{
    return mode == kLightmapsNonDirectional ? "Non-Directional" : "Directional";
}

void AppendLighting(LightmapSettings& active, int32_t sceneHandle, const LightmapSettings& added,
                    LightmapUsers& sceneObjects)
{
    EnlightenSceneMapping& mapping = active.GetEnlightenSceneMapping();
    const int32_t lightmapCount = int32_t(active.GetLightmaps().size());
    const int32_t atlasCount = int32_t(mapping.m_SystemAtlases.size());
    if (lightmapCount == 0 && mapping.IsEmpty())
        active.SetLightmapsMode(added.GetLightmapsMode());
    if (active.GetLightmapsMode() != added.GetLightmapsMode())
    {
        const char* const current = GetModeName(active.GetLightmapsMode());
        LogWarning("The loaded level has a different lightmaps mode than the current one. Current: %s. Loaded: %s. "
                   "Will use: %s.",
                   current, GetModeName(added.GetLightmapsMode()), current);
    }
    sceneObjects.Shift({0, lightmapCount}, {0, atlasCount});
    active.AppendLightmaps(sceneHandle, added.GetLightmaps());
    if (!added.GetEnlightenSceneMapping().IsEmpty())
        mapping.AppendScene(sceneHandle, added.GetEnlightenSceneMapping());
}

LightmapSettings* FindLightmapSettings(AwakeFromLoadQueue& loadedObjects)
{
    LightmapSettings* found = nullptr;
    loadedObjects.ForEachInQueue(AwakeFromLoadQueue::kGameManagerQueue,
                                 [&](Object& manager)
                                 {
                                     if (!found)
                                         found = dynamic_object_cast<LightmapSettings>(&manager);
                                 });
    return found;
}

void OnSceneLoadedLightmaps(int32_t sceneHandle, AwakeFromLoadQueue& loadedObjects, LoadSceneMode mode)
{
    LightmapSettings* const own = FindLightmapSettings(loadedObjects);
    LightmapSettings* const active = GetLightmapSettingsIfExists();
    if (active && (mode == kLoadSceneSingle || mode == kLoadSceneFirst))
    {
        active->AssignAllToScene(sceneHandle);
        GetCurrentLightProbes().Clear();
        s_LightProbes->clear();
    }
    else if (active && own && own != active && mode == kLoadSceneAdditive &&
             (!own->GetLightmaps().empty() || !own->GetEnlightenSceneMapping().IsEmpty()))
    {
        LightmapUsers sceneObjects;
        loadedObjects.ForEachInQueue(AwakeOrderTable::GetQueue(Renderer::GetClassType()),
                                     [&](Object& object) { sceneObjects.Add(object); });
        AppendLighting(*active, sceneHandle, *own, sceneObjects);
    }
    if (own && mode != kLoadSceneRestart)
        AddLightProbes(sceneHandle, own->GetLightProbes());
    if (GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface())
        illumination->UpdateScene(sceneHandle);
}

// --- A scene goes ---

void RemoveLightProbes(int32_t sceneHandle)
{
    LightProbesManager& manager = GetCurrentLightProbes();
    if (GetSceneManager().GetLoadedSceneCount() == 0)
        manager.Clear();
    const auto found = s_LightProbes->find(sceneHandle);
    if (found == s_LightProbes->end())
        return;
    for (const Hash128& probes : found->second)
        manager.RemoveLightProbes(probes);
    s_LightProbes->erase(found);
}

/// Searches all scenes.
LightmapUsers FindAllLightmapUsers()
{
    LightmapUsers found;
    for (const char* className : {"Renderer", "Terrain"})
        if (const NativeTypeRecord* type = TypeRegistry::FindTypeByName(className))
        {
            dynamic_array<Object*> objects(kMemTempAlloc);
            Object::FindObjectsOfType(*type, objects, false);
            for (Object* object : objects)
                if (!object->IsPersistent())
                    found.Add(*object);
        }
    return found;
}

void OnSceneUnloadingLightmaps(int32_t sceneHandle)
{
    LightmapSettings* const active = GetLightmapSettingsIfExists();
    if (!active)
        return;
    RemoveLightProbes(sceneHandle);

    // Merged scenes have several parts.
    dynamic_array<LightmapIndexShift> bakedShifts(kMemTempAlloc), realtimeShifts(kMemTempAlloc);
    EnlightenSceneMapping& mapping = active->GetEnlightenSceneMapping();
    for (int32_t range = mapping.FindSceneRange(sceneHandle); range >= 0; range = mapping.FindSceneRange(sceneHandle))
        if (const LightmapIndexShift shift = mapping.RemoveScene(range); shift.delta != 0)
            realtimeShifts.push_back(shift);
    for (LightmapIndexShift shift; active->RemoveLightmapsOfScene(sceneHandle, shift);)
        if (shift.delta != 0)
            bakedShifts.push_back(shift);
    if (GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface())
        illumination->UpdateSceneData(sceneHandle, mapping, GetCurrentLightProbes().GetSharedData().data);
    if (bakedShifts.empty() && realtimeShifts.empty())
        return;
    LightmapUsers everything = FindAllLightmapUsers();
    for (const LightmapIndexShift& shift : bakedShifts)
        everything.Shift(shift, {});
    for (const LightmapIndexShift& shift : realtimeShifts)
        everything.Shift({}, shift);
}

// --- Scenes change their roles ---

LightmapSettings* GetSettingsOf(RuntimeScene* scene)
{
    return scene ? dynamic_object_cast<LightmapSettings>(scene->GetLevelManager(kLightmapSettings)) : nullptr;
}

void OnActiveSceneChangedLightmaps(RuntimeScene* previous, RuntimeScene* current)
{
    LightmapSettings* const from = GetSettingsOf(previous);
    LightmapSettings* const to = GetSettingsOf(current);
    if (from && to && from != to)
        to->CopyFrom(*from);
}

/// The objects of the one are now the other's, and so is the light on them.
void OnScenesMerged(RuntimeScene* emptied, RuntimeScene* destination)
{
    if (LightmapSettings* active = GetLightmapSettingsIfExists())
        active->GiveSceneTo(emptied->GetHandle(), destination->GetHandle());
    const auto found = s_LightProbes->find(emptied->GetHandle());
    if (found == s_LightProbes->end())
        return;
    const dynamic_array<Hash128> probes = std::move(found->second);
    s_LightProbes->erase(found);
    dynamic_array<Hash128>& all = (*s_LightProbes)[destination->GetHandle()];
    all.insert(all.end(), probes.begin(), probes.end());
}

void Clear()
{
    s_LightProbes->clear();
}

const InitializeCleanupRecord s_Record(
    [](void*)
    {
        s_LightProbes = NewWithLabel<core::hash_map<int32_t, dynamic_array<Hash128>>>(kMemGI, kMemGI);
        GlobalCallbacks& callbacks = GlobalCallbacks::Get();
        callbacks.sceneAwoken.Register(&OnSceneLoadedLightmaps);
        callbacks.sceneUnloaded.Register(&OnSceneUnloadingLightmaps);
        callbacks.activeSceneChanged.Register(&OnActiveSceneChangedLightmaps);
        callbacks.scenesMerged.Register(&OnScenesMerged);
        callbacks.sceneObjectsUnloaded.Register(&Clear);
    },
    [](void*)
    {
        GlobalCallbacks& callbacks = GlobalCallbacks::Get();
        callbacks.sceneAwoken.Unregister(&OnSceneLoadedLightmaps);
        callbacks.sceneUnloaded.Unregister(&OnSceneUnloadingLightmaps);
        callbacks.activeSceneChanged.Unregister(&OnActiveSceneChangedLightmaps);
        callbacks.scenesMerged.Unregister(&OnScenesMerged);
        callbacks.sceneObjectsUnloaded.Unregister(&Clear);
        DeleteWithLabel(std::exchange(s_LightProbes, nullptr), kMemGI);
    });
} // namespace

void SceneLightingRegistry::SetLightProbes(LightProbes* probes)
{
    GetLightmapSettings().SetLightProbes(probes);
    GetCurrentLightProbes().Clear();
    s_LightProbes->clear();
    if (RuntimeScene* scene = GetSceneManager().GetActiveScene())
        AddLightProbes(scene->GetHandle(), probes);
}
