/*
 * Turns contacts into constraints and solves these one after another, for velocities and for
 * positions. Contact i has both of its constraints at index i, and the velocity constraint takes
 * indices, point count and masses from the position constraint, which must therefore be ready
 * first. Solving works in place on the velocities and positions of SolverData2D, so contacts that
 * share a body see what the ones before them did. Impulses are running totals: they start from the
 * manifolds, and go back there for the next step.
 */
#include "Modules/Physics2D/Solver/Constraints/ContactSolver2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <bit>

/// Whether layers let contacts with the other fixture move the fixture's body.
static bool IsPushedBy(const PhysicsFixture2D& fixture, const PhysicsFixture2D& other)
{
    // Both sides have to agree, and the answer has a direction: A may be pushed by B while B isn't
    // pushed by A.
    return (fixture.forceReceiveLayers & other.layerBit) && (other.forceSendLayers & fixture.layerBit);
}

void ContactPositionConstraint2D::Initialize(const PhysicsContact2D& contact)
{
    const Manifold2D& manifold = contact.manifold;
    const PhysicsBody2D& bodyA = contact.GetBodyA();
    const PhysicsBody2D& bodyB = contact.GetBodyB();
    // As numbers these are 0 or 1, to serve as factors of the applied masses below.
    const float pushA = IsPushedBy(*contact.fixtureA, *contact.fixtureB);
    const float pushB = IsPushedBy(*contact.fixtureB, *contact.fixtureA);

    type = manifold.type;
    pointCount = manifold.pointCount;
    localCenterA = bodyA.sweep.localCenter;
    localCenterB = bodyB.sweep.localCenter;
    const bool isFaceB = type == Manifold2D::kFaceB;
    // This point belongs to the body with the face, or to A for circles, and the points below
    // belong to the other body. Each is taken relative to the centre of mass of its own body.
    localPoint = manifold.localPoint - (isFaceB ? localCenterB : localCenterA);
    localNormal = manifold.localNormal;
    for (int i = 0; i < 2; ++i)
        localPoints[i] = manifold.points[i].localPoint - (isFaceB ? localCenterA : localCenterB);
    distance = manifold.radiusA + manifold.radiusB;
    // For a face this adds how far its plane is from the body's centre, so that separations can be
    // measured from there. With radii of 0.01 each and a plane 0.5 from the centre it makes 0.52,
    // and a point 0.5 away has a separation of -0.02.
    if (type != Manifold2D::kCircles)
        distance += Dot(localPoint, localNormal);

    indexA = contact.islandIndexA;
    indexB = contact.islandIndexB;
    inverseMassA = bodyA.inverseMass;
    inverseMassB = bodyB.inverseMass;
    inverseInertiaA = bodyA.inverseInertia;
    inverseInertiaB = bodyB.inverseInertia;
    // Impulses are worked out with the plain inverse masses, but move the bodies by the applied
    // ones. If both inverse masses are 1, nothing turns and B mustn't be pushed, A still moves by
    // only half of a correction, as if B had done its part.
    appliedMassA = pushA * bodyA.inverseMass * bodyA.linearFactors;
    appliedMassB = pushB * bodyB.inverseMass * bodyB.linearFactors;
    appliedInertiaA = pushA * bodyA.inverseInertia;
    appliedInertiaB = pushB * bodyB.inverseInertia;
}

void ContactSolver2D::InitializePositions(size_t first, size_t end)
{
    for (size_t i = first; i < end; ++i)
        positionConstraints[i].Initialize(*contacts[i]);
}

/// How fast the bodies' points pass each other, in each way.
inline Float4 ContactVelocityConstraint2D::GetSpeeds(Float4 velocityA, Float4 velocityB) const
{
    // Lanes 0 and 1 of a velocity are linear and lane 2 is the rotation. Along the normal, a
    // negative result means that the bodies approach.
    const Float4 apart = velocityB - velocityA;
    return directionsX * Swizzle<0, 0, 0, 0>(apart) + directionsY * Swizzle<1, 1, 1, 1>(apart) +
           (armsB * Swizzle<2, 2, 2, 2>(velocityB) - armsA * Swizzle<2, 2, 2, 2>(velocityA));
}

