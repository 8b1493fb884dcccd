#pragma once

#include "Runtime/Math/AABB.h"

/// Distances along a ray are in lengths of its direction.
struct Ray
{
    Vector3f origin;
    Vector3f direction;
};

/// Where the ray enters the box: behind the origin when that lies inside. False when the ray misses it.
bool IntersectRayAABB(const Ray& ray, const AABB& box, float& enter);
