#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

// Baked light, as the engine makes it.

namespace GameData
{

/// Of a scene, like its render settings: add it to the scene's objects as it is.
StoredObject LightmapSettings();
StoredObject LightingSettings();

/// Light probes without cells between them.
StoredObject LightProbes(const std::vector<std::array<float, 3>>& positions = {});

} // namespace GameData
