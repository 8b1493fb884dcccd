#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct DistanceJointDef2D : JointDef2D
{
    DistanceJointDef2D() : JointDef2D(JointType2D::kDistance) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    float length = 1;
    float frequency = 0; ///< 0 for a rod, more for a spring
    float dampingRatio = 0;
};

/// Holds two anchors at a distance, as a rod or as a spring does.
struct PhysicsDistanceJoint2D final : PhysicsJoint2D
{
    explicit PhysicsDistanceJoint2D(const DistanceJointDef2D& definition);

    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_Impulse * m_U; }
    float GetReactionTorque(float inverseDt) const override { return 0; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

    // Changes of these count from the next step on, and wake nobody.
    float length;
    float frequency;
    float dampingRatio;

private:
    Vector2f m_U = Vector2f::kZero; ///< from A's anchor to B's
    float m_Impulse = 0;
    float m_Mass = 0;
    float m_Bias = 0;
    float m_Gamma = 0;
};
