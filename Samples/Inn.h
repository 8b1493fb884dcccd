#pragma once

#include "GameData/DataFolder.h"

/// The inn from inside: a counter, and a menu over it.
void AddInn(GameData::DataFolder& data, GameData::ObjectRef litShader);
