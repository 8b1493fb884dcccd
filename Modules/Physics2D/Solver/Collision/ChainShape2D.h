#pragma once

#include "Modules/Physics2D/Solver/Collision/Shape2D.h"
#include "Runtime/Core/DynamicArray.h"

class EdgeShape2D;

/// Edges in a row, open or closed. Each is a child of its own, which knows its neighbours.
class ChainShape2D final : public Shape2D
{
public:
    ChainShape2D();

    /// Makes a closed chain. Its first point is stored again as the last one. Fewer than 3 points change nothing.
    void CreateLoop(const Vector2f* points, int32_t count);
    /// Makes an open chain of at least 2 points.
    void CreateChain(const Vector2f* points, int32_t count);
    /// These set the neighbours of the first and the last edge of an open chain.
    void SetPrevVertex(const Vector2f& vertex);
    void SetNextVertex(const Vector2f& vertex);

    /// The edge with this index. It has those neighbours that don't fold back over it.
    EdgeShape2D GetChildEdge(int32_t index) const;

    Shape2D* Clone(BlockAllocator2D& allocator) const override;
    int32_t GetChildCount() const override { return vertices.empty() ? 0 : GetVertexCount() - 1; }
    /// Whether the point is inside. The skin doesn't count: without rounding, only the segments themselves are inside.
    bool TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const override;
    bool RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                 int32_t childIndex) const override;
    AABB2D ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const override;
    MassData2D ComputeMass(float density) const override;

    int32_t GetVertexCount() const { return int32_t(vertices.size()); }

    dynamic_array<Vector2f> vertices;
    Vector2f prevVertex = Vector2f::kZero;
    Vector2f nextVertex = Vector2f::kZero;
    bool hasPrevVertex = false;
    bool hasNextVertex = false;
};