void ContactVelocityConstraint2D::InitializeArms(const WorldManifold2D& manifold, const Vector2f& centerA,
                                                 const Vector2f& centerB)
{
    const Vector2f normal = manifold.normal;
    const Vector2f tangent = RightNormal(normal);
    directionsX = Float4{tangent.x, tangent.x, normal.x, normal.x};
    directionsY = Float4{tangent.y, tangent.y, normal.y, normal.y};
    // With a single point this is the first one again, so lanes 1 and 3 repeat lanes 0 and 2.
    // There must be at least one point, or the index would be -1.
    const Vector2f& point2 = manifold.points[pointCount - 1];
    const auto getArms = [&](const Vector2f& center)
    {
        const Vector2f r1 = manifold.points[0] - center;
        const Vector2f r2 = point2 - center;
        // The cross product of arm and direction, for all four ways at once.
        return Float4{r1.x, r2.x, r1.x, r2.x} * directionsY - Float4{r1.y, r2.y, r1.y, r2.y} * directionsX;
    };
    armsA = getArms(centerA);
    armsB = getArms(centerB);
}

void ContactVelocityConstraint2D::InitializeMasses(const ContactPositionConstraint2D& positions)
{
    const float inverseMass = positions.inverseMassA + positions.inverseMassB;
    const Float4 turnsA = positions.inverseInertiaA * armsA;
    const Float4 turnsB = positions.inverseInertiaB * armsB;
    const Float4 inverseMasses = inverseMass + turnsA * armsA + turnsB * armsB;
    // Where neither body can move, the mass becomes 0 instead of infinite.
    const Float4 masses = inverseMasses > 0 ? 1 / inverseMasses : Float4{};
    const float k11 = inverseMasses[2], k22 = inverseMasses[3];
    // How much an impulse at one point changes the normal speed at the other.
    const float k12 = inverseMass + turnsA[2] * armsA[3] + turnsB[2] * armsB[3];

    // Two points that say nearly the same cannot be told apart: one has to do.
    constexpr float kMaxConditionNumber = 1000;
    // The determinant nears 0 as the points become alike. With k11 = k22 = 2 and k12 = 1 it is 3,
    // and 4 < 3000 keeps both points. With 1, 1 and 0.9999 it is about 0.0002, and 1 < 0.2 fails.
    if (pointCount == 2 && k11 * k11 < kMaxConditionNumber * (k11 * k22 - k12 * k12))
    {
        tangentMasses = Vector2f(masses[0], masses[1]);
        normalMasses = Vector2f(masses[2], masses[3]);
        K = {Vector2f(k11, k12), Vector2f(k12, k22)};
        normalMass = K.GetInverse();
    }
    else
    {
        // The position constraint has its own count, and goes on correcting both points.
        pointCount = 1;
        // Initialize has already loaded these, and WarmStart would apply them.
        impulses[1] = impulses[3] = 0;
        tangentMasses = Vector2f(masses[0], 0);
        normalMasses = Vector2f(masses[2], 0);
        // With these zeros FindNormalImpulses needs no special case: the second impulse comes out
        // as 0, and the first as -masses[2] * b.x, or 0 where that would be negative.
        K = {Vector2f(k11, 0), Vector2f::kZero};
        normalMass = {Vector2f(masses[2], 0), Vector2f::kZero};
    }
}

void ContactVelocityConstraint2D::InitializeChanges(const ContactPositionConstraint2D& positions)
{
    for (int i = 0; i < 4; ++i)
    {
        const Vector2f direction(directionsX[i], directionsY[i]);
        const Vector2f moveA = Scale(positions.appliedMassA, direction);
        const Vector2f moveB = Scale(positions.appliedMassB, direction);
        // The impulse pushes A against the direction and B along it, hence the signs. The last 0
        // leaves the fourth lane of the velocity as it is.
        changesA[i] = Float4{-moveA.x, -moveA.y, -positions.appliedInertiaA * armsA[i], 0};
        changesB[i] = Float4{moveB.x, moveB.y, positions.appliedInertiaB * armsB[i], 0};
    }
    // Only friction needs these: Solve takes its two ways one by one and keeps the speeds current
    // in between, while the normal impulses are found together at the end.
    for (int i = 0; i < 2; ++i)
        speedChanges[i] = GetSpeeds(changesA[i], changesB[i]);
}

