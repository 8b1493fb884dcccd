#include "Modules/Physics2D/Solver/Constraints/PhysicsWheelJoint2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

#include <algorithm>
#include <cmath>

PhysicsWheelJoint2D::PhysicsWheelJoint2D(const WheelJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , m_LocalXAxisA(definition.localAxisA)
    , m_LocalYAxisA(-m_LocalXAxisA.y, m_LocalXAxisA.x)
    , m_EnableMotor(definition.enableMotor)
    , m_MaxMotorTorque(definition.maxMotorTorque)
    , m_MotorSpeed(definition.motorSpeed)
    , m_Frequency(definition.frequency)
    , m_DampingRatio(definition.dampingRatio)
{
}

float PhysicsWheelJoint2D::GetJointAngle() const
{
    return bodyB.sweep.a - bodyA.sweep.a;
}

float PhysicsWheelJoint2D::GetJointSpeed() const
{
    return bodyB.angularVelocity - bodyA.angularVelocity;
}

Vector2f PhysicsWheelJoint2D::GetReactionForce(float inverseDt) const
{
    return inverseDt * (m_Impulse * m_Ay + m_SpringImpulse * m_Ax);
}

void PhysicsWheelJoint2D::ApplyAcross(Velocities& velocities, float impulse) const
{
    velocities.Apply(impulse * m_Ay, impulse * m_SAy, impulse * m_SBy);
}

void PhysicsWheelJoint2D::ApplyAlong(Velocities& velocities, float impulse) const
{
    velocities.Apply(impulse * m_Ax, impulse * m_SAx, impulse * m_SBx);
}

void PhysicsWheelJoint2D::InitializeSpring(const Vector2f& d, const Rotation2D& rotationA, float h)
{
    m_SpringMass = m_Bias = m_Gamma = 0;
    if (!(m_Frequency > 0))
    {
        m_SpringImpulse = 0;
        return;
    }
    m_Ax = rotationA.Apply(m_LocalXAxisA);
    m_SAx = Cross(d + rA, m_Ax);
    m_SBx = Cross(rB, m_Ax);
    const float inverseMass = mA + mB + iA * m_SAx * m_SAx + iB * m_SBx * m_SBx;
    if (!(inverseMass > 0))
        return;
    const Spring spring(inverseMass, Dot(d, m_Ax), m_Frequency, m_DampingRatio, h);
    m_SpringMass = spring.mass;
    m_Bias = spring.bias;
    m_Gamma = spring.gamma;
}

void PhysicsWheelJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    const Rotation2D& rotationA = GetPositionA(data).rotation;
    m_Ay = rotationA.Apply(m_LocalYAxisA);
    m_SAy = Cross(d + rA, m_Ay);
    m_SBy = Cross(rB, m_Ay);
    m_Mass = mA + mB + iA * m_SAy * m_SAy + iB * m_SBy * m_SBy;
    if (m_Mass > 0)
        m_Mass = 1 / m_Mass;
    InitializeSpring(d, rotationA, data.step.dt);
    m_MotorMass = m_EnableMotor ? GetInertiaSum() : 0;
    if (m_MotorMass > 0)
        m_MotorMass = 1 / m_MotorMass;
    if (!m_EnableMotor)
        m_MotorImpulse = 0;

    const float warmStart = m_Frequency > 0 || m_EnableMotor ? GetWarmStart(data.step) : 0;
    m_Impulse *= warmStart;
    m_SpringImpulse *= warmStart;
    m_MotorImpulse *= warmStart;
    Velocities velocities(*this, data);
    ApplyAcross(velocities, m_Impulse);
    ApplyAlong(velocities, m_SpringImpulse);
    velocities.Apply(Vector2f::kZero, m_MotorImpulse, m_MotorImpulse);
}

void PhysicsWheelJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const auto getSpeed = [&](const Vector2f& axis, float sA, float sB)
    { return Dot(axis, velocities.vB - velocities.vA) + sB * velocities.wB - sA * velocities.wA; };

    if (m_Frequency > 0)
    {
        const float impulse = -m_SpringMass * (getSpeed(m_Ax, m_SAx, m_SBx) + m_Bias + m_Gamma * m_SpringImpulse);
        m_SpringImpulse += impulse;
        ApplyAlong(velocities, impulse);
    }
    if (m_EnableMotor)
    {
        const float bound = data.step.dt * m_MaxMotorTorque;
        const float old = m_MotorImpulse;
        m_MotorImpulse = std::clamp(old - m_MotorMass * (velocities.wB - velocities.wA - m_MotorSpeed), -bound, bound);
        const float applied = m_MotorImpulse - old;
        velocities.Apply(Vector2f::kZero, applied, applied);
    }
    const float impulse = -m_Mass * getSpeed(m_Ay, m_SAy, m_SBy);
    m_Impulse += impulse;
    ApplyAcross(velocities, impulse);
}

bool PhysicsWheelJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    const Vector2f ay = GetPositionA(data).rotation.Apply(m_LocalYAxisA);
    const float sAy = Cross(d + rA, ay);
    const float sBy = Cross(rB, ay);
    const float C = Dot(d, ay);
    const float k = mA + mB + iA * sAy * sAy + iB * sBy * sBy;
    const float impulse = k != 0 ? -C / k : 0;
    Move(data, impulse * ay, impulse * sAy, impulse * sBy);
    return std::abs(C) <= kLinearSlop;
}
