#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

class AssetBundle;

/// Replaces loaded bundles by newer ones while the game runs: the file with the same index takes the place of each.
/// What was loaded is loaded anew, and everybody who refers to it then refers to the new object. One that has another
/// class now is lost, which the log tells. Main thread only.
void PatchAssetBundles(const dynamic_array<AssetBundle*>& bundles, const dynamic_array<core::string>& paths);
