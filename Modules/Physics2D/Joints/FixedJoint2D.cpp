#include "Modules/Physics2D/Joints/FixedJoint2D.h"

#include "Modules/Physics2D/Solver/Constraints/PhysicsFrictionJoint2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(FixedJoint2D, "Physics2D")
REGISTER_NATIVE_CLASS(FrictionJoint2D, "Physics2D")

template <class TransferFunction>
void FixedJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.dampingRatio, "m_DampingRatio");
    transfer.Transfer(m_Settings.frequency, "m_Frequency");
}
IMPLEMENT_OBJECT_TRANSFER(FixedJoint2D)

void FixedSettings2D::Limit()
{
    LimitSetting2D(dampingRatio, 0, 1);
    LimitSetting2D(frequency, 0);
}

void FixedJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = FindAnchors(bodies);
    FixedJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.referenceAngle = m_ReferenceAngle.Find(bodies);
    definition.frequency = m_Settings.frequency;
    definition.dampingRatio = m_Settings.dampingRatio;
    Create(definition, bodies);
}

void FixedJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsFixedJoint2D>();
    joint.frequency = m_Settings.frequency;
    joint.dampingRatio = m_Settings.dampingRatio;
}

void FixedJoint2D::DestroyJoint(bool haveBodiesChanged)
{
    if (haveBodiesChanged)
        m_ReferenceAngle.Forget();
    else if (const auto* joint = GetJoint<PhysicsFixedJoint2D>())
        m_ReferenceAngle.Keep(*joint, joint->GetReferenceAngle());
    Super::DestroyJoint(haveBodiesChanged);
}

float FixedJoint2D::GetReferenceAngle() const
{
    const auto* joint = GetJoint<PhysicsFixedJoint2D>();
    return joint ? joint->GetReferenceAngle() * kRadiansToDegrees : 0;
}

// --- Friction ---

template <class TransferFunction>
void FrictionJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.maxForce, "m_MaxForce");
    transfer.Transfer(m_Settings.maxTorque, "m_MaxTorque");
}
IMPLEMENT_OBJECT_TRANSFER(FrictionJoint2D)

void FrictionSettings2D::Limit()
{
    LimitSetting2D(maxForce, 0);
    LimitSetting2D(maxTorque, 0);
}

void FrictionJoint2D::Build(const JointBodies2D& bodies)
{
    const Anchors anchors = FindAnchors(bodies);
    FrictionJointDef2D definition;
    definition.localAnchorA = anchors.own;
    definition.localAnchorB = anchors.connected;
    definition.maxForce = m_Settings.maxForce;
    definition.maxTorque = m_Settings.maxTorque;
    Create(definition, bodies);
}

void FrictionJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsFrictionJoint2D>();
    joint.maxForce = m_Settings.maxForce;
    joint.maxTorque = m_Settings.maxTorque;
}
