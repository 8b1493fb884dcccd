/*
 * Makes contacts for pairs of fixtures and computes where two fixtures touch. A table, indexed by
 * the types of both shapes, holds a function that builds the matching contact class and tells
 * whether the fixtures must change places first, so an unlike pair needs one class instead of two.
 * Create builds such a contact in memory of the block allocator, while FindContactPoints builds
 * one on the stack for a single query. The contact classes differ in Evaluate, which casts both
 * shapes and hands them to a collision routine. Destroy gives back the memory that Create took.
 */
#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/CapsuleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/ChainShape2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Modules/Physics2D/Solver/Collision/EdgeShape2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

// A contact class for each pair of shapes that can touch. Round shapes appear as segments with a radius.

namespace
{
/// A segment as a polygon of two vertices.
PolygonShape2D MakeSegment(const Vector2f& a, const Vector2f& b, float radius)
{
    PolygonShape2D segment;
    segment.SetAsSegment(a, b);
    segment.radius = radius;
    return segment;
}
PolygonShape2D MakeSegment(const CapsuleShape2D& capsule)
{
    return MakeSegment(capsule.vertex1, capsule.vertex2, capsule.radius);
}
PolygonShape2D MakeSegment(const EdgeShape2D& edge)
{
    return MakeSegment(edge.vertex1, edge.vertex2, edge.radius);
}
// Child i runs from vertex i to vertex i + 1, so a chain of 10 vertices has 8 as its last valid
// index here.
PolygonShape2D MakeSegment(const ChainShape2D& chain, int32_t childIndex)
{
    return MakeSegment(chain.vertices[childIndex], chain.vertices[childIndex + 1], chain.radius);
}

// Gives the contact classes typed access to their shapes. The casts are unchecked: they hold
// because the table puts each fixture on the side whose type the class names. A class derived from
// this must keep the size of PhysicsContact2D, which MakeRegister asserts.
template <class ShapeA, class ShapeB>
struct ShapeContact : PhysicsContact2D
{
    ShapeContact(PhysicsFixture2D& a, int32_t indexA, PhysicsFixture2D& b, int32_t indexB)
        : PhysicsContact2D(a, indexA, b, indexB)
    {
    }

    const ShapeA& GetA() const { return static_cast<const ShapeA&>(*fixtureA->shape); }
    const ShapeB& GetB() const { return static_cast<const ShapeB&>(*fixtureB->shape); }
    // One radius above the contact offset is enough to make this false. With an offset of 0.01,
    // radii of 0.01 and 0.01 count as sharp, while 0.01 and 0.2 need the rounded routine.
    bool AreSharp() const
    {
        const float skin = g_SolverSettings2D.contactOffset;
        return fixtureA->shape->radius <= skin && fixtureB->shape->radius <= skin;
    }
};

struct CircleCircleContact2D final : ShapeContact<CircleShape2D, CircleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        CollideCircles(result, GetA(), transformA, GetB(), transformB);
    }
};

struct PolygonCircleContact2D final : ShapeContact<PolygonShape2D, CircleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        CollidePolygonAndCircle(result, GetA(), transformA, GetB(), transformB);
    }
};

struct PolygonPolygonContact2D final : ShapeContact<PolygonShape2D, PolygonShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        // Decided anew at each call, so a changed radius or contact offset counts from the next
        // evaluation on.
        if (AreSharp())
            CollidePolygons(result, GetA(), transformA, GetB(), transformB);
        else
            CollideRoundedPolygons(result, GetA(), transformA, GetB(), transformB);
    }
};

struct EdgeCircleContact2D final : ShapeContact<EdgeShape2D, CircleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        CollideEdgeAndCircle(result, GetA(), transformA, GetB(), transformB);
    }
};

struct EdgePolygonContact2D final : ShapeContact<EdgeShape2D, PolygonShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        // The rounded routine gets polygons on both sides, so the edge goes in as a segment.
        // MakeSegment carries over its two ends and its radius, nothing else.
        if (AreSharp())
            CollideEdgeAndPolygon(result, GetA(), transformA, GetB(), transformB);
        else
            CollideRoundedPolygons(result, MakeSegment(GetA()), transformA, GetB(), transformB);
    }
};

