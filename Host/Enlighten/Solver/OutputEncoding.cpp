/*
 * Packs linear light and directions into 32-bit texels, with the first channel in the lowest bits;
 * adding 0.5 before the cast to an integer rounds to the nearest.
 */
#include "Host/Enlighten/Solver/OutputEncoding.h"

#include <algorithm>
#include <cmath>

namespace Enlighten
{
uint32_t EncodeRGB9E5(Color light)
{
    constexpr int kBias = 15, kMantissaBits = 9;
    constexpr float kMost = 65408; // 511 / 512 * 2^16
    light = light < kMost ? light : Color{kMost, kMost, kMost, kMost};
    int exponent = 0;
    std::frexp(GetBrightest(light), &exponent);
    exponent = std::max(exponent, -kBias);
    // 0.9999 has exponent 0 and would round to 512, which needs ten bits. With exponent 1 it
    // becomes 256.
    if (std::ldexp(GetBrightest(light), kMantissaBits - exponent) + 0.5F >= 512)
        ++exponent; // rounded up to a tenth bit
    const Color mantissas = light * std::ldexp(1.0F, kMantissaBits - exponent) + 0.5F;
    return uint32_t(mantissas[0]) | uint32_t(mantissas[1]) << 9 | uint32_t(mantissas[2]) << 18 |
           uint32_t(exponent + kBias) << 27;
}

static uint32_t PackBytes(Color values)
{
    return uint32_t(values[0]) | uint32_t(values[1]) << 8 | uint32_t(values[2]) << 16 | uint32_t(values[3]) << 24;
}

uint32_t EncodeRGBM(Color light)
{
    constexpr float kRange = 5;
    const Color part = light / kRange;
    // Rounding alpha up keeps the brightest channel within 255, and at least 1 avoids a division
    // by zero for black. Light of 2.5 is half the range: alpha is 128 and the channel 254.
    const float alpha = std::clamp(std::ceil(GetBrightest(part) * 255), 1.0F, 255.0F);
    Color color = part * (255 * 255 / alpha) + 0.5F;
    color = color < 255 ? color : Color{255, 255, 255, 255};
    color[3] = alpha;
    return PackBytes(color);
}

uint32_t EncodeDirection(Color direction)
{
    // Maps -1 to 0, 0 to 128 and 1 to 255.
    Color bytes = (direction + 1) * 127.5F + 0.5F;
    bytes[3] = 255;
    return PackBytes(bytes);
}
} // namespace Enlighten
