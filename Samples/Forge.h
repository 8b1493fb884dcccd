#pragma once

#include "GameData/DataFolder.h"

/// A smith's workshop at night: a fire with bellows, an anvil, and a trough of water.
void AddForge(GameData::DataFolder& data, GameData::ObjectRef litShader, GameData::ObjectRef sparkShader);
