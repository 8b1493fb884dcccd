/*
 * Computes the 16 samples of a light's falloff for one type and range, and the key by which equal
 * tables are found. The constructor starts from default samples and then replaces those from 2 to
 * 14 by the formula of the type; the last one stays at 1. Type and range must decide every sample,
 * since the key is made of nothing else.
 */
#include "Runtime/Lighting/LightFalloff.h"

#include <algorithm>

/// The falloff of types that compute none.
static constexpr float kDefaultFalloff[LightFalloffTable::kSize] = {0,
                                                                    0,
                                                                    0.0174545534F,
                                                                    0.0370646007F,
                                                                    0.0592348166F,
                                                                    0.0845497921F,
                                                                    0.113689341F,
                                                                    0.147626609F,
                                                                    0.187662587F,
                                                                    0.235455036F,
                                                                    0.293722421F,
                                                                    0.365970701F,
                                                                    0.458827764F,
                                                                    0.581013918F,
                                                                    0.750282705F,
                                                                    1};

static bool IsLegacy(LightFalloffType type)
{
    return type == kFalloffLegacy || type == kFalloffLegacyArea;
}

static float InverseSquareFalloff(float squaredDistance)
{
    // The lower bound avoids a division by zero at the light itself: below a distance of 0.01 the
    // result stays at 10000.
    return 1 / std::max(squaredDistance, 0.0001F);
}

static float WindowedInverseSquareFalloff(float squaredDistance, float perSquaredRange)
{
    const float part = squaredDistance * perSquaredRange;
    // The window is 0 at the range and beyond. For a range of 2 and a distance of 1, part is 0.25
    // and window 0.9375, which leaves 0.879 of the falloff.
    const float window = std::clamp(1 - part * part, 0.0F, 1.0F);
    return InverseSquareFalloff(squaredDistance) * window * window;
}

LightFalloffTable::LightFalloffTable(MemLabelId label, LightFalloffType type, float range)
    : SharedObject(label), m_Type(type), m_Range(IsLegacy(type) ? -1 : range)
{
    std::copy(std::begin(kDefaultFalloff), std::end(kDefaultFalloff), m_Values);
    // An unknown type keeps the default samples.
    if (type > kFalloffLegacyArea)
        return;
    if (type >= kFalloffLinear)
        m_Values[0] = m_Values[1] = 0;
    for (int i = 2; i < kSize - 1; ++i)
    {
        // Samples lie closer together near the light. Sample 2 is at 13/28 of the squared range
        // and sample 14 at 1/196; by the same formula, sample 1 would be at exactly 1, the end.
        const float squaredPlace = float(kSize - 1 - i) / float((kSize - 2) * i); // in parts of the range
        const float squaredDistance = squaredPlace * range * range;
        switch (type)
        {
        case kFalloffInverseSquare:
            m_Values[i] = WindowedInverseSquareFalloff(squaredDistance, InverseSquareFalloff(range * range));
            break;
        case kFalloffInverseSquareNoRange:
            m_Values[i] = InverseSquareFalloff(squaredDistance);
            break;
        case kFalloffLinear:
            m_Values[i] = range * float(i - 1) / 13;
            break;
        default:
            m_Values[i] = LegacyLightAttenuation(squaredPlace);
        }
    }
}

Hash128 LightFalloffTable::ComputeKey(LightFalloffType type, float range)
{
    Hash128 key;
    key.Append(&type, sizeof(type));
    // The bytes of the range are hashed, so only ranges that are equal bit for bit share a table.
    // Legacy types leave it out, as their formula works in parts of the range.
    if (!IsLegacy(type))
        key.Append(&range, sizeof(range));
    return key;
}
