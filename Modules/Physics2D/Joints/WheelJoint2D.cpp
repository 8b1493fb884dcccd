#include "Modules/Physics2D/Joints/WheelJoint2D.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(WheelJoint2D, "Physics2D")

template <class TransferFunction>
void WheelJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.suspension, "m_Suspension");
    transfer.Transfer(m_Settings.useMotor, "m_UseMotor");
    transfer.Align();
    transfer.Transfer(m_Settings.motor, "m_Motor");
}
IMPLEMENT_OBJECT_TRANSFER(WheelJoint2D)

void WheelSettings2D::Limit()
{
    LimitSetting2D(suspension.m_DampingRatio, 0, 1);
    LimitSetting2D(suspension.m_Frequency, 0);
    LimitSetting2D(suspension.m_Angle, -kLargestSetting2D);
    motor.Limit();
}

void WheelJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = GetStoredAnchors();
    WheelJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.localAxisA = Rotation2D(m_Settings.suspension.m_Angle * kDegreesToRadians).Apply(Vector2f::kXAxis);
    definition.enableMotor = m_Settings.useMotor;
    definition.maxMotorTorque = m_Settings.motor.m_MaximumMotorForce;
    definition.motorSpeed = m_Settings.motor.m_MotorSpeed * kDegreesToRadians;
    definition.frequency = m_Settings.suspension.m_Frequency;
    definition.dampingRatio = m_Settings.suspension.m_DampingRatio;
    Create(definition, bodies);
}

void WheelJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsWheelJoint2D>();
    joint.SetUseMotor(m_Settings.useMotor);
    joint.SetMotorSpeed(m_Settings.motor.m_MotorSpeed * kDegreesToRadians);
    joint.SetMaxMotorTorque(m_Settings.motor.m_MaximumMotorForce);
}