void ContactVelocityConstraint2D::Initialize(const PhysicsContact2D& contact,
                                             const ContactPositionConstraint2D& positions, const SolverData2D& data)
{
    indexA = positions.indexA;
    indexB = positions.indexB;
    pointCount = positions.pointCount;
    friction = contact.friction;
    const Manifold2D& manifold = contact.manifold;
    // An impulse is a force times a duration, so the old ones are scaled to the new step: at a
    // ratio of 0.5, an impulse of 4 starts as 2.
    const float impulseScale = data.step.warmStarting ? data.step.dtRatio : 0;
    for (int i = 0; i < 2; ++i)
    {
        impulses[i] = impulseScale * manifold.points[i].tangentImpulse;
        impulses[2 + i] = impulseScale * manifold.points[i].normalImpulse;
    }

    const SolverPosition2D& positionA = data.positions[indexA];
    const SolverPosition2D& positionB = data.positions[indexB];
    WorldManifold2D worldManifold;
    worldManifold.Initialize(manifold, positionA.GetTransform(positions.localCenterA), manifold.radiusA,
                             positionB.GetTransform(positions.localCenterB), manifold.radiusB);
    // The order matters: the masses need the arms, and may drop the second point along with the
    // impulses loaded above.
    InitializeArms(worldManifold, positionA.c, positionB.c);
    InitializeMasses(positions);
    InitializeChanges(positions);

    // These have to be the velocities before any warm start, so all contacts of the island are
    // initialized before WarmStart begins to change them.
    const Float4 approach =
        GetSpeeds(std::bit_cast<Float4>(data.velocities[indexA]), std::bit_cast<Float4>(data.velocities[indexB]));
    // Slow approaches don't bounce, so that bodies can come to rest. With a threshold of 1 and a
    // restitution of 0.5, a speed of -4 asks for 2 afterwards, and one of -0.8 for 0.
    const Float4 bounce = approach < -g_SolverSettings2D.velocityThreshold ? -contact.restitution * approach : Float4{};
    wantedSpeeds = Float4{contact.tangentSpeed, contact.tangentSpeed, bounce[2], bounce[3]};
}

void ContactSolver2D::InitializeVelocities(const SolverData2D& data, size_t first, size_t end)
{
    // Writes nothing but the constraints from first up to, but not including, end, so separate
    // ranges don't disturb each other.
    for (size_t i = first; i < end; ++i)
        velocityConstraints[i].Initialize(*contacts[i], positionConstraints[i], data);
}

void ContactVelocityConstraint2D::WarmStart(SolverVelocity2D* velocities) const
{
    auto velocityA = std::bit_cast<Float4>(velocities[indexA]);
    auto velocityB = std::bit_cast<Float4>(velocities[indexB]);
    // Applies the loaded totals in full. Solve applies only differences from them, so it relies on
    // this having been done.
    for (int i = 0; i < 4; ++i)
    {
        velocityA += impulses[i] * changesA[i];
        velocityB += impulses[i] * changesB[i];
    }
    velocities[indexA] = std::bit_cast<SolverVelocity2D>(velocityA);
    velocities[indexB] = std::bit_cast<SolverVelocity2D>(velocityB);
}

/// Finds both at once, as a linear complementarity problem: each point either carries and doesn't move, or is free and
/// doesn't carry. The speeds are those that the points would have without any normal impulse.
inline Vector2f ContactVelocityConstraint2D::FindNormalImpulses(const Vector2f& speedsWithout,
                                                                const Vector2f& lastImpulses) const
{
    const Vector2f& b = speedsWithout;
    // Both carry: these impulses bring both speeds to 0, but count only if neither of them pulls.
    const Vector2f both = -(normalMass * b);
    if (both.x >= 0 && both.y >= 0)
        return both;
    // One carries: its own impulse stops it, and the other point mustn't approach after that. With
    // K = (2, 1), (1, 2) and b = (-3, 0), both together would give (2, -1). The first alone gives
    // 1.5, and the second then moves away at 1.5.
    const Vector2f single = -Scale(normalMasses, b);
    if (single.x >= 0 && K.ex.y * single.x + b.y >= 0)
        return Vector2f(single.x, 0);
    if (single.y >= 0 && K.ey.x * single.y + b.x >= 0)
        return Vector2f(0, single.y);
    // Neither carries: right if no point approaches by itself.
    if (b.x >= 0 && b.y >= 0)
        return Vector2f::kZero;
    return lastImpulses; // rounding: the next iteration will find something
}

