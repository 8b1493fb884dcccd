#pragma once

#include "GameData/DataFolder.h"

/// A room with an empty frame, a music box and a place for a present. What they wait for comes from PostOffice.cpp.
void AddPost(GameData::DataFolder& data, GameData::ObjectRef litShader);
