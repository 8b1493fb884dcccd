#pragma once

#include "Runtime/Math/Plane.h"

class Vector2f;

/// Distances along a ray are in lengths of its direction.
struct Ray
{
    Vector3f GetPoint(float t) const { return origin + direction * t; }

    Vector3f origin;
    Vector3f direction;
};

/// Finds where the ray enters the box and leaves it. `enter` is below 0 when the origin lies inside. Returns false when
/// the ray misses the box.
bool IntersectRayAABB(const Ray& ray, const AABB& box, float& enter, float& exit);
inline bool IntersectRayAABB(const Ray& ray, const AABB& box, float& enter)
{
    float exit;
    return IntersectRayAABB(ray, box, enter, exit);
}

/// The ray may come from either side.
bool IntersectRayTriangle(const Ray& ray, const Vector3f& a, const Vector3f& b, const Vector3f& c, float& t);

/// Also returns false for planes behind the origin, and for planes through it.
bool IntersectRayPlane(const Ray& ray, const Plane& plane, float& t);

/// The nearest of the planes that the ray leaves, or -1 and a distance of -1.
int IntersectRayPlanesNearest(const Ray& ray, const Plane* planes, int count, float& t);

/// Finds where the segment from `a` to `b` meets the line through `c` and `d`.
bool IntersectLineSegment2D(const Vector2f& a, const Vector2f& b, const Vector2f& c, const Vector2f& d,
                            Vector2f& point);
