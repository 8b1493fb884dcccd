#include "Modules/Physics2D/Solver/Constraints/PhysicsTargetJoint2D.h"

#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

#include <algorithm>
#include <numbers>

PhysicsTargetJoint2D::PhysicsTargetJoint2D(const TargetJointDef2D& definition)
    : PhysicsJoint2D(definition, Vector2f::kZero, definition.localAnchorB)
    , maxForce(definition.maxForce)
    , frequency(definition.frequency)
    , dampingRatio(definition.dampingRatio)
    , m_Target(definition.target)
{
}

void PhysicsTargetJoint2D::SetTarget(const Vector2f& target)
{
    if (target == m_Target)
        return;
    bodyB.WakeUp();
    m_Target = target;
}

void PhysicsTargetJoint2D::Push(SolverVelocity2D& velocity, const Vector2f& impulse) const
{
    const float turn = iB * Cross(rB, impulse);
    if (!AreUsable(impulse.x, impulse.y, turn))
        return;
    velocity.v += mB * impulse;
    velocity.w += turn;
}

void PhysicsTargetJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    constexpr float kLowestFrequency = 0.0001F;
    const float h = data.step.dt;
    const float omega = 2 * std::numbers::pi_v<float> * std::max(frequency, kLowestFrequency);
    const float damping = 2 * bodyB.mass * dampingRatio * omega;
    float stiffness = bodyB.mass * omega * omega;
    if (!(damping + h * stiffness > kSolverEpsilon))
        stiffness = kSolverEpsilon; // a body without mass
    m_Gamma = h * (damping + h * stiffness);
    if (m_Gamma != 0)
        m_Gamma = 1 / m_Gamma;

    const SolverPosition2D& position = GetPositionB(data);
    rB = position.rotation.Apply(localAnchorB - localCenterB);
    const float mixed = -iB * rB.x * rB.y;
    const Mat22 K = {Vector2f(mB + iB * rB.y * rB.y + m_Gamma, mixed),
                     Vector2f(mixed, mB + iB * rB.x * rB.x + m_Gamma)};
    m_Mass = K.GetInverse();
    m_Bias = h * stiffness * m_Gamma * (position.c + rB - m_Target);

    // Without a brake, what hangs on its target would spin for ever.
    SolverVelocity2D& velocity = data.velocities[islandIndexB];
    velocity.w *= 0.98F;
    m_Impulse *= GetWarmStart(data.step);
    Push(velocity, m_Impulse);
    velocity.v = Scale(velocity.v, linearFactorsB);
}

void PhysicsTargetJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    SolverVelocity2D& velocity = data.velocities[islandIndexB];
    const Vector2f speed = velocity.v + Cross(velocity.w, rB);
    const Vector2f old = m_Impulse;
    m_Impulse -= m_Mass * (speed + m_Bias + m_Gamma * m_Impulse);
    const float bound = data.step.dt * maxForce;
    if (SqrMagnitude(m_Impulse) > bound * bound)
        m_Impulse *= bound / Magnitude(m_Impulse);
    Push(velocity, m_Impulse - old);
    velocity.v = Scale(velocity.v, linearFactorsB);
}
