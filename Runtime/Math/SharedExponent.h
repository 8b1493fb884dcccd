#pragma once

#include <algorithm>
#include <cstdint>

/// Packs three colours into 32 bits: mantissas of 9 bits each, from red up, and one exponent for all. What is negative
/// or NaN becomes 0; the largest value is 65408.
inline uint32_t EncodeRGB9E5(float r, float g, float b)
{
    const auto clamp = [](float value) { return value > 0 ? std::min(value, 65408.0F) : 0.0F; };
    const auto makePower = [](int exponent) { return __builtin_bit_cast(float, (exponent + 127) << 23); };
    r = clamp(r);
    g = clamp(g);
    b = clamp(b);
    const float largest = std::max({r, g, b});
    int exponent = std::max((__builtin_bit_cast(int, largest) >> 23) - 127, -16) + 16;
    if (int(largest * makePower(24 - exponent) + 0.5F) == 512)
        ++exponent;
    const auto getMantissa = [scale = makePower(24 - exponent)](float value) { return uint32_t(value * scale + 0.5F); };
    return getMantissa(r) | getMantissa(g) << 9 | getMantissa(b) << 18 | uint32_t(exponent) << 27;
}

inline void DecodeRGB9E5(uint32_t packed, float& r, float& g, float& b)
{
    const float scale = __builtin_bit_cast(float, (packed >> 27 << 23) + 0x33800000);
    r = float(int(packed & 511)) * scale;
    g = float(int(packed >> 9 & 511)) * scale;
    b = float(int(packed >> 18 & 511)) * scale;
}
