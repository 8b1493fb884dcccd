#pragma once

#include "Host/Gpu/PixelFormat.h"

#include <array>
#include <cstdint>

namespace Host::Gpu
{
/// The four channels of a pixel: red, green, blue, alpha. Doubles hold 32-bit integers as well as floats.
using Color = std::array<double, 4>;

/// How the pixels of a format lie in memory, and what they mean.
struct PixelCodec
{
    enum Kind : uint8_t
    {
        kNone,
        kUnorm,
        kSRGB, ///< alpha is linear
        kSnorm,
        kUint,
        kSint,
        kFloat,
        kSharedExponent,
        kExtendedRange, ///< 10 bits with a little room below 0 and above 1
        kExtendedRangeSRGB,
        kCompressed
    };

    PixelFormat format;
    Kind kind;
    uint8_t bytes; ///< of a pixel, or of a block
    uint8_t blockWidth = 1;
    uint8_t blockHeight = 1;
    /// The channels from the lowest bit up, each with its width. 'X' stands for unused bits.
    char channels[9] = {};
    uint8_t bits[8] = {};

    /// Kind kNone, and 0 bytes, for formats that there are not.
    static const PixelCodec& Get(PixelFormat format);

    bool IsCompressed() const { return kind == kCompressed; }
    bool IsInteger() const { return kind == kUint || kind == kSint; }
    bool HasDepth() const;
    bool HasStencil() const;
    /// Whether only Apple's own cards know the format.
    bool IsAppleOnly() const;

    /// Missing channels are 0, alpha 1. Not for compressed formats.
    Color Decode(const char* pixel) const;
    /// Numbers out of range go to its end.
    void Encode(const Color& color, char* pixel) const;
};

/// The brightness that a channel from 0 to 1 stands for, if it has the curve of sRGB.
double DecodeSRGB(double value);
} // namespace Host::Gpu
