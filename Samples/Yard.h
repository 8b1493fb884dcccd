#pragma once

#include "GameData/DataFolder.h"

/// A wall of loose stones, an iron ball on a chain that somebody holds back, and a garden behind the wall.
void AddYard(GameData::DataFolder& data, GameData::ObjectRef litShader);
