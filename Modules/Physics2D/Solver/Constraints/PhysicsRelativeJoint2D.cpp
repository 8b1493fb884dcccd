#include "Modules/Physics2D/Solver/Constraints/PhysicsRelativeJoint2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

#include <cmath>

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
    const Mat33 K = GetPoseMatrix();
    m_LinearMass = GetPointMatrix().GetInverse();
    m_AngularMass = K.ez.z > 0 ? 1 / K.ez.z : K.ez.z;
    m_Mass = K.ez.z > 0 ? K.GetSymInverse33() : K.GetInverse22();
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(m_Impulse.linear, m_Impulse.angular);
}

void PhysicsRelativeJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const float correction = data.step.inverseDt * correctionScale;
    const float maxPush = data.step.dt * maxForce, maxTurn = data.step.dt * maxTorque;
    const auto getSpeed = [&] { return velocities.GetAnchorVelocity() + correction * m_LinearError; };
    const auto getTurnSpeed = [&] { return velocities.wB - velocities.wA + correction * m_AngularError; };

    // At once, if force and torque reach: one after the other, a small body would never come to rest far from its
    // place.
    const Vector2f speed = getSpeed();
    const Vector3f both = m_Mass * -Vector3f(speed.x, speed.y, getTurnSpeed());
    const BoundedImpulse2D sum = {m_Impulse.linear + Vector2f(both.x, both.y), m_Impulse.angular + both.z};
    if (Magnitude(sum.linear) <= maxPush && std::abs(sum.angular) <= maxTurn)
    {
        m_Impulse = sum;
        return velocities.ApplyAt(Vector2f(both.x, both.y), both.z);
    }
    const float turn = m_Impulse.AddAngular(-m_AngularMass * getTurnSpeed(), maxTurn);
    velocities.Apply(Vector2f::kZero, turn, turn);
    velocities.ApplyAt(m_Impulse.AddLinear(m_LinearMass * -getSpeed(), maxPush));
}
