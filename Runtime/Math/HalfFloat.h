#pragma once

#include <cstdint>

/// Rounds to the nearest half, and ties away from zero. Numbers that are too large become infinite; NaN stays NaN.
constexpr uint16_t FloatToHalf(float value)
{
    constexpr uint32_t kLeastNormal = 0x38800000, kInfinite = 0x47800000, kNaN = 0x7F800001;
    const uint32_t bits = __builtin_bit_cast(uint32_t, value);
    const uint32_t positive = bits & 0x7FFFFFFF;
    // Both have one bit more than the half, for rounding. There are no branches, so that many can be converted at once.
    const uint32_t small = positive < kLeastNormal ? positive : kLeastNormal;
    const auto subnormal = uint32_t(int32_t(__builtin_bit_cast(float, small) * 0x1p25F));
    uint32_t half = positive < kLeastNormal ? subnormal : (positive - (112 << 23)) >> 12;
    half = positive < kInfinite ? (half + 1) >> 1 : 0x7C00;
    half = positive < kNaN ? half : 0x7D00 | (positive >> 13 & 0x3FF);
    return uint16_t(half | (bits >> 16 & 0x8000));
}

/// The result is exact.
constexpr float HalfToFloat(uint16_t half)
{
    const uint32_t sign = uint32_t(half & 0x8000) << 16;
    const uint32_t exponent = half >> 10 & 0x1F;
    const uint32_t mantissa = half & 0x3FF;
    uint32_t bits;
    if (exponent == 0)
        bits = __builtin_bit_cast(uint32_t, __builtin_bit_cast(float, 0x38800000 | mantissa << 13) - 0x1p-14F);
    else
        bits = (exponent == 31 ? 255 : exponent + 112) << 23 | mantissa << 13;
    return __builtin_bit_cast(float, sign | bits);
}
