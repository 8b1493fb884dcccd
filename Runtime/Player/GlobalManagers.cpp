#include "Runtime/Player/GlobalManagers.h"

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Player/PreloadData.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/PersistentManager.h"

namespace
{
/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {
    {"CollectGameManagers", kProfilerLoading},
    {"Loading Manager", kProfilerLoading},
    {"Loading Gloabl Managers", kProfilerLoading}, // spelt as tools know it
};

template <class T>
T* Load(core::string_ref file, int64_t pathID)
{
    return PPtr<T>(GetPersistentManager()->GetInstanceIDFromPathAndFileID(file, pathID));
}

/// Leaves the slot empty when the file has no such manager.
bool LoadManager(core::string_ref file, ManagerSlot slot)
{
    const NativeTypeRecord* required = GetManagerType(slot);
    SetManagerPtrInContext(slot, nullptr); // or no other could be loaded
    GlobalGameManager* manager = required ? Load<GlobalGameManager>(file, slot + 1) : nullptr;
    const bool fits = manager && manager->IsDerivedFrom(*required);
    SetManagerPtrInContext(slot, fits ? manager : nullptr);
    return fits;
}

/// Makes a manager with default settings.
void MakeManager(ManagerSlot slot)
{
    const NativeTypeRecord& type = *GetManagerType(slot);
    Object* manager = Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault);
    SetManagerPtrInContext(slot, manager);
    manager->Reset();
    manager->AwakeFromLoad(kAwakeDefault);
}
} // namespace

core::string LoadGlobalManagerSettings(core::string_ref managersFile)
{
    for (const ManagerSlot slot : {kPlayerSettings, kInputManager, kBuildSettings, kGraphicsSettings, kQualitySettings,
                                   kRuntimeInitializeOnLoadManager})
        if (!LoadManager(managersFile, slot))
            return core::Format(
                "Failed to load %s (internal index #%i).\r\nMost likely data file is corrupted, or built "
                "with mismatching\r\neditor and platform support versions.",
                GetManagerClassName(slot), slot);
    return {};
}

core::string LoadGlobalManagers(core::string_ref managersFile, core::string_ref assetsFile)
{
    for (int32_t slot = 0; slot < kGlobalManagerCount; ++slot)
        LoadManager(managersFile, ManagerSlot(slot));
    for (const ManagerSlot slot : {kTagManager, kAudioManager, kMonoManager, kTimeManager, kDelayedCallManager,
                                   kPhysicsManager, kResourceManager, kNavMeshProjectSettings})
        if (!HasManagerInContext(slot) && GetManagerType(slot))
            MakeManager(slot); // the engine can't do without it

    GetPersistentManager()->OpenFile(assetsFile); // the log names the file if it is missing
    const PreloadData* preloadData = Load<PreloadData>(assetsFile, 1);
    if (!preloadData)
        return "PreloadData is missing. It should always be there.";
    dynamic_array<int32_t> assets(kMemTempAlloc);
    for (const PPtr<Object>& asset : preloadData->GetAssets())
        assets.push_back(asset.GetInstanceID());
    GetPersistentManager()->LoadObjects(assets.data(), assets.size());

    if (!GetPersistentManager()->LoadFileCompletely(assetsFile))
        return "PlayerInitEngineGraphics: Loading game manager assets failed";
    return {};
}
