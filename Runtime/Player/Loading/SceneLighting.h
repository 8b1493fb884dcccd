#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

class AwakeFromLoadQueue;
class LightingSettings;
class LightmapSettings;

// These read what real-time global illumination needs of a scene, before the scene awakes. They are called on the
// thread that loads it.

/// Finds the lightmap settings among the scene's objects. Returns null when there are none.
const LightmapSettings* FindLightmapSettings(AwakeFromLoadQueue& sceneObjects);

/// Reads from the folder. `lighting` may be null.
void LoadSceneLighting(int32_t sceneHandle, core::string_ref folder, const LightmapSettings& lightmaps,
                       const LightingSettings* lighting);
