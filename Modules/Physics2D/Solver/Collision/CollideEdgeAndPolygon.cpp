#include "Modules/Physics2D/Solver/Collision/ClipVertex2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"

#include <algorithm>

namespace
{
/// A polygon against an edge of a chain. The neighbours of the edge limit the directions in which it may push: so the
/// polygon slides over the vertex between two edges.
class EdgePolygonCollider2D
{
public:
    EdgePolygonCollider2D(const EdgeShape2D& edge, const Transform2D& transformA, const PolygonShape2D& polygon,
                          const Transform2D& transformB)
        : m_Polygon(polygon)
        , m_FromBToA(GetRelativeTransform(transformA, transformB))
        , m_V1(edge.vertex1)
        , m_V2(edge.vertex2)
        , m_Radius(polygon.radius + edge.radius)
    {
        for (int32_t i = 0; i < polygon.count; ++i)
        {
            m_Vertices[i] = m_FromBToA.Apply(polygon.vertices[i]);
            m_Normals[i] = m_FromBToA.rotation.Apply(polygon.normals[i]);
        }
        ChooseSide(edge);
    }

    void Collide(Manifold2D& manifold) const;

private:
    struct Axis
    {
        int32_t index;
        float separation;
    };

    /// The face that pushes, and the edge of the other shape that meets it.
    struct Face
    {
        Vector2f begin, end, normal;
        uint8_t beginIndex, endIndex;
        ClipVertex2D incident[2];
    };

    void ChooseSide(const EdgeShape2D& edge);
    Axis GetEdgeSeparation() const;
    Axis GetPolygonSeparation() const;
    Face GetFaceOfEdge() const;
    Face GetFaceOfPolygon(int32_t index) const;
    bool IsWithinLimits(const Vector2f& normal) const;

    const PolygonShape2D& m_Polygon;
    const Transform2D m_FromBToA;
    const Vector2f m_V1;
    const Vector2f m_V2;
    const float m_Radius;

    // The polygon, seen from the edge.
    Vector2f m_Vertices[kMaxPolygonVertices];
    Vector2f m_Normals[kMaxPolygonVertices];

