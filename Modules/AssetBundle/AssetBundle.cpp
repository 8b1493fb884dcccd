/*
 * Reads a bundle's table of contents and answers questions about it. Transfer fills the container,
 * then BuildLookups derives indexes by file name and by instance ID, which the path, preload and
 * type queries search. The ID index points into the container's entries, so it has to be rebuilt
 * whenever the container changes. Compatibility has two separate checks: one for the bundle as a
 * whole, and one that compares the type hashes of an open serialized file with the running game.
 */
#include "Modules/AssetBundle/AssetBundle.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/ReplacedClassIDs.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"

#include <algorithm>

/// Reads the first version of the format, in which an entry was nothing but its asset.
template <class TransferFunction>
static void TransferFirstVersion(AssetBundle::Container& container, AssetInfo& mainAsset, TransferFunction& transfer)
{
    std::multimap<core::string, PPtr<Object>> assets;
    transfer.Transfer(assets, "m_Container");
    // These entries keep a preload index and size of 0, so GetPreloadRange gives an empty span for
    // them.
    for (const auto& [path, asset] : assets)
        container.emplace(path, AssetInfo{.asset = asset});
    transfer.Transfer(mainAsset.asset, "m_MainAsset");
}

template <class TransferFunction>
void AssetBundle::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    if constexpr (TransferFunction::kIsReading)
    {
        // Older files lack these fields, and what isn't read keeps its value. Without this, the
        // default of 1 would make a bundle of version 1 or 2 pass CheckRuntimeCompatibility.
        m_RuntimeCompatibility = 0;
        m_PathFlags = kAllPathFlags;
    }

    if (transfer.IsVersionSmallerOrEqual(1))
    {
        TransferFirstVersion(m_Container, m_MainAsset, transfer);
    }
    else
    {
        transfer.Transfer(m_PreloadTable, "m_PreloadTable");
        transfer.Transfer(m_Container, "m_Container");
        transfer.Transfer(m_MainAsset, "m_MainAsset");
        if (!transfer.IsVersionSmallerOrEqual(2))
            transfer.Transfer(m_RuntimeCompatibility, "m_RuntimeCompatibility");
        transfer.Transfer(m_AssetBundleName, "m_AssetBundleName");
        transfer.Transfer(m_Dependencies, "m_Dependencies");
        transfer.Transfer(m_IsStreamedSceneAssetBundle, "m_IsStreamedSceneAssetBundle");
        // The bool before this takes a single byte; the padding puts the following number back on
        // an aligned position.
        transfer.Align();
        // The file holds a whole number where the member is a bool: anything but 0 reads as true.
        int32_t explicitDataLayout = m_ExplicitDataLayout;
        transfer.Transfer(explicitDataLayout, "m_ExplicitDataLayout");
        m_ExplicitDataLayout = explicitDataLayout != 0;
        transfer.Transfer(m_PathFlags, "m_PathFlags");
        transfer.Transfer(m_SceneHashes, "m_SceneHashes");
    }
    // Remapping changes the instance IDs behind the pointers, and m_AssetsByID is keyed by them,
    // so it needs new lookups just as reading does.
    if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
        BuildLookups();
}
IMPLEMENT_OBJECT_TRANSFER(AssetBundle)
REGISTER_NATIVE_CLASS(AssetBundle, "AssetBundle")

void AssetBundle::BuildLookups()
{
    // Searching by file name implies ignoring case: flags of 3 become 7. Flags of 0 stay 0 only
    // with an explicit data layout, and then paths must match exactly.
    if ((m_PathFlags & (kFindByFileName | kFindByFileNameWithExtension)) || !m_ExplicitDataLayout)
        m_PathFlags |= kIgnoreCase;
    m_AssetsByFileName.clear();
    m_AssetsByFileNameWithExtension.clear();
    m_AssetsByID.clear();

    for (const auto& [path, asset] : m_Container)
    {
        const core::string_ref fileName = GetLastPathNameComponent(path);
        // For "props/lamp.prefab" the first index gets "lamp" and the second "lamp.prefab".
        if (m_PathFlags & kFindByFileName)
            m_AssetsByFileName.emplace(DeletePathNameExtension(fileName), asset);
        if (m_PathFlags & kFindByFileNameWithExtension)
            m_AssetsByFileNameWithExtension.emplace(fileName, asset);
        const int32_t instanceID = asset.asset.GetInstanceID();
        // An asset with several entries keeps the first in path order. The stored address stays
        // valid because a multimap doesn't move its elements when others are added.
        if (m_AssetsByID.find(instanceID) == m_AssetsByID.end())
            m_AssetsByID.insert(instanceID, StoredAsset{&asset, GetPersistentManager()->GetSerializedType(instanceID)});
    }
}

// --- Assets ---

AssetBundle::Range AssetBundle::GetPathRange(core::string_ref path) const
{
    // Works on a copy, as the key is changed in place: with kIgnoreCase, "Props\Lamp" becomes
    // "props/lamp". Stored paths aren't converted, so they have to be in that form already.
    core::string key(path, kMemTempAlloc);
    ConvertBackslashes(key.data());
    if (m_PathFlags & kIgnoreCase)
        key = core::ToLower(key);

    const auto find = [&](const Container& container)
    {
        const auto [first, last] = container.equal_range(key);
        return Range(first, last);
    };
    const Range found = find(m_Container);
    // A full path wins over file names. A key with a slash can't be a file name, so the other
    // indexes aren't tried.
    if (!found.empty() || key.find('/') != core::string::npos)
        return found;
    const Range foundByName = find(m_AssetsByFileName);
    return foundByName.empty() ? find(m_AssetsByFileNameWithExtension) : foundByName;
}

