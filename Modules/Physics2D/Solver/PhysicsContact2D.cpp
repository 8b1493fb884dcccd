#include "Modules/Physics2D/Solver/PhysicsContact2D.h"

#include "Modules/Physics2D/Solver/Collision/Distance2D.h"
#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

#include <algorithm>

PhysicsContact2D::PhysicsContact2D(PhysicsFixture2D& a, int32_t indexA, PhysicsFixture2D& b, int32_t indexB)
    : hasSensor(a.isSensor || b.isSensor)
    , nodeA{b.body, this}
    , nodeB{a.body, this}
    , fixtureA(&a)
    , fixtureB(&b)
    , childIndexA(indexA)
    , childIndexB(indexB)
{
    manifold.radiusA = a.shape->radius;
    manifold.radiusB = b.shape->radius;
    MixMaterials();
}

void PhysicsContact2D::MixMaterials()
{
    friction = __builtin_sqrtf(fixtureA->friction * fixtureB->friction);
    restitution = std::max(fixtureA->restitution, fixtureB->restitution);
}

void PhysicsContact2D::WakeBodies() const
{
    GetBodyA().WakeUp();
    GetBodyB().WakeUp();
}

uint32_t PhysicsContact2D::UpdateManifold()
{
    if (!(flags & kHeldDisabled))
        flags |= kEnabled;
    const bool wasTouching = flags & kTouching;
    const Transform2D& transformA = GetBodyA().transform;
    const Transform2D& transformB = GetBodyB().transform;
    bool isTouching;
    if (hasSensor)
    {
        isTouching = TestOverlap(*fixtureA->shape, childIndexA, *fixtureB->shape, childIndexB, transformA, transformB);
        manifold.pointCount = 0;
    }
    else
    {
        const ManifoldPoint2D oldPoints[2] = {manifold.points[0], manifold.points[1]};
        const int32_t oldPointCount = manifold.pointCount;
        manifold.radiusA = fixtureA->shape->radius;
        manifold.radiusB = fixtureB->shape->radius;
        Evaluate(manifold, transformA, transformB);
        isTouching = manifold.pointCount > 0;

        // Points that are known again start with the impulses that held them.
        for (int32_t i = 0; i < manifold.pointCount; ++i)
        {
            ManifoldPoint2D& point = manifold.points[i];
            const ManifoldPoint2D* old = std::find_if(oldPoints, oldPoints + oldPointCount,
                                                      [&](const ManifoldPoint2D& o) { return o.id == point.id; });
            const bool isKnown = old != oldPoints + oldPointCount;
            point.normalImpulse = isKnown ? old->normalImpulse : 0;
            point.tangentImpulse = isKnown ? old->tangentImpulse : 0;
        }
    }

    flags = isTouching ? flags | kTouching : flags & ~kTouching;
    uint32_t changes = 0;
    if (isTouching != wasTouching)
        changes = isTouching ? kTellBegin : kTellEnd;
    if (isTouching != wasTouching && !hasSensor)
        changes |= kTellTouchingChanged;
    if (isTouching && !hasSensor)
        changes |= kTellPreSolve;
    return changes;
}

/// Whether a fixture stands on something above whose surface the other one doesn't rise. So it cannot run against that:
/// it has only sunk in, as a landing body does, and what it stands on pushes it out of both.
static bool StandsAboveOther(const PhysicsFixture2D& fixture, const PhysicsContact2D& contact)
{
    if (!fixture.body->IsDynamic() || fixture.shape->type == Shape2D::kChain) // chains aren't convex
        return false;
    const auto getPush = [&](const PhysicsContact2D& from)
    {
        const Vector2f normal = from.manifold.GetNormal(from.GetBodyA().transform, from.GetBodyB().transform);
        return from.fixtureA == &fixture ? -normal : normal;
    };
    const Vector2f push = getPush(contact);
    int32_t groundsLeft = 16; // a body that touches more of them stands on most of them anyway
    for (const ContactEdge2D* edge = fixture.body->contacts; edge && groundsLeft > 0; edge = edge->next)
    {
        const PhysicsContact2D& ground = *edge->contact;
        if (&ground == &contact || ground.hasSensor || !ground.HasFlags(PhysicsContact2D::kTouching) ||
            ground.HasFlags(PhysicsContact2D::kHeldDisabled) ||
            (ground.fixtureA != &fixture && ground.fixtureB != &fixture))
            continue;
        --groundsLeft;
        const Vector2f up = getPush(ground);
        if (Dot(up, push) > 0.99F)
            continue; // carries it, too
        WorldManifold2D points;
        points.Initialize(ground.manifold, ground.GetBodyA().transform, ground.manifold.radiusA,
                          ground.GetBodyB().transform, ground.manifold.radiusB);
        const float surface = Dot(up, points.points[0]) - 0.5F * points.separations[0];
        const bool isA = contact.fixtureA == &fixture;
        const PhysicsFixture2D& other = isA ? *contact.fixtureB : *contact.fixtureA;
        const Transform2D& transform = other.body->transform;
        const DistanceProxy2D shape(*other.shape, isA ? contact.childIndexB : contact.childIndexA);
        const Vector2f& top = shape.vertices[shape.GetSupport(transform.rotation.ApplyInverse(up))];
        if (Dot(up, transform.Apply(top)) + shape.radius < surface + kLinearSlop)
            return true;
    }
    return false;
}

bool PhysicsContact2D::IsBelowGround(bool isNew) const
{
    // Within a pile, looking once has to do.
    return (isNew || !GetBodyA().IsDynamic() || !GetBodyB().IsDynamic()) &&
           (StandsAboveOther(*fixtureA, *this) || StandsAboveOther(*fixtureB, *this));
}

void PhysicsContact2D::Tell(uint32_t changes, ContactListener2D* listener)
{
    if (const bool isNew = changes & kTellBegin; (changes & kTellPreSolve) && IsBelowGround(isNew))
    {
        manifold.pointCount = 0;
        flags &= ~kTouching;
        changes = isNew ? 0 : kTellEnd | kTellTouchingChanged;
    }
    if (changes & kTellTouchingChanged)
        WakeBodies();
    if (!listener)
        return;
    if (changes & kTellBegin)
        listener->BeginContact(*this);
    if (changes & kTellEnd)
        listener->EndContact(*this);
    if (changes & kTellPreSolve)
        listener->PreSolve(*this);
}

void PhysicsContact2D::Update(ContactListener2D* listener)
{
    Tell(UpdateManifold(), listener);
}
