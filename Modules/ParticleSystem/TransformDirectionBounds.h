#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"

/// Transforms a box of ways, not of places: the matrix's translation does not count.
inline MinMaxAABB TransformDirectionBounds(const MinMaxAABB& box, Matrix4x4f matrix)
{
    matrix.SetPosition(Vector3f::kZero);
    return TransformMinMaxAABBCorners(box, matrix);
}
