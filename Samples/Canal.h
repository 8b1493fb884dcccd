#pragma once

#include "GameData/DataFolder.h"

/// Adds the parts of a canal, and the eye that sees it. A script builds it.
void AddCanal(GameData::DataFolder& data, GameData::ObjectRef spriteShader);
