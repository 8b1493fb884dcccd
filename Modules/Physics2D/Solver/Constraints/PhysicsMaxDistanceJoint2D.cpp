#include "Modules/Physics2D/Solver/Constraints/PhysicsMaxDistanceJoint2D.h"

#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>

PhysicsMaxDistanceJoint2D::PhysicsMaxDistanceJoint2D(const MaxDistanceJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB), maxLength(definition.maxLength)
{
}

void PhysicsMaxDistanceJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    m_Length = Magnitude(d);
    if (m_Length <= kLinearSlop)
    {
        m_U = Vector2f::kZero;
        m_Mass = m_Impulse = 0;
        return;
    }
    m_U = d / m_Length;
    const float inverseMass = GetInverseMassAlong(m_U);
    m_Mass = inverseMass != 0 ? 1 / inverseMass : 0;
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(m_Impulse * m_U);
}

void PhysicsMaxDistanceJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    // A slack rope pulls only as far as it would be drawn tight in this step.
    const float slack = std::min(m_Length - maxLength, 0.0F);
    const float speed = Dot(m_U, velocities.GetAnchorVelocity()) + data.step.inverseDt * slack;
    const float old = m_Impulse;
    m_Impulse = std::min(old - m_Mass * speed, 0.0F);
    velocities.ApplyAt((m_Impulse - old) * m_U);
}

bool PhysicsMaxDistanceJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    const float excess = Magnitude(d) - maxLength;
    const float C = std::clamp(excess, 0.0F, g_SolverSettings2D.maxLinearCorrection);
    MoveAt(data, -m_Mass * C * ToDirection(d));
    return excess < kLinearSlop;
}
