#pragma once

#include "GameData/SerializedFile.h"

// Fields of which avatars, controllers and clips are made.

namespace GameData
{

Field Float3(std::string name, std::array<float, 3> value);
Field Float4(std::string name, std::array<float, 4> value);
Field Xform(std::string name, std::array<float, 3> position = {});

} // namespace GameData
