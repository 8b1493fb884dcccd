#pragma once

#include "Runtime/Core/DynamicArray.h"

/// A picture with one byte for each pixel. It begins with the top row.
struct GrayPicture
{
    int32_t width = 0;
    int32_t height = 0;
    dynamic_array<uint8_t> pixels{kMemTempJobAlloc};
};

// These compute how far each pixel lies from the outline of a shape. A value is 127.5 on the outline, 255 at a depth of
// `spread` + 1 pixels inside, and 0 as far outside. The field is larger than the shape by the spread on each side. Any
// thread may call them.

/// Takes a shape of whole pixels: all that are not 0. Each pixel of the field stands for a square of `factor` by
/// `factor` of them.
GrayPicture ComputeSampledDistanceField(const GrayPicture& shape, int32_t factor, int32_t spread);

/// Takes a smooth shape, whose edge pixels tell how much of them it covers.
GrayPicture ComputeAntiAliasedDistanceField(const GrayPicture& shape, int32_t spread);
