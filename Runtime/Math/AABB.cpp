#include "Runtime/Math/AABB.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>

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
