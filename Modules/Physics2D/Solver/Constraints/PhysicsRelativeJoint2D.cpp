#include "Modules/Physics2D/Solver/Constraints/PhysicsRelativeJoint2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

PhysicsRelativeJoint2D::PhysicsRelativeJoint2D(const RelativeJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.linearOffset, Vector2f::kZero)
    , maxForce(definition.maxForce)
    , maxTorque(definition.maxTorque)
    , correctionScale(definition.correctionScale)
    , m_AngularOffset(definition.angularOffset)
{
}

Vector2f PhysicsRelativeJoint2D::GetAnchorA() const
{
    return bodyA.transform.position;
}

void PhysicsRelativeJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    m_LinearError = UpdateLeverArms(data);
    m_AngularError = GetPositionB(data).a - GetPositionA(data).a - m_AngularOffset;
    m_LinearMass = GetPointMatrix().GetInverse();
    const float inertiaSum = GetInertiaSum();
    m_AngularMass = inertiaSum > 0 ? 1 / inertiaSum : inertiaSum;
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(m_Impulse.linear, m_Impulse.angular);
}

void PhysicsRelativeJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const float correction = data.step.inverseDt * correctionScale;
    const float turn = m_Impulse.AddAngular(
        -m_AngularMass * (velocities.wB - velocities.wA + correction * m_AngularError), data.step.dt * maxTorque);
    velocities.Apply(Vector2f::kZero, turn, turn);
    const Vector2f speed = velocities.GetAnchorVelocity() + correction * m_LinearError;
    velocities.ApplyAt(m_Impulse.AddLinear(m_LinearMass * -speed, data.step.dt * maxForce));
}
