#include "Modules/Physics2D/Solver/Constraints/ContactSolver2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>

/// Whether layers let contacts with the other fixture move the fixture's body.
static bool IsPushedBy(const PhysicsFixture2D& fixture, const PhysicsFixture2D& other)
{
    return (fixture.forceReceiveLayers & other.layerBit) && (other.forceSendLayers & fixture.layerBit);
}

static void Initialize(const PhysicsContact2D& contact, ContactVelocityConstraint2D& vc,
                       ContactPositionConstraint2D& pc, const TimeStep2D& step)
{
    const Manifold2D& manifold = contact.manifold;
    const PhysicsBody2D& bodyA = contact.GetBodyA();
    const PhysicsBody2D& bodyB = contact.GetBodyB();
    const float pushA = IsPushedBy(*contact.fixtureA, *contact.fixtureB);
    const float pushB = IsPushedBy(*contact.fixtureB, *contact.fixtureA);

    vc.indexA = contact.islandIndexA;
    vc.indexB = contact.islandIndexB;
    vc.pointCount = manifold.pointCount;
    vc.friction = contact.friction;
    vc.restitution = contact.restitution;
    vc.tangentSpeed = contact.tangentSpeed;
    vc.appliedMassA = pushA * bodyA.inverseMass;
    vc.appliedMassB = pushB * bodyB.inverseMass;
    vc.appliedInertiaA = pushA * bodyA.inverseInertia;
    vc.appliedInertiaB = pushB * bodyB.inverseInertia;
    vc.linearFactorsA = bodyA.linearFactors;
    vc.linearFactorsB = bodyB.linearFactors;
    vc.inverseMass = bodyA.inverseMass + bodyB.inverseMass;
    vc.inverseInertiaA = bodyA.inverseInertia;
    vc.inverseInertiaB = bodyB.inverseInertia;
    vc.localCenterA = bodyA.sweep.localCenter;
    vc.localCenterB = bodyB.sweep.localCenter;

    pc.localNormal = manifold.localNormal;
    pc.localPoint = manifold.localPoint;
    pc.type = manifold.type;
    pc.pointCount = manifold.pointCount;
    pc.indexA = vc.indexA;
    pc.indexB = vc.indexB;
    pc.radius = manifold.radiusA + manifold.radiusB;
    pc.inverseMassA = bodyA.inverseMass;
    pc.inverseMassB = bodyB.inverseMass;
    pc.inverseInertiaA = vc.inverseInertiaA;
    pc.inverseInertiaB = vc.inverseInertiaB;
    pc.appliedMassA = vc.appliedMassA * bodyA.linearFactors;
    pc.appliedMassB = vc.appliedMassB * bodyB.linearFactors;
    pc.appliedInertiaA = vc.appliedInertiaA;
    pc.appliedInertiaB = vc.appliedInertiaB;
    pc.localCenterA = vc.localCenterA;
    pc.localCenterB = vc.localCenterB;

    const float impulseScale = step.warmStarting ? step.dtRatio : 0;
    for (int32_t j = 0; j < manifold.pointCount; ++j)
    {
        vc.points[j].normalImpulse = impulseScale * manifold.points[j].normalImpulse;
        vc.points[j].tangentImpulse = impulseScale * manifold.points[j].tangentImpulse;
        pc.localPoints[j] = manifold.points[j].localPoint;
    }
}

void ContactSolver2D::InitializeContacts(const SolverData2D& data, size_t first, size_t end)
{
    for (size_t i = first; i < end; ++i)
        Initialize(*contacts[i], velocityConstraints[i], positionConstraints[i], data.step);
}

static float InvertMass(float inverseMass)
{
    return inverseMass > 0 ? 1 / inverseMass : 0;
}

