#include "Modules/Physics2D/Joints/SliderJoint2D.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(SliderJoint2D, "Physics2D")

template <class TransferFunction>
void SliderJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.autoConfigureAngle, "m_AutoConfigureAngle");
    transfer.Align();
    transfer.Transfer(m_Settings.angle, "m_Angle");
    transfer.Transfer(m_Settings.useMotor, "m_UseMotor");
    transfer.Align();
    transfer.Transfer(m_Settings.motor, "m_Motor");
    transfer.Transfer(m_Settings.useLimits, "m_UseLimits");
    transfer.Align();
    transfer.Transfer(m_Settings.limits, "m_TranslationLimits");
}
IMPLEMENT_OBJECT_TRANSFER(SliderJoint2D)

void SliderSettings2D::Limit()
{
    LimitSetting2D(angle, -kLargestSetting2D);
    motor.Limit();
    LimitSetting2D(limits.m_LowerTranslation, -kLargestSetting2D);
    LimitSetting2D(limits.m_UpperTranslation, limits.m_LowerTranslation);
}

void SliderJoint2D::Reset()
{
    JointWithSettings2D::Reset();
    m_AutoConfigureConnectedAnchor = false;
}

static float GetAngle(const Vector2f& way)
{
    return std::atan2(way.y, way.x) * kRadiansToDegrees;
}

static Vector2f GetDirection(float angle)
{
    return Rotation2D(angle * kDegreesToRadians).Apply(Vector2f::kXAxis);
}

void SliderJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = FindAnchors(bodies);
    if (m_Settings.autoConfigureAngle)
        m_Settings.angle =
            GetAngle(bodies.connected.transform.Apply(anchors.connected) - bodies.own.transform.Apply(anchors.own));
    SliderJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.localAxisA = GetDirection(m_Settings.angle);
    definition.referenceAngle = m_ReferenceAngle.Find(bodies);
    definition.enableLimit = m_Settings.useLimits;
    definition.lowerTranslation = m_Settings.limits.m_LowerTranslation;
    definition.upperTranslation = m_Settings.limits.m_UpperTranslation;
    definition.enableMotor = m_Settings.useMotor;
    definition.maxMotorForce = m_Settings.motor.m_MaximumMotorForce;
    definition.motorSpeed = m_Settings.motor.m_MotorSpeed;
    Create(definition, bodies);
}

void SliderJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsSliderJoint2D>();
    joint.SetUseMotor(m_Settings.useMotor);
    joint.SetMotorSpeed(m_Settings.motor.m_MotorSpeed);
    joint.SetMaxMotorForce(m_Settings.motor.m_MaximumMotorForce);
    joint.SetUseLimits(m_Settings.useLimits);
    joint.SetLimits(m_Settings.limits.m_LowerTranslation, m_Settings.limits.m_UpperTranslation);
}

void SliderJoint2D::DestroyJoint(bool haveBodiesChanged)
{
    if (haveBodiesChanged)
        m_ReferenceAngle.Forget();
    else if (const PhysicsSliderJoint2D* joint = GetSlider())
        m_ReferenceAngle.Keep(*joint, joint->GetReferenceAngle());
    Super::DestroyJoint(haveBodiesChanged);
}
