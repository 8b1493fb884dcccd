#pragma once

#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Modules/VFX/Values/VFXEventAttribute.h"

/// What the script of a spawner may read of the effect's values while it is called: before and afterwards, nothing.
class VFXExpressionValues
{
public:
    /// The mappings lead from names to places among the values.
    void Set(const dynamic_array<VFXMapping>& mappings, const VFXValueContainer& values)
    {
        m_Mappings = &mappings;
        m_Values = &values;
    }
    void Clear() { *this = VFXExpressionValues(); }

    /// The index of the first value with the name; kVFXNoIndex when there is none of so many words.
    uint32_t FindValueIndex(FastPropertyName name, uint32_t wordCount) const;
    /// Null while no script is called.
    const VFXValueContainer* GetValues() const { return m_Values; }

    /// Null when there is none.
    const AnimationCurve* FindAnimationCurve(FastPropertyName name) const;
    const Gradient* FindGradient(FastPropertyName name) const;

private:
    const dynamic_array<VFXMapping>* m_Mappings = nullptr;
    const VFXValueContainer* m_Values = nullptr;
};
