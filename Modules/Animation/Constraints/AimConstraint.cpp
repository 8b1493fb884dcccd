#include "Modules/Animation/Constraints/AimConstraint.h"

#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"
#include "Modules/Animation/Constraints/ConstraintEvaluation.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(AimConstraint, "Animation", {.initialize = &RegisterAimConstraintBinding})

template <class TransferFunction>
void AimConstraint::Transfer(TransferFunction& transfer)
{
    TransferValues(transfer, "m_RotationAtRest", "m_RotationOffset");
    transfer.Transfer(m_AimVector, "m_AimVector");
    transfer.Transfer(m_UpVector, "m_UpVector");
    transfer.Transfer(m_WorldUpVector, "m_WorldUpVector");
    transfer.Transfer(m_WorldUpObject, "m_WorldUpObject");
    transfer.Transfer(m_UpType, "m_UpType");
    TransferAxes(transfer, m_Axes, "m_AffectRotationX", "m_AffectRotationY", "m_AffectRotationZ");
    TransferActiveAndSources(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(AimConstraint)

void AimConstraint::Reset()
{
    SingleValueConstraint::Reset();
    m_AimVector = Vector3f::kZAxis;
    m_UpVector = m_WorldUpVector = Vector3f::kYAxis;
    m_WorldUpObject = nullptr;
}

void AimConstraint::ResetFromComponents()
{
    m_AtRest = GetTransform().GetLocalEulerAngles();
}

void AimConstraint::Describe(ConstraintComponentData& data) const
{
    data.kind = kAimConstraint;
    data.rotationAtRest = GetConstraintRotation(m_AtRest);
    data.rotationOffset = GetConstraintRotation(m_Offset);
    data.rotationAxes = m_Axes;
    data.aimVector = m_AimVector;
    data.upVector = m_UpVector;
    data.worldUpVector = m_WorldUpVector;
    data.worldUpType = m_UpType;
    data.worldUpReference = m_WorldUpObject;
}
