#pragma once

#include "Modules/Physics2D/Solver/Mat33.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/Solver/SolverData2D.h"
#include "Runtime/Math/Float4.h"

/// Pushes two bodies apart that overlap.
struct ContactPositionConstraint2D
{
    void Initialize(const PhysicsContact2D& contact);

    // The manifold as seen from the bodies' centres of mass.
    Vector2f localPoints[2];
    Vector2f localPoint;
    Vector2f localNormal;
    Manifold2D::Type type;
    int32_t pointCount;
    float distance; ///< that the points keep from those of the other shape, or from its body's centre along the normal

    int32_t indexA;
    int32_t indexB;
    float inverseMassA;
    float inverseMassB;
    float inverseInertiaA;
    float inverseInertiaB;
    Vector2f appliedMassA; ///< 0 along a frozen axis, and where layers forbid the push
    Vector2f appliedMassB;
    float appliedInertiaA;
    float appliedInertiaB;
    Vector2f localCenterA;
    Vector2f localCenterB;
};

/// Keeps two bodies from moving into each other, with friction, at one or two points: sequential impulses. It works in
/// four ways, and has a lane for each: friction at the first and at the second point, then the normal impulses. With a
/// single point, the other's impulses stay 0.
struct ContactVelocityConstraint2D
{
    void Initialize(const PhysicsContact2D& contact, const ContactPositionConstraint2D& positions,
                    const SolverData2D& data);
    /// Begins with the impulses of the step before.
    void WarmStart(SolverVelocity2D* velocities) const;
    /// Changes the velocities so that the bodies obey, or nearly so.
    void Solve(SolverVelocity2D* velocities);

    // The rows of the Jacobian: they tell how fast the bodies pass each other in each way.
    Float4 directionsX;
    Float4 directionsY;
    Float4 armsA; ///< what the bodies' rotation adds
    Float4 armsB;
    Float4 wantedSpeeds; ///< of a moving surface, and of bodies that bounce apart

    // The changes that an impulse of 1 makes in each way.
    Float4 changesA[4]; ///< x, y and rotation of the velocity; 0 where layers keep the contact from moving the body
    Float4 changesB[4];
    Float4 speedChanges[2]; ///< how friction changes the speeds in all ways

    float impulses[4];
    Vector2f tangentMasses;
    Vector2f normalMasses; ///< of each point alone
    Mat22 K;               ///< how the points act on each other
    Mat22 normalMass;      ///< of both together

    int32_t indexA; ///< of the bodies, in the island
    int32_t indexB;
    int32_t pointCount;
    float friction;

private:
    Float4 GetSpeeds(Float4 velocityA, Float4 velocityB) const;
    void InitializeArms(const WorldManifold2D& manifold, const Vector2f& centerA, const Vector2f& centerB);
    void InitializeMasses(const ContactPositionConstraint2D& positions);
    void InitializeChanges(const ContactPositionConstraint2D& positions);
    Vector2f FindNormalImpulses(const Vector2f& speedsWithout, const Vector2f& lastImpulses) const;
};

/// Solves the contacts of an island. Their bodies are where SolverData2D has them.
///
///     solver.InitializePositions(0, solver.count);
///     solver.InitializeVelocities(data, 0, solver.count);
///     solver.WarmStart(data);
///     for (...) solver.SolveVelocities(data);
///     solver.StoreImpulses();                          // for the next step
///     ... // the island moves its bodies
///     for (...) solver.SolvePositions(data);
///
/// The first two read the contacts and their bodies, and jobs may share them.
struct ContactSolver2D
{
    void InitializePositions(size_t first, size_t end);
    void InitializeVelocities(const SolverData2D& data, size_t first, size_t end);
    void WarmStart(const SolverData2D& data);
    void SolveVelocities(const SolverData2D& data);
    void StoreImpulses();
    /// Whether nothing overlaps by more than a little.
    bool SolvePositions(const SolverData2D& data);
    /// Does the same for an impact: only the two bodies that have it move, the first two of the island.
    bool SolveTOIPositions(const SolverData2D& data);

    ContactImpulse2D GetImpulse(int32_t contactIndex) const;

    PhysicsContact2D** contacts;
    ContactPositionConstraint2D* positionConstraints; ///< one for each contact
    ContactVelocityConstraint2D* velocityConstraints;
    int32_t count = 0;
};
