/*
 * Reads one scene on the loading thread and brings it to life on the main thread. Perform collects
 * the IDs of the assets and of the scene's objects, reads the assets first and the scene's objects
 * last, and sorts what it read: assets that may awake early go to the queue of the base class, the
 * rest to m_LoadedObjects. IntegrateTimeSliced works off the former over several frames, and
 * IntegrateMainThread hands the latter to IntegrateScene in one go. The two threads share
 * m_LoadedObjects without a lock, which holds because the PreloadManager finishes an operation
 * after its Perform has ended.
 */
#include "Runtime/Player/Loading/LoadSceneOperation.h"

#include "Runtime/Allocator/PrepareMemory.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Player/Loading/AssetTypes.h"
#include "Runtime/Player/Loading/SceneIntegration.h"
#include "Runtime/Player/Loading/SceneLighting.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/PreloadData.h"
#include "Runtime/Player/RuntimeInitializeOnLoadManager.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <utility>

static ProfilerMarker s_Perform("LoadSceneOperation", kProfilerLoading);
static ProfilerMarker s_Integrate("Application.LoadLevelAsync Integrate", kProfilerLoading);

LoadSceneOperation::LoadSceneOperation(MemLabelId label, RuntimeScene& scene, core::string_ref sceneFile,
                                       const Options& options)
    : PreloadObjectsOperation(label), m_Scene(scene), m_SceneFile(sceneFile), m_Options(options)
{
    // The operation lives for many frames, so it holds the scene until the destructor lets go of
    // it.
    m_Scene.Retain();
}

LoadSceneOperation::~LoadSceneOperation()
{
    m_Scene.Release();
}

// --- On the loading thread ---

static bool AppendPreloadList(Object* object, dynamic_array<int32_t>& instanceIDs,
                              dynamic_array<core::string>& bundleNames)
{
    // An object of another type adds nothing, but still counts as there, so the caller does not
    // read it a second time.
    if (const auto* preloadData = dynamic_object_cast<PreloadData>(object))
    {
        for (const PPtr<Object>& asset : preloadData->GetAssets())
            instanceIDs.push_back(asset.GetInstanceID());
        bundleNames = preloadData->GetDependencies();
    }
    return object != nullptr;
}

/// The assets that the scene refers to, as the first object of its shared assets lists them. Nobody else names that
/// one: the main thread may be about to unload it.
void LoadSceneOperation::CollectPreloadList(dynamic_array<int32_t>& instanceIDs)
{
    const core::string& path = m_Scene.GetSharedAssetsPath();
    if (path.empty())
        return;
    const int32_t preloadDataID = GetPersistentManager()->GetInstanceIDFromPathAndFileID(path, 1);
    dynamic_array<core::string> bundleNames(kMemTempAlloc);
    AddAssetGCRoot(preloadDataID); // it must not be unloaded once it is read
    // The lock spans both the lookup and the copying of the list, so the object cannot be unloaded
    // in between. It ends with the lambda, before anything is read from disk.
    const bool isThere = [&]
    {
        Mutex::AutoLock lock(GetAssetGCMutex());
        return AppendPreloadList(Object::IDToPointerThreadSafe(preloadDataID), instanceIDs, bundleNames);
    }();
    if (!isThere)
        AppendPreloadList(GetPersistentManager()->ReadObjectThreaded(preloadDataID), instanceIDs, bundleNames);
    RemoveAssetGCRoot(preloadDataID);
    // The bundles that the list names can add further IDs to those collected above.
    if (const AssetBundleModuleInterface* bundles = GetAssetBundleModuleInterface())
        bundles->CollectSceneLoadSet(bundleNames, instanceIDs);
}

