#pragma once

#include "GameData/SerializedFile.h"

#include <functional>

/// The first `count` objects of this scene contradict each other when it is read: a reference leads to itself, to
/// another class or nowhere, a list is shorter or longer, a number is its neighbour's, an object is missing or there
/// twice. With DAMAGES it is every way. See ReadDamaged.
void ReadContradictions(GameData::SerializedFile& scene, size_t count, const std::function<void()>& read,
                        uint32_t usualCount);
