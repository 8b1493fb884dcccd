#pragma once

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>

/// Whether the matrix turns flat things so that they run across the axes, as a needle's does. Such things don't belong
/// on whole pixels: they would tremble as they turn.
inline bool IsSlanted(const Matrix4x4f& matrix)
{
    constexpr float kRoundingError = 1e-4F; // of a quarter turn
    const float x = std::abs(matrix.Get(0, 0)), y = std::abs(matrix.Get(0, 1));
    return std::min(x, y) > kRoundingError * std::max(x, y);
}
