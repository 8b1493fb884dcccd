#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

// Powers for values that change with each frame or sample. They are exact within a few thousandths, and many times as
// fast as the library's. Mixers depend on these very numbers, so that they sound the same everywhere.

/// The logarithm of a positive number.
inline float FastLog2(float value)
{
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const float exponent = float(int32_t(bits >> 23 & 0xFF) - 127);
    const float m = std::bit_cast<float>((bits & 0x7FFFFF) | 0x3F800000) - 1;
    return exponent + 1.4379071F * m + (0.19438113F * m - 0.6322882F) * m * m;
}

/// The power of two. It is 0 for NaN.
inline float FastExp2(float value)
{
    value = std::min(std::max(-127.0F, value), 128.0F);
    const float whole = std::floor(value);
    const float f = value - whole;
    return std::bit_cast<float>(uint32_t(int32_t(whole) + 127) << 23) * (1 + 0.6822701F * f + 0.31772992F * f * f);
}

/// The share of its way that a value has to go in each step, so that it has come this fraction of the way after so many
/// steps.
inline float CalcSmoothingCoefficient(float fraction, float steps)
{
    return steps > 0 ? 1 - FastExp2(FastLog2(1 - fraction) / steps) : 1;
}
