#pragma once

#include "GameData/DataFolder.h"

/// A gate, and what two puppets need to walk up to it.
void AddParade(GameData::DataFolder& data, GameData::ObjectRef litShader);
