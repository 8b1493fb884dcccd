#pragma once

#include "Modules/Physics2D/Solver/Collision/ConvexPolygon2D.h"
#include "Modules/Physics2D/Solver/Collision/Shape2D.h"

/// A convex polygon: its vertices stand counter-clockwise, and normal i points out of the edge from vertex i to the
/// next.
///
/// With two vertices it is a segment, in which form contacts see capsules and the edges of chains.
class PolygonShape2D final : public Shape2D
{
public:
    PolygonShape2D();

    /// Makes the convex outline of the first 8 points, in any order. It is a box of 2 by 2 when they enclose nothing.
    void Set(const Vector2f* points, int32_t pointCount);
    void SetAsBox(float halfWidth, float halfHeight);
    void SetAsBox(float halfWidth, float halfHeight, const Vector2f& center, float angle);
    void SetAsSegment(const Vector2f& a, const Vector2f& b);

    int32_t GetNextIndex(int32_t index) const { return index + 1 < count ? index + 1 : 0; }

    Shape2D* Clone(BlockAllocator2D& allocator) const override;
    bool TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const override;
    bool RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                 int32_t childIndex) const override;
    AABB2D ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const override;
    MassData2D ComputeMass(float density) const override;

    int32_t count = 0;
    Vector2f centroid = Vector2f::kZero;
    Vector2f vertices[kMaxPolygonVertices];
    Vector2f normals[kMaxPolygonVertices];

private:
    void RemoveCollinearVertices();
    void ComputeNormals();
    void ComputeCentroid();
    Vector2f GetAverageVertex() const;
};
