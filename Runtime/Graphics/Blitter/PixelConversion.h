#pragma once

#include "Runtime/Graphics/Blitter/PixelLayouts.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/SharedExponent.h"

#include <cstring>

// How a pixel of one format becomes one of another. Everything is known when compiled: each pair of formats becomes a
// short piece of straight code, which the compiler does to many pixels at once.

/// Red, green, blue and alpha as they are stored, floats by their bits. Channels that share an exponent, or are smaller
/// than halves, are floats once loaded.
struct LoadedPixel
{
    uint32_t channels[4];
};

template <GraphicsFormat format>
inline constexpr PixelLayout kLayoutOf = *FindPixelLayout(format);

constexpr int GetLoadedKind(int kind)
{
    return kind > kChannelFloat ? kChannelFloat : kind;
}

constexpr uint32_t GetFloatBits(float value)
{
    return __builtin_bit_cast(uint32_t, value);
}

// --- Channels ---

/// Numbers as wide as processors like them, at least 8 bits.
template <int bits>
struct ChannelWord
{
    using Type = uint32_t;
};
template <>
struct ChannelWord<16>
{
    using Type = uint16_t;
};
template <>
struct ChannelWord<8>
{
    using Type = uint8_t;
};

template <int kind>
float GetChannelAsFloat(uint32_t value)
{
    if constexpr (kind == kChannelFloat)
        return __builtin_bit_cast(float, value);
    else if constexpr (kind == kChannelHalf)
        return HalfToFloat(uint16_t(value));
    else // not a division: that would round some values differently
        return float(int(value)) * (1.0F / ((1 << kind) - 1));
}

/// Fractions are rounded to the nearest. NaN becomes 0.
template <int kind>
uint32_t MakeChannel(float value)
{
    if constexpr (kind == kChannelFloat)
        return GetFloatBits(value);
    else if constexpr (kind == kChannelHalf)
        return FloatToHalf(value);
    else
    {
        value = value > 0 ? value : 0.0F;
        value = value < 1 ? value : 1.0F;
        return uint32_t(int(value * ((1 << kind) - 1) + 0.5F));
    }
}

template <int from, int to>
uint32_t ConvertChannel(uint32_t value)
{
    if constexpr (from == to)
        return value;
    else if constexpr (from > 16 || to > 16)
        return MakeChannel<to>(GetChannelAsFloat<from>(value));
    else if constexpr (from == 16)
        return uint32_t(int(float(int(value)) / 65535.0F * ((1 << to) - 1) + 0.5F));
    else if constexpr (from > to)
        return value >> (from - to);
    else // repeats the bits, so that the largest stays the largest
    {
        uint32_t result = 0;
        for (int shift = to - from; shift > -from; shift -= from)
            result |= shift >= 0 ? value << shift : value >> -shift;
        return result;
    }
}

/// The value of a channel that the source lacks: 1, except where people expect black.
template <GraphicsFormat from, GraphicsFormat to, int channel>
constexpr uint32_t GetMissingChannel()
{
    constexpr int kind = GetLoadedKind(kLayoutOf<to>.kinds[channel]);
    constexpr bool isColor = channel < 3;
    if constexpr (from == kFormatAlpha8_UNorm && isColor)
        return 0;
    else if constexpr (kind == kChannelFloat)
        return GetFloatBits(1);
    else
        return kind == kChannelHalf ? FloatToHalf(1) : (1U << kind) - 1;
}

// --- Pixels ---

template <GraphicsFormat format, int channel>
uint32_t LoadChannel(const uint8_t* pixel)
{
    constexpr PixelLayout layout = kLayoutOf<format>;
    constexpr int bits = GetChannelBits(layout.kinds[channel]), offset = layout.offsets[channel];
    if constexpr (bits == 0)
        return 0;
    else if constexpr (bits % 8 == 0)
    {
        typename ChannelWord<bits>::Type value;
        memcpy(&value, pixel + offset / 8, sizeof(value));
        return value;
    }
    else
    {
        typename ChannelWord<layout.size * 8>::Type word;
        memcpy(&word, pixel, sizeof(word));
        return word >> offset & ((1U << bits) - 1);
    }
}

