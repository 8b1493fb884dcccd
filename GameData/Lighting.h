#pragma once

#include "GameData/SerializedFile.h"

// Baked light and flares, as the engine makes them.

namespace GameData
{

/// Belongs to a scene, like its render settings: add it to the scene's objects as it is.
StoredObject LightmapSettings();
StoredObject LightingSettings();

/// Light probes without cells between them: LightProbes::Tetrahedralize makes those, once a script calls it.
StoredObject LightProbes(const std::vector<std::array<float, 3>>& positions = {});

/// The look of a bright light in a lens. All elements show the first image of its texture, where the light is.
StoredObject Flare(int elementCount);

} // namespace GameData
