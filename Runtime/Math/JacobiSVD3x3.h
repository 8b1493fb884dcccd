#pragma once

#include "Runtime/Math/Quaternionf.h"

// Both take the columns of a 3x3 matrix as four floats each, the fourth of which is not used: a Matrix4x4f's elements
// will do. The time is the same for every matrix.

/// The inverse where there is one. Directions that the matrix flattens give 0, so that the result is always finite.
void PseudoInverse3x3(float* out, const float* in);

/// The rotation that is closest to the matrix.
Quaternionf ClosestRotation3x3(const float* in);
