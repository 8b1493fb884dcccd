#include "Modules/Physics2D/Solver/Constraints/PhysicsSliderJoint2D.h"

#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <cmath>
#include <utility>

PhysicsSliderJoint2D::PhysicsSliderJoint2D(const SliderJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , m_LocalXAxisA(ToDirection(definition.localAxisA))
    , m_LocalYAxisA(-m_LocalXAxisA.y, m_LocalXAxisA.x)
    , m_ReferenceAngle(definition.referenceAngle)
    , m_EnableLimit(definition.enableLimit)
    , m_LowerTranslation(definition.lowerTranslation)
    , m_UpperTranslation(definition.upperTranslation)
    , m_EnableMotor(definition.enableMotor)
    , m_MaxMotorForce(definition.maxMotorForce)
    , m_MotorSpeed(definition.motorSpeed)
{
}

void PhysicsSliderJoint2D::SetUseLimits(bool use)
{
    if (Change(m_EnableLimit, use))
        m_Impulse.z = 0;
}

void PhysicsSliderJoint2D::SetLimits(float lower, float upper)
{
    const bool isLowerNew = Change(m_LowerTranslation, lower);
    if (Change(m_UpperTranslation, upper) || isLowerNew)
        m_Impulse.z = 0;
}

/// As for hinges: the motor and the limit stop pushing against each other.
void PhysicsSliderJoint2D::SetMotorSpeed(float speed)
{
    if (Change(m_MotorSpeed, speed))
        m_MotorImpulse += std::exchange(m_Impulse.z, 0.0F);
}

Vector2f PhysicsSliderJoint2D::GetReactionForce(float inverseDt) const
{
    return inverseDt * (m_Impulse.x * m_Perpendicular + (m_MotorImpulse + m_Impulse.z) * m_Axis);
}

/// Returns the way from A's anchor to B's.
Vector2f PhysicsSliderJoint2D::UpdateAxes(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    const Rotation2D& rotationA = GetPositionA(data).rotation;
    m_Axis = rotationA.Apply(m_LocalXAxisA);
    m_Perpendicular = rotationA.Apply(m_LocalYAxisA);
    m_A1 = Cross(d + rA, m_Axis);
    m_A2 = Cross(rB, m_Axis);
    m_S1 = Cross(d + rA, m_Perpendicular);
    m_S2 = Cross(rB, m_Perpendicular);
    return d;
}

Mat33 PhysicsSliderJoint2D::GetMatrix() const
{
    const float k12 = iA * m_S1 + iB * m_S2;
    const float k13 = iA * m_S1 * m_A1 + iB * m_S2 * m_A2;
    const float k23 = iA * m_A1 + iB * m_A2;
    const float inertiaSum = GetInertiaSum();
    Mat33 K;
    K.ex = Vector3f(mA + mB + iA * m_S1 * m_S1 + iB * m_S2 * m_S2, k12, k13);
    K.ey = Vector3f(k12, inertiaSum != 0 ? inertiaSum : 1, k23);
    K.ez = Vector3f(k13, k23, mA + mB + iA * m_A1 * m_A1 + iB * m_A2 * m_A2);
    return K;
}

void PhysicsSliderJoint2D::UpdateLimitState(float translation)
{
    const SolverLimitState2D old = m_LimitState;
    if (!m_EnableLimit)
        m_LimitState = SolverLimitState2D::kInactive;
    else if (std::abs(m_UpperTranslation - m_LowerTranslation) < 2 * kLinearSlop)
        m_LimitState = SolverLimitState2D::kEqualLimits;
    else if (translation <= m_LowerTranslation)
        m_LimitState = SolverLimitState2D::kAtLowerLimit;
    else if (translation >= m_UpperTranslation)
        m_LimitState = SolverLimitState2D::kAtUpperLimit;
    else
        m_LimitState = SolverLimitState2D::kInactive;

    // A limit that has just been reached has not pushed yet.
    if (m_LimitState == SolverLimitState2D::kInactive ||
        (m_LimitState != old && m_LimitState != SolverLimitState2D::kEqualLimits))
        m_Impulse.z = 0;
}

void PhysicsSliderJoint2D::Apply(Velocities& velocities, const Vector3f& impulse, float motorImpulse) const
{
    const float axial = impulse.z + motorImpulse;
    velocities.Apply(impulse.x * m_Perpendicular + axial * m_Axis, impulse.x * m_S1 + impulse.y + axial * m_A1,
                     impulse.x * m_S2 + impulse.y + axial * m_A2);
}

void PhysicsSliderJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateAxes(data);
    m_K = GetMatrix();
    m_MotorMass = m_K.ez.z > 0 ? 1 / m_K.ez.z : 0;
    UpdateLimitState(Dot(m_Axis, d));
    if (!m_EnableMotor)
        m_MotorImpulse = 0;

    const float warmStart = GetWarmStart(data.step);
    m_Impulse *= warmStart;
    m_MotorImpulse *= warmStart;
    Velocities velocities(*this, data);
    Apply(velocities, m_Impulse, m_MotorImpulse);
}

void PhysicsSliderJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const auto getAxialSpeed = [&]
    { return Dot(m_Axis, velocities.vB - velocities.vA) + m_A2 * velocities.wB - m_A1 * velocities.wA; };

    if (m_EnableMotor && m_LimitState != SolverLimitState2D::kEqualLimits)
    {
        const float bound = data.step.dt * m_MaxMotorForce;
        const float old = m_MotorImpulse;
        m_MotorImpulse = std::clamp(old + m_MotorMass * (m_MotorSpeed - getAxialSpeed()), -bound, bound);
        Apply(velocities, Vector3f(0, 0, 0), m_MotorImpulse - old);
    }

    const Vector2f Cdot(Dot(m_Perpendicular, velocities.vB - velocities.vA) + m_S2 * velocities.wB -
                            m_S1 * velocities.wA,
                        velocities.wB - velocities.wA);
    const Vector3f old = m_Impulse;
    if (m_EnableLimit && m_LimitState != SolverLimitState2D::kInactive)
    {
        m_Impulse += m_K.Solve33(Vector3f(-Cdot.x, -Cdot.y, -getAxialSpeed()));
        if (m_LimitState == SolverLimitState2D::kAtLowerLimit)
            m_Impulse.z = std::max(m_Impulse.z, 0.0F);
        else if (m_LimitState == SolverLimitState2D::kAtUpperLimit)
            m_Impulse.z = std::min(m_Impulse.z, 0.0F);
        // Solves the other two once more, with the limited impulse.
        const Vector2f rest = m_K.Solve22(-Cdot - (m_Impulse.z - old.z) * Vector2f(m_K.ez.x, m_K.ez.y));
        m_Impulse.x = old.x + rest.x;
        m_Impulse.y = old.y + rest.y;
    }
    else
    {
        const Vector2f change = m_K.Solve22(-Cdot);
        m_Impulse.x += change.x;
        m_Impulse.y += change.y;
    }
    Apply(velocities, m_Impulse - old);
}

bool PhysicsSliderJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    const Vector2f d = UpdateAxes(data);
    const Vector2f C1(Dot(m_Perpendicular, d), GetPositionB(data).a - GetPositionA(data).a - m_ReferenceAngle);
    float linearError = std::abs(C1.x);
    float C2 = 0;
    bool isAtLimit = false;
    if (m_EnableLimit)
    {
        const float maxCorrection = g_SolverSettings2D.maxLinearCorrection;
        const float translation = Dot(m_Axis, d);
        const float belowLower = m_LowerTranslation - translation;
        const float aboveUpper = translation - m_UpperTranslation;
        isAtLimit = true;
        if (std::abs(m_UpperTranslation - m_LowerTranslation) < 2 * kLinearSlop)
        {
            C2 = std::clamp(-belowLower, -maxCorrection, maxCorrection);
            linearError = std::max(linearError, std::abs(belowLower));
        }
        else if (belowLower >= 0)
        {
            C2 = std::clamp(kLinearSlop - belowLower, -maxCorrection, 0.0F);
            linearError = std::max(linearError, belowLower);
        }
        else if (aboveUpper >= 0)
        {
            C2 = std::clamp(aboveUpper - kLinearSlop, 0.0F, maxCorrection);
            linearError = std::max(linearError, aboveUpper);
        }
        else
        {
            isAtLimit = false;
        }
    }

    const Mat33 K = GetMatrix();
    Vector3f impulse(0, 0, 0);
    if (isAtLimit)
    {
        impulse = K.Solve33(Vector3f(-C1.x, -C1.y, -C2));
    }
    else
    {
        const Vector2f solution = K.Solve22(-C1);
        impulse = Vector3f(solution.x, solution.y, 0);
    }
    Move(data, impulse.x * m_Perpendicular + impulse.z * m_Axis, impulse.x * m_S1 + impulse.y + impulse.z * m_A1,
         impulse.x * m_S2 + impulse.y + impulse.z * m_A2);
    return linearError <= kLinearSlop && std::abs(C1.y) <= kAngularSlop;
}
