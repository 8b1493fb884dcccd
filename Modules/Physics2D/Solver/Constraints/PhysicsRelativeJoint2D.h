#pragma once

#include "Modules/Physics2D/Solver/Constraints/BoundedImpulse2D.h"

struct RelativeJointDef2D : JointDef2D
{
    RelativeJointDef2D() : JointDef2D(JointType2D::kRelative) {}

    Vector2f linearOffset = Vector2f::kZero; ///< of body B, seen from body A
    float angularOffset = 0;
    float maxForce = 1;
    float maxTorque = 1;
    float correctionScale = 0.3F; ///< the share of the way that one step makes
};

/// Drives body B to a place beside body A, with no more than a given force.
struct PhysicsRelativeJoint2D final : PhysicsJoint2D
{
    explicit PhysicsRelativeJoint2D(const RelativeJointDef2D& definition);

    void SetLinearOffset(const Vector2f& offset) { Change(localAnchorA, offset); }
    void SetAngularOffset(float offset) { Change(m_AngularOffset, offset); }
    const Vector2f& GetLinearOffset() const { return localAnchorA; }
    float GetAngularOffset() const { return m_AngularOffset; }

    Vector2f GetAnchorA() const override; ///< where body A is, not the offset
    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_Impulse.linear; }
    float GetReactionTorque(float inverseDt) const override { return inverseDt * m_Impulse.angular; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;

    // They count from the next step on, and wake nobody.
    float maxForce;
    float maxTorque;
    float correctionScale;

private:
    float m_AngularOffset;
    BoundedImpulse2D m_Impulse;
    Vector2f m_LinearError = Vector2f::kZero;
    float m_AngularError = 0;
    Mat22 m_LinearMass;
    float m_AngularMass = 0;
};
