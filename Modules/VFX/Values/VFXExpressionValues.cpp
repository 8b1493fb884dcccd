/*
 * Looks up values by name through two borrowed pointers, with FindValueIndex doing the checks that
 * both typed finders rely on.
 */
#include "Modules/VFX/Values/VFXExpressionValues.h"

uint32_t VFXExpressionValues::FindValueIndex(FastPropertyName name, uint32_t wordCount) const
{
    const VFXMapping* mapping = m_Mappings && m_Values ? FindMapping(*m_Mappings, name) : nullptr;
    // The mapping's index is itself the place of the value; HasWords keeps a wider read inside the
    // container.
    return mapping && m_Values->HasWords(mapping->index, wordCount) ? mapping->index : kVFXNoIndex;
}

const AnimationCurve* VFXExpressionValues::FindAnimationCurve(FastPropertyName name) const
{
    const uint32_t index = FindValueIndex(name, 1);
    return index != kVFXNoIndex ? m_Values->GetAnimationCurve(index) : nullptr;
}

const Gradient* VFXExpressionValues::FindGradient(FastPropertyName name) const
{
    const uint32_t index = FindValueIndex(name, 1);
    return index != kVFXNoIndex ? m_Values->GetGradient(index) : nullptr;
}
