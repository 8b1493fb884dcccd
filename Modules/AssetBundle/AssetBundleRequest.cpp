#include "Modules/AssetBundle/AssetBundleRequest.h"

#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_LoadAssetAsync("AssetBundle.LoadAssetAsync", kProfilerLoading);
static ProfilerMarker s_CollectDependencies("AssetBundle.LoadAssetAsync [Collecting dependencies]", kProfilerLoading);
static ProfilerMarker s_PerformAssetLoad("AssetBundle.PerformAssetLoad", kProfilerLoading);
static ProfilerMarker s_Asset("AssetBundle.asset", kProfilerLoading);
static ProfilerMarker s_AllAssets("AssetBundle.allAssets", kProfilerLoading);

AssetBundleRequest::AssetBundleRequest(MemLabelId label, const AssetBundle& bundle, core::string_ref name,
                                       ScriptingClassPtr scriptClass, AssetChoice choice)
    : PreloadObjectsOperation(label)
    , m_BundleID(bundle.GetInstanceID())
    , m_BundleName(bundle.GetAssetBundleName())
    , m_ScriptClass(scriptClass)
{
    const ProfilerMarker::AutoSample sample(s_LoadAssetAsync);
    AssetSelection selection(bundle, name.empty() ? bundle.GetAllRange() : bundle.GetPathRange(name), scriptClass,
                             choice);
    m_Assets = std::move(selection.assets);
    m_ObjectIDs = std::move(selection.needed);
    GetAssetBundleManager().AddAssetLoadOperation(*this);
}

AssetBundleRequest::~AssetBundleRequest()
{
    GetAssetBundleManager().RemoveAssetLoadOperation(*this);
}

void AssetBundleRequest::Perform()
{
    const ProfilerMarker::AutoSample sample(s_PerformAssetLoad);
    {
        const ProfilerMarker::AutoSample collectingSample(s_CollectDependencies);
        // What is in memory now must stay there.
        Mutex::AutoLock collectionLock(GetAssetGCMutex());
        dynamic_array<int32_t> inMemory(kMemTempAlloc);
        dynamic_array<int32_t>& missing = GetInstanceIDs();
        {
            Mutex::AutoLock lock(m_Mutex);
            ObjectRegistryLock registryLock(ObjectRegistryLock::kRead);
            for (const int32_t instanceID : m_ObjectIDs)
                (Object::FindLoaded(instanceID) ? inMemory : missing).push_back(instanceID);
        }
        GetAssetBundleManager().CollectLoadSetForBundleName(m_BundleName, missing);
        Mutex::AutoLock lock(m_Mutex);
        m_ObjectIDs = missing;
        m_ObjectIDs.insert(m_ObjectIDs.end(), inMemory.begin(), inMemory.end());
    }
    PreloadObjectsOperation::Perform();
}

dynamic_array<Object*> AssetBundleRequest::GetLoadedAssets(AssetChoice choice)
{
    const ProfilerMarker::AutoSample sample(choice == kFirstAsset ? s_Asset : s_AllAssets);
    if (!IsDone())
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    return FilterAssets(m_Assets, m_ScriptClass, choice);
}

void AssetBundleRequest::AppendObjectIDs(dynamic_array<int32_t>& instanceIDs)
{
    Mutex::AutoLock lock(m_Mutex);
    instanceIDs.insert(instanceIDs.end(), m_ObjectIDs.begin(), m_ObjectIDs.end());
}
