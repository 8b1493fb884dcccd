#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/String.h"

#include <map>

/// Lists all bundles of a build: an asset in a bundle of its own, which games load first. Main thread only.
///
///     for (const core::string& name : manifest.GetAllDependencies("levels/forest"))
///
/// All lists are sorted by name. A bundle that nobody knows has no dependencies.
class AssetBundleManifest final : public NamedObject
{
    DECLARE_NATIVE_CLASS(AssetBundleManifest, NamedObject, 290)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    dynamic_array<core::string> GetAllAssetBundles() const;
    dynamic_array<core::string> GetAllAssetBundlesWithVariant() const;
    dynamic_array<core::string> GetDirectDependencies(core::string_ref name) const;
    dynamic_array<core::string> GetAllDependencies(core::string_ref name) const; ///< without the bundle itself
    /// Returns the hash of what the bundle holds. For an unknown bundle, it is zero, with a line in the log.
    Hash128 GetAssetBundleHash(core::string_ref name) const;

private:
    struct IndexSet
    {
        dynamic_array<int32_t> indices;

        static const char* GetTypeString() { return "set"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.TransferArray(indices);
        }
    };
    struct AssetBundleInfo
    {
        Hash128 hash;
        IndexSet dependencies;

        static const char* GetTypeString() { return "AssetBundleInfo"; }
        template <class TransferFunction>
        void Transfer(TransferFunction& transfer)
        {
            transfer.Transfer(hash, "AssetBundleHash");
            transfer.Transfer(dependencies, "AssetBundleDependencies");
        }
    };

    int32_t GetBundleIndex(core::string_ref name) const; ///< -1 if there is no such bundle
    const AssetBundleInfo& GetInfo(int32_t index) const; ///< empty if there is no such bundle
    dynamic_array<core::string> GetSortedNames(const dynamic_array<int32_t>& indices) const;

    std::map<int32_t, core::string> m_Names;
    IndexSet m_WithVariant;
    std::map<int32_t, AssetBundleInfo> m_Infos;
};
