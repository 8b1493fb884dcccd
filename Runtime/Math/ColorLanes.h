#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Float4.h"

// Four colours at a time, a lane for each.

using UInt16x8 = uint16_t __attribute__((vector_size(16)));

inline Int4 LoadColors4(const ColorRGBA32* from)
{
    Int4 colors;
    __builtin_memcpy(&colors, from, sizeof(colors));
    return colors;
}
inline void StoreColors4(ColorRGBA32* to, Int4 colors)
{
    __builtin_memcpy(to, &colors, sizeof(colors));
}

/// A weight of 0 to 255 takes as many of 256 steps to the other colour.
inline Int4 BlendColors4(Int4 from, Int4 to, Int4 weights)
{
    const auto steps = UInt16x8(weights | weights << 16);
    // Only the low bytes count: it does not matter what overflows.
    const auto blend = [&](UInt16x8 a, UInt16x8 b) { return a + ((steps * (b - a) + 128) >> 8); };
    return Int4((blend(UInt16x8(from) & 255, UInt16x8(to) & 255) & 255) | blend(UInt16x8(from) >> 8, UInt16x8(to) >> 8)
                                                                              << 8);
}

/// Multiplies channel by channel, where 255 counts as 1.
inline void MultiplyColors4(const ColorRGBA32* factors, ColorRGBA32* inOut)
{
    const auto a = UInt16x8(LoadColors4(factors)), b = UInt16x8(LoadColors4(inOut));
    const auto multiply = [](UInt16x8 x, UInt16x8 y)
    {
        const UInt16x8 product = x * y + 128;
        return (product + (product >> 8)) >> 8;
    };
    StoreColors4(inOut, Int4(multiply(a & 255, b & 255) | multiply(a >> 8, b >> 8) << 8));
}
