#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"

/// The box around a box of ways, not of places: the matrix's own place does not count.
inline MinMaxAABB TransformDirectionBounds(const MinMaxAABB& box, Matrix4x4f matrix)
{
    matrix.SetPosition(Vector3f::kZero);
    return TransformMinMaxAABBCorners(box, matrix);
}
