#pragma once

#include "GameData/DataFolder.h"

/// Adds the shaders that nearly every game draws with: for solid things, shadows and reflections, sprites and
/// particles, films, canvases and what scripts show in OnGUI. Resources/Shaders has more; a game adds what it needs of
/// them.
struct StandardShaders
{
    explicit StandardShaders(GameData::DataFolder& data);

    // As scenes refer to them
    GameData::ObjectRef lit;  ///< called "Standard": what scripts make out of nothing has it, too
    GameData::ObjectRef dusk; ///< a sky
    GameData::ObjectRef sprites;
    GameData::ObjectRef spriteMask;
};
