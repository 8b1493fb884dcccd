#pragma once

#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"

struct SliderJointDef2D : JointDef2D
{
    SliderJointDef2D() : JointDef2D(JointType2D::kSlider) {}

    Vector2f localAnchorA = Vector2f::kZero;
    Vector2f localAnchorB = Vector2f::kZero;
    Vector2f localAxisA = Vector2f::kXAxis;
    float referenceAngle = 0; ///< of B less that of A
    bool enableLimit = false;
    float lowerTranslation = 0;
    float upperTranslation = 0;
    bool enableMotor = false;
    float maxMotorForce = 0;
    float motorSpeed = 0;
};

/// Lets body B slide along a line of body A without turning: within limits, and driven by a motor.
struct PhysicsSliderJoint2D final : PhysicsJoint2D
{
    explicit PhysicsSliderJoint2D(const SliderJointDef2D& definition);

    float GetJointTranslation() const { return GetTranslationAlong(m_LocalXAxisA); }
    float GetJointSpeed() const { return GetSpeedAlong(m_LocalXAxisA); }
    float GetMotorForce(float inverseDt) const { return inverseDt * m_MotorImpulse; }
    float GetReferenceAngle() const { return m_ReferenceAngle; }
    SolverLimitState2D GetLimitState() const { return m_LimitState; }

    void SetUseMotor(bool use) { Change(m_EnableMotor, use); }
    void SetMotorSpeed(float speed);
    void SetMaxMotorForce(float force) { Change(m_MaxMotorForce, force); }
    void SetUseLimits(bool use);
    void SetLimits(float lower, float upper);

    Vector2f GetReactionForce(float inverseDt) const override;
    float GetReactionTorque(float inverseDt) const override { return inverseDt * m_Impulse.y; }
    void InitializeVelocityConstraints(const SolverData2D& data) override;
    void SolveVelocityConstraints(const SolverData2D& data) override;
    bool SolvePositionConstraints(const SolverData2D& data) override;

private:
    Vector2f UpdateAxes(const SolverData2D& data);
    Mat33 GetMatrix() const;
    void UpdateLimitState(float translation);
    void Apply(Velocities& velocities, const Vector3f& impulse, float motorImpulse = 0) const;

    Vector2f m_LocalXAxisA;
    Vector2f m_LocalYAxisA;
    float m_ReferenceAngle;
    bool m_EnableLimit;
    float m_LowerTranslation;
    float m_UpperTranslation;
    bool m_EnableMotor;
    float m_MaxMotorForce;
    float m_MotorSpeed;

    Vector3f m_Impulse = Vector3f(0, 0, 0); ///< across the axis, against turning, of the limits
    float m_MotorImpulse = 0;
    SolverLimitState2D m_LimitState = SolverLimitState2D::kInactive;

    Vector2f m_Axis = Vector2f::kZero; ///< in the world
    Vector2f m_Perpendicular = Vector2f::kZero;
    float m_S1, m_S2; ///< how much a push across the axis turns the bodies
    float m_A1, m_A2; ///< and one along it
    Mat33 m_K;
    float m_MotorMass = 0;
};
