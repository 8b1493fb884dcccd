#include "Modules/Physics2D/Solver/Constraints/PhysicsRelativeJoint2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

PhysicsRelativeJoint2D::PhysicsRelativeJoint2D(const RelativeJointDef2D& definition)
    : PhysicsJoint2D(definition, Vector2f::kZero, Vector2f::kZero)
    , maxForce(definition.maxForce)
    , maxTorque(definition.maxTorque)
    , correctionScale(definition.correctionScale)
    , m_LinearOffset(definition.linearOffset)
    , m_AngularOffset(definition.angularOffset)
{
}

Vector2f PhysicsRelativeJoint2D::GetAnchorA() const
{
    return bodyA.transform.position;
}

Vector2f PhysicsRelativeJoint2D::GetAnchorB() const
{
    return bodyB.transform.position;
}

/// Has the bodies pull at the centre of mass of the one that turns more easily: a small force at the end of a long
/// lever would only turn it. Without torque that is body B, so that body A doesn't go round with a ball that rolls.
void PhysicsRelativeJoint2D::ChooseAnchors()
{
    const Rotation2D turn(m_AngularOffset);
    const bool isHeldAtB = iB > 0 && (iB > iA || maxTorque == 0);
    localAnchorA = isHeldAtB ? m_LinearOffset + turn.Apply(localCenterB) : localCenterA;
    localAnchorB = turn.ApplyInverse(localAnchorA - m_LinearOffset);
}

void PhysicsRelativeJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    ChooseAnchors();
    m_LinearError = UpdateLeverArms(data);
    m_AngularError = GetPositionB(data).a - GetPositionA(data).a - m_AngularOffset;
    m_LinearMass = GetPointMatrix().GetInverse();
    m_AngularMass = GetInertiaSum() > 0 ? 1 / GetInertiaSum() : 0;
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(m_Impulse.linear, m_Impulse.angular);
}

void PhysicsRelativeJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const float correction = data.step.inverseDt * correctionScale;
    const float maxPush = data.step.dt * maxForce, maxTurn = data.step.dt * maxTorque;
    const float turnSpeed = velocities.wB - velocities.wA + correction * m_AngularError;
    const float turn = m_Impulse.AddAngular(-m_AngularMass * turnSpeed, maxTurn);
    velocities.Apply(Vector2f::kZero, turn, turn);
    const Vector2f speed = velocities.GetAnchorVelocity() + correction * m_LinearError;
    velocities.ApplyAt(m_Impulse.AddLinear(m_LinearMass * -speed, maxPush));
}