/// All that the scene's file holds, except for managers of the whole game.
void LoadSceneOperation::CollectSceneObjects(dynamic_array<int64_t>& pathIDs)
{
    PersistentManager& persistentManager = *GetPersistentManager();
    LoadingTurn::AutoLock turn(persistentManager.GetLoadingTurn()); // keeps the file open
    persistentManager.GetAllFileIDs(m_SceneFile, pathIDs);
    const SerializedFile* file = persistentManager.GetOpenFile(m_SceneFile);
    // Objects whose type is unknown stay in the list here; LoadSceneObjects passes over them when
    // it sorts.
    erase_if(pathIDs,
             [&](int64_t pathID)
             {
                 const NativeTypeRecord* type = file->GetTypeOfObject(pathID);
                 return type && type->IsDerivedFrom(GlobalGameManager::GetClassType());
             });
}

/// A scene's file in an asset bundle stays open as long as the bundle is loaded.
static void CloseFile(core::string_ref path)
{
    LoadingTurn::AutoLock turn(GetPersistentManager()->GetLoadingTurn());
    const SerializedFile* file = GetPersistentManager()->GetOpenFile(path);
    if (file && !file->isExternallyLoaded)
        GetPersistentManager()->UnloadStream(path, false);
}

void LoadSceneOperation::Perform()
{
    ProfilerMarker::AutoSample sample(s_Perform);
    PersistentManager& persistentManager = *GetPersistentManager();
    // LoadLighting ends what begins here, also for a scene without lightmap settings.
    if (GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface())
        illumination->BeginLoading();
    dynamic_array<int32_t> preloadList(kMemTempAlloc);
    CollectPreloadList(preloadList);

    dynamic_array<int64_t> pathIDs(kMemTempAlloc);
    CollectSceneObjects(pathIDs);

    const core::string& sharedAssets = m_Scene.GetSharedAssetsPath();
    dynamic_array<int64_t> sharedPathIDs(kMemTempAlloc);
    if (!sharedAssets.empty())
        persistentManager.GetAllFileIDs(sharedAssets, sharedPathIDs);

    LoadProgress progress;
    // The total is the plain sum of the three lists: 40 preloaded assets, 10 shared objects and
    // 150 scene objects make 200 steps. An asset in two lists counts twice.
    SetUpProgress(progress, preloadList.size() + sharedPathIDs.size() + pathIDs.size());
    persistentManager.LoadObjectsThreaded(preloadList.data(), preloadList.size(), progress);
    if (!sharedAssets.empty())
        persistentManager.LoadFileCompletelyThreaded(sharedAssets, &sharedPathIDs, nullptr, 0, progress);
    // Takes up the assets before the scene's objects are read, so the two groups stay apart.
    QueueRemainingObjects();
    LoadSceneObjects(progress, pathIDs);
    QueueBakedMeshes();
    constexpr uint64_t kBytesPerObject = 512; // about what it takes to awake
    // A scene of 2000 objects asks for 2000 * 512 = 1,024,000 bytes, about 1 MB.
    PrepareMemoryForMainThread(pathIDs.size() * kBytesPerObject);

    // Comes after LoadSceneObjects, which still asks the open file for the types of its objects.
    CloseFile(m_SceneFile);
    CloseFile(sharedAssets);
    // The last tenth follows in IntegrateMainThread, so a scene that waits for its activation
    // stands at 0.9.
    SetProgress(0.9F);
}

