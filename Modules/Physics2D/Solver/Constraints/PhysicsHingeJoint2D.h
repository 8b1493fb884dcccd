#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct HingeJointDef2D : JointDef2D
{
    HingeJointDef2D() : JointDef2D(JointType2D::kHinge) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    float referenceAngle = 0; ///< of B less that of A where the joint's angle is 0
    bool enableLimit = false;
    float lowerAngle = 0;
    float upperAngle = 0;
    bool enableMotor = false;
    float motorSpeed = 0;
    float maxMotorTorque = 0;
};

/// Pins two bodies together at a point, about which they may turn: within limits, and driven by a motor.
struct PhysicsHingeJoint2D final : PhysicsJoint2D
{
    explicit PhysicsHingeJoint2D(const HingeJointDef2D& definition);

    float GetJointAngle() const;
    float GetJointSpeed() const;
    float GetMotorTorque(float inverseDt) const { return inverseDt * m_MotorImpulse; }
    float GetReferenceAngle() const { return m_ReferenceAngle; }
    SolverLimitState2D GetLimitState() const { return m_LimitState; }

    void SetUseMotor(bool use) { Change(m_EnableMotor, use); }
    void SetMotorSpeed(float speed);
    void SetMaxMotorTorque(float torque) { Change(m_MaxMotorTorque, torque); }
    void SetUseLimits(bool use);
    void SetLimits(float lower, float upper);

    Vector2f GetReactionForce(float inverseDt) const override { return inverseDt * m_PointImpulse; }
    float GetReactionTorque(float inverseDt) const override { return inverseDt * GetAxialImpulse(); }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

private:
    float GetAxialImpulse() const { return m_MotorImpulse + m_LowerImpulse - m_UpperImpulse; }
    void UpdateLimitState();
    void SolveMotor(Velocities& velocities, float h);
    void SolveLimits(Velocities& velocities, float inverseDt);
    float SolveLimitPosition(const SolverData2D& data) const;

    float m_ReferenceAngle;
    bool m_EnableLimit;
    float m_LowerAngle;
    float m_UpperAngle;
    bool m_EnableMotor;
    float m_MotorSpeed;
    float m_MaxMotorTorque;

    Vector2f m_PointImpulse = Vector2f::kZero;
    float m_MotorImpulse = 0;
    float m_LowerImpulse = 0;
    float m_UpperImpulse = 0;

    Mat22 m_K;
    float m_Angle = 0;
    float m_AxialMass = 0;
    SolverLimitState2D m_LimitState = SolverLimitState2D::kInactive;
};
