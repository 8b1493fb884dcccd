/*
 * Keeps tables from names and scene paths to loaded bundles, and answers two questions with them:
 * which files hold a scene, and which objects must be loaded along with given ones. Registering
 * enters a bundle under several keys, unregistering takes it out of all tables. A load set is
 * found under the read lock, by walking from object to object and on into the dependencies of
 * their bundles, and is sorted after that. Requests are kept apart, under their own mutex; one
 * that isn't done can keep its bundle registered.
 */
#include "Modules/AssetBundle/AssetBundleManager.h"

#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleRequest.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Player/Loading/SortInstanceIDsForLoading.h"
#include "Runtime/Player/Settings/BuildSettings.h"

#include <algorithm>
#include <utility>

static LazyStaticObject<AssetBundleManager> s_Manager(kMemManager, "Managers", "AssetBundleManager");

AssetBundleManager& GetAssetBundleManager()
{
    return *s_Manager;
}

static core::string_ref GetFileNameWithoutExtension(core::string_ref path)
{
    return DeletePathNameExtension(GetLastPathNameComponent(path));
}

// --- Bundles ---

void AssetBundleManager::RegisterAssetBundle(AssetBundle& bundle, core::string_ref filePath)
{
    // Logged without the lock: scripts may listen, and come back here.
    dynamic_array<std::pair<core::string, core::string>> alreadyRegistered;
    {
        ReadWriteLock::AutoWriteLock lock(m_Lock);
        if (!bundle.IsStreamedSceneAssetBundle())
        {
            // Bundles of streamed scenes are left out here and are found through their scenes. The
            // others get two keys, which may be equal; then the bundle stands twice in one list.
            m_Bundles[bundle.GetAssetBundleName()].push_back(&bundle);
            m_Bundles[core::ToLower(GetFileNameWithoutExtension(filePath))].push_back(&bundle);
        }
        for (const core::string& path : bundle.GetAllScenePaths())
        {
            Namesakes& providers = m_ScenePaths[path];
            // The other bundle's name is copied, since that bundle may be gone once the lock is
            // released.
            if (!providers.empty())
                alreadyRegistered.emplace_back(path, providers.front()->GetAssetBundleName());
            providers.push_back(&bundle);
            m_SceneNames[core::string(GetFileNameWithoutExtension(path))].push_back(&bundle);
        }
    }
    for (const auto& [path, other] : alreadyRegistered)
        LogWarning("Scene '%s' from AssetBundle '%s' is already registered with another AssetBundle '%s'.",
                   path.c_str(), bundle.GetAssetBundleName().c_str(), other.c_str());
}

bool AssetBundleManager::UnregisterAssetBundle(AssetBundle& bundle, UnregisterMode mode)
{
    ReadWriteLock::AutoWriteLock lock(m_Lock);
    {
        Mutex::AutoLock requestLock(m_RequestMutex);
        const auto isLoading = [&](const AssetBundleRequest* request)
        { return !request->IsDone() && request->GetBundleID() == bundle.GetInstanceID(); };
        if (mode == kUnlessLoading && std::any_of(m_Requests.begin(), m_Requests.end(), isLoading))
            return false;
    }
    // Searches whole tables instead of looking up keys, since the file path given at registration
    // is not at hand here.
    const auto leave = [&](auto& table)
    {
        for (auto entry = table.begin(); entry != table.end();)
        {
            Namesakes& namesakes = entry->second;
            erase(namesakes, &bundle);
            // No empty list may stay behind: lookups in m_Bundles call back() without a check.
            entry = namesakes.empty() ? table.erase(entry) : std::next(entry);
        }
    };
    leave(m_Bundles);
    leave(m_ScenePaths);
    leave(m_SceneNames);
    return true;
}

dynamic_array<AssetBundle*> AssetBundleManager::GetAllLoadedAssetBundles() const
{
    ReadWriteLock::AutoReadLock lock(m_Lock);
    dynamic_array<AssetBundle*> bundles;
    // A bundle with two keys or several scenes turns up more than once; the first time decides its
    // place.
    core::hash_set<AssetBundle*> known(kMemTempAlloc);
    const auto add = [&](const Namesakes& namesakes)
    {
        for (AssetBundle* bundle : namesakes)
            if (known.insert(bundle).second)
                bundles.push_back(bundle);
    };
    for (const auto& [name, namesakes] : m_Bundles)
        add(namesakes);
    for (const auto& [path, providers] : m_ScenePaths)
        add(providers);
    return bundles;
}