struct ChainCircleContact2D final : ShapeContact<ChainShape2D, CircleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        // The contact covers one child of the chain. A circle that touches two neighbouring
        // segments needs a contact for each.
        CollideEdgeAndCircle(result, GetA().GetChildEdge(childIndexA), transformA, GetB(), transformB);
    }
};

struct ChainPolygonContact2D final : ShapeContact<ChainShape2D, PolygonShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        // Both ways use the same child index: the sharp one asks the chain for an edge, the
        // rounded one builds a segment from the child's two vertices.
        if (AreSharp())
            CollideEdgeAndPolygon(result, GetA().GetChildEdge(childIndexA), transformA, GetB(), transformB);
        else
            CollideRoundedPolygons(result, MakeSegment(GetA(), childIndexA), transformA, GetB(), transformB);
    }
};

struct CapsuleCircleContact2D final : ShapeContact<CapsuleShape2D, CircleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        // A capsule is its axis with a radius, so an edge with that radius can stand in for it.
        // The edge is built for each call and lives until the routine returns.
        const EdgeShape2D axis(GetA().vertex1, GetA().vertex2, GetA().radius);
        CollideEdgeAndCircle(result, axis, transformA, GetB(), transformB);
    }
};

struct PolygonCapsuleContact2D final : ShapeContact<PolygonShape2D, CapsuleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        // There is no test for sharpness: a capsule takes the rounded way whatever its radius is.
        CollideRoundedPolygons(result, GetA(), transformA, MakeSegment(GetB()), transformB);
    }
};

struct CapsuleCapsuleContact2D final : ShapeContact<CapsuleShape2D, CapsuleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        CollideRoundedPolygons(result, MakeSegment(GetA()), transformA, MakeSegment(GetB()), transformB);
    }
};

struct ChainCapsuleContact2D final : ShapeContact<ChainShape2D, CapsuleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        CollideRoundedPolygons(result, MakeSegment(GetA(), childIndexA), transformA, MakeSegment(GetB()), transformB);
    }
};

struct EdgeCapsuleContact2D final : ShapeContact<EdgeShape2D, CapsuleShape2D>
{
    using ShapeContact::ShapeContact;
    void Evaluate(Manifold2D& result, const Transform2D& transformA, const Transform2D& transformB) const override
    {
        CollideRoundedPolygons(result, MakeSegment(GetA()), transformA, MakeSegment(GetB()), transformB);
    }
};

/// How to make a contact of two kinds of shape.
struct ContactRegister2D
{
    // Null for pairs that make no contact. The memory must have the size and alignment of a
    // PhysicsContact2D and last as long as the contact is used.
    PhysicsContact2D* (*create)(void* memory, PhysicsFixture2D& a, int32_t indexA, PhysicsFixture2D& b,
                                int32_t indexB) = nullptr;
    bool isPrimary = true; ///< the first kind is fixture A's
};

// The lambda captures nothing, so it converts to a plain function pointer and the whole table can
// be a compile-time constant. It constructs the contact in the memory it is given and allocates
// nothing.
template <class Contact>
constexpr ContactRegister2D MakeRegister(bool isPrimary)
{
    static_assert(sizeof(Contact) == sizeof(PhysicsContact2D)); // contacts are freed without knowing their class
    return {[](void* memory, PhysicsFixture2D& a, int32_t indexA, PhysicsFixture2D& b,
               int32_t indexB) -> PhysicsContact2D* { return new (memory) Contact(a, indexA, b, indexB); },
            isPrimary};
}
template <class Contact>
constexpr ContactRegister2D kInOrder = MakeRegister<Contact>(true);
// For the mirrored cell of a pair: the class is the same, but the caller has to pass its fixture B
// first. With a circle as A and a polygon as B, the cell holds kSwapped<PolygonCircleContact2D>,
// and the polygon becomes fixture A of the contact.
template <class Contact>
constexpr ContactRegister2D kSwapped = MakeRegister<Contact>(false);
// Its create stays null. It stands where edges and chains meet each other or their own kind.
constexpr ContactRegister2D kNever;

