#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

class AwakeFromLoadQueue;
class LightingSettings;
class LightmapSettings;

// What real-time global illumination has to read for a scene, before the scene awakes. On the thread that loads it.

/// Among the scene's objects. Null when it has none.
const LightmapSettings* FindLightmapSettings(AwakeFromLoadQueue& sceneObjects);

/// From the folder. `lighting` may be null.
void LoadSceneLighting(int32_t sceneHandle, core::string_ref folder, const LightmapSettings& lightmaps,
                       const LightingSettings* lighting);
