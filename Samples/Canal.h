#pragma once

#include "Tests/Support/GameData/DataFolder.h"

/// What a canal is made of, and the eye that sees it. A script builds it.
void AddCanal(GameData::DataFolder& data, GameData::ObjectRef spriteShader);
