#pragma once

#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Modules/VFX/Values/VFXEventAttribute.h"

/// The part of the effect's values that the script of a spawner may read while it is called. Before and afterwards,
/// there is nothing to read.
class VFXExpressionValues
{
public:
    /// Sets the values. The mappings lead from names to places among them.
    void Set(const dynamic_array<VFXMapping>& mappings, const VFXValueContainer& values)
    {
        m_Mappings = &mappings;
        m_Values = &values;
    }
    void Clear() { *this = VFXExpressionValues(); }

    /// Finds the first value with the name. Returns kVFXNoIndex when there is none of so many words.
    uint32_t FindValueIndex(FastPropertyName name, uint32_t wordCount) const;
    /// The values. Null while no script is called.
    const VFXValueContainer* GetValues() const { return m_Values; }

    /// Finds a curve. Returns null when there is none.
    const AnimationCurve* FindAnimationCurve(FastPropertyName name) const;
    const Gradient* FindGradient(FastPropertyName name) const;

private:
    const dynamic_array<VFXMapping>* m_Mappings = nullptr;
    const VFXValueContainer* m_Values = nullptr;
};
