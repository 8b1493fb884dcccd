#pragma once

#include "GameData/DataFolder.h"

/// A present lies on the floor, beside a stove of red tiles. What shines on the tiles shines on from there.
void AddHome(GameData::DataFolder& data, GameData::ObjectRef litShader);
