#pragma once

#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Runtime/Sprites/Polygon2D.h"

#include <span>

class ChainShape2D;

/// A line through at least two points, which other things stand on or bump into.
///
/// Points before the first and behind the last one, where a neighbour's line goes on, keep bodies from catching on the
/// ends.
class EdgeCollider2D final : public Collider2D
{
    DECLARE_NATIVE_CLASS(EdgeCollider2D, Collider2D, 68)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The neighbour's point at one end.
    struct AdjacentPoint
    {
        Vector2f point = Vector2f::kZero;
        bool isUsed = false;
    };

    EdgeCollider2D(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    const Path2D& GetPoints() const { return m_Points; }
    /// Sets the points. Returns false, and changes nothing, for fewer than two.
    bool SetPoints(std::span<const Vector2f> points);
    float GetEdgeRadius() const { return m_EdgeRadius; }
    void SetEdgeRadius(float radius);
    const AdjacentPoint& GetAdjacentStart() const { return m_AdjacentStart; }
    void SetAdjacentStart(const AdjacentPoint& adjacent) { SetAdjacent(m_AdjacentStart, adjacent); }
    const AdjacentPoint& GetAdjacentEnd() const { return m_AdjacentEnd; }
    void SetAdjacentEnd(const AdjacentPoint& adjacent) { SetAdjacent(m_AdjacentEnd, adjacent); }

protected:
    bool PrepareShapes(PreparedShapes2D& shapes, const Matrix4x4f& shapeSpace) override;

private:
    void SetAdjacent(AdjacentPoint& field, const AdjacentPoint& adjacent);
    void ApplyAdjacentPoints(ChainShape2D& chain, const Matrix4x4f& shapeSpace) const;
    void TakeFirstPath(Polygon2D* polygon);

    float m_EdgeRadius = 0;
    Path2D m_Points;
    AdjacentPoint m_AdjacentStart;
    AdjacentPoint m_AdjacentEnd;
};
