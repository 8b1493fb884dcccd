#pragma once

#include "Runtime/Director/PlayableHandle.h"

#include <cstdint>

class Object;

// Playable assets: script objects, of classes that derive from PlayableAsset, that know how to build a graph. Assets
// are named by their instance ID, and loaded if need be. Main thread only.

bool IsPlayableAsset(int32_t instanceID);

/// The duration in seconds; infinite when the script doesn't say. Returns false when there is no such asset.
bool GetPlayableAssetDuration(int32_t instanceID, double& duration);

/// Lets the asset put its playables into the graph, and returns the one that is above all others. Null when it makes
/// none. The owner is what plays the asset.
PlayableHandle CreatePlayableFromAsset(int32_t instanceID, PlayableGraphHandle graph, Object* owner);
