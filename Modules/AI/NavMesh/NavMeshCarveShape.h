#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

/// The shapes of obstacles. Data and scripts know the numbers.
enum NavMeshObstacleShape : uint32_t
{
    kObstacleShapeCapsule = 0,
    kObstacleShapeBox = 1
};

/// An obstacle in the world: a turned box or capsule. A capsule stands along the y axis; its radius is the larger of
/// the extents x and z, and y is half its height.
struct NavMeshCarveShape
{
    NavMeshObstacleShape m_Shape = kObstacleShapeCapsule;
    Vector3f m_Center = Vector3f::kZero;
    Vector3f m_Extents = Vector3f::kZero;
    Vector3f m_XAxis = Vector3f::kXAxis;
    Vector3f m_YAxis = Vector3f::kYAxis;
    Vector3f m_ZAxis = Vector3f::kZAxis;
    MinMaxAABB m_Bounds;
};

// Shapes seen from above, and what a slab between two heights cuts out of them. A Vector2f is x and z of a point. Hulls
// run clockwise, x to the right and z up, and don't repeat their first point. Any thread.

// Half the size of the box around a shape.
Vector3f CalcCapsuleWorldExtents(const Vector3f& extents, const Vector3f& yAxis);
Vector3f CalcBoxWorldExtents(const Vector3f& extents, const Vector3f& xAxis, const Vector3f& yAxis,
                             const Vector3f& zAxis);

/// Finds the corners of a box. x changes from each corner to the next, y after two, z after four.
void CalcBoxCorners(Vector3f (&corners)[8], const Vector3f& center, const Vector3f& extents, const Vector3f& xAxis,
                    const Vector3f& yAxis, const Vector3f& zAxis);

bool ComparePoints2D(const Vector2f& a, const Vector2f& b);
/// Finds the hull of some points, without those that lie on an edge. Changes the order of the points.
void ConvexHull2D(dynamic_array<Vector2f>& hull, dynamic_array<Vector2f>& points);
/// Takes out points that lie hardly beside the line between their neighbours.
void SimplifyHull2D(dynamic_array<Vector2f>& hull, float tolerance);

void CollectBoxSlabPoints(dynamic_array<Vector2f>& points, const Vector3f (&corners)[8], float minY, float maxY);

struct Segment2D
{
    Vector2f start, end;
};
/// Finds the hull of the box in the slab, and its edges moved outwards by a radius. Both are empty when the box isn't
/// there.
int CalcBoxSlabSegments(dynamic_array<Segment2D>& segments, dynamic_array<Vector2f>& hull, const Vector3f (&corners)[8],
                        float minY, float maxY, float radius);

// Whether a circle touches the shape, and how far it would have to move to leave it.
bool HullPointPenetration(float& depth, const dynamic_array<Vector2f>& hull, const Vector2f& point, float radius);
bool BoxSlabPenetration(float& depth, const Vector3f (&corners)[8], const Vector3f& point, float radius, float minY,
                        float maxY);
bool CapsuleSlabPenetration(float& depth, const Vector3f& center, const Vector3f& extents, const Vector3f& yAxis,
                            const Vector3f& point, float radius, float minY, float maxY);

/// Finds the section of a capsule in the slab: a circle (1: the first point and the radius), or a circle along a
/// segment (2). Returns 0 when it isn't there.
int CalcCapsuleSlab(Vector2f (&points)[2], float& sectionRadius, const Vector3f& center, const Vector3f& extents,
                    const Vector3f& yAxis, float minY, float maxY);

/// The hole that an obstacle cuts out of a tile: all points inside every plane, with n . p + d <= 0, around the tile's
/// middle.
struct CarveHull
{
    dynamic_array<Vector4f> planes{kMemTempAlloc};
    MinMaxAABB bounds;
};

/// Finds the corners of a shape in the tile's space, around the tile's middle. There are none for unknown shapes.
void CalcCarveShapePoints(dynamic_array<Vector3f>& points, const NavMeshCarveShape& shape, const Vector3f& tileCenter);

/// Makes the hole for a shape: its outline, wider by the agent's radius and down by its height. Returns false when
/// nothing is left of it.
bool BuildCarveHull(CarveHull& hull, const NavMeshCarveShape& shape, const Vector3f& tileCenter,
                    const dynamic_array<Vector3f>& points, float agentHeight, float agentRadius);
