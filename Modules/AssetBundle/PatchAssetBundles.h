#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

class AssetBundle;

/// Replaces loaded bundles by newer ones while the game runs: `paths[i]` takes the place of `bundles[i]`. Objects that
/// were loaded are loaded again, and all references to them lead to the new ones. An object whose class has changed is
/// lost, and the log says so. Main thread only.
void PatchAssetBundles(const dynamic_array<AssetBundle*>& bundles, const dynamic_array<core::string>& paths);
