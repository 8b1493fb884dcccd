#include "Modules/AssetBundle/UnloadAssetBundle.h"

#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Runtime/GameCode/BatchDelete.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/PersistentManager.h"

static ProfilerMarker s_Unload("AssetBundle.Unload", kProfilerLoading);

namespace
{
/// Destroys the objects that came from a bundle, with the components that were added to them since. The bundle itself
/// is unloaded elsewhere.
void DestroyObjectsFromBundle(dynamic_array<int32_t>& instanceIDs, int32_t bundleID)
{
    erase(instanceIDs, bundleID);
    for (const int32_t instanceID : instanceIDs)
    {
        GameObject* gameObject = dynamic_object_cast<GameObject>(Object::FindLoaded(instanceID));
        for (size_t i = gameObject ? gameObject->GetComponentCount() : 0; i-- > 0;)
        {
            Component& component = gameObject->GetComponentPtrAtIndex(i);
            if (component.IsPersistent())
                continue;
            gameObject->RemoveComponentAtIndex(i);
            DeleteObjectLocked(&component);
        }
    }
    DeleteObjectsByInstanceID(instanceIDs.data(), instanceIDs.size());
}

void Unload(AssetBundle& bundle, bool destroyLoadedObjects, bool keepIdentities)
{
    if (bundle.isUnloadedInBackground || !bundle.archive)
    {
        LogError("Resource file has already been unloaded.");
        return;
    }
    PersistentManager& persistentManager = *GetPersistentManager();
    std::unique_ptr<BundleArchive> archive = std::move(bundle.archive);
    const dynamic_array<core::string> paths = archive->GetFilePaths(BundleArchive::kSerializedFiles);
    if (destroyLoadedObjects)
    {
        dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
        for (const core::string& path : paths)
        {
            persistentManager.StopServing(path);
            persistentManager.GetLoadedInstanceIDsAtPath(path, instanceIDs);
        }
        DestroyObjectsFromBundle(instanceIDs, bundle.GetInstanceID());
    }
    DeleteObjectLocked(&bundle);

    // One step for the loading thread, which opens the files again for as long as it finds them.
    const PersistentManager::FilesLock lock(persistentManager);
    for (const core::string& path : paths)
    {
        if (!keepIdentities)
            persistentManager.RemoveObjectsOfPath(path);
        persistentManager.UnloadStream(path, true);
    }
    archive = nullptr;
}
} // namespace

void UnloadAssetBundle(AssetBundle& bundle, bool destroyLoadedObjects, bool keepIdentities)
{
    const ProfilerMarker::AutoSample sample(s_Unload);
    const int32_t bundleID = bundle.GetInstanceID();
    AssetBundleManager& manager = GetAssetBundleManager();
    if (bundle.IsStreamedSceneAssetBundle() && GetPreloadManager().IsLoadingOrQueued())
    {
        GetPreloadManager().WaitForAllAsyncOperationsToComplete(); // one of its scenes may be among them
        if (!Object::FindLoaded(bundleID))
            return;
    }
    if (!manager.UnregisterAssetBundle(bundle, AssetBundleManager::kUnlessLoading))
    {
        LogWarning("AssetBundle.Unload was called while the asset bundle had an async load operation in progress. The "
                   "main thread will wait for the async load operation to complete.");
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        if (!Object::FindLoaded(bundleID)) // a script that was told of it has unloaded it
            return;
        if (!manager.UnregisterAssetBundle(bundle, AssetBundleManager::kUnlessLoading))
        {
            LogError("AssetBundle.Unload could not complete because the asset bundle still has an async load operation "
                     "in progress.");
            return;
        }
    }
    Unload(bundle, destroyLoadedObjects, keepIdentities);
}

/// Unloading one may take others along.
template <class UnloadOne>
static void ForEachLoadedAssetBundle(UnloadOne unload)
{
    dynamic_array<int32_t> bundleIDs(kMemTempAlloc);
    for (const AssetBundle* bundle : GetAssetBundleManager().GetAllLoadedAssetBundles())
        bundleIDs.push_back(bundle->GetInstanceID());
    for (const int32_t bundleID : bundleIDs)
        if (auto* bundle = static_cast<AssetBundle*>(Object::FindLoaded(bundleID)))
            unload(*bundle);
}

void UnloadAllAssetBundles(bool destroyLoadedObjects)
{
    ForEachLoadedAssetBundle([&](AssetBundle& bundle) { UnloadAssetBundle(bundle, destroyLoadedObjects); });
}

void UnloadRemainingAssetBundles()
{
    ForEachLoadedAssetBundle(
        [](AssetBundle& bundle)
        {
            GetAssetBundleManager().UnregisterAssetBundle(bundle, AssetBundleManager::kAlways);
            bundle.isUnloadedInBackground = false; // that operation is not coming any more
            Unload(bundle, true, false);
        });
}

// --- In the background ---

AssetBundleUnloadOperation::AssetBundleUnloadOperation(MemLabelId label, AssetBundle& bundle, bool destroyLoadedObjects)
    : PreloadManagerOperation(label), m_DestroyLoadedObjects(destroyLoadedObjects)
{
    if (bundle.isUnloadedInBackground || !bundle.archive)
    {
        LogError("Resource file has already been unloaded.");
        return;
    }
    bundle.isUnloadedInBackground = true;
    m_BundleID = bundle.GetInstanceID();
}

void AssetBundleUnloadOperation::Perform()
{
    AssetBundle* bundle;
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kRead);
        bundle = static_cast<AssetBundle*>(Object::FindLoaded(m_BundleID));
    }
    if (!bundle)
        return;
    GetAssetBundleManager().UnregisterAssetBundle(*bundle, AssetBundleManager::kAlways);

    PersistentManager& persistentManager = *GetPersistentManager();
    const PersistentManager::FilesLock lock(persistentManager);
    const std::unique_ptr<BundleArchive> archive = std::move(bundle->archive);
    for (const core::string& path : archive->GetFilePaths(BundleArchive::kSerializedFiles))
    {
        if (m_DestroyLoadedObjects)
            persistentManager.GetLoadedInstanceIDsAtPath(path, m_LoadedObjects);
        persistentManager.RemoveObjectsOfPath(path);
        persistentManager.UnloadStream(path, true);
    }
}

void AssetBundleUnloadOperation::IntegrateMainThread()
{
    DestroyObjectsFromBundle(m_LoadedObjects, m_BundleID);
    DeleteObjectLocked(Object::FindLoaded(m_BundleID));
    SetProgress(1);
}
