#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

class Collider2D;
class Rigidbody2D;

/// How far two colliders are from each other. Scripts get it as it is.
struct ColliderDistance2D
{
    Vector2f pointA = Vector2f::kZero; ///< the nearest points of their surfaces
    Vector2f pointB = Vector2f::kZero;
    Vector2f normal = Vector2f::kZero; ///< from B's point to A's
    float distance = 0;                ///< negative when they overlap
    int32_t isValid = 0;               ///< 0 when one of them has no shapes
};
static_assert(sizeof(ColliderDistance2D) == 32);

// Only the main thread may call these.

ColliderDistance2D MeasureDistance(const Collider2D& a, const Collider2D& b);

// These find the point of a collider, or of a body's colliders, that is closest to the given one. It is that point
// itself when it lies within them, or when there are no shapes.
Vector2f FindClosestPoint(const Vector2f& point, const Collider2D& collider);
Vector2f FindClosestPoint(const Vector2f& point, const Rigidbody2D& body);