static void InitializeVelocities(ContactVelocityConstraint2D& vc, const Manifold2D& manifold, const SolverData2D& data)
{
    const SolverPosition2D& positionA = data.positions[vc.indexA];
    const SolverPosition2D& positionB = data.positions[vc.indexB];
    const SolverVelocity2D& velocityA = data.velocities[vc.indexA];
    const SolverVelocity2D& velocityB = data.velocities[vc.indexB];

    WorldManifold2D worldManifold;
    worldManifold.Initialize(manifold, positionA.GetTransform(vc.localCenterA), manifold.radiusA,
                             positionB.GetTransform(vc.localCenterB), manifold.radiusB);
    const Vector2f normal = worldManifold.normal;
    const Vector2f tangent = RightNormal(normal);
    vc.normal = normal;

    const auto getInverseMass = [&vc](const ContactVelocityConstraint2D::Point& p1,
                                      const ContactVelocityConstraint2D::Point& p2, const Vector2f& direction)
    {
        return vc.inverseMass + vc.inverseInertiaA * Cross(p1.rA, direction) * Cross(p2.rA, direction) +
               vc.inverseInertiaB * Cross(p1.rB, direction) * Cross(p2.rB, direction);
    };
    for (int32_t j = 0; j < vc.pointCount; ++j)
    {
        ContactVelocityConstraint2D::Point& point = vc.points[j];
        point.rA = worldManifold.points[j] - positionA.c;
        point.rB = worldManifold.points[j] - positionB.c;
        point.normalMass = InvertMass(getInverseMass(point, point, normal));
        point.tangentMass = InvertMass(getInverseMass(point, point, tangent));
        const float approach =
            Dot(normal, velocityB.v + Cross(velocityB.w, point.rB) - velocityA.v - Cross(velocityA.w, point.rA));
        point.velocityBias = approach < -g_SolverSettings2D.velocityThreshold ? -vc.restitution * approach : 0;
    }
    if (vc.pointCount < 2)
        return;

    // Two points that say nearly the same cannot be told apart: one has to do.
    constexpr float kMaxConditionNumber = 1000;
    const float k11 = getInverseMass(vc.points[0], vc.points[0], normal);
    const float k22 = getInverseMass(vc.points[1], vc.points[1], normal);
    const float k12 = getInverseMass(vc.points[0], vc.points[1], normal);
    if (k11 * k11 < kMaxConditionNumber * (k11 * k22 - k12 * k12))
    {
        vc.K = {Vector2f(k11, k12), Vector2f(k12, k22)};
        vc.normalMass = vc.K.GetInverse();
    }
    else
    {
        vc.pointCount = 1;
    }
}

void ContactSolver2D::InitializeVelocityConstraints(const SolverData2D& data, size_t first, size_t end)
{
    for (size_t i = first; i < end; ++i)
        InitializeVelocities(velocityConstraints[i], contacts[i]->manifold, data);
}

namespace
{
/// The contact pushes its bodies apart at this point.
inline void Apply(const ContactVelocityConstraint2D& vc, const ContactVelocityConstraint2D::Point& point,
                  const Vector2f& impulse, SolverVelocity2D& velocityA, SolverVelocity2D& velocityB)
{
    velocityA.v -= vc.appliedMassA * impulse;
    velocityA.w -= vc.appliedInertiaA * Cross(point.rA, impulse);
    velocityB.v += vc.appliedMassB * impulse;
    velocityB.w += vc.appliedInertiaB * Cross(point.rB, impulse);
}

inline Vector2f GetRelativeVelocity(const ContactVelocityConstraint2D::Point& point, const SolverVelocity2D& velocityA,
                                    const SolverVelocity2D& velocityB)
{
    return velocityB.v + Cross(velocityB.w, point.rB) - velocityA.v - Cross(velocityA.w, point.rA);
}

inline void WriteBack(const ContactVelocityConstraint2D& vc, const SolverData2D& data,
                      const SolverVelocity2D& velocityA, const SolverVelocity2D& velocityB)
{
    data.velocities[vc.indexA] = {Scale(velocityA.v, vc.linearFactorsA), velocityA.w};
    data.velocities[vc.indexB] = {Scale(velocityB.v, vc.linearFactorsB), velocityB.w};
}
} // namespace

void ContactSolver2D::WarmStart(const SolverData2D& data)
{
    for (int32_t i = 0; i < count; ++i)
    {
        const ContactVelocityConstraint2D& vc = velocityConstraints[i];
        const Vector2f tangent = RightNormal(vc.normal);
        SolverVelocity2D velocityA = data.velocities[vc.indexA];
        SolverVelocity2D velocityB = data.velocities[vc.indexB];
        for (int32_t j = 0; j < vc.pointCount; ++j)
        {
            const ContactVelocityConstraint2D::Point& point = vc.points[j];
            Apply(vc, point, point.normalImpulse * vc.normal + point.tangentImpulse * tangent, velocityA, velocityB);
        }
        WriteBack(vc, data, velocityA, velocityB);
    }
}

