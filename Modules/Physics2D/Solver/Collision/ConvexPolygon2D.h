#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

/// How many vertices a PolygonShape2D may have.
constexpr int32_t kMaxPolygonVertices = 8;

/// Polygon points that are closer than 0.0025 count as one.
constexpr float kPolygonWeldDistanceSquared = 6.25e-06F;

/// Finds the convex outline around the points, counter-clockwise, from the rightmost (then lowest) on. Points on its
/// edges are left out. Returns how many vertices there are, or 0 when there are more than `capacity`, as happens also
/// when rounding keeps the outline from closing.
int32_t WrapConvexHull2D(const Vector2f* points, int32_t count, Vector2f* hull, int32_t capacity);

/// Keeps each point that is apart from all kept before it. Returns how many there are.
int32_t WeldPoints2D(const Vector2f* points, int32_t count, float weldDistanceSquared, Vector2f* welded);

/// Whether a PolygonShape2D can be made of these points, which has an area worth the name.
bool IsValidConvexPolygon(const Vector2f* points, int32_t count,
                          float weldDistanceSquared = kPolygonWeldDistanceSquared);
