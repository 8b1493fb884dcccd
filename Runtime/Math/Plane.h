#pragma once

#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Rounding.h"

class Matrix4x4f;

/// Points for which `dot(normal, point) + distance` is not negative lie inside.
struct Plane
{
    float GetDistance(const Vector3f& point) const { return Dot(normal, point) + distance; }

    Vector3f normal;
    float distance;
};
static_assert(sizeof(Plane) == 16); // scripts pass arrays of them

/// Finds the planes of a projection's view volume, all facing inwards: left, right, bottom, top, near and far.
void ExtractProjectionPlanes(const Matrix4x4f& worldToProjection, Plane (&planes)[6]);

/// Whether the plane has not the whole box behind it.
inline bool IntersectAABBPlane(const AABB& box, const Plane& plane)
{
    const Vector3f& normal = plane.normal;
    const Vector3f size(__builtin_fabsf(normal.x), __builtin_fabsf(normal.y), __builtin_fabsf(normal.z));
    return !(plane.GetDistance(box.GetCenter()) + Dot(size, box.GetExtent()) < 0);
}
/// Whether no plane has the whole box behind it. Near an edge between two planes that may be so for boxes outside, too.
inline bool IntersectAABBPlaneBounds(const AABB& box, const Plane* planes, int count)
{
    for (int i = 0; i < count; ++i)
        if (!IntersectAABBPlane(box, planes[i]))
            return false;
    return true;
}
/// The same for the planes whose bits are set.
inline bool IntersectAABBPlaneBoundsMasked(const AABB& box, const Plane* planes, uint32_t mask)
{
    for (; mask != 0; mask &= mask - 1)
        if (!IntersectAABBPlane(box, planes[__builtin_ctz(mask)]))
            return false;
    return true;
}

/// Finds where the line between the points meets the plane.
bool IntersectSegmentPlane(const Vector3f& a, const Vector3f& b, const Plane& plane, Vector3f& point);

/// Four planes side by side, for tests of many things against the same ones:
///
///     OptimizedPlanes packets[kPacketsFor<6>];
///     const int count = PrepareOptimizedPlanes(planes, 6, packets);      // 8
///     if (IntersectAABBPlaneBoundsOptimized(box, packets, count)) ...
///
/// The answers are those of the plain tests.
struct OptimizedPlanes
{
    /// The distances of a point to each plane.
    Float4 GetDistances(const Vector3f& point) const { return x * point.x + y * point.y + z * point.z + distance; }

    Float4 x, y, z, distance;
};
template <int kPlaneCount>
inline constexpr int kPacketsFor = DivideUp(kPlaneCount, 4);

/// Fills the last packet up with the last plane, and returns the count of planes with these.
int PrepareOptimizedPlanes(const Plane* planes, int count, OptimizedPlanes* packets);

inline bool IntersectAABBPlaneBoundsOptimized(const AABB& box, const OptimizedPlanes* packets, int count)
{
    const Vector3f& extent = box.m_Extent;
    for (const OptimizedPlanes* planes = packets; planes < packets + count / 4; ++planes)
    {
        const Float4 reach = Abs(planes->x) * extent.x + Abs(planes->y) * extent.y + Abs(planes->z) * extent.z;
        if (IsAnyNegative(planes->GetDistances(box.m_Center) + reach))
            return false;
    }
    return true;
}
inline bool IntersectSpherePlaneBoundsOptimized(const Vector3f& center, float radius, const OptimizedPlanes* packets,
                                                int count)
{
    for (const OptimizedPlanes* planes = packets; planes < packets + count / 4; ++planes)
        if (IsAnyNegative(planes->GetDistances(center) + radius))
            return false;
    return true;
}
