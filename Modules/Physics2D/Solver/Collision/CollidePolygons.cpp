#include "Modules/Physics2D/Solver/Collision/ClipVertex2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/Math/Float4.h"

#include <algorithm>

namespace
{
/// Four points or directions of a polygon, from one on.
struct Four
{
    explicit Four(const Vector2f* vectors)
    {
        const Float4 first = LoadFloat4(&vectors[0].x);
        const Float4 second = LoadFloat4(&vectors[2].x);
        x = Shuffle<0, 2, 4, 6>(first, second);
        y = Shuffle<1, 3, 5, 7>(first, second);
    }

    Float4 x;
    Float4 y;
};

/// The edge of `polygon` that keeps the points farthest away: its normal is the separating axis, when there is one. The
/// first one wins a tie.
struct Separation
{
    Separation(const PolygonShape2D& polygon, const Vector2f* points, int32_t pointCount)
    {
        for (int32_t first = 0; first < polygon.count; first += 4)
        {
            const Four vertices(polygon.vertices + first);
            const Four normals(polygon.normals + first);
            Float4 nearest = Splat(__FLT_MAX__);
            for (int32_t i = 0; i < pointCount; ++i)
            {
                const Float4 distances =
                    normals.x * (points[i].x - vertices.x) + normals.y * (points[i].y - vertices.y);
                nearest = distances < nearest ? distances : nearest;
            }
            const Int4 edges = first + Int4{0, 1, 2, 3};
            nearest = edges < polygon.count ? nearest : Splat(-__FLT_MAX__);
            Float4 farthest = nearest;
            const auto compareWith = [&](Float4 others) { farthest = farthest > others ? farthest : others; };
            compareWith(Swizzle<2, 3, 0, 1>(farthest));
            compareWith(Swizzle<1, 0, 3, 2>(farthest));
            if (farthest[0] > distance)
            {
                distance = farthest[0];
                edge = first + __builtin_ctz(~GetNegativeLanes(nearest - farthest));
            }
        }
    }

