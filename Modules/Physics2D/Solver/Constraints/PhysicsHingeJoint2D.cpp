#include "Modules/Physics2D/Solver/Constraints/PhysicsHingeJoint2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <cmath>

PhysicsHingeJoint2D::PhysicsHingeJoint2D(const HingeJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , m_ReferenceAngle(definition.referenceAngle)
    , m_EnableLimit(definition.enableLimit)
    , m_LowerAngle(definition.lowerAngle)
    , m_UpperAngle(definition.upperAngle)
    , m_EnableMotor(definition.enableMotor)
    , m_MotorSpeed(definition.motorSpeed)
    , m_MaxMotorTorque(definition.maxMotorTorque)
{
}

float PhysicsHingeJoint2D::GetJointAngle() const
{
    return bodyB.sweep.a - bodyA.sweep.a - m_ReferenceAngle;
}

float PhysicsHingeJoint2D::GetJointSpeed() const
{
    return bodyB.angularVelocity - bodyA.angularVelocity;
}

void PhysicsHingeJoint2D::SetUseLimits(bool use)
{
    if (Change(m_EnableLimit, use))
        m_LowerImpulse = m_UpperImpulse = 0;
}

void PhysicsHingeJoint2D::SetLimits(float lower, float upper)
{
    const bool isLowerNew = Change(m_LowerAngle, lower);
    if (Change(m_UpperAngle, upper) || isLowerNew)
        m_LowerImpulse = m_UpperImpulse = 0;
}

/// A motor and a limit push harder against each other in each step. Both stop here: the body would fall asleep before a
/// strong motor has undone that, and turn round, and doors would never close again.
void PhysicsHingeJoint2D::SetMotorSpeed(float speed)
{
    if (!Change(m_MotorSpeed, speed))
        return;
    m_MotorImpulse = GetAxialImpulse();
    m_LowerImpulse = m_UpperImpulse = 0;
}

void PhysicsHingeJoint2D::UpdateLimitState()
{
    constexpr float kRounding = 1e-4F; // in radians: doors that rest at a limit would seem not to have reached it
    if (!m_EnableLimit || GetInertiaSum() <= 0)
    {
        m_LowerImpulse = m_UpperImpulse = 0;
        m_LimitState = SolverLimitState2D::kInactive;
    }
    else if (std::abs(m_UpperAngle - m_LowerAngle) < 2 * kAngularSlop)
        m_LimitState = SolverLimitState2D::kEqualLimits;
    else if (m_Angle <= m_LowerAngle + kRounding)
        m_LimitState = SolverLimitState2D::kAtLowerLimit;
    else if (m_Angle >= m_UpperAngle - kRounding)
        m_LimitState = SolverLimitState2D::kAtUpperLimit;
    else
        m_LimitState = SolverLimitState2D::kInactive;
}

void PhysicsHingeJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    UpdateLeverArms(data);
    m_K = GetPointMatrix();
    const float inertiaSum = GetInertiaSum();
    m_AxialMass = inertiaSum > 0 ? 1 / inertiaSum : inertiaSum;
    m_Angle = GetPositionB(data).a - GetPositionA(data).a - m_ReferenceAngle;
    UpdateLimitState();
    if (!m_EnableMotor || inertiaSum <= 0)
        m_MotorImpulse = 0;

    const float warmStart = GetWarmStart(data.step);
    m_PointImpulse *= warmStart;
    m_MotorImpulse *= warmStart;
    m_LowerImpulse *= warmStart;
    m_UpperImpulse *= warmStart;
    Velocities(*this, data).ApplyAt(m_PointImpulse, GetAxialImpulse());
}

void PhysicsHingeJoint2D::SolveMotor(Velocities& velocities, float h)
{
    const float bound = h * m_MaxMotorTorque;
    const float old = m_MotorImpulse;
    m_MotorImpulse = std::clamp(old - m_AxialMass * (velocities.wB - velocities.wA - m_MotorSpeed), -bound, bound);
    const float applied = m_MotorImpulse - old;
    velocities.Apply(Vector2f::kZero, applied, applied);
}

/// Each side only pushes. It begins before the limit is reached, as far as it would be passed in this step.
void PhysicsHingeJoint2D::SolveLimits(Velocities& velocities, float inverseDt)
{
    const auto solve = [&](float& impulse, float distance, float speed, float sign)
    {
        const float old = impulse;
        impulse = std::max(old - m_AxialMass * (speed + std::max(distance, 0.0F) * inverseDt), 0.0F);
        const float applied = sign * (impulse - old);
        velocities.Apply(Vector2f::kZero, applied, applied);
    };
    solve(m_LowerImpulse, m_Angle - m_LowerAngle, velocities.wB - velocities.wA, 1);
    solve(m_UpperImpulse, m_UpperAngle - m_Angle, velocities.wA - velocities.wB, -1);
}

void PhysicsHingeJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    if (GetInertiaSum() != 0)
    {
        if (m_EnableMotor)
            SolveMotor(velocities, data.step.dt);
        if (m_EnableLimit)
            SolveLimits(velocities, data.step.inverseDt);
    }
    const Vector2f impulse = m_K.Solve(-velocities.GetAnchorVelocity());
    m_PointImpulse += impulse;
    velocities.ApplyAt(impulse);
}

/// Returns how far the angle is off.
float PhysicsHingeJoint2D::SolveLimitPosition(const SolverData2D& data) const
{
    if (!m_EnableLimit || GetInertiaSum() == 0)
        return 0;
    const float angle = GetPositionB(data).a - GetPositionA(data).a - m_ReferenceAngle;
    const float maxCorrection = g_SolverSettings2D.maxAngularCorrection;
    float C = 0;
    if (std::abs(m_UpperAngle - m_LowerAngle) < 2 * kAngularSlop)
        C = std::clamp(angle - m_LowerAngle, -maxCorrection, maxCorrection);
    else if (angle <= m_LowerAngle)
        C = std::clamp(angle - m_LowerAngle + kAngularSlop, -maxCorrection, 0.0F);
    else if (angle >= m_UpperAngle)
        C = std::clamp(angle - m_UpperAngle - kAngularSlop, 0.0F, maxCorrection);
    Move(data, Vector2f::kZero, -m_AxialMass * C, -m_AxialMass * C);
    return std::abs(C);
}

bool PhysicsHingeJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    const float angularError = SolveLimitPosition(data);
    const Vector2f C = UpdateLeverArms(data);
    MoveAt(data, GetPointMatrix().Solve(-C));
    return Magnitude(C) <= kLinearSlop && angularError <= kAngularSlop;
}
