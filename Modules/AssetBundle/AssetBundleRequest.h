#pragma once

#include "Modules/AssetBundle/AssetLoading.h"
#include "Runtime/Player/Loading/PreloadObjectsOperation.h"
#include "Runtime/Threads/Mutex.h"

/// Loads assets of a bundle in the background, with all that they need. The bundle may be unloaded meanwhile.
class AssetBundleRequest final : public PreloadObjectsOperation
{
public:
    /// An empty name stands for all assets.
    AssetBundleRequest(MemLabelId label, const AssetBundle& bundle, core::string_ref name,
                       ScriptingClassPtr scriptClass, AssetChoice choice);

    void Perform() override;

    /// Returns the assets. If they aren't there yet, it finishes loading first.
    dynamic_array<Object*> GetLoadedAssets(AssetChoice choice);

    int32_t GetBundleID() const { return m_BundleID; }
    /// Adds the objects that this loads, and those that they need.
    void AppendObjectIDs(dynamic_array<int32_t>& instanceIDs);

private:
    ~AssetBundleRequest() override;

    const int32_t m_BundleID;
    const core::string m_BundleName;
    const ScriptingClassPtr m_ScriptClass;
    dynamic_array<int32_t> m_Assets;

    Mutex m_Mutex; // guards the one below
    dynamic_array<int32_t> m_ObjectIDs;
};
