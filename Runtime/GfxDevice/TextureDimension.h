#pragma once

#include <cstdint>

/// Stored files and scripts use the numbers.
enum TextureDimension : int32_t
{
    kTexDimUnknown = -1,
    kTexDimNone = 0,
    kTexDimAny = 1,
    kTexDim2D = 2,
    kTexDim3D = 3,
    kTexDimCube = 4,
    kTexDim2DArray = 5,
    kTexDimCubeArray = 6,
    kTexDimBuffer = 7
};

/// The name for messages, as shaders write it.
constexpr const char* GetTextureDimensionName(TextureDimension dimension)
{
    constexpr const char* kNames[] = {"any", "any", "2D", "3D", "CUBE", "2DArray", "CubeArray"};
    return uint32_t(dimension) < 7 ? kNames[dimension] : "any";
}
