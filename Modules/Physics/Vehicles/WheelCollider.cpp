#include "Modules/Physics/Vehicles/WheelCollider.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

// What is stored, and what scripts ask of a wheel. WheelInVehicle.cpp has the rest.

REGISTER_NATIVE_CLASS(WheelCollider, "Vehicles", {.initialize = &WheelCollider::InitializeClass})

void WheelCollider::InitializeClass()
{
    GetMessageHandler().Register<WheelCollider, &WheelCollider::OnLayersChanged>(kOnLayersChanged);
}

template <class TransferFunction>
void WheelCollider::Transfer(TransferFunction& transfer)
{
    Component::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Center, "m_Center");
    transfer.Transfer(m_Radius, "m_Radius");
    transfer.Transfer(m_SuspensionSpring, "m_SuspensionSpring");
    transfer.Transfer(m_SuspensionDistance, "m_SuspensionDistance");
    transfer.Transfer(m_ForceAppPointDistance, "m_ForceAppPointDistance");
    transfer.Transfer(m_Mass, "m_Mass");
    transfer.Transfer(m_WheelDampingRate, "m_WheelDampingRate");
    transfer.Transfer(m_Friction.forward, "m_ForwardFriction");
    transfer.Transfer(m_Friction.sideways, "m_SidewaysFriction");
    transfer.Transfer(m_IncludeLayers, "m_IncludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_ExcludeLayers, "m_ExcludeLayers", kMetaNotAnimatable);
    transfer.Transfer(m_LayerOverridePriority, "m_LayerOverridePriority", kMetaNotAnimatable);
    transfer.Transfer(m_Enabled, "m_Enabled", kMetaHidden | kMetaBool);
    transfer.Transfer(m_ProvidesContacts, "m_ProvidesContacts", kMetaNotAnimatable);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(WheelCollider)

void WheelCollider::CheckConsistency()
{
    Super::CheckConsistency();
    const auto repair = [](auto&... numbers) { ((numbers = std::isfinite(numbers) ? numbers : 0), ...); };
    repair(m_Center.x, m_Center.y, m_Center.z, m_Radius, m_SuspensionSpring.spring, m_SuspensionSpring.damper,
           m_SuspensionDistance, m_ForceAppPointDistance, m_Mass, m_WheelDampingRate);
    for (WheelFrictionCurve* curve : {&m_Friction.forward, &m_Friction.sideways})
        repair(curve->extremumSlip, curve->extremumValue, curve->asymptoteSlip, curve->asymptoteValue,
               curve->stiffness);
    m_SuspensionSpring.targetPosition = ClampJointSetting(m_SuspensionSpring.targetPosition, 0, 1);
}

void WheelCollider::Reset()
{
    Super::Reset();
    m_Center = Vector3f::kZero;
    m_Radius = 0.5F;
    m_SuspensionSpring = {35000, 4500, 0.5F};
    m_SuspensionDistance = 0.3F;
    m_ForceAppPointDistance = 0;
    m_Mass = 20;
    m_WheelDampingRate = 0.25F;
    m_Friction = {};
}

void WheelCollider::ResetFromComponents()
{
    Reset();
    PoseChanged(false);
}

void WheelCollider::AwakeFromLoad(AwakeFromLoadMode mode)
{
    PoseChanged(false); // its values may have changed
    LayerOverridesChanged();
    Super::AwakeFromLoad(mode);
}

// --- Settings ---

bool WheelCollider::IsRefused(bool isFinite) const
{
    if (!isFinite)
        LogErrorObject(GetInstanceID(), "A WheelCollider takes finite numbers only.");
    return !isFinite;
}

/// Negative or endless sizes are none.
static float ClampSize(float size)
{
    return size > 0 && std::isfinite(size) ? size : 0;
}

void WheelCollider::SetCenter(const Vector3f& center)
{
    if (IsRefused(IsFinite(center)))
        return;
    Store(m_Center, center);
    PoseChanged(false);
}

void WheelCollider::SetRadius(float radius)
{
    Store(m_Radius, ClampSize(radius));
    SettingsChanged();
}

void WheelCollider::SetSuspensionSpring(const JointSpring& spring)
{
    if (IsRefused(std::isfinite(spring.spring) && std::isfinite(spring.damper)))
        return;
    const JointSpring clamped = {spring.spring, spring.damper,
                                 std::isfinite(spring.targetPosition) ? std::clamp(spring.targetPosition, 0.0F, 1.0F)
                                                                      : 0};
    if (m_SuspensionSpring != clamped)
    {
        m_SuspensionSpring = clamped;
        ReportObjectChanged(this);
    }
    SettingsChanged();
}

void WheelCollider::SetSuspensionDistance(float distance)
{
    Store(m_SuspensionDistance, ClampSize(distance));
    SettingsChanged();
}

void WheelCollider::SetForceAppPointDistance(float distance)
{
    if (IsRefused(std::isfinite(distance)))
        return;
    Store(m_ForceAppPointDistance, distance);
    SettingsChanged();
}

void WheelCollider::SetMass(float mass)
{
    if (IsRefused(std::isfinite(mass)))
        return;
    Store(m_Mass, std::max(mass, 1e-5F));
    SettingsChanged();
}

void WheelCollider::SetWheelDampingRate(float rate)
{
    if (IsRefused(std::isfinite(rate)))
        return;
    Store(m_WheelDampingRate, std::max(rate, 0.001F));
    SettingsChanged();
}

void WheelCollider::SetFriction(WheelFrictionCurve& curve, const WheelFrictionCurve& value)
{
    if (IsRefused(std::isfinite(value.extremumSlip) && std::isfinite(value.extremumValue) &&
                  std::isfinite(value.asymptoteSlip) && std::isfinite(value.asymptoteValue) &&
                  std::isfinite(value.stiffness)))
        return;
    if (curve != value)
    {
        curve = value;
        ReportObjectChanged(this);
    }
    if (IsAttached())
        m_Rigidbody->WakeUp();
}

// --- The wheel in its vehicle ---

static constexpr float kDegrees = 180 / kPi; // in a radian

float WheelCollider::GetMotorTorque() const
{
    return IsAttached() ? GetVehicle().getDriveTorque(uint32_t(m_WheelIndex)) : 0;
}

void WheelCollider::SetMotorTorque(float torque)
{
    if (!IsAttached() || IsRefused(std::isfinite(torque)))
        return;
    GetVehicle().setDriveTorque(uint32_t(m_WheelIndex), torque);
    m_Rigidbody->WakeUp();
}

float WheelCollider::GetBrakeTorque() const
{
    return IsAttached() ? GetVehicle().getBrakeTorque(uint32_t(m_WheelIndex)) : 0;
}

void WheelCollider::SetBrakeTorque(float torque)
{
    if (!IsAttached() || IsRefused(std::isfinite(torque)))
        return;
    GetVehicle().setBrakeTorque(uint32_t(m_WheelIndex), torque);
    m_Rigidbody->WakeUp();
}

float WheelCollider::GetSteerAngle() const
{
    return IsAttached() ? GetVehicle().getSteerAngle(uint32_t(m_WheelIndex)) * kDegrees : 0;
}

void WheelCollider::SetSteerAngle(float angle)
{
    if (!IsAttached())
        return;
    const float clamped = ClampJointSetting(angle, -360, 360);
    GetVehicle().setSteerAngle(uint32_t(m_WheelIndex), std::abs(clamped) < 1e-5F ? 0 : clamped / kDegrees);
    m_Rigidbody->WakeUp();
}

float WheelCollider::GetRotationSpeed() const
{
    return IsAttached() ? GetVehicle().mWheelsDynData.getWheelRotationSpeed(uint32_t(m_WheelIndex)) * kDegrees : 0;
}

void WheelCollider::SetRotationSpeed(float speed)
{
    if (IsAttached() && !IsRefused(std::isfinite(speed)))
        GetVehicle().mWheelsDynData.setWheelRotationSpeed(uint32_t(m_WheelIndex), speed / kDegrees);
}

float WheelCollider::GetRpm() const
{
    if (!IsAttached())
        return 0;
    const double speed = GetVehicle().mWheelsDynData.getWheelRotationSpeed(uint32_t(m_WheelIndex));
    return float(speed / 6.28318548 * 60);
}

float WheelCollider::GetSprungMass() const
{
    return IsAttached() ? GetVehicle().mWheelsSimData.getSuspensionData(uint32_t(m_WheelIndex)).mSprungMass : 0;
}

void WheelCollider::SetSprungMass(float mass)
{
    if (!IsAttached() || IsRefused(std::isfinite(mass)))
        return;
    m_Rigidbody->m_HasAutomaticSprungMasses = false;
    m_SprungMass = mass;
    PxVehicleSuspensionData suspension = GetVehicle().mWheelsSimData.getSuspensionData(uint32_t(m_WheelIndex));
    suspension.mSprungMass = mass;
    GetVehicle().mWheelsSimData.setSuspensionData(uint32_t(m_WheelIndex), suspension);
}

void WheelCollider::ResetSprungMasses()
{
    if (!IsAttached())
        return;
    m_Rigidbody->m_HasAutomaticSprungMasses = true;
    UpdateSprungMasses(*m_Rigidbody);
}

bool WheelCollider::IsGrounded() const
{
    return IsAttached() && !GetQueryResult().isInAir;
}

bool WheelCollider::GetGroundHit(WheelHit& hit) const
{
    if (!IsAttached() || !GetQueryResult().tireContactShape)
        return false;
    const PxWheelQueryResult& result = GetQueryResult();
    hit = {{.point = FromPx(result.tireContactPoint),
            .normal = FromPx(result.tireContactNormal),
            .forwardDirection = FromPx(result.tireLongitudinalDir),
            .sidewaysDirection = FromPx(result.tireLateralDir),
            .force = result.suspSpringForce,
            .forwardSlip = result.longitudinalSlip,
            .sidewaysSlip = result.lateralSlip},
           ::GetCollider(*result.tireContactShape)};
    return true;
}

void WheelCollider::GetWorldPose(Vector3f& position, Quaternionf& rotation) const
{
    if (!IsAttached())
        return;
    SyncTransformsIfAutomatic();
    const auto index = uint32_t(m_WheelIndex);
    const PxVehicleNoDrive& vehicle = GetVehicle();
    const PxVehicleWheelsSimData& wheels = vehicle.mWheelsSimData;
    const PxWheelQueryResult& result = GetQueryResult();
    const PxVec3 center = m_Rigidbody->GetActor()->getCMassLocalPose().p + wheels.getWheelCentreOffset(index) -
                          wheels.getSuspTravelDirection(index) * result.suspJounce;
    const PxTransform inBody(center, PxQuat(result.steerAngle, PxVec3(0, 1, 0)) *
                                         PxQuat(vehicle.mWheelsDynData.getWheelRotationAngle(index), PxVec3(1, 0, 0)));
    Vector3f bodyPosition;
    Quaternionf bodyRotation;
    m_Rigidbody->GetTransform().GetPositionAndRotation(bodyPosition, bodyRotation);
    const PxTransform pose = ToPx(bodyPosition, bodyRotation) * inBody;
    position = FromPx(pose.p);
    rotation = FromPx(pose.q);
}

// --- The whole vehicle ---

bool WheelCollider::GetSuspensionExpansionLimited() const
{
    return IsAttached() &&
           GetVehicle().mWheelsSimData.getFlags() & PxVehicleWheelsSimFlag::eLIMIT_SUSPENSION_EXPANSION_VELOCITY;
}

void WheelCollider::SetSuspensionExpansionLimited(bool limited)
{
    if (IsAttached())
        GetVehicle().mWheelsSimData.setFlags(PxVehicleWheelsSimFlags(limited));
}

void WheelCollider::ConfigureVehicleSubsteps(float speedThreshold, int32_t stepsBelowThreshold,
                                             int32_t stepsAboveThreshold)
{
    if (!IsAttached())
        return;
    if (speedThreshold > 0 && stepsBelowThreshold > 0 && stepsAboveThreshold > 0)
        GetVehicle().mWheelsSimData.setSubStepCount(speedThreshold, uint32_t(stepsBelowThreshold),
                                                    uint32_t(stepsAboveThreshold));
    else
        LogErrorObject(GetInstanceID(), "Invalid configuration of vehicle substeps.");
}
