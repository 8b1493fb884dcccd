/*
 * Derives the six planes of a view volume from its matrix, cuts segments with planes and lays
 * planes out in groups of four for tests on several at once.
 */
#include "Runtime/Math/Plane.h"

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cmath>

void ExtractProjectionPlanes(const Matrix4x4f& worldToProjection, Plane (&planes)[6])
{
    const Vector4f w = worldToProjection.GetRow(3);
    for (int i = 0; i < 6; ++i)
    {
        const Vector4f row = worldToProjection.GetRow(i / 2);
        // A point is inside while each of its x, y and z lies between -w and w, so every row gives
        // two planes, the lower bound first.
        const Vector4f plane = i % 2 == 0 ? w + row : w - row;
        const float length = Magnitude(plane.GetXYZ());
        planes[i] = {plane.GetXYZ() / length, plane.w / length};
    }
}

bool IntersectSegmentPlane(const Vector3f& a, const Vector3f& b, const Plane& plane, Vector3f& point)
{
    const float slope = Dot(plane.normal, b - a);
    // A segment along the plane has no single crossing, and the division below needs a slope.
    if (std::abs(slope) <= 1e-6F)
        return false;
    // With a at distance 2 and b at -6 the slope is -8 and t is 0.25.
    const float t = -plane.GetDistance(a) / slope;
    if (t < 0 || t > 1)
        return false;
    point = Lerp(a, b, t);
    return true;
}

int PrepareOptimizedPlanes(const Plane* planes, int count, OptimizedPlanes* packets)
{
    const int paddedCount = count < 1 ? 0 : RoundUp(count, 4);
    for (int i = 0; i < paddedCount; ++i)
    {
        // Repeats the last plane to fill the group, which adds no new condition: 5 planes become 8
        // entries in 2 packets.
        const Plane& plane = planes[std::min(i, count - 1)];
        OptimizedPlanes& packet = packets[i / 4];
        packet.x[i % 4] = plane.normal.x;
        packet.y[i % 4] = plane.normal.y;
        packet.z[i % 4] = plane.normal.z;
        packet.distance[i % 4] = plane.distance;
    }
    return paddedCount;
}
