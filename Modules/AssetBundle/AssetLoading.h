#pragma once

#include "Modules/AssetBundle/AssetBundle.h"
#include "Runtime/Mono/ScriptingTypes.h"

// These load assets of a bundle for scripts, which ask by name and class. Everything is loaded when a function returns.
// To load in the background, see AssetBundleRequest. Main thread only.

enum AssetChoice
{
    kFirstAsset, ///< the first one of the class that was asked for
    kAllAssets,
};

/// The assets that may be of the class, and the objects that must be in memory for them. Nothing is loaded for that, so
/// all script components are among them: their classes are known only later.
struct AssetSelection
{
    AssetSelection(const AssetBundle& bundle, AssetBundle::Range range, ScriptingClassPtr scriptClass,
                   AssetChoice choice);

    dynamic_array<int32_t> assets;
    dynamic_array<int32_t> needed;
};

/// Returns the assets that are of the class. Loads those that aren't in memory.
dynamic_array<Object*> FilterAssets(const dynamic_array<int32_t>& assets, ScriptingClassPtr scriptClass,
                                    AssetChoice choice);

dynamic_array<Object*> LoadAssets(const AssetBundle& bundle, AssetBundle::Range range, ScriptingClassPtr scriptClass,
                                  AssetChoice choice);
/// Returns null if the bundle has no main asset.
Object* LoadMainAsset(const AssetBundle& bundle);
