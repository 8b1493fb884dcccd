#pragma once

#include "Modules/Physics2D/Solver/SolverMath2D.h"

#include <cstdint>

class BlockAllocator2D;

struct RayCastInput2D
{
    Vector2f p1;
    Vector2f p2;
    float maxFraction; ///< the ray ends at this part of the way from p1 to p2
};

struct RayCastOutput2D
{
    Vector2f normal;
    float fraction;
};

struct MassData2D
{
    float mass = 0;
    Vector2f center = Vector2f::kZero;
    float I = 0; ///< rotational inertia about the shape's origin, not its centre
    float area = 0;
};

/// What a 2D collider consists of: a circle, an edge, a convex polygon, a chain of edges or a capsule.
///
///     PolygonShape2D box;                      // on the stack, until a fixture clones it
///     box.SetAsBox(0.5F, 0.5F);
///     if (box.TestPoint(body.transform, point)) ...
///
/// A shape lies still in its own frame; callers say where that is. Circles and capsules have their true radius.
/// Polygons, edges and chains have a skin around their outline (SolverSettings2D::contactOffset), so that they meet
/// shortly before they overlap; what their radius has beyond it makes them round. Any thread may ask.
class Shape2D
{
public:
    enum Type : int32_t
    {
        kCircle,
        kEdge,
        kPolygon,
        kChain,
        kCapsule,
        kTypeCount
    };

    virtual ~Shape2D() = default;

    /// Makes a copy in the allocator. Destroy frees it.
    virtual Shape2D* Clone(BlockAllocator2D& allocator) const = 0;
    static void Destroy(Shape2D* shape, BlockAllocator2D& allocator);

    /// How many children the shape has: a chain has one for each edge, and all others are their only child.
    virtual int32_t GetChildCount() const { return 1; }

    virtual bool TestPoint(const Transform2D& transform, const Vector2f& worldPoint) const = 0;

    /// Casts a ray against a child. Returns false, and leaves the output as it was, when the ray misses the child or
    /// begins inside it.
    virtual bool RayCast(RayCastOutput2D& output, const RayCastInput2D& input, const Transform2D& transform,
                         int32_t childIndex) const = 0;

    /// The box around a child. Circles and capsules have the same one with and without skin.
    virtual AABB2D ComputeAABB(const Transform2D& transform, int32_t childIndex, bool addSkin) const = 0;

    virtual MassData2D ComputeMass(float density) const = 0;

    /// The radius as scripts know it: without the skin, unless there is nothing else.
    float GetBoundsRadius() const;

    const Type type;
    float radius;

protected:
    Shape2D(Type shapeType, float shapeRadius) : type(shapeType), radius(shapeRadius) {}
    Shape2D(const Shape2D&) = default;
};

Vector2f ClosestPointOnSegment(const Vector2f& point, const Vector2f& a, const Vector2f& b);

/// Whether the point is within `radius` of the segment.
bool TestPointOnSegment(const Vector2f& point, const Vector2f& a, const Vector2f& b, float radius);

/// Casts a ray against a segment that it only hits from its right-hand side, seen from `s1` to `s2`.
bool TestSegment(RayCastOutput2D& output, const RayCastInput2D& input, const Vector2f& s1, const Vector2f& s2);

/// The box around a segment.
AABB2D ComputeSegmentAABB(const Transform2D& transform, const Vector2f& a, const Vector2f& b, float radius);
