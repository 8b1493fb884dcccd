#include "Runtime/Math/Ray.h"

#include <algorithm>
#include <cmath>

bool IntersectRayAABB(const Ray& ray, const AABB& box, float& enter)
{
    enter = -__builtin_inff();
    float exit = __builtin_inff();
    const Vector3f toCenter = box.GetCenter() - ray.origin;
    for (int axis = 0; axis < 3; ++axis)
    {
        const float extent = box.GetExtent()[axis];
        if (ray.direction[axis] == 0)
        {
            if (std::abs(toCenter[axis]) > extent)
                return false;
            continue;
        }
        const float a = (toCenter[axis] - extent) / ray.direction[axis];
        const float b = (toCenter[axis] + extent) / ray.direction[axis];
        enter = std::max(enter, std::min(a, b));
        exit = std::min(exit, std::max(a, b));
    }
    return enter <= exit && exit >= 0;
}