/// Finds both impulses at once: each point either carries and doesn't move, or is free and doesn't carry.
static void SolveNormalBlock(ContactVelocityConstraint2D& vc, SolverVelocity2D& velocityA, SolverVelocity2D& velocityB)
{
    ContactVelocityConstraint2D::Point& point1 = vc.points[0];
    ContactVelocityConstraint2D::Point& point2 = vc.points[1];
    const Vector2f old(point1.normalImpulse, point2.normalImpulse);
    const Vector2f speeds(Dot(GetRelativeVelocity(point1, velocityA, velocityB), vc.normal) - point1.velocityBias,
                          Dot(GetRelativeVelocity(point2, velocityA, velocityB), vc.normal) - point2.velocityBias);
    const Vector2f b = speeds - vc.K * old; // the speeds without the contact

    Vector2f x = -(vc.normalMass * b);
    if (!(x.x >= 0 && x.y >= 0))
    {
        x = Vector2f(-point1.normalMass * b.x, 0);
        if (!(x.x >= 0 && vc.K.ex.y * x.x + b.y >= 0))
        {
            x = Vector2f(0, -point2.normalMass * b.y);
            if (!(x.y >= 0 && vc.K.ey.x * x.y + b.x >= 0))
            {
                x = Vector2f::kZero;
                if (!(b.x >= 0 && b.y >= 0))
                    return; // rounding: the next iteration will find something
            }
        }
    }
    const Vector2f change = x - old;
    point1.normalImpulse = x.x;
    point2.normalImpulse = x.y;
    Apply(vc, point1, change.x * vc.normal, velocityA, velocityB);
    Apply(vc, point2, change.y * vc.normal, velocityA, velocityB);
}

void ContactSolver2D::SolveVelocityConstraints(const SolverData2D& data)
{
    for (int32_t i = 0; i < count; ++i)
    {
        ContactVelocityConstraint2D& vc = velocityConstraints[i];
        const Vector2f tangent = RightNormal(vc.normal);
        SolverVelocity2D velocityA = data.velocities[vc.indexA];
        SolverVelocity2D velocityB = data.velocities[vc.indexB];

        // Friction first: not moving into each other matters more, so it has the last word.
        for (int32_t j = 0; j < vc.pointCount; ++j)
        {
            ContactVelocityConstraint2D::Point& point = vc.points[j];
            const float speed = Dot(GetRelativeVelocity(point, velocityA, velocityB), tangent) - vc.tangentSpeed;
            const float maxFriction = vc.friction * point.normalImpulse;
            const float impulse =
                std::clamp(point.tangentImpulse - point.tangentMass * speed, -maxFriction, maxFriction);
            const float change = impulse - point.tangentImpulse;
            point.tangentImpulse = impulse;
            Apply(vc, point, change * tangent, velocityA, velocityB);
        }
        if (vc.pointCount == 1)
        {
            ContactVelocityConstraint2D::Point& point = vc.points[0];
            const float speed = Dot(GetRelativeVelocity(point, velocityA, velocityB), vc.normal);
            const float impulse = std::max(point.normalImpulse - point.normalMass * (speed - point.velocityBias), 0.0F);
            const float change = impulse - point.normalImpulse;
            point.normalImpulse = impulse;
            Apply(vc, point, change * vc.normal, velocityA, velocityB);
        }
        else if (vc.pointCount == 2)
        {
            SolveNormalBlock(vc, velocityA, velocityB);
        }
        WriteBack(vc, data, velocityA, velocityB);
    }
}

void ContactSolver2D::StoreImpulses()
{
    for (int32_t i = 0; i < count; ++i)
    {
        const ContactVelocityConstraint2D& vc = velocityConstraints[i];
        for (int32_t j = 0; j < vc.pointCount; ++j)
        {
            ManifoldPoint2D& point = contacts[i]->manifold.points[j];
            point.normalImpulse = vc.points[j].normalImpulse;
            point.tangentImpulse = vc.points[j].tangentImpulse;
        }
    }
}

ContactImpulse2D ContactSolver2D::GetImpulse(int32_t contactIndex) const
{
    const ContactVelocityConstraint2D& vc = velocityConstraints[contactIndex];
    ContactImpulse2D impulse = {};
    impulse.pointCount = vc.pointCount;
    for (int32_t j = 0; j < vc.pointCount; ++j)
    {
        impulse.normalImpulses[j] = vc.points[j].normalImpulse;
        impulse.tangentImpulses[j] = vc.points[j].tangentImpulse;
    }
    return impulse;
}

