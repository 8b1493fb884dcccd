#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleCalls.h"
#include "Modules/AssetBundle/AssetBundleLoadingCache.h"
#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Modules/AssetBundle/BundleArchive.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/UnusedAssets.h"

namespace
{
class AssetBundleModule final : public AssetBundleModuleInterface
{
    const char* GetArchivePathPrefix() const override { return kArchivePathPrefix; }
    bool IsAssetBundle(const NativeTypeRecord& type) const override { return &type == &AssetBundle::GetClassType(); }
    bool FindScene(core::string_ref nameOrPath, SceneFilePaths& paths) const override
    {
        return GetAssetBundleManager().GetSceneFilePaths(nameOrPath, paths);
    }
    void CollectSceneLoadSet(const dynamic_array<core::string>& bundles,
                             dynamic_array<int32_t>& instanceIDs) const override
    {
        GetAssetBundleManager().CollectLoadSet(nullptr, bundles, instanceIDs, false);
    }
    bool CollectAssetPreloadInstanceIDs(const Object* object, core::string_ref path,
                                        dynamic_array<int32_t>& instanceIDs) const override
    {
        if (!object || !object->Is<AssetBundle>())
            return false;
        const AssetBundle& bundle = static_cast<const AssetBundle&>(*object);
        const AssetBundle::Range assets = bundle.GetPathRange(path);
        for (const auto& [name, asset] : assets)
            for (const PPtr<Object>& needed : bundle.GetPreloadRange(asset))
                instanceIDs.push_back(needed.GetInstanceID());
        return !assets.empty();
    }
};

void CollectPendingAssets(dynamic_array<int32_t>& instanceIDs)
{
    GetAssetBundleManager().CollectPendingAssetLoadInstanceIDs(instanceIDs);
}

/// Bundles that are still being opened would ask for the preload manager when it is gone.
void FinishOpening()
{
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
        queue->CompleteAllJobs();
}

void Initialize()
{
    static AssetBundleModule module;
    SetAssetBundleModuleInterface(&module);
    GetGCRootCallbacks().Register(&CollectPendingAssets);
    GlobalCallbacks::Get().playerCleanup.Register(&FinishOpening);
    GlobalCallbacks::Get().objectsTeardown.Register(&UnloadRemainingAssetBundles);
}

void Cleanup()
{
    GlobalCallbacks::Get().objectsTeardown.Unregister(&UnloadRemainingAssetBundles);
    GlobalCallbacks::Get().playerCleanup.Unregister(&FinishOpening);
    GetGCRootCallbacks().Unregister(&CollectPendingAssets);
    AssetBundleLoadingCache::Destroy();
    SetAssetBundleModuleInterface(nullptr);
}
} // namespace

void RegisterModule_AssetBundle()
{
    static Module module{
        .registerInternalCalls = &RegisterAssetBundleCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
