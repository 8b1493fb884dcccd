#pragma once

#include "ScriptClasses/Articulations.h"

namespace QuarnEngine
{

/// Ties the Rigidbody on its game object to another one, or to the world.
///
///     auto* joint = crate->AddComponent<FixedJoint>();
///     joint->SetConnectedBody(crane);
///     joint->SetBreakForce(500);
///
/// When it breaks, it is gone. Scripts beside it hear of it: `void OnJointBreak(float force)`.
struct Joint : Component
{
    Joint() {}

    Rigidbody* GetConnectedBody() { return CallEngine<"QuarnEngine.Joint::get_connectedBody", Rigidbody*>(this); }
    /// Connects another body. Null is the world.
    void SetConnectedBody(Rigidbody* body) { CallEngine<"QuarnEngine.Joint::set_connectedBody">(this, body); }

    /// Connects an articulation body. It counts only if no Rigidbody is connected.
    void SetConnectedArticulationBody(ArticulationBody* body)
    {
        CallEngine<"QuarnEngine.Joint::set_connectedArticulationBody">(this, body);
    }

    // The anchor is in the space of the joint's own transform.
    Vector3 GetAnchor() { return CallEngine<"QuarnEngine.Joint::get_anchor_Injected", Vector3>(this); }
    void SetAnchor(const Vector3& anchor) { CallEngine<"QuarnEngine.Joint::set_anchor_Injected">(this, anchor); }
    Vector3 GetAxis() { return CallEngine<"QuarnEngine.Joint::get_axis_Injected", Vector3>(this); }
    void SetAxis(const Vector3& axis) { CallEngine<"QuarnEngine.Joint::set_axis_Injected">(this, axis); }
    /// Returns the anchor in the space of the connected body. It follows from the other anchor, unless that is switched
    /// off.
    Vector3 GetConnectedAnchor()
    {
        return CallEngine<"QuarnEngine.Joint::get_connectedAnchor_Injected", Vector3>(this);
    }
    void SetConnectedAnchor(const Vector3& anchor)
    {
        CallEngine<"QuarnEngine.Joint::set_connectedAnchor_Injected">(this, anchor);
    }
    void SetAutoConfigureConnectedAnchor(bool automatic)
    {
        CallEngine<"QuarnEngine.Joint::set_autoConfigureConnectedAnchor">(this, automatic);
    }

    void SetBreakForce(float force) { CallEngine<"QuarnEngine.Joint::set_breakForce">(this, force); }
    void SetBreakTorque(float torque) { CallEngine<"QuarnEngine.Joint::set_breakTorque">(this, torque); }
    /// Sets whether the two bodies collide with each other.
    void SetEnableCollision(bool enable) { CallEngine<"QuarnEngine.Joint::set_enableCollision">(this, enable); }
    /// Returns the force that held the bodies in the last step.
    Vector3 GetCurrentForce()
    {
        Vector3 force, torque;
        CallEngine<"QuarnEngine.Joint::GetCurrentForces">(this, &force, &torque);
        return force;
    }
};

struct FixedJoint : Joint
{
    FixedJoint() {}
};

struct JointMotor
{
    float targetVelocity = 0; ///< in degrees per second
    float force = 0;
    int32_t freeSpin = 0; ///< whether it never brakes
};

struct JointLimits
{
    float min = 0;
    float max = 0;
    float bounciness = 0;
    float bounceMinVelocity = 0.2F;
    float contactDistance = 0; ///< what turns further than this in a step, like a flipper, gets past the limit at first
    float unused[2] = {};
};

struct JointSpring
{
    float spring = 0;
    float damper = 0;
    float targetPosition = 0;
};

/// A door, a wheel or a pendulum. Angles are in degrees, and count from where it was made, or last switched on.
struct HingeJoint : Joint
{
    HingeJoint() {}

    void SetMotor(const JointMotor& motor)
    {
        CallEngine<"QuarnEngine.HingeJoint::set_motor_Injected">(this, motor);
        CallEngine<"QuarnEngine.HingeJoint::set_useMotor">(this, true);
    }
    JointLimits GetLimits() { return CallEngine<"QuarnEngine.HingeJoint::get_limits_Injected", JointLimits>(this); }
    void SetLimits(const JointLimits& limits)
    {
        CallEngine<"QuarnEngine.HingeJoint::set_limits_Injected">(this, limits);
        CallEngine<"QuarnEngine.HingeJoint::set_useLimits">(this, true);
    }
    /// Sets a spring, which acts while there is no motor. A door that it turns slowly may fall asleep half open: call
    /// Rigidbody::WakeUp in FixedUpdate until it is shut.
    void SetSpring(const JointSpring& spring)
    {
        CallEngine<"QuarnEngine.HingeJoint::set_spring_Injected">(this, spring);
        CallEngine<"QuarnEngine.HingeJoint::set_useSpring">(this, true);
    }
    float GetAngle() { return CallEngine<"QuarnEngine.HingeJoint::get_angle", float>(this); }
    float GetVelocity() { return CallEngine<"QuarnEngine.HingeJoint::get_velocity", float>(this); }
};

/// Keeps the distance of two bodies between two limits.
struct SpringJoint : Joint
{
    SpringJoint() {}