namespace
{
/// A point of a contact where its bodies are now.
struct PositionSolverManifold2D
{
    void Initialize(const ContactPositionConstraint2D& pc, const Transform2D& transformA, const Transform2D& transformB,
                    int32_t index)
    {
        if (pc.type == Manifold2D::kCircles)
        {
            const Vector2f pointA = transformA.Apply(pc.localPoint);
            const Vector2f pointB = transformB.Apply(pc.localPoints[0]);
            normal = ToDirection(pointB - pointA);
            point = 0.5F * (pointA + pointB);
            separation = Dot(pointB - pointA, normal) - pc.radius;
            return;
        }
        const bool isFaceA = pc.type == Manifold2D::kFaceA;
        const Transform2D& faceTransform = isFaceA ? transformA : transformB;
        normal = faceTransform.rotation.Apply(pc.localNormal);
        point = (isFaceA ? transformB : transformA).Apply(pc.localPoints[index]);
        separation = Dot(point - faceTransform.Apply(pc.localPoint), normal) - pc.radius;
        if (!isFaceA)
            normal = -normal;
    }

    Vector2f normal; ///< from A towards B
    Vector2f point;
    float separation;
};
} // namespace

/// Returns the deepest separation of its points.
static float SolvePosition(const ContactPositionConstraint2D& pc, const SolverData2D& data, float baumgarteScale)
{
    SolverPosition2D& positionA = data.positions[pc.indexA];
    SolverPosition2D& positionB = data.positions[pc.indexB];
    float minSeparation = 0;
    for (int32_t j = 0; j < pc.pointCount; ++j)
    {
        PositionSolverManifold2D manifold;
        manifold.Initialize(pc, positionA.GetTransform(pc.localCenterA), positionB.GetTransform(pc.localCenterB), j);
        minSeparation = std::min(minSeparation, manifold.separation);
        const float C = std::clamp(baumgarteScale * (manifold.separation + kLinearSlop),
                                   -g_SolverSettings2D.maxLinearCorrection, 0.0F);
        if (C == 0)
            continue;
        const Vector2f rA = manifold.point - positionA.c;
        const Vector2f rB = manifold.point - positionB.c;
        const float rnA = Cross(rA, manifold.normal);
        const float rnB = Cross(rB, manifold.normal);
        const float K =
            pc.inverseMassA + pc.inverseMassB + pc.inverseInertiaA * rnA * rnA + pc.inverseInertiaB * rnB * rnB;
        const Vector2f impulse = (K > 0 ? -C / K : 0) * manifold.normal;
        positionA.c -= Scale(pc.appliedMassA, impulse);
        positionA.SetAngle(positionA.a - pc.appliedInertiaA * Cross(rA, impulse));
        positionB.c += Scale(pc.appliedMassB, impulse);
        positionB.SetAngle(positionB.a + pc.appliedInertiaB * Cross(rB, impulse));
    }
    return minSeparation;
}

bool ContactSolver2D::SolvePositionConstraints(const SolverData2D& data)
{
    float minSeparation = 0;
    for (int32_t i = 0; i < count; ++i)
        minSeparation =
            std::min(minSeparation, SolvePosition(positionConstraints[i], data, g_SolverSettings2D.baumgarteScale));
    return minSeparation >= -3 * kLinearSlop;
}

bool ContactSolver2D::SolveTOIPositionConstraints(const SolverData2D& data)
{
    float minSeparation = 0;
    for (int32_t i = 0; i < count; ++i)
    {
        ContactPositionConstraint2D pc = positionConstraints[i];
        if (pc.indexA > 1)
        {
            pc.appliedMassA = Vector2f::kZero;
            pc.inverseMassA = pc.inverseInertiaA = pc.appliedInertiaA = 0;
        }
        if (pc.indexB > 1)
        {
            pc.appliedMassB = Vector2f::kZero;
            pc.inverseMassB = pc.inverseInertiaB = pc.appliedInertiaB = 0;
        }
        minSeparation = std::min(minSeparation, SolvePosition(pc, data, g_SolverSettings2D.baumgarteTimeOfImpactScale));
    }
    return minSeparation >= -1.5F * kLinearSlop;
}
