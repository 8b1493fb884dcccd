#pragma once

#include "GameData/DataFolder.h"

/// A puppet theatre, flat as paper. Its moon comes with a bundle, "sky", that scripts have to bring.
void AddTheatre(GameData::DataFolder& data, GameData::ObjectRef spriteShader, GameData::ObjectRef maskShader);
