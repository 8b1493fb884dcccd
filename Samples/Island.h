#pragma once

#include "GameData/DataFolder.h"

/// An inn on a hill in the sea, with a wall in its garden, and a fire.
void AddIsland(GameData::DataFolder& data, GameData::ObjectRef litShader, GameData::ObjectRef sparkShader);
