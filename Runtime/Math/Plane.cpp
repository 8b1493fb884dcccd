#include "Runtime/Math/Plane.h"

#include "Runtime/Math/Matrix4x4f.h"

void ExtractProjectionPlanes(const Matrix4x4f& worldToProjection, Plane (&planes)[6])
{
    const Vector4f w = worldToProjection.GetRow(3);
    for (int i = 0; i < 6; ++i)
    {
        const Vector4f row = worldToProjection.GetRow(i / 2);
        const Vector4f plane = i % 2 == 0 ? w + row : w - row;
        const float length = Magnitude(plane.GetXYZ());
        planes[i] = {plane.GetXYZ() / length, plane.w / length};
    }
}

bool IntersectAABBPlaneBounds(const AABB& box, const Plane* planes, int count)
{
    for (int i = 0; i < count; ++i)
    {
        const Vector3f& normal = planes[i].normal;
        const Vector3f size(__builtin_fabsf(normal.x), __builtin_fabsf(normal.y), __builtin_fabsf(normal.z));
        if (planes[i].GetDistance(box.GetCenter()) + Dot(size, box.GetExtent()) < 0)
            return false;
    }
    return true;
}
