#pragma once

#include "Runtime/Core/DynamicArray.h"

/// One byte a pixel, from the top row.
struct GrayPicture
{
    int32_t width = 0;
    int32_t height = 0;
    dynamic_array<uint8_t> pixels{kMemTempJobAlloc};
};

// How far each pixel lies from the outline of a shape: 127.5 on it, 255 at the depth of `spread` + 1 pixels inside, and
// 0 as far outside. The field is larger than the shape by the spread on each side. Any thread may ask.

/// Works on a shape of whole pixels: all that are not 0. The field has one pixel for a square of `factor` of them.
GrayPicture ComputeSampledDistanceField(const GrayPicture& shape, int32_t factor, int32_t spread);

/// Works on a smooth shape, whose edge pixels tell how much of them it covers.
GrayPicture ComputeAntiAliasedDistanceField(const GrayPicture& shape, int32_t spread);
