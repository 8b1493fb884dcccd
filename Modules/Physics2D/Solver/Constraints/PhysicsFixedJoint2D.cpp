#include "Modules/Physics2D/Solver/Constraints/PhysicsFixedJoint2D.h"

#include <cmath>

PhysicsFixedJoint2D::PhysicsFixedJoint2D(const FixedJointDef2D& definition)
    : PhysicsJoint2D(definition, definition.localAnchorA, definition.localAnchorB)
    , frequency(definition.frequency)
    , dampingRatio(definition.dampingRatio)
    , m_ReferenceAngle(definition.referenceAngle)
{
}

void PhysicsFixedJoint2D::InitializeVelocityConstraints(const SolverData2D& data)
{
    UpdateLeverArms(data);
    const Mat33 K = GetPoseMatrix();
    m_Bias = m_Gamma = 0;
    if (frequency > 0)
    {
        const float error = GetPositionB(data).a - GetPositionA(data).a - m_ReferenceAngle;
        const Spring spring(GetInertiaSum(), error, frequency, dampingRatio, data.step.dt);
        m_Mass = K.GetInverse22();
        m_Mass.ez.z = spring.mass;
        m_Bias = spring.bias;
        m_Gamma = spring.gamma;
    }
    else
    {
        m_Mass = K.ez.z == 0 ? K.GetInverse22() : K.GetSymInverse33();
    }
    m_Impulse *= GetWarmStart(data.step);
    Velocities(*this, data).ApplyAt(Vector2f(m_Impulse.x, m_Impulse.y), m_Impulse.z);
}

void PhysicsFixedJoint2D::SolveVelocityConstraints(const SolverData2D& data)
{
    Velocities velocities(*this, data);
    if (frequency > 0)
    {
        const float turn = -m_Mass.ez.z * (velocities.wB - velocities.wA + m_Bias + m_Gamma * m_Impulse.z);
        m_Impulse.z += turn;
        velocities.Apply(Vector2f::kZero, turn, turn);
        const Vector2f push = m_Mass.GetMat22() * -velocities.GetAnchorVelocity();
        m_Impulse += Vector3f(push.x, push.y, 0);
        velocities.ApplyAt(push);
        return;
    }
    const Vector2f speed = velocities.GetAnchorVelocity();
    const Vector3f impulse = m_Mass * -Vector3f(speed.x, speed.y, velocities.wB - velocities.wA);
    m_Impulse += impulse;
    velocities.ApplyAt(Vector2f(impulse.x, impulse.y), impulse.z);
}

bool PhysicsFixedJoint2D::SolvePositionConstraints(const SolverData2D& data)
{
    const Vector2f C1 = UpdateLeverArms(data);
    const Mat33 K = GetPoseMatrix();
    const float C2 = frequency > 0 ? 0 : GetPositionB(data).a - GetPositionA(data).a - m_ReferenceAngle;
    if (frequency > 0 || !(K.ez.z > 0))
    {
        MoveAt(data, K.Solve22(-C1));
    }
    else
    {
        const Vector3f impulse = K.Solve33(Vector3f(-C1.x, -C1.y, -C2));
        MoveAt(data, Vector2f(impulse.x, impulse.y), impulse.z);
    }
    return Magnitude(C1) <= kLinearSlop && std::abs(C2) <= kAngularSlop;
}
