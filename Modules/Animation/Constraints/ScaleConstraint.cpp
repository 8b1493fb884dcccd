#include "Modules/Animation/Constraints/ScaleConstraint.h"

#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(ScaleConstraint, "Animation", {.initialize = &RegisterScaleConstraintBinding})

template <class TransferFunction>
void ScaleConstraint::Transfer(TransferFunction& transfer)
{
    TransferValues(transfer, "m_ScaleAtRest", "m_ScaleOffset");
    TransferAxes(transfer, m_Axes, "m_AffectScalingX", "m_AffectScalingY", "m_AffectScalingZ");
    TransferActiveAndSources(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(ScaleConstraint)

void ScaleConstraint::ResetFromComponents()
{
    m_AtRest = GetTransform().GetLocalScale();
}

void ScaleConstraint::Describe(ConstraintComponentData& data) const
{
    data.kind = kScaleConstraint;
    data.scaleAtRest = m_AtRest;
    data.scaleOffset = m_Offset;
    data.scaleAxes = m_Axes;
}
