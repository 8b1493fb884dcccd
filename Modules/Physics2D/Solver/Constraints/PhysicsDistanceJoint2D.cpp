/*
 * Keeps two anchors a given distance apart, by impulses along the line between them.
 * InitializeVelocityConstraints has to run first in a step, since both solving methods reuse its
 * mass. A frequency above 0 makes the joint a spring, which is solved through velocities alone.
 */
#include "Modules/Physics2D/Solver/Constraints/PhysicsDistanceJoint2D.h"

#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <cmath>

PhysicsDistanceJoint2D::PhysicsDistanceJoint2D(const DistanceJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , length(definition.length)
    , frequency(definition.frequency)
    , dampingRatio(definition.dampingRatio)
{
}

void PhysicsDistanceJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    const float current = Magnitude(d);
    // Anchors that nearly coincide give no usable direction; with 0, the velocity impulses push
    // nothing.
    m_U = current > kLinearSlop ? d / current : Vector2f::kZero;
    const float inverseMass = GetInverseMassAlong(m_U);
    if (frequency > 0)
    {
        const Spring spring(inverseMass, current - length, frequency, dampingRatio, data.step.dt);
        m_Mass = spring.mass;
        m_Bias = spring.bias;
        m_Gamma = spring.gamma;
    }
    else
    {
        m_Mass = inverseMass != 0 ? 1 / inverseMass : 0;
        m_Bias = m_Gamma = 0;
    }
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(m_Impulse * m_U);
}

void PhysicsDistanceJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    // For a rod, bias and gamma are 0, and this just stops the anchors' speed along m_U. For a
    // spring, gamma makes it yield more the more it already pushes.
    const float impulse = -m_Mass * (Dot(m_U, velocities.GetAnchorVelocity()) + m_Bias + m_Gamma * m_Impulse);
    m_Impulse += impulse;
    velocities.ApplyAt(impulse * m_U);
}

bool PhysicsDistanceJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    if (frequency > 0)
        return true;
    const Vector2f d = UpdateLeverArms(data);
    const float maxCorrection = g_SolverSettings2D.maxLinearCorrection;
    // At a length of 2 and a distance of 2.1 this is 0.1, unless clamped, and the anchors are
    // pulled together.
    const float C = std::clamp(Magnitude(d) - length, -maxCorrection, maxCorrection);
    MoveAt(data, -m_Mass * C * ToDirection(d));
    return std::abs(C) < kLinearSlop;
}
