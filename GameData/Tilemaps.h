#pragma once

#include "GameData/SerializedFile.h"

// Grids and tilemaps as the engine stores them, with the values of new objects. For AddBehaviour().

namespace GameData
{

StoredObject Grid();
StoredObject Tilemap();
StoredObject TilemapRenderer(ObjectRef material = {}); ///< for AddComponent()

} // namespace GameData
