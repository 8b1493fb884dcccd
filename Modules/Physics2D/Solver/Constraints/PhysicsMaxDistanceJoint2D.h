#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct MaxDistanceJointDef2D : JointDef2D
{
    MaxDistanceJointDef2D() : JointDef2D(JointType2D::kMaxDistance) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    float maxLength = 1;
};

/// Keeps two anchors from being farther apart than a rope is long.
struct PhysicsMaxDistanceJoint2D final : PhysicsJoint2D
{
    explicit PhysicsMaxDistanceJoint2D(const MaxDistanceJointDef2D& definition);

    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_Impulse * m_U; }
    float GetReactionTorque(float inverseDt) const override { return 0; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

    float maxLength; ///< counts from the next step on, and wakes nobody

private:
    Vector2f m_U = Vector2f::kZero; ///< from A's anchor to B's
    float m_Length = 0;
    float m_Impulse = 0; ///< never above 0: a rope only pulls
    float m_Mass = 0;
};
