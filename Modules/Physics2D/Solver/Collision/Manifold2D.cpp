#include "Modules/Physics2D/Solver/Collision/Manifold2D.h"

#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"

void Manifold2D::SetSinglePoint(Type manifoldType, const Vector2f& normal, const Vector2f& facePoint,
                                const Vector2f& point, ContactID2D id)
{
    type = manifoldType;
    localNormal = normal;
    localPoint = facePoint;
    pointCount = 1;
    points[0].localPoint = point;
    points[0].id = id;
}

void WorldManifold2D::Initialize(const Manifold2D& manifold, const Transform2D& transformA, float radiusA,
                                 const Transform2D& transformB, float radiusB)
{
    if (manifold.pointCount == 0)
        return;
    normal = manifold.GetNormal(transformA, transformB);
    if (manifold.type == Manifold2D::kCircles)
    {
        const Vector2f cA = transformA.Apply(manifold.localPoint) + radiusA * normal;
        const Vector2f cB = transformB.Apply(manifold.points[0].localPoint) - radiusB * normal;
        points[0] = 0.5F * (cA + cB);
        separations[0] = Dot(cB - cA, normal);
        return;
    }

    const bool isFaceA = manifold.type == Manifold2D::kFaceA;
    const Transform2D& faceTransform = isFaceA ? transformA : transformB;
    const Transform2D& pointTransform = isFaceA ? transformB : transformA;
    const float faceRadius = isFaceA ? radiusA : radiusB;
    const float pointRadius = isFaceA ? radiusB : radiusA;
    const Vector2f faceNormal = isFaceA ? normal : -normal;
    const Vector2f planePoint = faceTransform.Apply(manifold.localPoint);
    for (int32_t i = 0; i < manifold.pointCount; ++i)
    {
        const Vector2f clipPoint = pointTransform.Apply(manifold.points[i].localPoint);
        const Vector2f onFace = clipPoint + (faceRadius - Dot(clipPoint - planePoint, faceNormal)) * faceNormal;
        const Vector2f onOther = clipPoint - pointRadius * faceNormal;
        points[i] = 0.5F * (onFace + onOther);
        separations[i] = Dot(onOther - onFace, faceNormal);
    }
}

void CollideCircles(Manifold2D& manifold, const CircleShape2D& circleA, const Transform2D& transformA,
                    const CircleShape2D& circleB, const Transform2D& transformB)
{
    manifold.pointCount = 0;
    const float radius = circleA.radius + circleB.radius;
    if (SqrMagnitude(transformB.Apply(circleB.center) - transformA.Apply(circleA.center)) > radius * radius)
        return;
    manifold.SetSinglePoint(Manifold2D::kCircles, Vector2f::kZero, circleA.center, circleB.center);
}

void CollidePolygonAndCircle(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
                             const CircleShape2D& circleB, const Transform2D& transformB)
{
    manifold.pointCount = 0;
    const Vector2f c = transformA.ApplyInverse(transformB.Apply(circleB.center));
    const float radius = polygonA.radius + circleB.radius;
    int32_t face = 0;
    float separation = -__FLT_MAX__;
    for (int32_t i = 0; i < polygonA.count; ++i)
    {
        const float s = Dot(polygonA.normals[i], c - polygonA.vertices[i]);
        if (s > radius)
            return;
        if (s > separation)
        {
            separation = s;
            face = i;
        }
    }

    const Vector2f w1 = polygonA.vertices[face];
    const Vector2f w2 = polygonA.vertices[polygonA.GetNextIndex(face)];
    Vector2f normal = polygonA.normals[face];
    Vector2f facePoint = 0.5F * (w1 + w2);
    if (separation >= kSolverEpsilon) // the centre is outside
    {
        const bool isBeforeFace = Dot(c - w1, w2 - w1) <= 0;
        if (isBeforeFace || Dot(c - w2, w1 - w2) <= 0)
        {
            facePoint = isBeforeFace ? w1 : w2;
            if (SqrMagnitude(c - facePoint) > radius * radius)
                return;
            normal = ToDirection(c - facePoint);
        }
        else if (Dot(c - facePoint, normal) > radius)
        {
            return;
        }
    }
    manifold.SetSinglePoint(Manifold2D::kFaceA, normal, facePoint, circleB.center);
}

void CollideEdgeAndCircle(Manifold2D& manifold, const EdgeShape2D& edgeA, const Transform2D& transformA,
                          const CircleShape2D& circleB, const Transform2D& transformB)
{
    manifold.pointCount = 0;
    const Vector2f Q = transformA.ApplyInverse(transformB.Apply(circleB.center));
    const Vector2f A = edgeA.vertex1, B = edgeA.vertex2;
    const Vector2f e = B - A;
    const float u = Dot(e, B - Q);
    const float v = Dot(e, Q - A);
    const float radius = edgeA.radius + circleB.radius;
    if (v <= 0 || u <= 0)
    {
        const bool isAtA = v <= 0;
        const Vector2f& end = isAtA ? A : B;
        if (SqrMagnitude(Q - end) > radius * radius)
            return;
        // Beside the neighbour, the circle is the neighbour's.
        if (isAtA ? edgeA.hasVertex0 && Dot(A - edgeA.vertex0, A - Q) > 0
                  : edgeA.hasVertex3 && Dot(edgeA.vertex3 - B, Q - B) > 0)
            return;
        manifold.SetSinglePoint(Manifold2D::kCircles, Vector2f::kZero, end, circleB.center,
                                {.indexA = uint8_t(isAtA ? 0 : 1)});
        return;
    }
    const Vector2f P = (u * A + v * B) / SqrMagnitude(e);
    if (SqrMagnitude(Q - P) > radius * radius)
        return;
    Vector2f normal = ToDirection(Vector2f(-e.y, e.x));
    if (Dot(normal, Q - A) < 0)
        normal = -normal;
    manifold.SetSinglePoint(Manifold2D::kFaceA, normal, A, circleB.center, {.typeA = ContactID2D::kFace});
}