void LoadSceneOperation::LoadSceneObjects(LoadProgress& progress, const dynamic_array<int64_t>& pathIDs)
{
    PersistentManager& persistentManager = *GetPersistentManager();
    // A dereference on the main thread must not integrate the scene's objects before their time.
    LoadingTurn::AutoLock turn(persistentManager.GetLoadingTurn());
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    // Fills instanceIDs in the order of pathIDs; the loop below relies on one index fitting both.
    persistentManager.LoadFileCompletelyThreaded(m_SceneFile, &pathIDs, &instanceIDs, kPreallocateInstanceIDs,
                                                 progress);
    dynamic_array<int32_t> sceneObjects(kMemTempAlloc);
    // This list belongs to the scene and outlives the operation. It is cleared first, in case the
    // scene was loaded before.
    dynamic_array<int32_t>& others = m_Scene.GetLoadedObjectIDs();
    others.clear();
    const SerializedFile* file = persistentManager.GetOpenFile(m_SceneFile);
    for (size_t i = 0; file && i < instanceIDs.size(); ++i)
    {
        const NativeTypeRecord* type = file->GetTypeOfObject(pathIDs[i]);
        if (!type)
            continue;
        // The two tests are independent. A game object goes to sceneObjects alone, a mesh to the
        // scene's list alone, and a plain asset of a less common kind to both: it awakes with the
        // scene and is noted as an asset of it.
        if (!IsEarlyIntegratedAssetType(*type))
            sceneObjects.push_back(instanceIDs[i]);
        if (IsPlainAssetType(*type))
            others.push_back(instanceIDs[i]);
    }
    // The scene's objects must be taken out before QueueRemainingObjects, or they would awake in
    // slices among the assets. LoadLighting comes last because it searches m_LoadedObjects.
    persistentManager.ExtractAwakeFromLoadQueueForIDs(sceneObjects.data(), sceneObjects.size(), m_LoadedObjects);
    QueueRemainingObjects();
    LoadLighting();
}

void LoadSceneOperation::LoadLighting()
{
    GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface();
    if (!illumination)
        return;
    const LightmapSettings* lightmaps = FindLightmapSettings(m_LoadedObjects);
    if (!lightmaps)
    {
        illumination->LoadSceneData(m_Scene.GetHandle(), "", EnlightenSceneMapping()); // only ends the loading
        return;
    }
    core::string folder;
    illumination->GetGIDataFolder(m_Scene, folder);
    const int32_t lightingID = lightmaps->GetLightingSettings().GetInstanceID();
    Object* lighting = Object::IDToPointerThreadSafe(lightingID);
    // Reads the settings if they are not in memory yet. An ID of 0 means that the scene names
    // none.
    if (!lighting && lightingID != 0)
        lighting = GetPersistentManager()->ReadObjectThreaded(lightingID);
    LoadSceneLighting(m_Scene.GetHandle(), folder, *lightmaps, dynamic_object_cast<LightingSettings>(lighting));
}

// --- On the main thread ---

/// Once all is done, the scene waits for one more frame, so that the last assets don't awake together with it.
bool LoadSceneOperation::IntegrateTimeSliced(float budgetMilliseconds)
{
    // The first call that finds everything read and awake sets the flag and returns false; the
    // next returns true. Before Perform is over the flag stays untouched, and a true result does
    // no harm, since IntegrateStep checks for itself whether the operation was performed.
    return PreloadObjectsOperation::IntegrateTimeSliced(budgetMilliseconds) &&
           (!IsPerformed() || std::exchange(m_IsFinishedOnce, true));
}

void LoadSceneOperation::IntegrateMainThread()
{
    ProfilerMarker::AutoSample sample(s_Integrate);
    PreloadObjectsOperation::IntegrateMainThread();
    IntegrateScene(m_Scene, m_LoadedObjects, m_Options.mode, m_Options.awakeFlag);
    // Runs after IntegrateScene, so the first scene is already in place. Ordinary single and
    // additive loads skip it.
    if (m_Options.mode == kLoadSceneFirst || m_Options.mode == kLoadSceneRestart)
        RuntimeInitializeOnLoadManager::ExecuteInitializeOnLoad(kInitializeAfterFirstScene);
    // Others may still hold the operation after this, and the queue should not live as long as
    // they do.
    m_LoadedObjects.Clear();
    SetProgress(1);
}

void LoadSceneOperation::ReportTimings(const Timings& timings)
{
    // The struct refers to the scene's name instead of copying it, so a listener that keeps the
    // name needs its own copy.
    GlobalCallbacks::Get().sceneLoadTimed.Invoke({timings, m_Scene.GetBuildIndex(), m_Scene.GetName()});
}
