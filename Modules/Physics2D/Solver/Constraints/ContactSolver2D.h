#pragma once

#include "Modules/Physics2D/Solver/Mat33.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/Solver/SolverData2D.h"
#include "Modules/Physics2D/Solver/StackAllocator2D.h"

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

/// Solves the contacts of an island.
///
///     ContactSolver2D solver(data, contacts, contactCount, allocator);
///     solver.InitializeVelocityConstraints();
///     solver.WarmStart();
///     for (...) solver.SolveVelocityConstraints();
///     solver.StoreImpulses();                          // for the next step
///     ... // the island moves its bodies
///     for (...) solver.SolvePositionConstraints();
///
/// It reads the contacts and their bodies when it is made. After that it knows the bodies only by the island's arrays.
class ContactSolver2D
{
public:
    ContactSolver2D(const SolverData2D& data, PhysicsContact2D* const* contacts, int32_t contactCount,
                    StackAllocator2D& allocator);

    void InitializeVelocityConstraints();
    void WarmStart();
    void SolveVelocityConstraints();
    void StoreImpulses();
    /// Whether nothing overlaps by more than a little.
    bool SolvePositionConstraints();
    /// The same for an impact: only the two bodies that have it move.
    bool SolveTOIPositionConstraints(int32_t toiIndexA, int32_t toiIndexB);

    ContactImpulse2D GetImpulse(int32_t contactIndex) const;

private:
    void InitializeContact(int32_t index);
    void InitializeVelocityConstraint(int32_t index);
    static void SolveNormalBlock(ContactVelocityConstraint2D& constraint, SolverVelocity2D& velocityA,
                                 SolverVelocity2D& velocityB);
    float SolvePositionConstraint(const ContactPositionConstraint2D& constraint, float baumgarteScale) const;

    const SolverData2D& m_Data;
    PhysicsContact2D* const* m_Contacts;
    const int32_t m_Count;
    ScratchArray2D<ContactPositionConstraint2D> m_PositionConstraints;
    ScratchArray2D<ContactVelocityConstraint2D> m_VelocityConstraints;
};
