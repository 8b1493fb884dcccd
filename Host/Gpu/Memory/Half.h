#pragma once

#include <bit>
#include <cstdint>

namespace Host::Gpu
{
// Floats of 16 bits: a sign, 5 bits of exponent, 10 of mantissa.

/// Rounds to the nearest number that a half can hold, and from the middle to the even one.
constexpr uint16_t FloatToHalf(float value)
{
    const auto all = std::bit_cast<uint32_t>(value);
    const uint32_t sign = all >> 16 & 0x8000;
    const uint32_t bits = all & 0x7fffffff;
    if (bits >= 0x47800000) // 65536
        return sign | (bits > 0x7f800000 ? 0x7e00 : 0x7c00);
    if (bits < 0x38800000) // the smallest with a full mantissa: the sum rounds where the half's last bit is
        return sign | (std::bit_cast<uint32_t>(std::bit_cast<float>(bits) + 0.5F) - std::bit_cast<uint32_t>(0.5F));
    constexpr uint32_t kExponent = (127 - 15) << 23;
    return sign | (bits - kExponent + 0xfff + (bits >> 13 & 1)) >> 13;
}

constexpr float HalfToFloat(uint16_t half)
{
    const uint32_t sign = uint32_t(half & 0x8000) << 16;
    const uint32_t bits = uint32_t(half & 0x7fff) << 13;
    constexpr uint32_t kExponent = (127 - 15) << 23;
    if (bits >= 0x0f800000) // infinite, or NaN
        return std::bit_cast<float>(sign | (bits + 2 * kExponent));
    if (bits < 0x00800000) // without the mantissa's first bit
        return std::bit_cast<float>(sign | std::bit_cast<uint32_t>(float(bits >> 13) * 0x1p-24f));
    return std::bit_cast<float>(sign | (bits + kExponent));
}
} // namespace Host::Gpu