std::span<const PPtr<Object>> AssetBundle::GetPreloadRange(const AssetInfo& asset) const
{
    // Both numbers come from the file, so they are clamped to the table. With 10 objects, index 8
    // and size 5 give the last 2; index 12 gives an empty span at the end, and negative numbers
    // count as 0.
    const size_t first = std::min(size_t(std::max(asset.preloadIndex, 0)), m_PreloadTable.size());
    const size_t count = std::min(size_t(std::max(asset.preloadSize, 0)), m_PreloadTable.size() - first);
    return {m_PreloadTable.data() + first, count};
}

bool AssetBundle::AppendPreloadData(int32_t assetID, dynamic_array<int32_t>& instanceIDs) const
{
    const auto found = m_AssetsByID.find(assetID);
    if (found == m_AssetsByID.end())
        return false;
    // Appends without looking for duplicates. An asset that needs nothing still returns true;
    // false means that the ID is unknown.
    for (const PPtr<Object>& object : GetPreloadRange(*found->second.info))
        instanceIDs.push_back(object.GetInstanceID());
    return true;
}

const NativeTypeRecord* AssetBundle::GetStoredTypeOfAsset(int32_t assetID) const
{
    // The type was recorded by BuildLookups. Null can mean an unknown ID as well as an unknown
    // class.
    const auto found = m_AssetsByID.find(assetID);
    return found != m_AssetsByID.end() ? found->second.type : nullptr;
}

dynamic_array<core::string> AssetBundle::GetAllAssetNames() const
{
    dynamic_array<core::string> names;
    // The container is sorted by path, so equal paths are neighbours and comparing with the last
    // name is enough to list each once.
    if (!m_IsUnloaded && !m_IsStreamedSceneAssetBundle)
        for (const auto& [path, asset] : m_Container)
            if (names.empty() || names.back() != path)
                names.push_back(path);
    return names;
}

dynamic_array<core::string> AssetBundle::GetAllScenePaths() const
{
    dynamic_array<core::string> paths;
    if (!m_IsUnloaded && m_IsStreamedSceneAssetBundle)
        for (const auto& [path, asset] : m_Container)
            paths.push_back(path);
    return paths;
}

const core::string* AssetBundle::GetSceneHash(const core::string& scenePath) const
{
    const auto found = m_SceneHashes.find(scenePath);
    return found != m_SceneHashes.end() ? &found->second : nullptr;
}

// --- Compatibility ---

static constexpr char kIncompatibleRuntime[] =
    "The AssetBundle '%s' could not be loaded because it is not compatible with this newer version of the Quarn "
    "runtime. Rebuild the AssetBundle to fix this error.";
static constexpr char kIncompatibleScripts[] =
    "The AssetBundle '%s' could not be loaded because it references scripts that are not compatible with the currently "
    "loaded ones. Rebuild the AssetBundle to fix this error.";
static constexpr char kIncompatibleClasses[] =
    "The AssetBundle '%s' could not be loaded because it contains run-time classes of incompatible version. Rebuild "
    "the AssetBundle to fix this error.";

bool AssetBundle::CheckRuntimeCompatibility(const core::string& name, core::string& error) const
{
    if (m_RuntimeCompatibility != 0)
        return true;
    error = core::Format(kIncompatibleRuntime, name.c_str());
    return false;
}

bool CheckSerializedFileCompatibility(core::string_ref path, const core::string& bundleName, core::string& error)
{
    PersistentManager& persistentManager = *GetPersistentManager();
    // Held until the function returns, since `file` and its types are used through a plain
    // pointer.
    const PersistentManager::FilesLock lock(persistentManager);
    const SerializedFile* file = persistentManager.GetOpenFile(path);
    // With type trees the file describes its own layout, so its hashes needn't match. A file that
    // isn't open passes too, which is why the caller must open it first.
    if (!file || file->HasTypeTrees())
        return true;
    const MonoManager& scripts = *GetMonoManager();
    for (const SerializedType& type : file->GetTypes())
    {
        if (ReplacedClassIDs::FindReplacement(type.persistentTypeID))
            continue;
        const bool isScripted = type.nativeType && ManagedHostAttribute::Of(*type.nativeType);
        // Scripted types are looked up by their script's hash, engine classes by their native
        // type. A class that this build lacks gets a default hash, which differs from that of a
        // type stored with a real one.
        const Hash128 present = isScripted        ? scripts.FindScriptHash(type.scriptIDHash)
                                : type.nativeType ? scripts.FindRuntimeClassHash(*type.nativeType)
                                                  : Hash128();
        if (present == type.typeHash)
            continue;
        // The first mismatch decides, so the message names one reason even if several types don't
        // fit.
        error = core::Format(isScripted ? kIncompatibleScripts : kIncompatibleClasses, bundleName.c_str());
        return false;
    }
    return true;
}
