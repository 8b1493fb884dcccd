#pragma once

#include "ScriptClasses/Physics2D.h"

namespace QuarnEngine
{

enum class JointBreakAction2D : int32_t
{
    kIgnore,
    kCallbackOnly,
    kDisable,
    kDestroy,
};

/// Ties the Rigidbody2D on its game object to another one, or to the world. Scripts beside it hear when it breaks:
/// `void OnJointBreak2D(Joint2D* joint)`.
///
/// When the other body is switched off, it lets go, until it is itself switched off and on again.
struct Joint2D : Behaviour
{
    Joint2D() {}

    Rigidbody2D* GetConnectedBody() { return CallEngine<"QuarnEngine.Joint2D::get_connectedBody", Rigidbody2D*>(this); }
    void SetConnectedBody(Rigidbody2D* body) { CallEngine<"QuarnEngine.Joint2D::set_connectedBody">(this, body); }
    /// Sets whether the two bodies collide with each other. What is tied to the world goes through all colliders
    /// without a body, unless this is on.
    void SetEnableCollision(bool enable) { CallEngine<"QuarnEngine.Joint2D::set_enableCollision">(this, enable); }
    void SetBreakForce(float force) { CallEngine<"QuarnEngine.Joint2D::set_breakForce">(this, force); }
    void SetBreakTorque(float torque) { CallEngine<"QuarnEngine.Joint2D::set_breakTorque">(this, torque); }
    void SetBreakAction(JointBreakAction2D action) { CallEngine<"QuarnEngine.Joint2D::set_breakAction">(this, action); }
    /// Returns the force that holds the bodies.
    Vector2 GetReactionForce() { return CallEngine<"QuarnEngine.Joint2D::get_reactionForce_Injected", Vector2>(this); }
};

struct AnchoredJoint2D : Joint2D
{
    AnchoredJoint2D() {}

    void SetAnchor(const Vector2& anchor)
    {
        CallEngine<"QuarnEngine.AnchoredJoint2D::set_anchor_Injected">(this, anchor);
    }
    Vector2 GetConnectedAnchor()
    {
        return CallEngine<"QuarnEngine.AnchoredJoint2D::get_connectedAnchor_Injected", Vector2>(this);
    }
    void SetConnectedAnchor(const Vector2& anchor)
    {
        CallEngine<"QuarnEngine.AnchoredJoint2D::set_connectedAnchor_Injected">(this, anchor);
    }
    void SetAutoConfigureConnectedAnchor(bool automatic)
    {
        CallEngine<"QuarnEngine.AnchoredJoint2D::set_autoConfigureConnectedAnchor">(this, automatic);
    }
};

struct JointMotor2D
{
    float speed = 0;
    float maxForce = 10000;
};

struct JointAngleLimits2D
{
    float min = 0;
    float max = 359;
};

/// A door, or a pendulum. Angles are in degrees.
///
/// As a chain it carries some hundred times what a link weighs. More stretches it, unless a DistanceJoint2D with
/// SetMaxDistanceOnly ties the load to where the chain begins.
struct HingeJoint2D : AnchoredJoint2D
{
    HingeJoint2D() {}

    void SetMotor(const JointMotor2D& motor)
    {
        CallEngine<"QuarnEngine.HingeJoint2D::set_motor_Injected">(this, motor);
    }
    void SetLimits(const JointAngleLimits2D& limits)
    {
        CallEngine<"QuarnEngine.HingeJoint2D::set_limits_Injected">(this, limits);
    }
    float GetJointAngle() { return CallEngine<"QuarnEngine.HingeJoint2D::get_jointAngle", float>(this); }
    float GetJointSpeed() { return CallEngine<"QuarnEngine.HingeJoint2D::get_jointSpeed", float>(this); }
};

/// Lets its body slide along a line.
struct SliderJoint2D : AnchoredJoint2D
{
    SliderJoint2D() {}

