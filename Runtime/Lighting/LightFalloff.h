#pragma once

#include "Runtime/Core/Hash128.h"
#include "Runtime/GfxDevice/SharedObject.h"

/// How much of a light is left at a squared distance, which is 1 at the end of the light's range. It fades to nothing
/// there.
inline float LegacyLightAttenuation(float squaredDistance)
{
    constexpr float kFadeStart = 0.64000005F;
    const float attenuation = 1 / (1 + 25 * squaredDistance);
    if (squaredDistance < kFadeStart)
        return attenuation;
    return squaredDistance > 1 ? 0 : attenuation * (1 - (squaredDistance - kFadeStart) / 0.35999995F);
}

enum LightFalloffType : uint32_t
{
    kFalloffInverseSquare, ///< with a window, so that it ends at the range
    kFalloffInverseSquareNoRange,
    kFalloffLinear,
    kFalloffLegacy,
    kFalloffLegacyArea
};

/// A falloff as real-time global illumination reads it: 16 samples, from the farthest to the nearest. Those who need
/// the same one share it, by its key:
///
///     if (table.GetKey() == LightFalloffTable::ComputeKey(type, range)) ...
///
/// It never changes.
class LightFalloffTable final : public SharedObject
{
public:
    static constexpr int kSize = 16;

    LightFalloffTable(MemLabelId label, LightFalloffType type, float range);

    /// The range doesn't count for the legacy types.
    static Hash128 ComputeKey(LightFalloffType type, float range);
    Hash128 GetKey() const { return ComputeKey(m_Type, m_Range); }

    const float (&GetValues() const)[kSize] { return m_Values; }

private:
    const LightFalloffType m_Type;
    const float m_Range;
    float m_Values[kSize];
};
