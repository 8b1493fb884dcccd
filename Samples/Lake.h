#pragma once

#include "GameData/DataFolder.h"

/// A lake at night, seen from its shore, and paper lanterns for it. They are an effect of the graphics card.
void AddLake(GameData::DataFolder& data, GameData::ObjectRef litShader);
