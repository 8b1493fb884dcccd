#include "Modules/AssetBundle/AssetBundleManifest.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"

#include <algorithm>
#include <set>

template <class TransferFunction>
void AssetBundleManifest::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Names, "AssetBundleNames");
    transfer.Transfer(m_WithVariant, "AssetBundlesWithVariant");
    transfer.Transfer(m_Infos, "AssetBundleInfos");
}
IMPLEMENT_OBJECT_TRANSFER(AssetBundleManifest)
REGISTER_NATIVE_CLASS(AssetBundleManifest, "AssetBundle")

int32_t AssetBundleManifest::GetBundleIndex(core::string_ref name) const
{
    core::string wanted(name, kMemTempAlloc);
    ConvertBackslashes(wanted.data());
    const auto found = std::ranges::find(
        m_Names, wanted, [](const auto& entry) -> auto& { return entry.second; });
    return found != m_Names.end() ? found->first : -1;
}

const AssetBundleManifest::AssetBundleInfo& AssetBundleManifest::GetInfo(int32_t index) const
{
    static const AssetBundleInfo s_None;
    const auto found = m_Infos.find(index);
    return found != m_Infos.end() ? found->second : s_None;
}

/// Bundles without a name have an empty one.
dynamic_array<core::string> AssetBundleManifest::GetSortedNames(const dynamic_array<int32_t>& indices) const
{
    dynamic_array<core::string> names;
    for (const int32_t index : indices)
    {
        const auto found = m_Names.find(index);
        names.push_back(found != m_Names.end() ? found->second : core::string());
    }
    std::ranges::sort(names);
    return names;
}

dynamic_array<core::string> AssetBundleManifest::GetAllAssetBundles() const
{
    dynamic_array<int32_t> indices(kMemTempAlloc);
    for (const auto& [index, name] : m_Names)
        indices.push_back(index);
    return GetSortedNames(indices);
}

dynamic_array<core::string> AssetBundleManifest::GetAllAssetBundlesWithVariant() const
{
    return GetSortedNames(m_WithVariant.indices);
}

dynamic_array<core::string> AssetBundleManifest::GetDirectDependencies(core::string_ref name) const
{
    return GetSortedNames(GetInfo(GetBundleIndex(name)).dependencies.indices);
}

dynamic_array<core::string> AssetBundleManifest::GetAllDependencies(core::string_ref name) const
{
    const int32_t start = GetBundleIndex(name);
    dynamic_array<int32_t> found(kMemTempAlloc);
    std::set<int32_t> known = {start};
    const auto visit = [&](int32_t index)
    {
        for (const int32_t dependency : GetInfo(index).dependencies.indices)
            if (known.insert(dependency).second)
                found.push_back(dependency);
    };
    visit(start);
    for (size_t i = 0; i < found.size(); ++i)
        visit(found[i]);
    return GetSortedNames(found);
}

Hash128 AssetBundleManifest::GetAssetBundleHash(core::string_ref name) const
{
    const int32_t index = GetBundleIndex(name);
    if (index == -1)
        LogWarning("AssetBundle with name \"%s\" doesn't exist in the AssetBundleManifest.",
                   core::string(name).c_str());
    return GetInfo(index).hash;
}
