#pragma once

#include "GameData/Shader.h"

namespace GameData
{

// Terrains as the engine stores them, with the values of new objects.

/// Pass it to AddBehaviour(). "m_TerrainData" has the ground.
StoredObject Terrain();
/// The data of a terrain without a grain of sand: an asset.
StoredObject TerrainData();
/// Sets heights from 0 to 32766, along x first: 17, 33, 65 or so on along each side. The "m_Scale" of the "m_Heightmap"
/// says how far they lie apart, and how high the highest is.
void SetHeights(StoredObject& terrainData, const std::vector<int32_t>& heights);
/// The look of the ground. It is an asset, too.
StoredObject TerrainLayer();

/// Adds further layers to what the ground's first shader has drawn, and is made of that.
ShaderDescription TerrainAddPassShader(ShaderDescription first);

} // namespace GameData
