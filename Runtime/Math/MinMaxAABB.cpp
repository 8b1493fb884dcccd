#include "Runtime/Math/MinMaxAABB.h"

#include "Runtime/Math/Float4.h"

MinMaxAABB CalculateBounds(StrideIterator<const Vector3f> points, size_t count)
{
    constexpr float kInfinity = __builtin_inff();
    Float4 min = Splat(kInfinity), max = Splat(-kInfinity);
    for (; count > 0; --count, ++points)
    {
        const Float4 point = LoadFloat4(&points->x);
        min = point < min ? point : min;
        max = point > max ? point : max;
    }
    return {Vector3f(min[0], min[1], min[2]), Vector3f(max[0], max[1], max[2])};
}
