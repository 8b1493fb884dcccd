#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct WheelJointDef2D : JointDef2D
{
    WheelJointDef2D() : JointDef2D(JointType2D::kWheel) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    Vector2f localAxisA = Vector2f::kYAxis; ///< its length scales translations and speeds
    bool enableMotor = false;
    float maxMotorTorque = 0;
    float motorSpeed = 0;
    float frequency = 0; ///< of the suspension; without one, the wheel is free along the axis
    float dampingRatio = 0;
};

/// Body B is a wheel of body A: it turns, driven by a motor, and its suspension lets it move along a line.
struct PhysicsWheelJoint2D final : PhysicsJoint2D
{
    explicit PhysicsWheelJoint2D(const WheelJointDef2D& definition);

    float GetJointTranslation() const { return GetTranslationAlong(m_LocalXAxisA); }
    float GetJointLinearSpeed() const { return GetSpeedAlong(m_LocalXAxisA); }
    float GetJointAngle() const;
    float GetJointSpeed() const;
    float GetMotorTorque(float inverseDt) const { return inverseDt * m_MotorImpulse; }

    void SetUseMotor(bool use) { Change(m_EnableMotor, use); }
    void SetMotorSpeed(float speed) { Change(m_MotorSpeed, speed); }
    void SetMaxMotorTorque(float torque) { Change(m_MaxMotorTorque, torque); }

    Vector2f GetReactionForce(float inverseDt) const override;
    float GetReactionTorque(float inverseDt) const override { return inverseDt * m_MotorImpulse; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

private:
    void InitializeSpring(const Vector2f& d, const Rotation2D& rotationA, float h);
    void ApplyAcross(Velocities& velocities, float impulse) const;
    void ApplyAlong(Velocities& velocities, float impulse) const;

    Vector2f m_LocalXAxisA;
    Vector2f m_LocalYAxisA;
    bool m_EnableMotor;
    float m_MaxMotorTorque;
    float m_MotorSpeed;
    float m_Frequency;
    float m_DampingRatio;

    float m_Impulse = 0; ///< that keeps the wheel on the line
    float m_MotorImpulse = 0;
    float m_SpringImpulse = 0;

    Vector2f m_Ax = Vector2f::kZero; ///< along the line, in the world
    Vector2f m_Ay = Vector2f::kZero;
    float m_SAx = 0, m_SBx = 0; ///< how much a push along the line turns the bodies
    float m_SAy = 0, m_SBy = 0;
    float m_Mass = 0;
    float m_MotorMass = 0;
    float m_SpringMass = 0;
    float m_Bias = 0;
    float m_Gamma = 0;
};
