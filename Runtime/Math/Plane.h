#pragma once

#include "Runtime/Math/AABB.h"

class Matrix4x4f;

/// Points for which `dot(normal, point) + distance` is not negative lie inside.
struct Plane
{
    float GetDistance(const Vector3f& point) const { return Dot(normal, point) + distance; }

    Vector3f normal;
    float distance;
};
static_assert(sizeof(Plane) == 16); // scripts pass arrays of them

/// The planes of a projection's view volume, all facing inwards: left, right, bottom, top, near and far.
void ExtractProjectionPlanes(const Matrix4x4f& worldToProjection, Plane (&planes)[6]);

/// Whether no plane has the whole box behind it. Near an edge between two planes that may be so for boxes outside, too.
bool IntersectAABBPlaneBounds(const AABB& box, const Plane* planes, int count);
