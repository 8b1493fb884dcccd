#include "Modules/Physics2D/Joints/HingeJoint2D.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(HingeJoint2D, "Physics2D")

template <class TransferFunction>
void HingeJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.useMotor, "m_UseMotor");
    transfer.Align();
    transfer.Transfer(m_Settings.motor, "m_Motor");
    transfer.Transfer(m_Settings.useLimits, "m_UseLimits");
    transfer.Align();
    transfer.Transfer(m_Settings.limits, "m_AngleLimits");
}
IMPLEMENT_OBJECT_TRANSFER(HingeJoint2D)

void HingeSettings2D::Limit()
{
    motor.Limit();
    LimitSetting2D(limits.m_LowerAngle, -kLargestSetting2D);
    LimitSetting2D(limits.m_UpperAngle, -kLargestSetting2D);
}

void HingeJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = FindAnchors(bodies);
    const auto [lower, upper] = std::minmax(m_Settings.limits.m_LowerAngle, m_Settings.limits.m_UpperAngle);
    HingeJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.referenceAngle = m_ReferenceAngle.Find(bodies);
    definition.enableLimit = m_Settings.useLimits;
    definition.lowerAngle = lower * kDegreesToRadians;
    definition.upperAngle = upper * kDegreesToRadians;
    definition.enableMotor = m_Settings.useMotor;
    definition.motorSpeed = m_Settings.motor.m_MotorSpeed * kDegreesToRadians;
    definition.maxMotorTorque = m_Settings.motor.m_MaximumMotorForce;
    Create(definition, bodies);
}

void HingeJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsHingeJoint2D>();
    const auto [lower, upper] = std::minmax(m_Settings.limits.m_LowerAngle, m_Settings.limits.m_UpperAngle);
    joint.SetUseMotor(m_Settings.useMotor);
    joint.SetMotorSpeed(m_Settings.motor.m_MotorSpeed * kDegreesToRadians);
    joint.SetMaxMotorTorque(m_Settings.motor.m_MaximumMotorForce);
    joint.SetUseLimits(m_Settings.useLimits);
    joint.SetLimits(lower * kDegreesToRadians, upper * kDegreesToRadians);
}

void HingeJoint2D::DestroyJoint(bool haveBodiesChanged)
{
    if (haveBodiesChanged)
        m_ReferenceAngle.Forget();
    else if (const PhysicsHingeJoint2D* joint = GetHinge())
        m_ReferenceAngle.Keep(*joint, joint->GetReferenceAngle());
    Super::DestroyJoint(haveBodiesChanged);
}
