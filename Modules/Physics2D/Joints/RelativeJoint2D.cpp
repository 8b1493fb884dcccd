#include "Modules/Physics2D/Joints/RelativeJoint2D.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <cmath>

REGISTER_NATIVE_CLASS(RelativeJoint2D, "Physics2D")

template <class TransferFunction>
void RelativeJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.maxForce, "m_MaxForce");
    transfer.Transfer(m_Settings.maxTorque, "m_MaxTorque");
    transfer.Transfer(m_Settings.correctionScale, "m_CorrectionScale");
    transfer.Transfer(m_Settings.autoConfigureOffset, "m_AutoConfigureOffset");
    transfer.Align();
    transfer.Transfer(m_Settings.linearOffset, "m_LinearOffset");
    transfer.Transfer(m_Settings.angularOffset, "m_AngularOffset");
}
IMPLEMENT_OBJECT_TRANSFER(RelativeJoint2D)

void RelativeSettings2D::Limit()
{
    LimitSetting2D(maxForce, 0);
    LimitSetting2D(maxTorque, 0);
    LimitSetting2D(correctionScale, 0, 1);
}

void RelativeJoint2D::CheckConsistency()
{
    JointWithSettings2D::CheckConsistency();
    if (!IsFinite(m_Settings.linearOffset))
        m_Settings.linearOffset = Vector2f::kZero;
    if (!std::isfinite(m_Settings.angularOffset))
        m_Settings.angularOffset = 0;
}

void RelativeJoint2D::Build(const JointBodies2D& bodies)
{
    if (m_Settings.autoConfigureOffset)
    {
        m_Settings.linearOffset = bodies.own.transform.ApplyInverse(bodies.connected.transform.position);
        m_Settings.angularOffset = (bodies.connected.GetAngle() - bodies.own.GetAngle()) * kRadiansToDegrees;
    }
    RelativeJointDef2D definition;
    definition.linearOffset = m_Settings.linearOffset;
    definition.angularOffset = m_Settings.angularOffset * kDegreesToRadians;
    definition.maxForce = m_Settings.maxForce;
    definition.maxTorque = m_Settings.maxTorque;
    definition.correctionScale = m_Settings.correctionScale;
    Create(definition, bodies);
}

void RelativeJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsRelativeJoint2D>();
    joint.maxForce = m_Settings.maxForce;
    joint.maxTorque = m_Settings.maxTorque;
    joint.correctionScale = m_Settings.correctionScale;
    joint.SetLinearOffset(m_Settings.linearOffset);
    joint.SetAngularOffset(m_Settings.angularOffset * kDegreesToRadians);
}

Vector2f RelativeJoint2D::GetTarget() const
{
    const auto* joint = GetJoint<PhysicsRelativeJoint2D>();
    if (!joint)
        return Vector2f::kZero;
    const Rotation2D rotation(joint->bodyB.GetAngle() - joint->GetAngularOffset());
    return joint->bodyB.transform.position - rotation.Apply(joint->GetLinearOffset());
}
