#pragma once

#include "GameData/SerializedFile.h"

#include <functional>
#include <span>

/// Calls the function with numbers below `count`, which stand for the ways to damage something.
void ReadEachWay(size_t count, const std::function<void(uint32_t way)>& read, uint32_t usualCount);

/// Each number of these objects by itself is endless, none, or immense when they are read. With DAMAGES it is every
/// one. See ReadDamaged.
void ReadDamagedNumbers(std::span<GameData::StoredObject> objects, const std::function<void()>& read,
                        uint32_t usualCount);

/// These objects are read as if another version of the engine had written them: each time a field is missing or of
/// another type, or a type has one of its older versions. Their file needs type trees.
void ReadOtherLayouts(std::span<GameData::StoredObject> objects, const std::function<void()>& read,
                      uint32_t usualCount);
