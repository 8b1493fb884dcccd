#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Player/Loading/PreloadManagerOperation.h"

class AssetBundle;

/// Closes a bundle's files and destroys the bundle object. What was loaded from it stays in memory, without a file to
/// come from again, unless `destroyLoadedObjects`. Waits for assets that are being loaded from the bundle. Main thread
/// only.
///
/// `keepIdentities`: the stored objects keep their instance IDs, for files that take the place of these.
void UnloadAssetBundle(AssetBundle& bundle, bool destroyLoadedObjects, bool keepIdentities = false);
constexpr bool kKeepLoadedObjects = false, kDestroyLoadedObjects = true;
constexpr bool kKeepIdentities = true;
void UnloadAllAssetBundles(bool destroyLoadedObjects);

/// Called when the engine ends. Nothing is being loaded any more.
void UnloadRemainingAssetBundles();

/// Unloads in the background: the loading thread closes the files, after everything that was queued before. From then
/// on the same files may be loaded again.
class AssetBundleUnloadOperation final : public PreloadManagerOperation
{
public:
    /// From this call on, no more scenes are loaded from the bundle.
    AssetBundleUnloadOperation(MemLabelId label, AssetBundle& bundle, bool destroyLoadedObjects);

    void Perform() override;
    void IntegrateMainThread() override;
    bool MayPerformDuringPendingIntegration() const override { return false; }

private:
    ~AssetBundleUnloadOperation() override = default;

    int32_t m_BundleID = 0; // 0 if there is nothing to do
    const bool m_DestroyLoadedObjects;
    dynamic_array<int32_t> m_LoadedObjects;
};
