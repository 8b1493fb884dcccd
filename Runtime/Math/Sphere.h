#pragma once

#include "Runtime/Math/AABB.h"

/// Scripts have the same struct in their arrays.
struct Sphere
{
    Vector3f center;
    float radius;
};
static_assert(sizeof(Sphere) == 16);

/// A sphere that only touches the box doesn't meet it.
inline bool IntersectAABBSphere(const AABB& box, const Sphere& sphere)
{
    return sphere.radius * sphere.radius > box.SqrDistance(sphere.center);
}

/// Does the same for a box that was moved. The bits of TransformTypeBits tell what the matrix does besides turning.
/// With a shear, some spheres close to the box count as meeting it.
bool IntersectSphereTransformedBox(const AABB& localBox, const Matrix4x4f& boxToWorld, uint32_t transformType,
                                   const Sphere& sphere);
