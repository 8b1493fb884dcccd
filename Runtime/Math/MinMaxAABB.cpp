/*
 * Grows bounding boxes out of an empty one, either around the eight moved corners of a box or
 * around strided points. The points go through four-lane vectors, and the fourth lane is dropped
 * at the end.
 */
#include "Runtime/Math/MinMaxAABB.h"

#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Matrix4x4f.h"

MinMaxAABB TransformMinMaxAABBCorners(const MinMaxAABB& box, const Matrix4x4f& matrix)
{
    MinMaxAABB result;
    // The bits of i choose the corner: 5 takes the greatest x and z and the least y.
    for (int i = 0; i < 8; ++i)
        result.Encapsulate(matrix.MultiplyPoint3(
            {i & 1 ? box.m_Max.x : box.m_Min.x, i & 2 ? box.m_Max.y : box.m_Min.y, i & 4 ? box.m_Max.z : box.m_Min.z}));
    return result;
}

MinMaxAABB CalculateBounds(StrideIterator<const Vector3f> points, size_t count)
{
    constexpr float kInfinity = __builtin_inff();
    Float4 min = Splat(kInfinity), max = Splat(-kInfinity);
    for (; count > 0; --count, ++points)
    {
        const Float4 point = LoadFloat4(&points->x);
        // A NaN fails both comparisons, so it leaves the bounds as they are.
        min = point < min ? point : min;
        max = point > max ? point : max;
    }
    return {Vector3f(min[0], min[1], min[2]), Vector3f(max[0], max[1], max[2])};
}
