#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

// Wind, and what sways in it, with the values of new objects.

StoredObject WindZone();
StoredObject Tree();
StoredObject SpeedTreeWindAsset();

} // namespace GameData
