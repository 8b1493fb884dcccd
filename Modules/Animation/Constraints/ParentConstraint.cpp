#include "Modules/Animation/Constraints/ParentConstraint.h"

#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"
#include "Modules/Animation/Constraints/ConstraintEvaluation.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(ParentConstraint, "Animation", {.initialize = &RegisterParentConstraintBinding})

template <class TransferFunction>
void ParentConstraint::Transfer(TransferFunction& transfer)
{
    TransferWeight(transfer);
    transfer.Transfer(m_TranslationAtRest, "m_TranslationAtRest");
    transfer.Transfer(m_RotationAtRest, "m_RotationAtRest");
    transfer.Transfer(m_TranslationOffsets, "m_TranslationOffsets");
    transfer.Align();
    transfer.Transfer(m_RotationOffsets, "m_RotationOffsets");
    transfer.Align();
    TransferAxes(transfer, m_TranslationAxes, "m_AffectTranslationX", "m_AffectTranslationY", "m_AffectTranslationZ");
    TransferAxes(transfer, m_RotationAxes, "m_AffectRotationX", "m_AffectRotationY", "m_AffectRotationZ");
    TransferActiveAndSources(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(ParentConstraint)

void ParentConstraint::Reset()
{
    Super::Reset();
    m_TranslationAtRest = m_RotationAtRest = Vector3f::kZero;
    std::fill(m_TranslationOffsets.begin(), m_TranslationOffsets.end(), Vector3f::kZero);
    std::fill(m_RotationOffsets.begin(), m_RotationOffsets.end(), Vector3f::kZero);
    m_TranslationAxes = m_RotationAxes = kAllAxes;
}

void ParentConstraint::ResetFromComponents()
{
    const Transform& transform = GetTransform();
    m_TranslationAtRest = transform.GetLocalPosition();
    m_RotationAtRest = transform.GetLocalEulerAngles();
}

// --- Offsets ---

void ParentConstraint::MatchSources()
{
    m_TranslationOffsets.resize(GetSources().size(), Vector3f::kZero);
    m_RotationOffsets.resize(GetSources().size(), Vector3f::kZero);
}

void ParentConstraint::RemoveSource(int32_t index)
{
    if (!HasSource(index))
        return;
    for (Offsets* offsets : {&m_TranslationOffsets, &m_RotationOffsets})
        if (size_t(index) < offsets->size())
            offsets->erase(offsets->begin() + index);
    Super::RemoveSource(index);
}

void ParentConstraint::StoreOne(Offsets& offsets, size_t source, const Vector3f& offset)
{
    if (source < offsets.size())
        Store(offsets[source], offset);
}

void ParentConstraint::StoreAll(Offsets& offsets, std::span<const Vector3f> given)
{
    offsets.assign(given.data(), given.data() + given.size());
    OnValueChanged();
}

// --- For the job ---

void ParentConstraint::Describe(ConstraintComponentData& data) const
{
    data.kind = kParentConstraint;
    data.translationAtRest = m_TranslationAtRest;
    data.rotationAtRest = GetConstraintRotation(m_RotationAtRest);
    data.translationAxes = m_TranslationAxes;
    data.rotationAxes = m_RotationAxes;
}

void ParentConstraint::DescribeSource(size_t index, ConstraintSourceData& data) const
{
    data.translationOffset = GetOffset(m_TranslationOffsets, index);
    data.rotationOffset = GetConstraintRotation(GetOffset(m_RotationOffsets, index));
}
