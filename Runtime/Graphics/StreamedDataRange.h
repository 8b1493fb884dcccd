#pragma once

#include <cstdint>

class Object;

/// Where an object's bulk data lies in its resource file. Only textures and meshes have any: for the rest, size 0.
struct StreamedDataRange
{
    uint64_t offset = 0;
    uint32_t size = 0;
};
StreamedDataRange GetStreamedDataRange(const Object& object);
