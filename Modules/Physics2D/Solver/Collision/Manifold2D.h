#pragma once

#include "Modules/Physics2D/Solver/SolverMath2D.h"

#include <cstdint>

class CircleShape2D;
class EdgeShape2D;
class PolygonShape2D;

/// Names the features of two shapes that make a contact point. It stays the same while the shapes slide a little: so a
/// point is known again in the next step.
struct ContactID2D
{
    enum FeatureType : uint8_t
    {
        kVertex,
        kFace
    };

    constexpr ContactID2D GetSwapped() const { return {indexB, indexA, typeB, typeA}; }
    constexpr bool operator==(const ContactID2D&) const = default;

    uint8_t indexA = 0;
    uint8_t indexB = 0;
    FeatureType typeA = kVertex;
    FeatureType typeB = kVertex;
};

struct ManifoldPoint2D
{
    Vector2f localPoint; ///< see Manifold2D::Type
    float normalImpulse = 0;
    float tangentImpulse = 0;
    ContactID2D id;
};

/// How two shapes touch, in up to two points. It is told in the shapes' own frames, so that it holds while they move a
/// little. The functions below make it: they never allocate, and any thread may call them.
struct Manifold2D
{
    enum Type : int32_t
    {
        kCircles, ///< localPoint lies on shape A, the only point on B; there is no localNormal
        kFaceA,   ///< localPoint and localNormal are a face of shape A, the points lie on B
        kFaceB    ///< as kFaceA, with the shapes the other way round
    };

    void SetSinglePoint(Type manifoldType, const Vector2f& normal, const Vector2f& facePoint, const Vector2f& point,
                        ContactID2D id = {});
    /// The normal in the world, from shape A towards B. There must be a point.
    Vector2f GetNormal(const Transform2D& transformA, const Transform2D& transformB) const;

    ManifoldPoint2D points[2];
    Vector2f localNormal;
    Vector2f localPoint;
    Type type;
    int32_t pointCount = 0;
    float radiusA;
    float radiusB;
};

/// The normal of two circles around these points. Where they coincide, they part sideways.
inline Vector2f GetCirclesNormal(const Vector2f& centerA, const Vector2f& centerB)
{
    const Vector2f way = centerB - centerA;
    return SqrMagnitude(way) > kSolverEpsilon * kSolverEpsilon ? Normalize(way) : Vector2f(1, 0);
}

inline Vector2f Manifold2D::GetNormal(const Transform2D& transformA, const Transform2D& transformB) const
{
    if (type == kFaceA)
        return transformA.rotation.Apply(localNormal);
    if (type == kFaceB)
        return -transformB.rotation.Apply(localNormal);
    return GetCirclesNormal(transformA.Apply(localPoint), transformB.Apply(points[0].localPoint));
}

/// A manifold in the world.
struct WorldManifold2D
{
    /// Computes the points from a manifold. Nothing happens for one without points.
    void Initialize(const Manifold2D& manifold, const Transform2D& transformA, float radiusA,
                    const Transform2D& transformB, float radiusB);

    Vector2f normal; ///< from shape A towards B
    Vector2f points[2];
    float separations[2]; ///< below 0 where the shapes overlap
};

// Each of these finds how two shapes touch. The manifold has no points when they are apart. Its impulses and radii stay
// as they are.

void CollideCircles(Manifold2D& manifold, const CircleShape2D& circleA, const Transform2D& transformA,
                    const CircleShape2D& circleB, const Transform2D& transformB);
void CollidePolygonAndCircle(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
                             const CircleShape2D& circleB, const Transform2D& transformB);
void CollideEdgeAndCircle(Manifold2D& manifold, const EdgeShape2D& edgeA, const Transform2D& transformA,
                          const CircleShape2D& circleB, const Transform2D& transformB);
void CollideEdgeAndPolygon(Manifold2D& manifold, const EdgeShape2D& edgeA, const Transform2D& transformA,
                           const PolygonShape2D& polygonB, const Transform2D& transformB);

/// Finds the contact of polygons that have nothing but their skin.
void CollidePolygons(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
                     const PolygonShape2D& polygonB, const Transform2D& transformB);

/// Finds the contact of polygons of any radius. They may also be segments.
void CollideRoundedPolygons(Manifold2D& manifold, const PolygonShape2D& polygonA, const Transform2D& transformA,
                            const PolygonShape2D& polygonB, const Transform2D& transformB);