// --- Scenes ---

static constexpr char kSceneExtension[] = ".quarn";

/// The first one that isn't about to go, or null.
static AssetBundle* FindProvider(const dynamic_array<AssetBundle*>& providers)
{
    const auto provider = std::find_if(providers.begin(), providers.end(),
                                       [](const AssetBundle* bundle) { return !bundle->isUnloadedInBackground; });
    return provider == providers.end() ? nullptr : *provider;
}

// Needs m_Lock, which the caller holds. "Assets/Levels/Intro.quarn" is looked up as it is,
// "Levels/Intro" goes through ToSceneAssetPath first, and "Intro", without a slash, is looked up
// among the file names.
AssetBundle* AssetBundleManager::FindSceneAssetBundle(core::string_ref nameOrPath, core::string& scenePath) const
{
    if (nameOrPath.find('/') != core::string_ref::npos)
    {
        const bool isWhole = (IsPathUnder(nameOrPath, "Assets/") || IsPathUnder(nameOrPath, "Packages/")) &&
                             core::EndsWithCaseInsensitive(nameOrPath, kSceneExtension);
        const auto found =
            m_ScenePaths.find(isWhole ? core::string(nameOrPath) : BuildSettings::ToSceneAssetPath(nameOrPath));
        if (found == m_ScenePaths.end())
            return nullptr;
        // This is set even if no provider is left, so the path only counts if a bundle is
        // returned.
        scenePath = found->first;
        return FindProvider(found->second);
    }

    const auto found = m_SceneNames.find(core::string(nameOrPath));
    AssetBundle* bundle = found == m_SceneNames.end() ? nullptr : FindProvider(found->second);
    if (!bundle)
        return nullptr;
    // The table of names leads only to the bundle. The full path comes from the bundle's own
    // scenes, and the first one with this file name wins.
    for (const auto& [path, scene] : bundle->GetAllRange())
        if (core::ToLower(GetFileNameWithoutExtension(path)) == core::ToLower(nameOrPath))
        {
            scenePath = path;
            break;
        }
    return bundle;
}

bool AssetBundleManager::GetSceneFilePaths(core::string_ref nameOrPath, SceneFilePaths& paths) const
{
    ReadWriteLock::AutoReadLock lock(m_Lock);
    const AssetBundle* bundle = FindSceneAssetBundle(nameOrPath, paths.scenePath);
    if (!bundle || !bundle->archive || bundle->archive->GetStorage().GetNodes().empty())
        return false;

    core::string fileName;
    if (const core::string* hash = bundle->GetSceneHash(paths.scenePath))
    {
        fileName = *hash;
    }
    else
    {
        // Only the scene extension is cut off: "Levels/Intro.quarn" and "Intro" both give
        // "BuildPlayer-Intro", while "Intro.v2" keeps its ending.
        const core::string_ref name = GetLastPathNameComponent(nameOrPath);
        fileName = core::string("BuildPlayer-") +
                   (core::EndsWithCaseInsensitive(name, kSceneExtension) ? DeletePathNameExtension(name) : name);
    }
    paths.levelFile = AppendPathName(bundle->archive->GetMountPath(), fileName);
    paths.sharedAssetsFile = paths.levelFile + ".sharedAssets";
    return true;
}

// --- What to load ---

/// Adds what the object needs. Returns the bundle that it belongs to, or null.
const AssetBundle* AssetBundleManager::AppendPreloadData(const Needed& needed,
                                                         dynamic_array<int32_t>& instanceIDs) const
{
    if (needed.bundle && needed.bundle->AppendPreloadData(needed.instanceID, instanceIDs))
        return needed.bundle;
    // Names that aren't loaded are skipped. The order of the list decides between dependencies,
    // and the latest bundle of a name stands for it.
    for (const core::string& name : *needed.dependencies)
    {
        const auto found = m_Bundles.find(name);
        if (found != m_Bundles.end() && found->second.back()->AppendPreloadData(needed.instanceID, instanceIDs))
            return found->second.back();
    }
    return nullptr;
}

