#include "Modules/Physics2D/Solver/Constraints/PhysicsPulleyJoint2D.h"

#include <cmath>

PhysicsPulleyJoint2D::PhysicsPulleyJoint2D(const PulleyJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , m_GroundAnchorA(definition.groundAnchorA)
    , m_GroundAnchorB(definition.groundAnchorB)
    , m_Ratio(definition.ratio)
    , m_RopeLength(definition.lengthA + definition.ratio * definition.lengthB)
{
}

float PhysicsPulleyJoint2D::UpdateRope(const SolverData2D& data)
{
    constexpr float kShortestWithDirection = 10 * kLinearSlop;
    UpdateLeverArms(data);
    m_UA = GetPositionA(data).c + rA - m_GroundAnchorA;
    m_UB = GetPositionB(data).c + rB - m_GroundAnchorB;
    const float lengthA = Magnitude(m_UA);
    const float lengthB = Magnitude(m_UB);
    m_UA = lengthA > kShortestWithDirection ? m_UA / lengthA : Vector2f::kZero;
    m_UB = lengthB > kShortestWithDirection ? m_UB / lengthB : Vector2f::kZero;

    const float turnA = Cross(rA, m_UA);
    const float turnB = Cross(rB, m_UB);
    m_Mass = mA + iA * turnA * turnA + m_Ratio * m_Ratio * (mB + iB * turnB * turnB);
    if (m_Mass > 0)
        m_Mass = 1 / m_Mass;
    return lengthA + m_Ratio * lengthB;
}

void PhysicsPulleyJoint2D::Pull(Velocities& velocities, float impulse) const
{
    const Vector2f PA = -impulse * m_UA;
    const Vector2f PB = -m_Ratio * impulse * m_UB;
    velocities.vA += mA * PA;
    velocities.wA += iA * Cross(rA, PA);
    velocities.vB += mB * PB;
    velocities.wB += iB * Cross(rB, PB);
}

void PhysicsPulleyJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    UpdateRope(data);
    m_Impulse *= GetWarmStart(data.step);
    Velocities velocities(*this, data);
    Pull(velocities, m_Impulse);
}

void PhysicsPulleyJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const float speed = -Dot(m_UA, velocities.vA + Cross(velocities.wA, rA)) -
                        m_Ratio * Dot(m_UB, velocities.vB + Cross(velocities.wB, rB));
    const float impulse = -m_Mass * speed;
    m_Impulse += impulse;
    Pull(velocities, impulse);
}

bool PhysicsPulleyJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    const float C = m_RopeLength - UpdateRope(data);
    const Vector2f PA = m_Mass * C * m_UA;
    const Vector2f PB = m_Ratio * m_Mass * C * m_UB;
    SolverPosition2D& a = GetPositionA(data);
    SolverPosition2D& b = GetPositionB(data);
    a.c += Scale(mA * PA, linearFactorsA);
    a.SetAngle(a.a + iA * Cross(rA, PA));
    b.c += Scale(mB * PB, linearFactorsB);
    b.SetAngle(b.a + iB * Cross(rB, PB));
    return std::abs(C) < kLinearSlop;
}
