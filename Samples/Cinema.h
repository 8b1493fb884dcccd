#pragma once

#include "GameData/DataFolder.h"

/// A wall in the open, on which a film is shown.
void AddCinema(GameData::DataFolder& data, GameData::ObjectRef litShader);