// By the kinds of both shapes, in the order of Shape2D::Type.
constexpr ContactRegister2D kRegisters[Shape2D::kTypeCount][Shape2D::kTypeCount] = {
    {kInOrder<CircleCircleContact2D>, kSwapped<EdgeCircleContact2D>, kSwapped<PolygonCircleContact2D>,
     kSwapped<ChainCircleContact2D>, kSwapped<CapsuleCircleContact2D>},
    {kInOrder<EdgeCircleContact2D>, kNever, kInOrder<EdgePolygonContact2D>, kNever, kInOrder<EdgeCapsuleContact2D>},
    {kInOrder<PolygonCircleContact2D>, kSwapped<EdgePolygonContact2D>, kInOrder<PolygonPolygonContact2D>,
     kSwapped<ChainPolygonContact2D>, kInOrder<PolygonCapsuleContact2D>},
    {kInOrder<ChainCircleContact2D>, kNever, kInOrder<ChainPolygonContact2D>, kNever, kInOrder<ChainCapsuleContact2D>},
    {kInOrder<CapsuleCircleContact2D>, kSwapped<EdgeCapsuleContact2D>, kSwapped<PolygonCapsuleContact2D>,
     kSwapped<ChainCapsuleContact2D>, kInOrder<CapsuleCapsuleContact2D>},
};
} // namespace

// Returns null, without having allocated, for pairs that make no contact. Fixture A of the new
// contact may be the caller's fixture B, so whoever depends on the order has to read it from the
// contact.
PhysicsContact2D* PhysicsContact2D::Create(PhysicsFixture2D& fixtureA, int32_t childIndexA, PhysicsFixture2D& fixtureB,
                                           int32_t childIndexB, BlockAllocator2D& allocator)
{
    const ContactRegister2D& entry = kRegisters[fixtureA.shape->type][fixtureB.shape->type];
    if (!entry.create)
        return nullptr;
    // One size serves all the contact classes, and Destroy has to free with the same one.
    void* memory = allocator.Allocate(sizeof(PhysicsContact2D));
    return entry.isPrimary ? entry.create(memory, fixtureA, childIndexA, fixtureB, childIndexB)
                           : entry.create(memory, fixtureB, childIndexB, fixtureA, childIndexA);
}

// Works for transforms that the bodies need not have at the moment. When the pair makes no
// contact, it returns 0 and leaves the points unwritten.
int32_t FindContactPoints(PhysicsFixture2D& fixtureA, int32_t childIndexA, const Transform2D& transformA,
                          PhysicsFixture2D& fixtureB, int32_t childIndexB, const Transform2D& transformB,
                          WorldManifold2D& points)
{
    const ContactRegister2D& entry = kRegisters[fixtureA.shape->type][fixtureB.shape->type];
    if (!entry.create)
        return 0;
    if (!entry.isPrimary)
    {
        // For each swapped cell of the table the mirrored cell is in order, so this goes just one
        // call deep. A new shape type has to keep to that, or the calls would never end.
        const int32_t count =
            FindContactPoints(fixtureB, childIndexB, transformB, fixtureA, childIndexA, transformA, points);
        // The normal depends on which fixture comes first, so it is turned round for the caller:
        // (0, 1) becomes (0, -1).
        points.normal = -points.normal;
        return count;
    }
    // The contact is needed for this call alone, so it lives on the stack. It must not be passed
    // to Destroy, which would give stack memory to the allocator.
    alignas(PhysicsContact2D) char memory[sizeof(PhysicsContact2D)];
    const PhysicsContact2D& contact = *entry.create(memory, fixtureA, childIndexA, fixtureB, childIndexB);
    // Evaluate is const and writes to its argument, so it fills a copy of the contact's manifold.
    // The radii for Initialize are taken from that copy too.
    Manifold2D manifold = contact.manifold;
    contact.Evaluate(manifold, transformA, transformB);
    points.Initialize(manifold, transformA, manifold.radiusA, transformB, manifold.radiusB);
    return manifold.pointCount;
}

void PhysicsContact2D::Destroy(PhysicsContact2D* contact, BlockAllocator2D& allocator)
{
    // Bodies that rested on each other may be asleep and have to notice that their support is
    // gone. Sensors and contacts without points held nothing up. This reads the contact, so it
    // must come before Free.
    if (contact->manifold.pointCount > 0 && !contact->hasSensor)
        contact->WakeBodies();
    allocator.Free(contact, sizeof(PhysicsContact2D));
}