    void SetSpring(float spring) { CallEngine<"QuarnEngine.SpringJoint::set_spring">(this, spring); }
    void SetDamper(float damper) { CallEngine<"QuarnEngine.SpringJoint::set_damper">(this, damper); }
    void SetMinDistance(float distance) { CallEngine<"QuarnEngine.SpringJoint::set_minDistance">(this, distance); }
    void SetMaxDistance(float distance) { CallEngine<"QuarnEngine.SpringJoint::set_maxDistance">(this, distance); }
};

struct SoftJointLimit
{
    float limit = 0;
    float bounciness = 0;
    float contactDistance = 0;
};

/// A shoulder or a hip of a rag doll: twists about its axis, and swings within a cone.
struct CharacterJoint : Joint
{
    CharacterJoint() {}

    void SetSwingAxis(const Vector3& axis)
    {
        CallEngine<"QuarnEngine.CharacterJoint::set_swingAxis_Injected">(this, axis);
    }
    void SetLowTwistLimit(const SoftJointLimit& limit)
    {
        CallEngine<"QuarnEngine.CharacterJoint::set_lowTwistLimit_Injected">(this, limit);
    }
    void SetHighTwistLimit(const SoftJointLimit& limit)
    {
        CallEngine<"QuarnEngine.CharacterJoint::set_highTwistLimit_Injected">(this, limit);
    }
    SoftJointLimit GetSwing1Limit()
    {
        return CallEngine<"QuarnEngine.CharacterJoint::get_swing1Limit_Injected", SoftJointLimit>(this);
    }
    void SetSwing1Limit(const SoftJointLimit& limit)
    {
        CallEngine<"QuarnEngine.CharacterJoint::set_swing1Limit_Injected">(this, limit);
    }
    void SetSwing2Limit(const SoftJointLimit& limit)
    {
        CallEngine<"QuarnEngine.CharacterJoint::set_swing2Limit_Injected">(this, limit);
    }
};

enum class ConfigurableJointMotion : int32_t
{
    kLocked,
    kLimited,
    kFree,
};

struct JointDrive
{
    float positionSpring = 0;
    float positionDamper = 0;
    float maximumForce = 3.4028235e38F;
    int32_t useAcceleration = 0; ///< whether the mass doesn't matter
};

/// A joint that can be set up as any other. A new one holds nothing.
struct ConfigurableJoint : Joint
{
    ConfigurableJoint() {}

    /// Sets the joint's y axis. GetAxis returns its x axis.
    void SetSecondaryAxis(const Vector3& axis)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_secondaryAxis_Injected">(this, axis);
    }
    /// How the body may move along the axes of the joint.
    void SetMotion(ConfigurableJointMotion x, ConfigurableJointMotion y, ConfigurableJointMotion z)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_xMotion">(this, x);
        CallEngine<"QuarnEngine.ConfigurableJoint::set_yMotion">(this, y);
        CallEngine<"QuarnEngine.ConfigurableJoint::set_zMotion">(this, z);
    }
    /// Sets how the body may turn about the axes of the joint.
    void SetAngularMotion(ConfigurableJointMotion x, ConfigurableJointMotion y, ConfigurableJointMotion z)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_angularXMotion">(this, x);
        CallEngine<"QuarnEngine.ConfigurableJoint::set_angularYMotion">(this, y);
        CallEngine<"QuarnEngine.ConfigurableJoint::set_angularZMotion">(this, z);
    }
    void SetLinearLimit(const SoftJointLimit& limit)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_linearLimit_Injected">(this, limit);
    }
    JointDrive GetXDrive()
    {
        return CallEngine<"QuarnEngine.ConfigurableJoint::get_xDrive_Injected", JointDrive>(this);
    }
    void SetXDrive(const JointDrive& drive)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_xDrive_Injected">(this, drive);
    }
    void SetYDrive(const JointDrive& drive)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_yDrive_Injected">(this, drive);
    }
    void SetZDrive(const JointDrive& drive)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_zDrive_Injected">(this, drive);
    }
    void SetTargetPosition(const Vector3& position)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_targetPosition_Injected">(this, position);
    }
    /// Sets the drive that turns the body about the joint's x axis. A wheel with a motor has a damper alone.
    void SetAngularXDrive(const JointDrive& drive)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_angularXDrive_Injected">(this, drive);
    }
    void SetAngularYZDrive(const JointDrive& drive)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_angularYZDrive_Injected">(this, drive);
    }
    void SetTargetRotation(const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_targetRotation_Injected">(this, rotation);
    }
    /// The angular velocity that the drives aim for, in radians per second.
    void SetTargetAngularVelocity(const Vector3& velocity)
    {
        CallEngine<"QuarnEngine.ConfigurableJoint::set_targetAngularVelocity_Injected">(this, velocity);
    }
};

} // namespace QuarnEngine