void ContactVelocityConstraint2D::Solve(SolverVelocity2D* velocities)
{
    auto velocityA = std::bit_cast<Float4>(velocities[indexA]);
    auto velocityB = std::bit_cast<Float4>(velocities[indexB]);
    // With the wanted speeds taken off, each way aims at 0.
    Float4 speeds = GetSpeeds(velocityA, velocityB) - wantedSpeeds;
    // Sets the total impulse of a way, and applies only the difference from the old one. That may
    // be negative: a total can shrink again.
    const auto change = [&](int way, float impulse)
    {
        const float difference = impulse - impulses[way];
        impulses[way] = impulse;
        velocityA += difference * changesA[way];
        velocityB += difference * changesB[way];
        return difference;
    };

    // Friction first: not moving into each other matters more, so it has the last word.
#pragma GCC unroll 2
    for (int i = 0; i < 2; ++i)
    {
        // The normal impulse is still that of the last iteration or the warm start. With a
        // friction of 0.5 and a normal impulse of 4 the limit is 2: a wanted total of 3 becomes 2,
        // and if 1.5 has been applied before, 0.5 is added.
        const float limit = friction * impulses[2 + i];
        const float wanted = impulses[i] - tangentMasses[i] * speeds[i];
        // Updates all four speeds, so that the second point and the normal impulses take this
        // change into account.
        speeds += change(i, std::max(std::min(wanted, limit), -limit)) * speedChanges[i];
    }
    const Vector2f lastImpulses(impulses[2], impulses[3]);
    // Takes out what the normal impulses have done so far, because new totals are sought. For one
    // point with K = 2, an impulse of 3 and a speed of 1, b is -5 and the new total 2.5: the 0.5
    // less brings the speed to 0.
    const Vector2f normalImpulses = FindNormalImpulses(Vector2f(speeds[2], speeds[3]) - K * lastImpulses, lastImpulses);
    change(2, normalImpulses.x);
    change(3, normalImpulses.y);
    velocities[indexA] = std::bit_cast<SolverVelocity2D>(velocityA);
    velocities[indexB] = std::bit_cast<SolverVelocity2D>(velocityB);
}

void ContactSolver2D::WarmStart(const SolverData2D& data)
{
    for (int32_t i = 0; i < count; ++i)
        velocityConstraints[i].WarmStart(data.velocities);
}

void ContactSolver2D::SolveVelocities(const SolverData2D& data)
{
    for (int32_t i = 0; i < count; ++i)
        velocityConstraints[i].Solve(data.velocities);
}

void ContactSolver2D::StoreImpulses()
{
    for (int32_t i = 0; i < count; ++i)
    {
        const ContactVelocityConstraint2D& constraint = velocityConstraints[i];
        // Goes by the constraint's count, which InitializeMasses may have made smaller than the
        // manifold's.
        for (int32_t j = 0; j < constraint.pointCount; ++j)
        {
            contacts[i]->manifold.points[j].tangentImpulse = constraint.impulses[j];
            contacts[i]->manifold.points[j].normalImpulse = constraint.impulses[2 + j];
        }
    }
}

ContactImpulse2D ContactSolver2D::GetImpulse(int32_t contactIndex) const
{
    const ContactVelocityConstraint2D& constraint = velocityConstraints[contactIndex];
    const float* impulses = constraint.impulses;
    // Normal impulses come first here, the other way round than in the lanes.
    return {{impulses[2], impulses[3]}, {impulses[0], impulses[1]}, constraint.pointCount};
}

namespace
{
/// A point of a contact where its bodies are now.
struct PositionSolverManifold2D
{
    PositionSolverManifold2D(const ContactPositionConstraint2D& pc, const SolverPosition2D& a,
                             const SolverPosition2D& b, int32_t index)
    {
        if (pc.type == Manifold2D::kCircles)
        {
            const Vector2f pointA = a.c + a.rotation.Apply(pc.localPoint);
            const Vector2f pointB = b.c + b.rotation.Apply(pc.localPoints[0]);
            normal = GetCirclesNormal(pointA, pointB);
            point = 0.5F * (pointA + pointB);
            separation = Dot(pointB - pointA, normal) - pc.distance;
            return;
        }
        const bool isFaceA = pc.type == Manifold2D::kFaceA;
        const SolverPosition2D& face = isFaceA ? a : b;
        const SolverPosition2D& other = isFaceA ? b : a;
        normal = face.rotation.Apply(pc.localNormal);
        point = other.c + other.rotation.Apply(pc.localPoints[index]);
        separation = Dot(point - face.c, normal) - pc.distance;
        // Turned only now, because the separation needs the normal that points out of the face.
        if (!isFaceA)
            normal = -normal;
    }

