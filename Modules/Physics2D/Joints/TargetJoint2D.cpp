#include "Modules/Physics2D/Joints/TargetJoint2D.h"

#include "Modules/Physics2D/Solver/Constraints/PhysicsTargetJoint2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(TargetJoint2D, "Physics2D")

template <class TransferFunction>
void TargetJoint2D::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Settings.anchor, "m_Anchor");
    transfer.Transfer(m_Settings.target, "m_Target");
    transfer.Transfer(m_Settings.autoConfigureTarget, "m_AutoConfigureTarget");
    transfer.Align();
    transfer.Transfer(m_Settings.maxForce, "m_MaxForce");
    transfer.Transfer(m_Settings.dampingRatio, "m_DampingRatio");
    transfer.Transfer(m_Settings.frequency, "m_Frequency");
}
IMPLEMENT_OBJECT_TRANSFER(TargetJoint2D)

void TargetSettings2D::Limit()
{
    LimitSetting2D(maxForce, 0);
    LimitSetting2D(dampingRatio, 0, 1);
    LimitSetting2D(frequency, 0);
}

void TargetJoint2D::CheckConsistency()
{
    JointWithSettings2D::CheckConsistency();
    for (Vector2f* point : {&m_Settings.anchor, &m_Settings.target})
        if (!IsFinite(*point))
            *point = Vector2f::kZero;
}

void TargetJoint2D::ResetFromComponents()
{
    const Vector3f position = GetTransform().GetPosition();
    m_Settings.target = Vector2f(position.x, position.y);
}

void TargetJoint2D::Build(const JointBodies2D& bodies)
{
    if (m_Settings.autoConfigureTarget)
        ResetFromComponents();
    const Vector2f scale = GetOwnScale();
    TargetJointDef2D definition;
    definition.target = m_Settings.target;
    definition.localAnchorB = Vector2f(m_Settings.anchor.x * scale.x, m_Settings.anchor.y * scale.y);
    definition.maxForce = m_Settings.maxForce;
    definition.frequency = m_Settings.frequency;
    definition.dampingRatio = m_Settings.dampingRatio;
    Create(definition, bodies);
}

void TargetJoint2D::ApplySettings()
{
    auto& joint = *GetJoint<PhysicsTargetJoint2D>();
    joint.SetTarget(m_Settings.target);
    joint.maxForce = m_Settings.maxForce;
    joint.dampingRatio = m_Settings.dampingRatio;
    joint.frequency = m_Settings.frequency;
}
