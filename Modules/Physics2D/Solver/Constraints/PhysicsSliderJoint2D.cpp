#include "Modules/Physics2D/Solver/Constraints/PhysicsSliderJoint2D.h"

#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>
#include <cmath>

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

/// As for hinges: the motor and a limit may have pushed against each other. That part of their impulses ends here.
void PhysicsSliderJoint2D::SetMotorSpeed(float speed)
{
    if (!Change(m_MotorSpeed, speed))
        return;
    const float wasted = std::clamp(m_MotorImpulse, std::min(-m_Impulse.z, 0.0F), std::max(-m_Impulse.z, 0.0F));
    m_MotorImpulse -= wasted;
    m_Impulse.z += wasted;
}

Vector2f PhysicsSliderJoint2D::GetReactionForce(float inverseDt) const
{
    return inverseDt * (m_Impulse.x * m_Perpendicular + (m_MotorImpulse + m_Impulse.z) * m_Axis);
}

float PhysicsSliderJoint2D::GetReactionTorque(float inverseDt) const
{
    const float turn = m_Impulse.x * m_S2 + m_Impulse.y + (m_MotorImpulse + m_Impulse.z) * m_A2;
    return inverseDt * turn - Cross(rB, GetReactionForce(inverseDt));
}

/// Returns the way from A's anchor to B's.
///
/// The bodies push each other at the point between their centres where that turns both alike. Then neither has to be
/// turned back, which no number is exact enough for when a small body is far from its anchor.
Vector2f PhysicsSliderJoint2D::UpdateAxes(const SolverData2D& data)
{
    const Vector2f d = UpdateLeverArms(data);
    const Rotation2D& rotationA = GetPositionA(data).rotation;
    m_Axis = rotationA.Apply(m_LocalXAxisA);
    m_Perpendicular = rotationA.Apply(m_LocalYAxisA);
    const Vector2f centers = d + rA - rB;
    const float inertiaSum = GetInertiaSum();
    const float share1 = inertiaSum > 0 ? iB / inertiaSum : 0, share2 = inertiaSum > 0 ? -iA / inertiaSum : 0;
    const float s = Cross(centers, m_Perpendicular), a = Cross(centers, m_Axis);
    m_S1 = share1 * s;
    m_S2 = share2 * s;
    m_A1 = share1 * a;
    m_A2 = share2 * a;
    return d;
}

Mat33 PhysicsSliderJoint2D::GetMatrix() const
{
    const float k13 = iA * m_S1 * m_A1 + iB * m_S2 * m_A2;
    const float inertiaSum = GetInertiaSum();
    Mat33 K;
    K.ex = Vector3f(mA + mB + iA * m_S1 * m_S1 + iB * m_S2 * m_S2, 0, k13);
    K.ey = Vector3f(0, inertiaSum != 0 ? inertiaSum : 1, 0);
    K.ez = Vector3f(k13, 0, mA + mB + iA * m_A1 * m_A1 + iB * m_A2 * m_A2);
    return K;
}

/// The nearer limit holds already before it is reached: else whatever presses against it would be fast for a step, and
/// throw off what lies on the body. The farther one doesn't: short kickers go from end to end in one step, and kick at
/// full speed.
void PhysicsSliderJoint2D::UpdateLimitState(float translation, float inverseDt)
{
    const SolverLimitState2D old = m_LimitState;
    m_SpeedToLimit = 0;
    if (!m_EnableLimit)
    {
        m_LimitState = SolverLimitState2D::kInactive;
    }
    else if (std::abs(m_UpperTranslation - m_LowerTranslation) < 2 * kLinearSlop)
    {
        m_LimitState = SolverLimitState2D::kEqualLimits;
    }
    else
    {
        constexpr float kOverlap = 0.1F * kLinearSlop; // so that a body at rest there has reached it
        const float aboveLower = translation - m_LowerTranslation;
        const float belowUpper = m_UpperTranslation - translation;
        const bool isLower = aboveLower < belowUpper;
        m_LimitState = isLower ? SolverLimitState2D::kAtLowerLimit : SolverLimitState2D::kAtUpperLimit;
        if (const float distance = std::min(aboveLower, belowUpper); distance > 0)
            m_SpeedToLimit = (isLower ? -1 : 1) * (distance + kOverlap) * inverseDt;
    }

    // A limit that wasn't reached before has not pushed yet.
    if (m_LimitState != old && m_LimitState != SolverLimitState2D::kEqualLimits)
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
    UpdateLimitState(Dot(m_Axis, d), data.step.inverseDt);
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
    if (m_LimitState != SolverLimitState2D::kInactive)
    {
        m_Impulse += m_K.Solve33(Vector3f(-Cdot.x, -Cdot.y, m_SpeedToLimit - getAxialSpeed()));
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

    // What is left once the bodies have turned back.
    const float across = C1.x - (Cross(rB, m_Perpendicular) - m_S2) * C1.y;
    const float along = C2 - (Cross(rB, m_Axis) - m_A2) * C1.y;
    const Mat33 K = GetMatrix();
    Vector3f impulse(0, 0, 0);
    if (isAtLimit)
    {
        impulse = K.Solve33(Vector3f(-across, -C1.y, -along));
    }
    else
    {
        const Vector2f solution = K.Solve22(Vector2f(-across, -C1.y));
        impulse = Vector3f(solution.x, solution.y, 0);
    }
    Move(data, impulse.x * m_Perpendicular + impulse.z * m_Axis, impulse.x * m_S1 + impulse.y + impulse.z * m_A1,
         impulse.x * m_S2 + impulse.y + impulse.z * m_A2);
    return linearError <= kLinearSlop && std::abs(C1.y) <= kAngularSlop;
}
