#pragma once

#include "Modules/Physics2D/Solver/Mat33.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/Solver/SolverData2D.h"

/// What keeps two bodies from moving into each other, and lets them rub, at one or two points.
struct ContactVelocityConstraint2D
{
    struct Point
    {
        Vector2f rA; ///< from the bodies' centres of mass
        Vector2f rB;
        float normalImpulse;
        float tangentImpulse;
        float normalMass;
        float tangentMass;
        float velocityBias; ///< how fast the bodies bounce apart
    };

    Vector2f normal; ///< from A towards B
    int32_t indexA;  ///< of the bodies, in the island
    int32_t indexB;
    int32_t pointCount;
    float friction;
    float tangentSpeed;
    float restitution;
    // How easily the contact moves each body: 0 where layers keep it from doing so.
    float appliedMassA;
    float appliedMassB;
    float appliedInertiaA;
    float appliedInertiaB;
    Vector2f linearFactorsA;
    Vector2f linearFactorsB;
    Point points[2];
    Mat22 K; ///< how the two points act on each other
    Mat22 normalMass;

    float inverseMass;     ///< of both bodies together
    float inverseInertiaA; ///< whether or not it is applied
    float inverseInertiaB;
    Vector2f localCenterA;
    Vector2f localCenterB;
};

/// What pushes two bodies apart that overlap.
struct ContactPositionConstraint2D
{
    Vector2f localPoints[2];
    Vector2f localNormal;
    Vector2f localPoint;
    Manifold2D::Type type;
    int32_t pointCount;
    int32_t indexA;
    int32_t indexB;
    float radius; ///< of both shapes together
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

/// Solves the contacts of an island. Their bodies are where SolverData2D has them.
///
///     solver.InitializeContacts(data, 0, solver.count);
///     solver.InitializeVelocityConstraints(data, 0, solver.count);
///     solver.WarmStart(data);
///     for (...) solver.SolveVelocityConstraints(data);
///     solver.StoreImpulses();                          // for the next step
///     ... // the island moves its bodies
///     for (...) solver.SolvePositionConstraints(data);
///
/// The first two read the contacts and their bodies, and jobs may share them.
struct ContactSolver2D
{
    void InitializeContacts(const SolverData2D& data, size_t first, size_t end);
    void InitializeVelocityConstraints(const SolverData2D& data, size_t first, size_t end);
    void WarmStart(const SolverData2D& data);
    void SolveVelocityConstraints(const SolverData2D& data);
    void StoreImpulses();
    /// Whether nothing overlaps by more than a little.
    bool SolvePositionConstraints(const SolverData2D& data);
    /// The same for an impact: only the two bodies that have it move, the island's first.
    bool SolveTOIPositionConstraints(const SolverData2D& data);

    ContactImpulse2D GetImpulse(int32_t contactIndex) const;

    PhysicsContact2D** contacts;
    ContactPositionConstraint2D* positionConstraints; ///< one for each contact
    ContactVelocityConstraint2D* velocityConstraints;
    int32_t count = 0;
};
