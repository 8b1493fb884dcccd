#pragma once

#include "Modules/Physics2D/Solver/Constraints/ContactSolver2D.h"
#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"

/// Moves all bodies by a step: forces become velocities, contacts and joints correct them, and bodies that hardly move
/// any more fall asleep together with all that they touch.
void SolveDiscrete(PhysicsWorld2D& world, const TimeStep2D& step);

/// Stops bullets where they have touched something on the way, and lets them go on from there. Call it after
/// SolveDiscrete.
void SolveContinuous(PhysicsWorld2D& world, const TimeStep2D& step);

/// Room for the islands of a step, from the world's stack.
struct IslandMemory2D
{
    IslandMemory2D(StackAllocator2D& allocator, size_t bodyCount, size_t contactCount, size_t jointCount)
        : bodies(allocator, bodyCount)
        , positions(allocator, bodyCount)
        , velocities(allocator, bodyCount)
        , contacts(allocator, contactCount)
        , positionConstraints(allocator, contactCount)
        , velocityConstraints(allocator, contactCount)
        , joints(allocator, jointCount)
    {
    }

    ScratchArray2D<PhysicsBody2D*> bodies;
    ScratchArray2D<SolverPosition2D> positions;
    ScratchArray2D<SolverVelocity2D> velocities;
    ScratchArray2D<PhysicsContact2D*> contacts;
    ScratchArray2D<ContactPositionConstraint2D> positionConstraints;
    ScratchArray2D<ContactVelocityConstraint2D> velocityConstraints;
    ScratchArray2D<PhysicsJoint2D*> joints;
};

/// Bodies that touch each other or are joined, and therefore have to be solved together. Static bodies belong to all
/// islands that they bound.
///
///     Island2D island(memory, world, step);
///     island.Add(body); ...                       // bodies, contacts, joints
///     island.CacheIndices();
///     island.Solve();
///     island.Finish();
///
/// A copy has the same bodies, in the same memory.
class Island2D
{
public:
    Island2D(const IslandMemory2D& memory, PhysicsWorld2D& world, const TimeStep2D& step);

    void Clear();
    /// Begins another island in the memory behind, while somebody else has a copy of what was here.
    void BeginNext();

    void Add(PhysicsBody2D& body);
    void Add(PhysicsContact2D& contact) { m_ContactSolver.contacts[m_ContactSolver.count++] = &contact; }
    void Add(PhysicsJoint2D& joint) { m_Joints[m_JointCount++] = &joint; }
    /// Tells contacts and joints where their bodies are in the island. Call it when all have been added.
    void CacheIndices();

    /// Moves the bodies by a step. Jobs may solve several islands at once: nothing else is changed.
    void Solve();
    /// Tells of the impulses, and puts calm bodies to sleep. The thread that steps the world calls it afterwards.
    void Finish();

    /// Solves what is left of a step after an impact between the first two bodies, and tells of the impulses.
    void SolveTOI(const TimeStep2D& subStep);

    int32_t GetBodyCount() const { return m_BodyCount; }
    int32_t GetContactCount() const { return m_ContactSolver.count; }
    int32_t GetJointCount() const { return m_JointCount; }
    PhysicsBody2D& GetBody(int32_t index) const { return *m_Bodies[index]; }
    PhysicsBody2D* const* GetBodies() const { return m_Bodies; }

private:
    template <class Function>
    void ForEachBody(const Function& function);
    void PrepareContacts();
    void IntegrateVelocity(int32_t index);
    void IntegratePosition(int32_t index);
    void IntegrateTOIPosition(int32_t index);
    void SolveVelocities();
    void SolvePositions();
    void MoveBody(int32_t index);
    bool IsAtRest() const;
    void TellImpulses() const;

    PhysicsWorld2D* m_World;
    SolverData2D m_Data;
    PhysicsBody2D** m_Bodies;
    ContactSolver2D m_ContactSolver;
    PhysicsJoint2D** m_Joints;
    int32_t m_BodyCount = 0;
    int32_t m_JointCount = 0;
    bool m_IsPositionSolved = false;
};
