#include "Runtime/Math/AABB.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>

AABB TransformAABB(const AABB& box, const Matrix4x4f& matrix)
{
    Vector3f extent = Vector3f::kZero;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            extent[row] += std::abs(matrix.Get(row, column)) * box.GetExtent()[column];
    return AABB(matrix.MultiplyPoint3(box.GetCenter()), extent);
}

AABB CalculateBoundsOfTransformedPoints(const Matrix4x4f& matrix, const Vector3f* points, size_t count)
{
    if (count == 0)
        return AABB::kZero;
    Vector3f min = Vector3f::kInfinity, max = -Vector3f::kInfinity;
    for (size_t i = 0; i < count; ++i)
    {
        const Vector3f point = matrix.MultiplyPoint3(points[i]);
        for (int axis = 0; axis < 3; ++axis)
        {
            min[axis] = std::min(min[axis], point[axis]);
            max[axis] = std::max(max[axis], point[axis]);
        }
    }
    return AABB((min + max) * 0.5F, (max - min) * 0.5F);
}