template <GraphicsFormat format, int channel>
void StoreChannel(uint8_t* pixel, uint32_t value)
{
    constexpr PixelLayout layout = kLayoutOf<format>;
    constexpr int bits = GetChannelBits(layout.kinds[channel]);
    if constexpr (bits != 0)
    {
        const auto word = typename ChannelWord<bits>::Type(value);
        memcpy(pixel + layout.offsets[channel] / 8, &word, sizeof(word));
    }
}

template <GraphicsFormat format>
LoadedPixel LoadPixel(const uint8_t* pixel)
{
    LoadedPixel result = {LoadChannel<format, 0>(pixel), LoadChannel<format, 1>(pixel), LoadChannel<format, 2>(pixel),
                          LoadChannel<format, 3>(pixel)};
    if constexpr (format == kFormatRG11B10_UFloat)
    {
        // The smallest numbers are taken for normal ones, and the largest for finite ones.
        const auto widen = [](uint32_t value, int shift) { return value ? (value << shift) + 0x38000000 : 0; };
        result = {widen(result.channels[0], 17), widen(result.channels[1], 17), widen(result.channels[2], 18)};
    }
    else if constexpr (format == kFormatRGB9E5_UFloat)
    {
        float r, g, b;
        uint32_t word;
        memcpy(&word, pixel, sizeof(word));
        DecodeRGB9E5(word, r, g, b);
        result = {GetFloatBits(r), GetFloatBits(g), GetFloatBits(b)};
    }
    return result;
}

template <GraphicsFormat format>
void StorePixel(uint8_t* pixel, const LoadedPixel& from)
{
    constexpr PixelLayout layout = kLayoutOf<format>;
    if constexpr (format == kFormatRGB9E5_UFloat)
    {
        const auto getFloat = [&](int channel) { return __builtin_bit_cast(float, from.channels[channel]); };
        const uint32_t word = EncodeRGB9E5(getFloat(0), getFloat(1), getFloat(2));
        memcpy(pixel, &word, sizeof(word));
    }
    else if constexpr (GetChannelBits(layout.kinds[0]) % 8 != 0)
    {
        typename ChannelWord<layout.size* 8>::Type word = 0;
        for (int i = 0; i < 4; ++i)
            word |= layout.kinds[i] ? from.channels[i] << layout.offsets[i] : 0;
        memcpy(pixel, &word, sizeof(word));
    }
    else
    {
        StoreChannel<format, 0>(pixel, from.channels[0]);
        StoreChannel<format, 1>(pixel, from.channels[1]);
        StoreChannel<format, 2>(pixel, from.channels[2]);
        StoreChannel<format, 3>(pixel, from.channels[3]);
    }
}

template <GraphicsFormat from, GraphicsFormat to, int channel>
uint32_t ConvertChannelOf(const LoadedPixel& source)
{
    constexpr int fromKind = GetLoadedKind(kLayoutOf<from>.kinds[channel]);
    constexpr int toKind = GetLoadedKind(kLayoutOf<to>.kinds[channel]);
    if constexpr (toKind == kChannelMissing)
        return 0;
    else if constexpr (fromKind == kChannelMissing)
        return GetMissingChannel<from, to, channel>();
    else
        return ConvertChannel<fromKind, toKind>(source.channels[channel]);
}

template <GraphicsFormat from, GraphicsFormat to>
void ConvertPixel(const uint8_t* in, uint8_t* out)
{
    const LoadedPixel source = LoadPixel<from>(in);
    if constexpr (from == kFormatR16_UNorm && to == kFormatARGB8_UNorm) // the one channel that becomes grey
    {
        const auto grey = uint32_t(int(float(int(source.channels[0])) / 257.0F + 0.5F));
        StorePixel<to>(out, {grey, grey, grey, 255});
    }
    else
        StorePixel<to>(out, {ConvertChannelOf<from, to, 0>(source), ConvertChannelOf<from, to, 1>(source),
                             ConvertChannelOf<from, to, 2>(source), ConvertChannelOf<from, to, 3>(source)});
}
