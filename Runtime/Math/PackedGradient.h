#pragma once

#include "Runtime/Math/ColorSpace.h"

class Gradient;

/// A gradient prepared for many evaluations, four at a time. Build it again when the gradient changes, and take the
/// evaluation of the gradient's mode:
///
///     m_Packed.Build(gradient);
///     m_Packed.EvaluateBlend4(ages, colors);
///
/// Times go from 0 to 1.
struct PackedGradient
{
    static constexpr uint32_t kMaxTimes = 16;

    void Build(const Gradient& gradient);

    void EvaluateBlend4(Float4 times, ColorRGBA32 (&out)[4]) const;
    void EvaluateFixed4(Float4 times, ColorRGBA32 (&out)[4]) const;
    void EvaluatePerceptual4(Float4 times, ColorRGBA32 (&out)[4]) const;

    // The times of all keys and the end, in order, and the gradient's colour at each.
    ColorRGBA32 colors[kMaxTimes];
    float times[kMaxTimes];
    float inverseSpans[kMaxTimes];    ///< of the time up to the entry from the one before it
    CubeRootLMS lmsColors[kMaxTimes]; ///< for perceptual blends alone
    uint32_t count;
};
