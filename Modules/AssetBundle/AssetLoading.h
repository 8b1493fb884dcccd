#pragma once

#include "Modules/AssetBundle/AssetBundle.h"
#include "Runtime/Mono/ScriptingTypes.h"

// Loading assets of a bundle for scripts, which ask by name and class. All is done when a function returns; to load in
// the background see AssetBundleRequest. Main thread only.

enum AssetChoice
{
    kFirstAsset, ///< of the class that was asked for
    kAllAssets,
};

/// The assets that may be of the class, and what must be in memory for them. Loads nothing, so that of script
/// components all are there: which class they have is known later.
struct AssetSelection
{
    AssetSelection(const AssetBundle& bundle, AssetBundle::Range range, ScriptingClassPtr scriptClass,
                   AssetChoice choice);

    dynamic_array<int32_t> assets;
    dynamic_array<int32_t> needed;
};

/// Picks the assets that are of the class. Loads what is not in memory.
dynamic_array<Object*> FilterAssets(const dynamic_array<int32_t>& assets, ScriptingClassPtr scriptClass,
                                    AssetChoice choice);

dynamic_array<Object*> LoadAssets(const AssetBundle& bundle, AssetBundle::Range range, ScriptingClassPtr scriptClass,
                                  AssetChoice choice);
/// Null when there is none.
Object* LoadMainAsset(const AssetBundle& bundle);
