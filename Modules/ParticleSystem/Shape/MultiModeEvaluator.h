#pragma once

#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Modules/ParticleSystem/Shape/MultiModeParameter.h"
#include "Runtime/Math/Float4Functions.h"

#include <cmath>

/// Spreads new particles along a parameter, four at a time.
class MultiModeEvaluator
{
public:
    struct Range
    {
        float length;
        double phase = 0; ///< where the place is by now, in the same unit, and before the last step
        double previousPhase = 0;
        bool isClosed = false; ///< the end is the start
    };

    MultiModeEvaluator(const MultiModeParameter& parameter, const Range& range, XorshiftRandom4& random,
                       const ParticleSystemEmissionState& timing, uint64_t count)
        : m_Mode(parameter.mode)
        , m_Range(range)
        , m_Step(parameter.spread * range.length)
        , m_Random(random)
        , m_Timing(timing)
    {
        m_Spacing = 1 / float(range.isClosed || count < 2 ? count : count - 1);
    }

    /// The values for four of the particles that come together, from this one on.
    Float4 operator()(size_t first)
    {
        const Float4 numbers = Splat(float(first)) + Float4{0, 1, 2, 3};
        switch (m_Mode)
        {
        case MultiModeParameter::Mode::kRandom:
        {
            const Float4 random = m_Random.GetFloats();
            if (!(m_Step > 0))
                return random * m_Range.length;
            return Floor(random * std::ceil(m_Range.length / m_Step - kRounding)) * m_Step;
        }
        case MultiModeParameter::Mode::kEvenSpread:
        {
            const Float4 value = numbers * m_Spacing * m_Range.length;
            return m_Step > 0 ? Floor(value / m_Step + kRounding) * m_Step : value;
        }
        default:
            break;
        }
        const Float4 fractions =
            Min(Max((m_Timing.toEmitAccumulator + numbers) * m_Timing.particleSpacing, Splat(0)), Splat(1));
        Float4 values;
        for (int lane = 0; lane < 4; ++lane)
            values[lane] = GetMoving(fractions[lane]);
        return values;
    }

private:
    /// The value of a place that moves. `fraction` is 0 at the end of the step, and 1 at its start.
    float GetMoving(double fraction) const
    {
        constexpr float kLeast = 0.000001F;
        if (std::abs(m_Range.length) < kLeast)
            return 0;
        double phase = (1 - fraction) * m_Range.phase + fraction * m_Range.previousPhase;
        if (m_Step > 0)
            phase = std::floor(phase / m_Step + kRounding) * m_Step;
        if (m_Mode == MultiModeParameter::Mode::kLoop)
        {
            float value = float(std::fmod(phase, double(m_Range.length)));
            value = value >= 0 ? value : value + m_Range.length;
            return value < m_Range.length - kRounding * m_Step ? value : 0;
        }
        float way = std::abs(float(std::fmod(phase / m_Range.length, 2.0)));
        if (way >= 1)
            way = 2 - way - kLeast; // and back
        return (way - std::floor(way)) * m_Range.length;
    }

    static constexpr float kRounding = 0.001F; ///< a part of a step: what lies so little before a place counts as there

    MultiModeParameter::Mode m_Mode;
    Range m_Range;
    float m_Step; ///< between two places. 0: anywhere
    float m_Spacing;
    XorshiftRandom4& m_Random;
    const ParticleSystemEmissionState& m_Timing;
};
