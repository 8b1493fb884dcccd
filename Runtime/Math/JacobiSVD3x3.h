#pragma once

#include "Runtime/Math/Quaternionf.h"

// Both take the columns of a 3x3 matrix as four floats each, the fourth of which is not used, as in a Matrix4x4f. The
// time is the same for every matrix.

/// Gives the inverse if there is one. Directions that the matrix flattens give 0, so that the result is always finite.
void PseudoInverse3x3(float* out, const float* in);

/// The rotation that is closest to the matrix.
Quaternionf ClosestRotation3x3(const float* in);
