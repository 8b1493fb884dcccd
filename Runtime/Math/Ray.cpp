/*
 * Intersects rays with boxes, triangles and planes, and a segment with a line in 2D. Each test
 * solves for a distance in lengths of the direction, or for a fraction of the segment, and then
 * checks its range. Outputs may have been written even when the result is false.
 */
#include "Runtime/Math/Ray.h"

#include "Runtime/Math/Vector2f.h"

#include <algorithm>
#include <cmath>

static constexpr float kParallel = 1e-6F;

// Cuts the ray with the pair of faces on each axis and keeps the overlap of the three intervals.
bool IntersectRayAABB(const Ray& ray, const AABB& box, float& enter, float& exit)
{
    enter = -__builtin_inff();
    exit = __builtin_inff();
    const Vector3f toCenter = box.GetCenter() - ray.origin;
    for (int axis = 0; axis < 3; ++axis)
    {
        const float extent = box.GetExtent()[axis];
        // A ray along the faces never crosses them, so it only has to start between them. Dividing
        // could give 0 / 0.
        if (ray.direction[axis] == 0)
        {
            if (std::abs(toCenter[axis]) > extent)
                return false;
            continue;
        }
        const float a = (toCenter[axis] - extent) / ray.direction[axis];
        const float b = (toCenter[axis] + extent) / ray.direction[axis];
        // With a center 5 away, an extent of 1 and a direction of 1, the interval is 4 to 6. A
        // negative direction swaps a and b, hence min and max.
        enter = std::max(enter, std::min(a, b));
        exit = std::min(exit, std::max(a, b));
    }
    return enter <= exit && exit >= 0;
}

/// This is the method of Möller and Trumbore.
bool IntersectRayTriangle(const Ray& ray, const Vector3f& a, const Vector3f& b, const Vector3f& c, float& t)
{
    const Vector3f edge1 = b - a, edge2 = c - a;
    const Vector3f p = Cross(ray.direction, edge2);
    const float determinant = Dot(edge1, p);
    if (std::abs(determinant) < kParallel)
        return false;
    const Vector3f toOrigin = ray.origin - a;
    // u and v are the weights of b and c; the point is inside while neither is negative and their
    // sum is at most 1.
    const float u = Dot(toOrigin, p) / determinant;
    if (u < 0 || u > 1)
        return false;
    const Vector3f q = Cross(toOrigin, edge1);
    const float v = Dot(ray.direction, q) / determinant;
    if (v < 0 || u + v > 1)
        return false;
    t = Dot(edge2, q) / determinant;
    return t >= 0;
}

bool IntersectRayPlane(const Ray& ray, const Plane& plane, float& t)
{
    const float slope = Dot(plane.normal, ray.direction);
    if (std::abs(slope) <= kParallel)
        return false;
    // From a height of 4 above the plane with a slope of -2, t is -4 / -2 = 2.
    t = -plane.GetDistance(ray.origin) / slope;
    return t > 0;
}

int IntersectRayPlanesNearest(const Ray& ray, const Plane* planes, int count, float& t)
{
    int nearest = -1;
    float best = __builtin_inff();
    for (int i = 0; i < count; ++i)
    {
        float distance;
        // Only planes whose normal points against the ray count. `distance` is set once
        // IntersectRayPlane has returned true, so it must be compared last. Of equal distances the
        // first plane wins.
        if (Dot(planes[i].normal, ray.direction) <= 0 && IntersectRayPlane(ray, planes[i], distance) && distance < best)
        {
            best = distance;
            nearest = i;
        }
    }
    t = nearest < 0 ? -1 : best;
    return nearest;
}

bool IntersectLineSegment2D(const Vector2f& a, const Vector2f& b, const Vector2f& c, const Vector2f& d, Vector2f& point)
{
    constexpr float kTolerance = 1e-5F;
    const Vector2f segment = b - a, line = d - c;
    const float determinant = Cross(segment, line);
    if (std::abs(determinant) <= kParallel)
        return false;
    // For the segment (0, 0) to (4, 0) and a line through (1, -1) and (1, 1) this is 2 / 8 = 0.25,
    // so the point is (1, 0).
    const float t = Cross(c - a, line) / determinant;
    point = a + segment * t;
    return t >= -kTolerance && t <= 1 + kTolerance;
}
