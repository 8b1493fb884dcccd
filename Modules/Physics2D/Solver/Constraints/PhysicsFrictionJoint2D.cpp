#include "Modules/Physics2D/Solver/Constraints/PhysicsFrictionJoint2D.h"

PhysicsFrictionJoint2D::PhysicsFrictionJoint2D(const FrictionJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , maxForce(definition.maxForce)
    , maxTorque(definition.maxTorque)
{
}

void PhysicsFrictionJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    UpdateLeverArms(data);
    m_LinearMass = GetPointMatrix().GetInverse();
    const float inertiaSum = GetInertiaSum();
    m_AngularMass = inertiaSum > 0 ? 1 / inertiaSum : inertiaSum;
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(m_Impulse.linear, m_Impulse.angular);
}

void PhysicsFrictionJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    const float turn = m_Impulse.AddAngular(-m_AngularMass * (velocities.wB - velocities.wA), data.step.dt * maxTorque);
    velocities.Apply(Vector2f::kZero, turn, turn);
    velocities.ApplyAt(m_Impulse.AddLinear(m_LinearMass * -velocities.GetAnchorVelocity(), data.step.dt * maxForce));
}
