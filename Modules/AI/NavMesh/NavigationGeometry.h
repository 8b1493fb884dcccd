#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"
#include "Runtime/Math/Vector2f.h"

#include <algorithm>

// Distances, heights and crossings, mostly on the ground: "2D" looks at x and z alone. Any thread.

/// Above 0 when `b` lies clockwise of `a`, as seen from above.
inline float Cross2D(const Vector3f& a, const Vector3f& b)
{
    return a.z * b.x - a.x * b.z;
}

/// The squared distance from a point to a segment. `t` tells where on the segment the nearest point lies, from 0 to 1.
inline float DistancePointSegmentSqr2D(const Vector3f& p, const Vector3f& a, const Vector3f& b, float& t)
{
    const float dx = b.x - a.x, dz = b.z - a.z, wx = p.x - a.x, wz = p.z - a.z;
    const float length = dx * dx + dz * dz;
    t = length > 0 ? std::clamp((dx * wx + dz * wz) / length, 0.0F, 1.0F) : 0;
    const float x = t * dx - wx, z = t * dz - wz;
    return x * x + z * z;
}
inline float DistancePointSegmentSqr(const Vector3f& p, const Vector3f& a, const Vector3f& b, float& t)
{
    const Vector3f d = b - a, w = p - a;
    const float length = SqrMagnitude(d);
    t = length > 0 ? std::clamp(Dot(d, w) / length, 0.0F, 1.0F) : 0;
    return SqrMagnitude(d * t - w);
}

/// Finds the triangle's height at the point. Returns false beside it.
bool ClosestHeightOnTriangle(const Vector3f& p, const Vector3f& a, const Vector3f& b, const Vector3f& c, float& height);

/// Finds the part of a segment that lies in a convex, clockwise polygon, and the edges through which it comes and goes.
/// An edge is -1 where the segment ends inside.
bool IntersectSegmentPoly2D(const Vector3f& p0, const Vector3f& p1, const Vector3f* vertices, int count, float& tmin,
                            float& tmax, int& edgeMin, int& edgeMax);
bool IntersectSegmentTriangle2D(const Vector2f& p, const Vector2f& q, const Vector2f& a, const Vector2f& b,
                                const Vector2f& c, float& tmin, float& tmax);

/// Keeps the part of a convex polygon where n . p + offset >= 0. Returns how many corners that has, at most one more
/// than before.
int ClipPolygonByPlane(const Vector3f* polygon, int count, Vector3f* clipped, const Vector3f& normal, float offset);

/// The squared distance of a segment from a plane, straight up or down from the nearer point. It is 0 when the plane
/// passes between the points.
float SegmentPlaneVerticalDistanceSqr(const Vector3f& p0, const Vector3f& p1, const Vector3f& normal,
                                      const Vector3f& point);

/// Whether a matrix, given by its rows, only swaps and mirrors axes.
bool IsAxisPermutationMatrix(const Vector3f (&rows)[3]);

/// Finds the closest point on some segments, each of which is two points. Of points that are equally near, the one with
/// the smaller coordinates wins; `closest` counts among them.
void ClosestPointOnSegmentList(const dynamic_array<Vector3f>& segments, const Vector3f& p, Vector3f& closest);

// These put polygons that somebody has crossed in front of a path, up to the last one that both know. They return
// false, and change nothing, when there is none.

/// Moves the start of a path. The visited polygons lead from the new start to the path.
bool MergePathStart(dynamic_array<NavMeshPolyRef>& path, const NavMeshPolyRef* visited, int count);
/// Moves the start of a path. The visited polygons lead from the path to the new start.
bool MergePathStartReversed(dynamic_array<NavMeshPolyRef>& path, const NavMeshPolyRef* visited, int count);
