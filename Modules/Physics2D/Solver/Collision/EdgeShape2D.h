#pragma once

#include "Modules/Physics2D/Solver/Collision/Shape2D.h"

/// A single segment. Its neighbours in a chain keep others from catching on the vertices between them: what touches a
/// neighbour first is left to that one.
class EdgeShape2D final : public Shape2D
{
public:
    EdgeShape2D();
    EdgeShape2D(const Vector2f& a, const Vector2f& b, float edgeRadius);

    /// Sets an edge without neighbours.
    void Set(const Vector2f& a, const Vector2f& b);

    Shape2D* Clone(BlockAllocator2D& allocator) const override;
    bool TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const override;
    bool RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                 int32_t childIndex) const override;
    AABB2D ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const override;
    MassData2D ComputeMass(float density) const override;

    Vector2f vertex1 = Vector2f::kZero;
    Vector2f vertex2 = Vector2f::kZero;
    Vector2f vertex0 = Vector2f::kZero; ///< the neighbours' other ends
    Vector2f vertex3 = Vector2f::kZero;
    bool hasVertex0 = false;
    bool hasVertex3 = false;
};