    Vector2f normal; ///< from A towards B
    Vector2f point;
    float separation;
};
} // namespace

/// Leaves an overlap of `slop`, so that they go on touching. Returns the deepest separation of its points.
static float SolvePosition(const ContactPositionConstraint2D& pc, const SolverData2D& data, float baumgarteScale,
                           float slop)
{
    SolverPosition2D& a = data.positions[pc.indexA];
    SolverPosition2D& b = data.positions[pc.indexB];
    float minSeparation = 0;
    for (int32_t j = 0; j < pc.pointCount; ++j)
    {
        // Built anew for each point, because correcting the first one may have moved the bodies.
        const PositionSolverManifold2D manifold(pc, a, b, j);
        // Taken before the correction below, so the caller learns of an improvement only in its
        // next pass.
        minSeparation = std::min(minSeparation, manifold.separation);
        // Put this way, the test also skips a separation that is NaN.
        if (!(manifold.separation < -slop))
            continue;
        // Removes only a part of what exceeds the slop. With a scale of 0.2, a slop of 0.005 and a
        // separation of -0.105 it is 0.02, if the maximum allows that.
        const float correction =
            std::min(-baumgarteScale * (manifold.separation + slop), g_SolverSettings2D.maxLinearCorrection);
        const Vector2f rA = manifold.point - a.c;
        const Vector2f rB = manifold.point - b.c;
        const float rnA = Cross(rA, manifold.normal);
        const float rnB = Cross(rB, manifold.normal);
        const float K =
            pc.inverseMassA + pc.inverseMassB + pc.inverseInertiaA * rnA * rnA + pc.inverseInertiaB * rnB * rnB;
        // K is 0 if neither body can move.
        const float impulse = K > 0 ? correction / K : 0;
        a.c -= impulse * Scale(pc.appliedMassA, manifold.normal);
        a.SetAngle(a.a - impulse * pc.appliedInertiaA * rnA);
        b.c += impulse * Scale(pc.appliedMassB, manifold.normal);
        b.SetAngle(b.a + impulse * pc.appliedInertiaB * rnB);
    }
    return minSeparation;
}

bool ContactSolver2D::SolvePositions(const SolverData2D& data)
{
    const float scale = g_SolverSettings2D.baumgarteScale;
    float minSeparation = 0;
    for (int32_t i = 0; i < count; ++i)
        minSeparation = std::min(minSeparation, SolvePosition(positionConstraints[i], data, scale, kLinearSlop));
    // Looser than the slop that SolvePosition aims at, since each pass removes just a part of the
    // excess and nears that goal slowly.
    return minSeparation >= -3 * kLinearSlop;
}

bool ContactSolver2D::SolveTOIPositions(const SolverData2D& data)
{
    // With thin skins less than usual: what stays as near as TimeOfImpact brought it would hit again at once, until
    // nobody looks any more.
    const float slop = std::min(kLinearSlop, 0.5F * g_SolverSettings2D.contactOffset);
    float minSeparation = 0;
    for (int32_t i = 0; i < count; ++i)
    {
        // A copy, so that the stored constraint keeps its masses.
        ContactPositionConstraint2D pc = positionConstraints[i];
        if (pc.indexA > 1)
        {
            // Unlike with layers, the plain masses go too: K then counts only a body that may
            // move, and that one takes the whole correction.
            pc.appliedMassA = Vector2f::kZero;
            pc.inverseMassA = pc.inverseInertiaA = pc.appliedInertiaA = 0;
        }
        if (pc.indexB > 1)
        {
            pc.appliedMassB = Vector2f::kZero;
            pc.inverseMassB = pc.inverseInertiaB = pc.appliedInertiaB = 0;
        }
        minSeparation =
            std::min(minSeparation, SolvePosition(pc, data, g_SolverSettings2D.baumgarteTimeOfImpactScale, slop));
    }
    return minSeparation >= -1.5F * slop;
}
