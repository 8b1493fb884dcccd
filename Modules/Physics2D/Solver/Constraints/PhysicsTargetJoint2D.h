#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct TargetJointDef2D : JointDef2D
{
    TargetJointDef2D() : JointDef2D(JointType2D::kTarget) {}

    Vector2f target = Vector2f::kZero; ///< in the world
    Vector2f localAnchorB = Vector2f::kZero;
    float maxForce = 0;
    float frequency = 5;
    float dampingRatio = 0.7F;
};

/// Pulls an anchor of body B to a point of the world, as by a spring. Body A has no part in it.
struct PhysicsTargetJoint2D final : PhysicsJoint2D
{
    explicit PhysicsTargetJoint2D(const TargetJointDef2D& definition);

    /// Wakes body B when the target is a new one.
    void SetTarget(const Vector2f& target);
    const Vector2f& GetTarget() const { return m_Target; }

    Vector2f GetAnchorA() const override { return m_Target; }
    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_Impulse; }
    float GetReactionTorque(float inverseDt) const override { return 0; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;

    // Changes of these count from the next step on, and wake nobody.
    float maxForce;
    float frequency;
    float dampingRatio;

private:
    void Push(SolverVelocity2D& velocity, const Vector2f& impulse) const;

    Vector2f m_Target;
    Vector2f m_Impulse = Vector2f::kZero;
    Mat22 m_Mass;
    Vector2f m_Bias = Vector2f::kZero;
    float m_Gamma = 0;
};
