#include "Runtime/Math/AABB.h"

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Quaternionf.h"

#include <algorithm>

AABB TransformAABB(const AABB& box, const Matrix4x4f& matrix)
{
    const Float4 x = LoadFloat4(matrix.m_Data), y = LoadFloat4(matrix.m_Data + 4), z = LoadFloat4(matrix.m_Data + 8);
    const Vector3f &center = box.m_Center, &extent = box.m_Extent;
    const Float4 newCenter = x * center.x + y * center.y + z * center.z + LoadFloat4(matrix.m_Data + 12);
    const Float4 newExtent = Abs(x) * extent.x + Abs(y) * extent.y + Abs(z) * extent.z;
    return AABB(Vector3f(newCenter[0], newCenter[1], newCenter[2]), Vector3f(newExtent[0], newExtent[1], newExtent[2]));
}

AABB TransformAABBByPose(const AABB& box, const Vector3f& position, const Quaternionf& rotation)
{
    Matrix4x4f matrix;
    matrix.SetTR(position, rotation);
    return TransformAABB(box, matrix);
}

AABB InverseTransformAABBByPose(const AABB& box, const Vector3f& position, const Quaternionf& rotation)
{
    Matrix4x4f matrix;
    matrix.SetTRInverse(position, rotation);
    return TransformAABB(box, matrix);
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