    bool m_IsFront;
    Vector2f m_Normal; ///< of the side on which the polygon is
    Vector2f m_LowerLimit;
    Vector2f m_UpperLimit;
};

void EdgePolygonCollider2D::ChooseSide(const EdgeShape2D& edge)
{
    const Vector2f centroid = m_FromBToA.Apply(m_Polygon.centroid);
    const Vector2f edge1 = ToDirection(m_V2 - m_V1);
    const Vector2f N = RightNormal(edge1);
    const bool isInFront1 = Dot(N, centroid - m_V1) >= 0;

    // A missing neighbour counts as one that folds back. Convex: the surface bends away from the front.
    Vector2f normal0 = N, normal2 = N;
    bool isConvex1 = false, isConvex2 = false;
    bool isInFront0 = false, isInFront2 = false;
    if (edge.hasVertex0)
    {
        const Vector2f edge0 = ToDirection(m_V1 - edge.vertex0);
        normal0 = RightNormal(edge0);
        isConvex1 = Cross(edge0, edge1) >= 0;
        isInFront0 = Dot(normal0, centroid - edge.vertex0) >= 0;
    }
    if (edge.hasVertex3)
    {
        const Vector2f edge2 = ToDirection(edge.vertex3 - m_V2);
        normal2 = RightNormal(edge2);
        isConvex2 = Cross(edge1, edge2) > 0;
        isInFront2 = Dot(normal2, centroid - m_V2) >= 0;
    }

    const auto choose = [&](bool isFront, const Vector2f& frontLower, const Vector2f& frontUpper,
                            const Vector2f& backLower, const Vector2f& backUpper)
    {
        m_IsFront = isFront;
        m_Normal = isFront ? N : -N;
        m_LowerLimit = isFront ? frontLower : backLower;
        m_UpperLimit = isFront ? frontUpper : backUpper;
    };
    if (edge.hasVertex0 && edge.hasVertex3)
    {
        if (isConvex1 && isConvex2)
            choose(isInFront0 || isInFront1 || isInFront2, normal0, normal2, -N, -N);
        else if (isConvex1)
            choose(isInFront0 || (isInFront1 && isInFront2), normal0, N, -normal2, -N);
        else if (isConvex2)
            choose(isInFront2 || (isInFront0 && isInFront1), N, normal2, -N, -normal0);
        else
            choose(isInFront0 && isInFront1 && isInFront2, N, N, -normal2, -normal0);
    }
    else if (edge.hasVertex0)
    {
        if (isConvex1)
            choose(isInFront0 || isInFront1, normal0, -N, N, -N);
        else
            choose(isInFront0 && isInFront1, N, -N, N, -normal0);
    }
    else if (edge.hasVertex3)
    {
        if (isConvex2)
            choose(isInFront1 || isInFront2, -N, normal2, -N, N);
        else
            choose(isInFront1 && isInFront2, -N, N, -normal2, N);
    }
    else
    {
        choose(isInFront1, -N, -N, N, N);
    }
}

EdgePolygonCollider2D::Axis EdgePolygonCollider2D::GetEdgeSeparation() const
{
    Axis axis = {m_IsFront ? 0 : 1, __FLT_MAX__};
    for (int32_t i = 0; i < m_Polygon.count; ++i)
        axis.separation = std::min(axis.separation, Dot(m_Normal, m_Vertices[i] - m_V1));
    return axis;
}

bool EdgePolygonCollider2D::IsWithinLimits(const Vector2f& normal) const
{
    const Vector2f along(-m_Normal.y, m_Normal.x);
    const Vector2f& limit = Dot(normal, along) >= 0 ? m_UpperLimit : m_LowerLimit;
    return !(Dot(normal - limit, m_Normal) < -kAngularSlop);
}

/// Index -1 when no side of the polygon may be pushed. An axis beyond the radius keeps the shapes apart, whatever the
/// limits.
EdgePolygonCollider2D::Axis EdgePolygonCollider2D::GetPolygonSeparation() const
{
    Axis axis = {-1, -__FLT_MAX__};
    for (int32_t i = 0; i < m_Polygon.count; ++i)
    {
        const Vector2f normal = -m_Normals[i];
        const float separation = std::min(Dot(normal, m_Vertices[i] - m_V1), Dot(normal, m_Vertices[i] - m_V2));
        if (separation > m_Radius)
            return {i, separation};
        if (separation > axis.separation && IsWithinLimits(normal))
            axis = {i, separation};
    }
    return axis;
}

EdgePolygonCollider2D::Face EdgePolygonCollider2D::GetFaceOfEdge() const
{
    const int32_t incident = FindOppositeEdge(m_Normals, m_Polygon.count, m_Normal);
    const int32_t next = m_Polygon.GetNextIndex(incident);
    const auto makeVertex = [this](int32_t index) -> ClipVertex2D {
        return {m_Vertices[index], {0, uint8_t(index), ContactID2D::kFace, ContactID2D::kVertex}};
    };
    return {.begin = m_IsFront ? m_V1 : m_V2,
            .end = m_IsFront ? m_V2 : m_V1,
            .normal = m_Normal,
            .beginIndex = uint8_t(m_IsFront ? 0 : 1),
            .endIndex = uint8_t(m_IsFront ? 1 : 0),
            .incident = {makeVertex(incident), makeVertex(next)}};
}

EdgePolygonCollider2D::Face EdgePolygonCollider2D::GetFaceOfPolygon(int32_t index) const
{
    const int32_t next = m_Polygon.GetNextIndex(index);
    return {.begin = m_Vertices[index],
            .end = m_Vertices[next],
            .normal = m_Normals[index],
            .beginIndex = uint8_t(index),
            .endIndex = uint8_t(next),
            .incident = {{m_V1, {0, uint8_t(index), ContactID2D::kVertex, ContactID2D::kFace}},
                         {m_V2, {1, uint8_t(index), ContactID2D::kVertex, ContactID2D::kFace}}}};
}

void EdgePolygonCollider2D::Collide(Manifold2D& manifold) const
{
    manifold.pointCount = 0;
    const Axis edgeAxis = GetEdgeSeparation();
    if (edgeAxis.separation > m_Radius)
        return;
    const Axis polygonAxis = GetPolygonSeparation();
    if (polygonAxis.index >= 0 && polygonAxis.separation > m_Radius)
        return;

    // The edge is preferred, so that the manifold doesn't change from step to step.
    const bool isFaceOfEdge = polygonAxis.index < 0 || !(polygonAxis.separation > 0.98F * edgeAxis.separation + 0.001F);
    Face face = isFaceOfEdge ? GetFaceOfEdge() : GetFaceOfPolygon(polygonAxis.index);
    const Vector2f& normal = face.normal;
    auto& clipped = face.incident;

    const Vector2f sideNormal = RightNormal(normal);
    if (!ClipSegmentToLine(clipped, sideNormal, Dot(sideNormal, face.begin), face.beginIndex) ||
        !ClipSegmentToLine(clipped, -sideNormal, -Dot(sideNormal, face.end), face.endIndex))
        return;

    manifold.type = isFaceOfEdge ? Manifold2D::kFaceA : Manifold2D::kFaceB;
    manifold.localNormal = isFaceOfEdge ? normal : m_Polygon.normals[polygonAxis.index];
    manifold.localPoint = isFaceOfEdge ? face.begin : m_Polygon.vertices[polygonAxis.index];
    for (const ClipVertex2D& vertex : clipped)
    {
        if (!(Dot(normal, vertex.v - face.begin) <= m_Radius))
            continue;
        ManifoldPoint2D& point = manifold.points[manifold.pointCount++];
        point.localPoint = isFaceOfEdge ? m_FromBToA.ApplyInverse(vertex.v) : vertex.v;
        point.id = isFaceOfEdge ? vertex.id : vertex.id.GetSwapped();
    }
}
} // namespace

void CollideEdgeAndPolygon(Manifold2D& manifold, const EdgeShape2D& edgeA, const Transform2D& transformA,
                           const PolygonShape2D& polygonB, const Transform2D& transformB)
{
    EdgePolygonCollider2D(edgeA, transformA, polygonB, transformB).Collide(manifold);
}