    float distance = -__FLT_MAX__;
    int32_t edge = 0;
};

/// The corners of two rounded polygons that are nearest to each other, for when no face meets an edge.
void CollideCorners(Manifold2D& manifold, const ClipVertex2D (&incident)[2], const Vector2f& r1, const Vector2f& r2,
                    const Transform2D& from2To1, float totalRadius, bool flip)
{
    const auto getDistance = [&](const Vector2f& r, int32_t i) { return SqrMagnitude(incident[i].v - r); };
    const float distance1 = std::min(getDistance(r1, 0), getDistance(r1, 1));
    const float distance2 = std::min(getDistance(r2, 0), getDistance(r2, 1));
    if (totalRadius * totalRadius < std::min(distance1, distance2))
        return;
    const Vector2f& on1 = distance2 <= distance1 ? r2 : r1;
    const Vector2f on2 = from2To1.ApplyInverse(incident[getDistance(on1, 0) < getDistance(on1, 1) ? 0 : 1].v);
    manifold.SetSinglePoint(Manifold2D::kCircles, Vector2f::kZero, flip ? on2 : on1, flip ? on1 : on2);
}

template <bool isRounded>
void Collide(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
             const PolygonShape2D& polygonB, const Transform2D& transformB)
{
    manifold.pointCount = 0;
    const float totalRadius = polygonA.radius + polygonB.radius;

    const Transform2D fromBToA = GetRelativeTransform(transformA, transformB);
    Vector2f pointsOfB[kMaxPolygonVertices];
    for (int32_t i = 0; i < polygonB.count; ++i)
        pointsOfB[i] = fromBToA.Apply(polygonB.vertices[i]);
    const Separation separationA(polygonA, pointsOfB, polygonB.count);
    if (separationA.distance > totalRadius)
        return;

    const Transform2D fromAToB = GetRelativeTransform(transformB, transformA);
    Vector2f pointsOfA[kMaxPolygonVertices];
    for (int32_t i = 0; i < polygonA.count; ++i)
        pointsOfA[i] = fromAToB.Apply(polygonA.vertices[i]);
    const Separation separationB(polygonB, pointsOfA, polygonA.count);
    if (separationB.distance > totalRadius)
        return;

    // One polygon's face carries the other one. Without a preference it would change from step to step.
    constexpr float kPreferenceForA = 0.1F * kLinearSlop;
    const bool flip = separationB.distance > separationA.distance + kPreferenceForA;
    const PolygonShape2D& polygon1 = flip ? polygonB : polygonA;
    const PolygonShape2D& polygon2 = flip ? polygonA : polygonB;
    const int32_t edge1 = flip ? separationB.edge : separationA.edge;
    const int32_t nextEdge1 = polygon1.GetNextIndex(edge1);

    // From here on, all is seen from polygon 1.
    const Transform2D& from2To1 = flip ? fromAToB : fromBToA;
    const Vector2f* pointsOf2 = flip ? pointsOfA : pointsOfB;

    const int32_t edge2 =
        FindOppositeEdge(polygon2.normals, polygon2.count, from2To1.rotation.ApplyInverse(polygon1.normals[edge1]));
    const auto makeVertex = [&](int32_t index) -> ClipVertex2D {
        return {pointsOf2[index], {uint8_t(edge1), uint8_t(index), ContactID2D::kFace, ContactID2D::kVertex}};
    };
    const ClipVertex2D incident[2] = {makeVertex(edge2), makeVertex(polygon2.GetNextIndex(edge2))};

    const Vector2f& r1 = polygon1.vertices[edge1];
    const Vector2f& r2 = polygon1.vertices[nextEdge1];
    const Vector2f tangent = ToDirection(r2 - r1);
    const Vector2f normal = RightNormal(tangent);
    const float frontOffset = Dot(normal, r1);
    // Corners may pass each other: boxes on a floor would be caught by the side of its next piece. Those that overlap
    // don't pass, wherever their edges end.
    const auto isPastEnd = [&](const Vector2f& outwards, const Vector2f& end)
    {
        const Vector2f way1 = incident[0].v - end, way2 = incident[1].v - end;
        const Vector2f& nearest = Dot(outwards, way1) < Dot(outwards, way2) ? way1 : way2;
        return Dot(outwards, nearest) > 0 && SqrMagnitude(nearest) > totalRadius * totalRadius;
    };
    const bool isApart = std::max(separationA.distance, separationB.distance) > 0;
    if (!isRounded && isApart && (isPastEnd(-tangent, r1) || isPastEnd(tangent, r2)))
        return;
    const float sideMargin = isRounded ? 0 : totalRadius;

    ClipVertex2D clipped[2] = {incident[0], incident[1]};
    if (ClipSegmentToLine(clipped, -tangent, sideMargin - Dot(tangent, r1), uint8_t(edge1)) &&
        ClipSegmentToLine(clipped, tangent, sideMargin + Dot(tangent, r2), uint8_t(nextEdge1)))
    {
        manifold.type = flip ? Manifold2D::kFaceB : Manifold2D::kFaceA;
        manifold.localNormal = normal;
        manifold.localPoint = 0.5F * (r1 + r2);
        for (const ClipVertex2D& vertex : clipped)
        {
            if (!(Dot(normal, vertex.v) - frontOffset <= totalRadius))
                continue;
            ManifoldPoint2D& point = manifold.points[manifold.pointCount++];
            point.localPoint = from2To1.ApplyInverse(vertex.v);
            point.id = flip ? vertex.id.GetSwapped() : vertex.id;
        }
    }
    if (isRounded && manifold.pointCount == 0)
        CollideCorners(manifold, incident, r1, r2, from2To1, totalRadius, flip);
}
} // namespace

void CollidePolygons(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
                     const PolygonShape2D& polygonB, const Transform2D& transformB)
{
    Collide<false>(manifold, polygonA, transformA, polygonB, transformB);
}

void CollideRoundedPolygons(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
                            const PolygonShape2D& polygonB, const Transform2D& transformB)
{
    Collide<true>(manifold, polygonA, transformA, polygonB, transformB);
}
