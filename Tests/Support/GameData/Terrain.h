#pragma once

#include "Tests/Support/GameData/Shader.h"

namespace GameData
{

// Terrains as the engine stores them, with the values of new objects.

/// For AddBehaviour(). "m_TerrainData" has the ground.
StoredObject Terrain();
/// The data of a terrain without a grain of sand: an asset.
StoredObject TerrainData();
/// From 0 to 32766, along x first: 17, 33, 65 or so on along each side. How far they lie apart, and how high the
/// highest is, says the "m_Scale" of the "m_Heightmap".
void SetHeights(StoredObject& terrainData, const std::vector<int32_t>& heights);
/// What ground looks like, also an asset.
StoredObject TerrainLayer();

/// Adds further layers to what the ground's first shader has drawn, and is made of that.
ShaderDescription TerrainAddPassShader(ShaderDescription first);

} // namespace GameData
