#pragma once

#include "Tests/Support/GameData/Shader.h"

namespace GameData
{

// Terrains as the engine stores them, with the values of new objects.

/// For AddBehaviour(). "m_TerrainData" has the ground.
StoredObject Terrain();
/// The data of a terrain without a grain of sand: an asset. Its "m_Heightmap" has "m_Resolution" heights along each
/// side, which are 16 times 2 to the power of "m_Levels", and 1 more: 65 with 2 levels, 513 with 5.
StoredObject TerrainData();
/// What ground looks like, also an asset.
StoredObject TerrainLayer();

/// Adds further layers to what the ground's first shader has drawn, and is made of that.
ShaderDescription TerrainAddPassShader(ShaderDescription first);

} // namespace GameData