    void SetAngle(float degrees)
    {
        CallEngine<"QuarnEngine.SliderJoint2D::set_autoConfigureAngle">(this, false);
        CallEngine<"QuarnEngine.SliderJoint2D::set_angle">(this, degrees);
    }
    void SetMotor(const JointMotor2D& motor)
    {
        CallEngine<"QuarnEngine.SliderJoint2D::set_motor_Injected">(this, motor);
    }
    float GetJointTranslation() { return CallEngine<"QuarnEngine.SliderJoint2D::get_jointTranslation", float>(this); }
};

struct JointSuspension2D
{
    float dampingRatio = 0.7F;
    float frequency = 2;
    float angle = 90;
};

struct WheelJoint2D : AnchoredJoint2D
{
    WheelJoint2D() {}

    void SetSuspension(const JointSuspension2D& suspension)
    {
        CallEngine<"QuarnEngine.WheelJoint2D::set_suspension_Injected">(this, suspension);
    }
    void SetMotor(const JointMotor2D& motor)
    {
        CallEngine<"QuarnEngine.WheelJoint2D::set_motor_Injected">(this, motor);
    }
};

struct DistanceJoint2D : AnchoredJoint2D
{
    DistanceJoint2D() {}

    float GetDistance() { return CallEngine<"QuarnEngine.DistanceJoint2D::get_distance", float>(this); }
    /// Sets the distance. Until this is called, it is how far the anchors are apart whenever the joint is built.
    void SetDistance(float distance)
    {
        CallEngine<"QuarnEngine.DistanceJoint2D::set_autoConfigureDistance">(this, false);
        CallEngine<"QuarnEngine.DistanceJoint2D::set_distance">(this, distance);
    }
    /// Makes the joint a rope instead of a rod.
    void SetMaxDistanceOnly(bool only) { CallEngine<"QuarnEngine.DistanceJoint2D::set_maxDistanceOnly">(this, only); }
};

struct SpringJoint2D : AnchoredJoint2D
{
    SpringJoint2D() {}

    void SetDistance(float distance)
    {
        CallEngine<"QuarnEngine.SpringJoint2D::set_autoConfigureDistance">(this, false);
        CallEngine<"QuarnEngine.SpringJoint2D::set_distance">(this, distance);
    }
    void SetDampingRatio(float ratio) { CallEngine<"QuarnEngine.SpringJoint2D::set_dampingRatio">(this, ratio); }
    void SetFrequency(float frequency) { CallEngine<"QuarnEngine.SpringJoint2D::set_frequency">(this, frequency); }
};

struct FixedJoint2D : AnchoredJoint2D
{
    FixedJoint2D() {}
};

struct FrictionJoint2D : AnchoredJoint2D
{
    FrictionJoint2D() {}

    void SetMaxForce(float force) { CallEngine<"QuarnEngine.FrictionJoint2D::set_maxForce">(this, force); }
    void SetMaxTorque(float torque) { CallEngine<"QuarnEngine.FrictionJoint2D::set_maxTorque">(this, torque); }
};

/// Keeps its body at the same place beside the other one.
struct RelativeJoint2D : Joint2D
{
    RelativeJoint2D() {}

    // Until an offset is set, it is the place where the joint finds its body.
    void SetLinearOffset(const Vector2& offset)
    {
        CallEngine<"QuarnEngine.RelativeJoint2D::set_autoConfigureOffset">(this, false);
        CallEngine<"QuarnEngine.RelativeJoint2D::set_linearOffset_Injected">(this, offset);
    }
    void SetAngularOffset(float degrees)
    {
        CallEngine<"QuarnEngine.RelativeJoint2D::set_autoConfigureOffset">(this, false);
        CallEngine<"QuarnEngine.RelativeJoint2D::set_angularOffset">(this, degrees);
    }
};

/// Drags its body to a place.
struct TargetJoint2D : Joint2D
{
    TargetJoint2D() {}

    void SetTarget(const Vector2& target)
    {
        CallEngine<"QuarnEngine.TargetJoint2D::set_autoConfigureTarget">(this, false);
        CallEngine<"QuarnEngine.TargetJoint2D::set_target_Injected">(this, target);
    }
};

} // namespace QuarnEngine
