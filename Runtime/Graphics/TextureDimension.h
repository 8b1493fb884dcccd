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
