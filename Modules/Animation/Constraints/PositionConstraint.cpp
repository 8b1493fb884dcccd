#include "Modules/Animation/Constraints/PositionConstraint.h"

#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(PositionConstraint, "Animation", {.initialize = &RegisterPositionConstraintBinding})

template <class TransferFunction>
void PositionConstraint::Transfer(TransferFunction& transfer)
{
    TransferValues(transfer, "m_TranslationAtRest", "m_TranslationOffset");
    TransferAxes(transfer, m_Axes, "m_AffectTranslationX", "m_AffectTranslationY", "m_AffectTranslationZ");
    TransferActiveAndSources(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(PositionConstraint)

void PositionConstraint::ResetFromComponents()
{
    m_AtRest = GetTransform().GetLocalPosition();
}

void PositionConstraint::Describe(ConstraintComponentData& data) const
{
    data.kind = kPositionConstraint;
    data.translationAtRest = m_AtRest;
    data.translationOffset = m_Offset;
    data.translationAxes = m_Axes;
}
