#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct PulleyJointDef2D : JointDef2D
{
    PulleyJointDef2D() : JointDef2D(JointType2D::kPulley) {}

    Vector2f groundAnchorA = Vector2f::kZero; ///< in the world
    Vector2f groundAnchorB = Vector2f::kZero;
    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    float lengthA = 0;
    float lengthB = 0;
    float ratio = 1;
};

/// Two bodies at the ends of a rope that runs over two fixed points: the length on A's side and `ratio` times that on
/// B's side stay the same together.
struct PhysicsPulleyJoint2D final : PhysicsJoint2D
{
    explicit PhysicsPulleyJoint2D(const PulleyJointDef2D& definition);

    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_Impulse * m_UB; }
    float GetReactionTorque(float inverseDt) const override { return 0; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

private:
    /// Finds both directions and the mass. Returns the length of the rope.
    float UpdateRope(const SolverData2D& data);
    void Pull(Velocities& velocities, float impulse) const;

    const Vector2f m_GroundAnchorA;
    const Vector2f m_GroundAnchorB;
    const float m_Ratio;
    const float m_RopeLength;
    Vector2f m_UA = Vector2f::kZero; ///< from the fixed points to the anchors
    Vector2f m_UB = Vector2f::kZero;
    float m_Impulse = 0;
    float m_Mass = 0;
};
