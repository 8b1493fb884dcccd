#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/String.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/ReadWriteLock.h"

#include <map>

class AssetBundle;
class AssetBundleRequest;
struct SceneFilePaths;

/// Knows what is loaded: every asset bundle by its names, every scene that bundles bring along, and the assets that are
/// being loaded from them. Any thread may call it. A bundle is destroyed on the main thread, after it was unregistered.
///
///     GetAssetBundleManager().CollectLoadSet(&bundle, bundle.GetDependencies(), instanceIDs, false);
class AssetBundleManager
{
public:
    /// `filePath` is the serialized file that holds the bundle object.
    void RegisterAssetBundle(AssetBundle& bundle, core::string_ref filePath);

    enum UnregisterMode
    {
        kUnlessLoading,
        kAlways,
    };
    /// Returns false, and changes nothing, if an asset is being loaded from the bundle.
    bool UnregisterAssetBundle(AssetBundle& bundle, UnregisterMode mode);

    /// Returns each bundle once: first those of assets, sorted by name.
    dynamic_array<AssetBundle*> GetAllLoadedAssetBundles() const;

    /// Scenes are known by their paths, with or without "Assets/" and the extension, and by their file names.
    bool GetSceneFilePaths(core::string_ref nameOrPath, SceneFilePaths& paths) const;

    /// Replaces a list of assets by all that must be loaded for them, in the best order: of the bundle, which may be
    /// null, and of those that it depends on. Objects that are in memory stay in the list; what they need does not come
    /// in.
    void CollectLoadSet(const AssetBundle* bundle, const dynamic_array<core::string>& dependencies,
                        dynamic_array<int32_t>& instanceIDs, bool scriptsOnly) const;
    /// Does the same for callers that may outlive the bundle. If it is gone, they get an error in the log.
    void CollectLoadSetForBundleName(const core::string& name, dynamic_array<int32_t>& instanceIDs) const;

    void AddAssetLoadOperation(AssetBundleRequest& request);
    void RemoveAssetLoadOperation(AssetBundleRequest& request);
    /// Adds the objects that must not be removed from memory while assets are being loaded.
    void CollectPendingAssetLoadInstanceIDs(dynamic_array<int32_t>& instanceIDs);

private:
    struct Needed
    {
        int32_t instanceID;
        const AssetBundle* bundle;
        const dynamic_array<core::string>* dependencies;
    };

    AssetBundle* FindSceneAssetBundle(core::string_ref nameOrPath, core::string& scenePath) const;
    void CollectNeeded(const AssetBundle* bundle, const dynamic_array<core::string>& dependencies,
                       dynamic_array<int32_t>& instanceIDs) const;
    const AssetBundle* AppendPreloadData(const Needed& needed, dynamic_array<int32_t>& instanceIDs) const;

    /// All bundles of one name, in the order in which they came. When one goes, another takes its place.
    using Namesakes = dynamic_array<AssetBundle*>;

    mutable ReadWriteLock m_Lock;                         // guards the bundles and their scenes
    std::map<core::string, Namesakes> m_Bundles;          // by name and by file name. The last one counts.
    core::hash_map<core::string, Namesakes> m_ScenePaths; // the first bundle of a path counts
    core::hash_map<core::string, Namesakes> m_SceneNames; // the first bundle of a name counts

    Mutex m_RequestMutex; // guards the requests. Take it after m_Lock.
    core::hash_set<AssetBundleRequest*> m_Requests;
};

AssetBundleManager& GetAssetBundleManager();
