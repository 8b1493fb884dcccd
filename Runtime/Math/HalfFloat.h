#pragma once

#include <array>
#include <cstdint>

/// For each exponent of a float: in bits 0 to 15 the half's bits, shifted left by one for rounding, and from bit 16 on
/// how far the mantissa moves right.
constexpr std::array<uint32_t, 256> BuildFloatToHalfTable()
{
    std::array<uint32_t, 256> table = {};
    for (uint32_t e = 0; e < 256; ++e)
    {
        uint32_t base = 0, shift = 24;
        if (e >= 143)
        {
            base = 63488; // infinity
            shift = e == 255 ? 12 : 24;
        }
        else if (e >= 113)
        {
            base = (e - 112) << 11;
            shift = 12;
        }
        else if (e >= 102) // subnormal halves
        {
            base = 1024 >> (112 - e);
            shift = 125 - e;
        }
        table[e] = shift << 16 | base;
    }
    return table;
}
inline constexpr std::array<uint32_t, 256> s_FloatToHalfTable = BuildFloatToHalfTable();

/// Rounds to the nearest half, and ties away from zero. Too large numbers become infinite; NaN stays NaN.
constexpr uint16_t FloatToHalf(float value)
{
    const uint32_t bits = __builtin_bit_cast(uint32_t, value);
    const uint32_t mantissa = bits & 0x7FFFFF;
    const uint32_t entry = s_FloatToHalfTable[bits >> 23 & 0xFF];
    uint32_t half = (mantissa >> (entry >> 16) | entry) & 0xFFFF;
    const bool isNaN = (bits & 0x7FFFFFFF) > 0x7F800000;
    half = isNaN ? half >> 1 | 256 : (half + 1) >> 1;
    return uint16_t(half | (bits >> 16 & 0x8000));
}

/// Exact.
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
