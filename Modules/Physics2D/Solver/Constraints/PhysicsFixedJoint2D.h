#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct FixedJointDef2D : JointDef2D
{
    FixedJointDef2D() : JointDef2D(JointType2D::kFixed) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    float referenceAngle = 0; ///< of B less that of A
    float frequency = 0;      ///< above 0, the bodies may turn a little, as on a spring
    float dampingRatio = 0;
};

/// Glues two bodies together.
struct PhysicsFixedJoint2D final : PhysicsJoint2D
{
    explicit PhysicsFixedJoint2D(const FixedJointDef2D& definition);

    float GetReferenceAngle() const { return m_ReferenceAngle; }

    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * Vector2f(m_Impulse.x, m_Impulse.y); }
    float GetReactionTorque(float inverseDt) const override { return inverseDt * m_Impulse.z; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

    // Changes of these count from the next step on, and wake nobody.
    float frequency;
    float dampingRatio;

private:
    const float m_ReferenceAngle;
    Vector3f m_Impulse = Vector3f(0, 0, 0); ///< the third component turns
    Mat33 m_Mass;
    float m_Bias = 0;
    float m_Gamma = 0;
};
