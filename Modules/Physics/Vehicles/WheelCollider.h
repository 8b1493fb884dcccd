#pragma once

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/Joints/JointSettings.h"
#include "Modules/Physics/Vehicles/TireModel.h"

namespace physx
{
class PxVehicleNoDrive;
struct PxWheelQueryResult;
} // namespace physx

/// The contact of a wheel with the ground.
struct WheelContact
{
    Vector3f point;
    Vector3f normal;
    Vector3f forwardDirection; ///< of the tyre, along the ground
    Vector3f sidewaysDirection;
    float force; ///< of the suspension's spring
    float forwardSlip;
    float sidewaysSlip;
};
struct WheelHit : WheelContact
{
    Collider* collider;
};

/// A wheel of a car: a ray downwards finds the ground, a spring holds the body above it, and a tyre drives, brakes and
/// steers.
///
///     wheel.SetMotorTorque(400);
///     wheel.SetSteerAngle(20); // degrees
///     if (WheelHit hit; wheel.GetGroundHit(hit)) ...
///
/// It has no shape. All wheels of a body make up one vehicle in PhysX, which the body holds, with a place for each of
/// them. Torques, angles and speeds live in the vehicle alone: for a wheel without a body they are 0. A body that gets
/// one wheel more stops: set its velocity, and the torques and steering angles of all wheels, again.
///
/// Without torque, a car stays where it is parked, also on a slope and when something pulls it. Trailers and aeroplanes
/// roll with a motor torque next to nothing, like 0.001. Suspensions that are far too stiff for a light body shake it
/// until it overturns. Main thread only.
class WheelCollider final : public Collider
{
    DECLARE_NATIVE_CLASS(WheelCollider, Collider, 146)
    DECLARE_OBJECT_TRANSFER()

public:
    using Collider::Collider;

    static void InitializeClass();
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;

    bool SupportsMaterial() const override { return false; }
    bool HasInside() const override { return false; }
    Rigidbody* GetRigidbody() const override { return m_Rigidbody; }
    Vector3f GetCenter() const override { return m_Center; }

    void Create(const Component* ignoredBody) override;
    void Cleanup() override;
    void CreateIfNeeded() override;
    bool ReattachIfBodyChanged() override;
    void PoseChanged(bool force) override;
    void LayerOverridesChanged() override;

    /// Shares the body's mass out among its wheels, and finds where they are from its centre of mass.
    static void UpdateSprungMasses(const Rigidbody& body);

    // --- Settings. What is not finite is refused, or counts as 0 ---

    void SetCenter(const Vector3f& center); ///< where the suspension hangs
    float GetRadius() const { return m_Radius; }
    void SetRadius(float radius);
    const JointSpring& GetSuspensionSpring() const { return m_SuspensionSpring; }
    void SetSuspensionSpring(const JointSpring& spring); ///< its target lies between 0, hanging down, and 1
    float GetSuspensionDistance() const { return m_SuspensionDistance; }
    void SetSuspensionDistance(float distance); ///< the whole way that the wheel can go
    float GetForceAppPointDistance() const { return m_ForceAppPointDistance; }
    void SetForceAppPointDistance(float distance); ///< above the ground
    float GetMass() const { return m_Mass; }
    void SetMass(float mass);
    float GetWheelDampingRate() const { return m_WheelDampingRate; }
    void SetWheelDampingRate(float rate);
    const WheelFrictionCurve& GetForwardFriction() const { return m_Friction.forward; }
    void SetForwardFriction(const WheelFrictionCurve& curve) { SetFriction(m_Friction.forward, curve); }
    const WheelFrictionCurve& GetSidewaysFriction() const { return m_Friction.sideways; }
    void SetSidewaysFriction(const WheelFrictionCurve& curve) { SetFriction(m_Friction.sideways, curve); }

    // --- The wheel in its vehicle ---

    float GetMotorTorque() const;
    void SetMotorTorque(float torque);
    float GetBrakeTorque() const;
    void SetBrakeTorque(float torque);
    float GetSteerAngle() const; ///< in degrees
    void SetSteerAngle(float angle);
    float GetRotationSpeed() const; ///< in degrees per second
    void SetRotationSpeed(float speed);
    float GetRpm() const;
    float GetSprungMass() const;
    void SetSprungMass(float mass); ///< from now on, scripts must set those of the other wheels, too
    void ResetSprungMasses();

    bool IsGrounded() const;
    /// Reads the contact with the ground. Returns false, and writes nothing, while the wheel touches nothing.
    bool GetGroundHit(WheelHit& hit) const;
    /// Finds the place at which the wheel is to be drawn. Without a vehicle, nothing is written.
    void GetWorldPose(Vector3f& position, Quaternionf& rotation) const;

    // --- The whole vehicle ---

    bool GetSuspensionExpansionLimited() const;
    void SetSuspensionExpansionLimited(bool limited);
    /// Sets into how many smaller steps each step of the vehicle is cut, below a certain speed and above it.
    void ConfigureVehicleSubsteps(float speedThreshold, int32_t stepsBelowThreshold, int32_t stepsAboveThreshold);

private:
    void SetFriction(WheelFrictionCurve& curve, const WheelFrictionCurve& value);
    bool IsRefused(bool isFinite) const;
    void OnLayersChanged();

    // These concern the wheel in its vehicle.
    bool IsAttached() const { return m_WheelIndex != -1; }
    physx::PxVehicleNoDrive& GetVehicle() const;
    const physx::PxWheelQueryResult& GetQueryResult() const;
    void JoinVehicle(Rigidbody& body);
    void GrowVehicle(Rigidbody& body);
    void LeaveVehicle();
    void SetupWheel(uint32_t index);
    void ApplySettings();
    void SettingsChanged();
    void UpdateOffsets();

    // Stored
    Vector3f m_Center = Vector3f::kZero;
    float m_Radius = 0.5F;
    JointSpring m_SuspensionSpring = {35000, 4500, 0.5F};
    float m_SuspensionDistance = 0.3F;
    float m_ForceAppPointDistance = 0;
    float m_Mass = 20;
    float m_WheelDampingRate = 0.25F;
    WheelFriction m_Friction; // the vehicle looks here at each step

    float m_SprungMass = 0;           // as a script has set it
    Rigidbody* m_Rigidbody = nullptr; // the body whose vehicle it belongs to
    int32_t m_WheelIndex = -1;        // in the vehicle
};
