#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

#include <array>

/// How a channel is stored. Numbers up to 16 stand for so many bits of a fraction, which is 1 when all are set.
enum ChannelKind : uint8_t
{
    kChannelMissing = 0,
    kChannelHalf = 17,
    kChannelFloat,
    kChannelFloat11, ///< without a sign: 6 bits of mantissa, then 5 of exponent
    kChannelFloat10, ///< the same with 5 bits of mantissa
    kChannelSharedExponent
};

constexpr int GetChannelBits(int kind)
{
    constexpr int kBits[] = {16, 32, 11, 10, 9};
    return kind < kChannelHalf ? kind : kBits[kind - kChannelHalf];
}

/// Where the channels of a pixel lie, when it is read as one little-endian number.
struct PixelLayout
{
    GraphicsFormat format;
    int size;           ///< in bytes
    uint8_t kinds[4];   ///< of red, green, blue and alpha
    uint8_t offsets[4]; ///< in bits
};

/// All formats that images can be converted from and to.
inline constexpr PixelLayout kPixelLayouts[] = {
    {kFormatR8_UNorm, 1, {8}, {0}},
    {kFormatRG8_UNorm, 2, {8, 8}, {0, 8}},
    {kFormatRGB8_UNorm, 3, {8, 8, 8}, {0, 8, 16}},
    {kFormatRGBA8_UNorm, 4, {8, 8, 8, 8}, {0, 8, 16, 24}},
    {kFormatARGB8_UNorm, 4, {8, 8, 8, 8}, {8, 16, 24, 0}},
    {kFormatBGR8_UNorm, 3, {8, 8, 8}, {16, 8, 0}},
    {kFormatBGRA8_UNorm, 4, {8, 8, 8, 8}, {16, 8, 0, 24}},
    {kFormatAlpha8_UNorm, 1, {0, 0, 0, 8}, {0, 0, 0, 0}},
    {kFormatR16_UNorm, 2, {16}, {0}},
    {kFormatRG16_UNorm, 4, {16, 16}, {0, 16}},
    {kFormatRGB16_UNorm, 6, {16, 16, 16}, {0, 16, 32}},
    {kFormatRGBA16_UNorm, 8, {16, 16, 16, 16}, {0, 16, 32, 48}},
    {kFormatB5G6B5_UNorm, 2, {5, 6, 5}, {11, 5, 0}},
    {kFormatRGBA4_UNorm, 2, {4, 4, 4, 4}, {12, 8, 4, 0}},
    {kFormatBGRA4_UNorm, 2, {4, 4, 4, 4}, {8, 4, 0, 12}},
    {kFormatRGB10A2_UNorm, 4, {10, 10, 10, 2}, {0, 10, 20, 30}},
    {kFormatBGR10XR_UNorm, 4, {10, 10, 10}, {20, 10, 0}},
    {kFormatR16_SFloat, 2, {kChannelHalf}, {0}},
    {kFormatRG16_SFloat, 4, {kChannelHalf, kChannelHalf}, {0, 16}},
    {kFormatRGBA16_SFloat, 8, {kChannelHalf, kChannelHalf, kChannelHalf, kChannelHalf}, {0, 16, 32, 48}},
    {kFormatR32_SFloat, 4, {kChannelFloat}, {0}},
    {kFormatRG32_SFloat, 8, {kChannelFloat, kChannelFloat}, {0, 32}},
    {kFormatRGB32_SFloat, 12, {kChannelFloat, kChannelFloat, kChannelFloat}, {0, 32, 64}},
    {kFormatRGBA32_SFloat, 16, {kChannelFloat, kChannelFloat, kChannelFloat, kChannelFloat}, {0, 32, 64, 96}},
    {kFormatARGB32_SFloat, 16, {kChannelFloat, kChannelFloat, kChannelFloat, kChannelFloat}, {32, 64, 96, 0}},
    {kFormatRGB9E5_UFloat, 4, {kChannelSharedExponent, kChannelSharedExponent, kChannelSharedExponent}, {0, 9, 18}},
    {kFormatRG11B10_UFloat, 4, {kChannelFloat11, kChannelFloat11, kChannelFloat10}, {0, 11, 22}},
};

/// Returns null for other formats.
constexpr const PixelLayout* FindPixelLayout(GraphicsFormat format)
{
    constexpr auto kPlaces = []
    {
        std::array<uint8_t, kGraphicsFormatCount> places = {}; // counted from 1
        for (const PixelLayout& layout : kPixelLayouts)
            places[layout.format] = uint8_t(&layout - kPixelLayouts + 1);
        return places;
    }();
    const int place = IsValidGraphicsFormat(format) ? kPlaces[format] : 0;
    return place ? &kPixelLayouts[place - 1] : nullptr;
}

/// The bits of a channel.
inline uint32_t GetChannel(const uint8_t* pixel, const PixelLayout& layout, int channel)
{
    const int bits = GetChannelBits(layout.kinds[channel]), shift = layout.offsets[channel] % 8;
    const uint8_t* bytes = pixel + layout.offsets[channel] / 8;
    uint64_t value = 0;
    for (int i = 0; i * 8 < shift + bits; ++i)
        value |= uint64_t(bytes[i]) << i * 8;
    return uint32_t(value >> shift & ((1ULL << bits) - 1));
}

/// Sets the bits of a channel that were 0 before.
inline void AddChannel(uint8_t* pixel, const PixelLayout& layout, int channel, uint32_t value)
{
    uint8_t* byte = pixel + layout.offsets[channel] / 8;
    for (uint64_t rest = uint64_t(value) << layout.offsets[channel] % 8; rest; rest >>= 8)
        *byte++ |= uint8_t(rest);
}
