#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

namespace GameData
{

/// The data of a terrain without a grain of sand: an asset.
StoredObject TerrainData();

} // namespace GameData
