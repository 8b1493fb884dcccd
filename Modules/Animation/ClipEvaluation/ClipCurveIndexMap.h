#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Tells for each value of a layout which of a clip's curves drives it: the first one, or -1. A rotation has either
/// four curves of a quaternion, or three of Euler angles in degrees.
struct ClipCurveIndexMap
{
    dynamic_array<int16_t> positions;
    dynamic_array<int16_t> quaternions;
    dynamic_array<int16_t> eulers;
    dynamic_array<int16_t> rotationOrders; ///< of the Euler angles: a RotationOrder
    dynamic_array<int16_t> scales;
    dynamic_array<int16_t> floats;
    dynamic_array<int16_t> ints;
    dynamic_array<bool> isObject; ///< for each int: it stands for a reference
};
