#pragma once

#include "GameData/DataFolder.h"

/// People let lanterns rise around a fountain, with sparks and a streamer.
void AddFeast(GameData::DataFolder& data, GameData::ObjectRef litShader, GameData::ObjectRef sparkShader);
