#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Vector2f.h"

#include <span>

class PhysicsShapeGroup2D;
class Shape2D;

/// A shape as scripts have it. Its vertices stand in the group.
struct PhysicsShape
{
    /// Known to data and scripts by number.
    enum Type : int32_t
    {
        kCircle = 0,  ///< one vertex: the centre
        kCapsule = 1, ///< two: the centres of its ends
        kPolygon = 2, ///< 3 to 8
        kEdges = 3    ///< at least 2
    };

    static const char* GetTypeString() { return "PhysicsShape"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ShapeType, "m_ShapeType");
        transfer.Transfer(m_Radius, "m_Radius");
        transfer.Transfer(m_VertexStartIndex, "m_VertexStartIndex");
        transfer.Transfer(m_VertexCount, "m_VertexCount");
        transfer.Transfer(m_UseAdjacentStart, "m_UseAdjacentStart");
        transfer.Transfer(m_UseAdjacentEnd, "m_UseAdjacentEnd");
        transfer.Transfer(m_AdjacentStart, "m_AdjacentStart");
        transfer.Transfer(m_AdjacentEnd, "m_AdjacentEnd");
    }

    int32_t m_ShapeType = kCircle;
    float m_Radius = 0; ///< how much polygons and edges are rounded
    int32_t m_VertexStartIndex = 0;
    int32_t m_VertexCount = 0;
    // These tell where the neighbours of edges go on.
    int32_t m_UseAdjacentStart = 0;
    int32_t m_UseAdjacentEnd = 0;
    Vector2f m_AdjacentStart = Vector2f::kZero;
    Vector2f m_AdjacentEnd = Vector2f::kZero;
};
static_assert(sizeof(PhysicsShape) == 40);

/// Some shapes and their vertices, one after the other and without gaps.
class PhysicsShapeGroup2D
{
public:
    PhysicsShapeGroup2D() = default;
    explicit PhysicsShapeGroup2D(MemLabelId label) : m_Shapes(label), m_Vertices(label) {}
    PhysicsShapeGroup2D(std::span<const PhysicsShape> shapes, std::span<const Vector2f> vertices);

    /// Finds the first shape that is invalid, or whose vertices don't follow those before. Returns -1 when all are
    /// well.
    int32_t FindInvalidShape() const;
    /// Finds the first vertex with invalid numbers, or returns -1.
    int32_t FindInvalidVertex() const;
    /// Drops invalid shapes. Vertices that are nowhere go to the origin.
    void CheckConsistency();

    void Clear();
    /// A part of the shapes, as a group of its own. The range must exist.
    PhysicsShapeGroup2D GetRange(int32_t first, int32_t count) const;
    void RemoveRange(int32_t first, int32_t count);
    void Replace(int32_t index, const PhysicsShapeGroup2D& source, int32_t sourceIndex);
    bool HasRange(int32_t first, int32_t count) const
    {
        return first >= 0 && count >= 0 && count <= int32_t(m_Shapes.size()) - first;
    }
    const Vector2f* GetVertices(const PhysicsShape& shape) const
    {
        return m_Vertices.data() + shape.m_VertexStartIndex;
    }

    /// Adds a shape of the solver in the form that scripts know. Single edges are left out.
    void Append(const Shape2D& shape);

    static const char* GetTypeString() { return "PhysicsShapeGroup2D"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Shapes, "m_Shapes");
        transfer.Transfer(m_Vertices, "m_Vertices");
    }

    dynamic_array<PhysicsShape> m_Shapes;
    dynamic_array<Vector2f> m_Vertices;
};
