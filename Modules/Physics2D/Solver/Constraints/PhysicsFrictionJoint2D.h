#pragma once

#include "Modules/Physics2D/Solver/Constraints/BoundedImpulse2D.h"

struct FrictionJointDef2D : JointDef2D
{
    FrictionJointDef2D() : JointDef2D(JointType2D::kFriction) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    float maxForce = 0;
    float maxTorque = 0;
};

/// Brakes two bodies against each other, as things on a table are, seen from above.
struct PhysicsFrictionJoint2D final : PhysicsJoint2D
{
    explicit PhysicsFrictionJoint2D(const FrictionJointDef2D& definition);

    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_Impulse.linear; }
    float GetReactionTorque(float inverseDt) const override { return inverseDt * m_Impulse.angular; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;

    // Changes of these count from the next step on, and wake nobody.
    float maxForce;
    float maxTorque;

private:
    BoundedImpulse2D m_Impulse;
    Mat22 m_LinearMass;
    float m_AngularMass = 0;
};
