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

void PhysicsContact2D::Tell(uint32_t changes, ContactListener2D* listener)
{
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
