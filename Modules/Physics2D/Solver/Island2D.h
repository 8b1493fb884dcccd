#pragma once

#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"

/// Moves all bodies by a step: forces become velocities, contacts and joints correct them, and bodies that hardly move
/// any more fall asleep together with all that they touch.
void SolveDiscrete(PhysicsWorld2D& world, const TimeStep2D& step);

/// Afterwards, stops bullets where they have touched something on the way, and lets them go on from there.
void SolveContinuous(PhysicsWorld2D& world, const TimeStep2D& step);

/// Bodies that touch each other or are joined, and therefore have to be solved together. Static bodies belong to all
/// islands that they bound.
class Island2D
{
public:
    /// The memory is taken from the world's stack, and given back with the island.
    Island2D(PhysicsWorld2D& world, int32_t bodyCapacity, int32_t contactCapacity, int32_t jointCapacity);

    void Clear() { m_BodyCount = m_ContactCount = m_JointCount = 0; }
    void Add(PhysicsBody2D& body);
    void Add(PhysicsContact2D& contact) { m_Contacts[m_ContactCount++] = &contact; }
    void Add(PhysicsJoint2D& joint) { m_Joints[m_JointCount++] = &joint; }
    /// Tells contacts and joints where their bodies are in the island. To be called when all have been added.
    void CacheIndices();

    void Solve(const TimeStep2D& step, const Vector2f& gravity, bool allowSleep);
    /// For what is left of a step after an impact between two of the bodies.
    void SolveTOI(const TimeStep2D& subStep, int32_t toiIndexA, int32_t toiIndexB);

    bool IsFull() const { return m_BodyCount == m_BodyCapacity || m_ContactCount == m_ContactCapacity; }
    int32_t GetBodyCount() const { return m_BodyCount; }
    PhysicsBody2D& GetBody(int32_t index) const { return *m_Bodies[index]; }

private:
    void IntegrateVelocities(float h, const Vector2f& gravity);
    void IntegratePositions(float h);
    void IntegrateTOIPositions(float h);
    void SleepIfCalm(float h, bool isPositionSolved);

    PhysicsWorld2D& m_World;
    int32_t m_BodyCount = 0;
    int32_t m_ContactCount = 0;
    int32_t m_JointCount = 0;
    const int32_t m_BodyCapacity;
    const int32_t m_ContactCapacity;
    ScratchArray2D<PhysicsBody2D*> m_Bodies;
    ScratchArray2D<PhysicsContact2D*> m_Contacts;
    ScratchArray2D<PhysicsJoint2D*> m_Joints;
    ScratchArray2D<SolverVelocity2D> m_Velocities;
    ScratchArray2D<SolverPosition2D> m_Positions;
};
