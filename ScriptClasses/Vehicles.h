#pragma once

#include "ScriptClasses/Joints.h"

namespace QuarnEngine
{

/// Says how much a tyre holds, by how much it slips.
struct WheelFrictionCurve
{
    float extremumSlip = 0;
    float extremumValue = 0;
    float asymptoteSlip = 0;
    float asymptoteValue = 0;
    float stiffness = 0;
};

struct WheelHit
{
    Vector3 point;
    Vector3 normal;
    Vector3 forwardDirection;
    Vector3 sidewaysDirection;
    float force = 0;
    float forwardSlip = 0;
    float sidewaysSlip = 0;
    Collider* collider = nullptr;
};

/// One wheel of the Rigidbody above it. Angles are in degrees.
///
///     wheel->SetMotorTorque(400);
///     wheel->SetSteerAngle(20);
///
/// A car that stands doesn't start while any brake torque is set, be it ever so small.
struct WheelCollider : Collider
{
    WheelCollider() {}

    float GetRadius() { return CallEngine<"QuarnEngine.WheelCollider::get_radius", float>(this); }
    void SetRadius(float radius) { CallEngine<"QuarnEngine.WheelCollider::set_radius">(this, radius); }
    /// The distance is the whole way that the wheel can go up and down.
    float GetSuspensionDistance()
    {
        return CallEngine<"QuarnEngine.WheelCollider::get_suspensionDistance", float>(this);
    }
    void SetSuspensionDistance(float distance)
    {
        CallEngine<"QuarnEngine.WheelCollider::set_suspensionDistance">(this, distance);
    }
    JointSpring GetSuspensionSpring()
    {
        return CallEngine<"QuarnEngine.WheelCollider::get_suspensionSpring_Injected", JointSpring>(this);
    }
    void SetSuspensionSpring(const JointSpring& spring)
    {
        CallEngine<"QuarnEngine.WheelCollider::set_suspensionSpring_Injected">(this, spring);
    }
    WheelFrictionCurve GetForwardFriction()
    {
        return CallEngine<"QuarnEngine.WheelCollider::get_forwardFriction_Injected", WheelFrictionCurve>(this);
    }
    void SetForwardFriction(const WheelFrictionCurve& curve)
    {
        CallEngine<"QuarnEngine.WheelCollider::set_forwardFriction_Injected">(this, curve);
    }
    WheelFrictionCurve GetSidewaysFriction()
    {
        return CallEngine<"QuarnEngine.WheelCollider::get_sidewaysFriction_Injected", WheelFrictionCurve>(this);
    }
    void SetSidewaysFriction(const WheelFrictionCurve& curve)
    {
        CallEngine<"QuarnEngine.WheelCollider::set_sidewaysFriction_Injected">(this, curve);
    }

    void SetMotorTorque(float torque) { CallEngine<"QuarnEngine.WheelCollider::set_motorTorque">(this, torque); }
    void SetBrakeTorque(float torque) { CallEngine<"QuarnEngine.WheelCollider::set_brakeTorque">(this, torque); }
    float GetSteerAngle() { return CallEngine<"QuarnEngine.WheelCollider::get_steerAngle", float>(this); }
    void SetSteerAngle(float angle) { CallEngine<"QuarnEngine.WheelCollider::set_steerAngle">(this, angle); }
    float GetRpm() { return CallEngine<"QuarnEngine.WheelCollider::get_rpm", float>(this); }

    bool IsGrounded() { return CallEngine<"QuarnEngine.WheelCollider::get_isGrounded", bool>(this); }
    /// Finds out what the wheel stands on. Returns false, and leaves the hit as it is, if the wheel touches nothing.
    bool GetGroundHit(WheelHit* hit) { return CallEngine<"QuarnEngine.WheelCollider::GetGroundHit", bool>(this, hit); }
    /// Finds the place at which the wheel is to be drawn.
    void GetWorldPose(Vector3* position, Quaternion* rotation)
    {
        CallEngine<"QuarnEngine.WheelCollider::GetWorldPose">(this, position, rotation);
    }
};

} // namespace QuarnEngine
