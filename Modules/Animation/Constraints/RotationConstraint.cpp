#include "Modules/Animation/Constraints/RotationConstraint.h"

#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"
#include "Modules/Animation/Constraints/ConstraintEvaluation.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(RotationConstraint, "Animation", {.initialize = &RegisterRotationConstraintBinding})

template <class TransferFunction>
void RotationConstraint::Transfer(TransferFunction& transfer)
{
    TransferValues(transfer, "m_RotationAtRest", "m_RotationOffset");
    TransferAxes(transfer, m_Axes, "m_AffectRotationX", "m_AffectRotationY", "m_AffectRotationZ");
    TransferActiveAndSources(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(RotationConstraint)

void RotationConstraint::ResetFromComponents()
{
    m_AtRest = GetTransform().GetLocalEulerAngles();
}

void RotationConstraint::Describe(ConstraintComponentData& data) const
{
    data.kind = kRotationConstraint;
    data.rotationAtRest = GetConstraintRotation(m_AtRest);
    data.rotationOffset = GetConstraintRotation(m_Offset);
    data.rotationAxes = m_Axes;
}