// Walks the graph of needed objects with a work list instead of recursion. Say 10 needs 20 and 30,
// 20 needs 10 again, and 30 is in memory: the result is 10, 20 and 30, the needs of 30 are not
// followed, and the visited set breaks the circle. The caller must hold m_Lock, because the open
// entries point to bundles and their dependency lists.
void AssetBundleManager::CollectNeeded(const AssetBundle* bundle, const dynamic_array<core::string>& dependencies,
                                       dynamic_array<int32_t>& instanceIDs) const
{
    dynamic_array<Needed> open(kMemTempAlloc);
    core::hash_set<int32_t> visited(kMemTempAlloc);
    const auto visit = [&](const dynamic_array<int32_t>& found, const AssetBundle* owner,
                           const dynamic_array<core::string>& ownersDependencies)
    {
        ObjectRegistryLock registryLock(ObjectRegistryLock::kRead);
        for (const int32_t instanceID : found)
            if (visited.insert(instanceID).second && !Object::FindLoaded(instanceID))
                open.push_back({instanceID, owner, &ownersDependencies});
    };

    visit(instanceIDs, bundle, dependencies);
    dynamic_array<int32_t> found(kMemTempAlloc);
    while (!open.empty())
    {
        const Needed needed = open.back();
        open.pop_back();
        // What an object needs is looked for from its owner's side: in the owner, then in the
        // owner's dependencies, not in those of the first bundle.
        if (const AssetBundle* owner = AppendPreloadData(needed, found))
            visit(found, owner, owner->GetDependencies());
        found.clear();
    }
    instanceIDs.clear();
    // The visited set has the given IDs, too, but in no useful order, so the callers sort
    // afterwards.
    for (const int32_t instanceID : visited)
        instanceIDs.push_back(instanceID);
}

void AssetBundleManager::CollectLoadSet(const AssetBundle* bundle, const dynamic_array<core::string>& dependencies,
                                        dynamic_array<int32_t>& instanceIDs, bool scriptsOnly) const
{
    if (instanceIDs.empty())
        return;
    {
        ReadWriteLock::AutoReadLock lock(m_Lock);
        CollectNeeded(bundle, dependencies, instanceIDs);
    }
    SortInstanceIDsForLoading(instanceIDs, scriptsOnly);
}

void AssetBundleManager::CollectLoadSetForBundleName(const core::string& name,
                                                     dynamic_array<int32_t>& instanceIDs) const
{
    // Carried out of the lock, so that neither sorting nor logging runs under it. For an unknown
    // name the list stays as it was, and an empty one gives no error.
    bool isLoaded = false;
    {
        ReadWriteLock::AutoReadLock lock(m_Lock);
        const auto found = m_Bundles.find(name);
        isLoaded = found != m_Bundles.end();
        if (isLoaded)
            CollectNeeded(found->second.back(), found->second.back()->GetDependencies(), instanceIDs);
    }
    if (isLoaded)
        SortInstanceIDsForLoading(instanceIDs, false);
    else if (!instanceIDs.empty())
        LogError("AssetBundle '%s' was already unloaded.", name.c_str());
}

// --- Requests ---

void AssetBundleManager::AddAssetLoadOperation(AssetBundleRequest& request)
{
    // The set holds bare pointers, so a request has to be removed before it is destroyed.
    Mutex::AutoLock lock(m_RequestMutex);
    m_Requests.insert(&request);
}

void AssetBundleManager::RemoveAssetLoadOperation(AssetBundleRequest& request)
{
    Mutex::AutoLock lock(m_RequestMutex);
    m_Requests.erase(&request);
}

void AssetBundleManager::CollectPendingAssetLoadInstanceIDs(dynamic_array<int32_t>& instanceIDs)
{
    // Held during the whole loop, so that no request can be removed while it is asked.
    Mutex::AutoLock lock(m_RequestMutex);
    for (AssetBundleRequest* request : m_Requests)
        request->AppendObjectIDs(instanceIDs);
}
