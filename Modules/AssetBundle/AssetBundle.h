#pragma once

#include "Modules/AssetBundle/BundleArchive.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/HashMap.h"

#include <atomic>
#include <map>
#include <ranges>
#include <span>

/// An entry in the table of contents.
struct AssetInfo
{
    int32_t preloadIndex = 0; ///< where the asset's part of the bundle's preload table begins
    int32_t preloadSize = 0;
    PPtr<Object> asset;

    static const char* GetTypeString() { return "AssetInfo"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(preloadIndex, "preloadIndex");
        transfer.Transfer(preloadSize, "preloadSize");
        transfer.Transfer(asset, "asset");
    }
};

/// A loaded asset bundle, and its table of contents: which assets it has, by their paths, and what must be in memory
/// for each.
///
///     for (const auto& [path, asset] : bundle.GetPathRange("lamp"))
///         for (const PPtr<Object>& needed : bundle.GetPreloadRange(asset))
///
/// The table stays as it was loaded. How bundles are loaded stands in AssetBundleLoadOperations.h, how they go in
/// UnloadAssetBundle.h, and how assets are loaded from them in AssetLoading.h.
class AssetBundle final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AssetBundle, NamedObject, 142)
    DECLARE_OBJECT_TRANSFER()

public:
    /// An asset with the objects beside it has several entries.
    using Container = std::multimap<core::string, AssetInfo>;
    using Range = std::ranges::subrange<Container::const_iterator>;

    using NamedObject::NamedObject;

    /// Empties the table of contents. A bundle without one doesn't say which engine it was built for.
    void Reset() override
    {
        Super::Reset();
        m_RuntimeCompatibility = 0;
    }

    /// Finds assets by the path that they were built with, or by their file name with or without the extension.
    Range GetPathRange(core::string_ref path) const;
    Range GetAllRange() const { return {m_Container.begin(), m_Container.end()}; }
    const AssetInfo& GetMainAsset() const { return m_MainAsset; }

    /// Returns the objects that must be in memory for an asset.
    std::span<const PPtr<Object>> GetPreloadRange(const AssetInfo& asset) const;
    /// Adds the objects that must be in memory for an asset. Returns false if it is no asset of this bundle.
    bool AppendPreloadData(int32_t assetID, dynamic_array<int32_t>& instanceIDs) const;
    /// Returns the class of an asset, which need not be loaded. Returns null if this build has no such class.
    const NativeTypeRecord* GetStoredTypeOfAsset(int32_t assetID) const;

    bool Contains(core::string_ref name) const { return !m_IsUnloaded && !GetPathRange(name).empty(); }
    dynamic_array<core::string> GetAllAssetNames() const; ///< a bundle of scenes has none
    dynamic_array<core::string> GetAllScenePaths() const; ///< only a bundle of scenes has some
    /// Returns the name of the file that holds the scene, or null if the bundle doesn't tell.
    const core::string* GetSceneHash(const core::string& scenePath) const;

    /// Returns the name that other bundles use for this one.
    const core::string& GetAssetBundleName() const { return m_AssetBundleName; }
    const dynamic_array<core::string>& GetDependencies() const { return m_Dependencies; }
    bool IsStreamedSceneAssetBundle() const { return m_IsStreamedSceneAssetBundle; }

    /// Says whether this engine can use what was built. `error` gets the reason why not, for the bundle with the given
    /// name.
    bool CheckRuntimeCompatibility(const core::string& name, core::string& error) const;

    /// Returns true as soon as a script has asked to unload the bundle. From then on, scripts get nothing more from it.
    bool IsUnloaded() const { return m_IsUnloaded; }
    void SetUnloaded() { m_IsUnloaded = true; }

    std::unique_ptr<BundleArchive> archive; ///< null until the bundle is loaded
    /// An operation closes the archive on the loading thread, and then ends the bundle.
    std::atomic<bool> isUnloadedInBackground = false;

private:
    enum PathFlags : int32_t
    {
        kFindByFileName = 1,
        kFindByFileNameWithExtension = 2,
        kIgnoreCase = 4, ///< paths are stored in lower case
        kAllPathFlags = 7
    };
    struct StoredAsset
    {
        const AssetInfo* info;
        const NativeTypeRecord* type;
    };

    void BuildLookups();

    AssetInfo m_MainAsset;
    dynamic_array<PPtr<Object>> m_PreloadTable;
    Container m_Container;
    core::string m_AssetBundleName;
    dynamic_array<core::string> m_Dependencies;
    core::hash_map<core::string, core::string> m_SceneHashes;
    uint32_t m_RuntimeCompatibility = 1; ///< 0: the bundle was built for an older engine
    int32_t m_PathFlags = kAllPathFlags;
    bool m_IsStreamedSceneAssetBundle = false;
    bool m_ExplicitDataLayout = false;
    bool m_IsUnloaded = false;

    Container m_AssetsByFileName;
    Container m_AssetsByFileNameWithExtension;
    core::hash_map<int32_t, StoredAsset> m_AssetsByID;
};

/// Says whether a serialized file of a bundle fits the classes and scripts of the running game. The file has to be
/// open.
bool CheckSerializedFileCompatibility(core::string_ref path, const core::string& bundleName, core::string& error);
