/*
 * Translates pixel formats between the engine and the tile kit, in both directions. An engine
 * format is split into two values, its layout of channels and the way its bits are read, each
 * found by a function of its own. The way back looks the pair up in a fixed table. Nothing is kept
 * between calls, and what has no counterpart comes back as a none value that callers have to test
 * for.
 */
#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"

#include <iterator>

using namespace TileKit;

// Formats that differ only in how their bits are read share a case: R16_UNorm and R16_SFloat both
// give kTileR16. GetTileDataType holds the other half, so both results are needed to get back to
// the same format.
uint32_t GetTileFormat(GraphicsFormat format)
{
    switch (format)
    {
    case kFormatR8_SRGB:
    case kFormatR8_UNorm:
        return kTileR8;
    case kFormatRG8_SRGB:
    case kFormatRG8_UNorm:
        return kTileRG8;
    case kFormatRGB8_SRGB:
    case kFormatRGB8_UNorm:
        return kTileRGB8;
    case kFormatRGBA8_SRGB:
    case kFormatRGBA8_UNorm:
        return kTileRGBA8;
    case kFormatR16_UNorm:
    case kFormatR16_SFloat:
        return kTileR16;
    case kFormatRG16_UNorm:
    case kFormatRG16_SFloat:
        return kTileRG16;
    case kFormatRGB16_UNorm:
    case kFormatRGB16_SFloat:
        return kTileRGB16;
    case kFormatRGBA16_UNorm:
    case kFormatRGBA16_SFloat:
        return kTileRGBA16;
    case kFormatR32_SFloat:
        return kTileR32;
    case kFormatRG32_SFloat:
        return kTileRG32;
    case kFormatRGB32_SFloat:
        return kTileRGB32;
    case kFormatRGBA32_SFloat:
        return kTileRGBA32;
    case kFormatBC1_SRGB:
    case kFormatBC1_UNorm:
        return kTileBC1;
    case kFormatBC3_SRGB:
    case kFormatBC3_UNorm:
        return kTileBC3;
    case kFormatBC4_UNorm:
        return kTileBC4;
    case kFormatBC5_UNorm:
        return kTileBC5;
    case kFormatBC6H_UFloat:
    case kFormatBC6H_SFloat:
        return kTileBC6H;
    case kFormatBC7_SRGB:
    case kFormatBC7_UNorm:
        return kTileBC7;
    case kFormatRGB10A2_UNorm:
        return kTileRGB10A2;
    default:
        return kTileFormatNone;
    }
}

// The first family that matches decides. A result here says nothing about the layout: ASTC4X4_SRGB
// counts as sRGB, though GetTileFormat has no case for it. Callers must check both.
uint32_t GetTileDataType(GraphicsFormat format)
{
    if (IsSRGBFormat(format))
        return kSRGB;
    if (IsUNormFormat(format))
        return kUNorm;
    // These are turned down although the table in GetGraphicsFormat has columns for them, so the
    // two directions don't cover the same formats.
    if (IsSNormFormat(format) || IsIntegerFormat(format))
        return kDataTypeNone;
    // A float format that is neither signed nor unsigned has no data type, whereas a half format
    // that isn't signed counts as unsigned.
    if (IsFloatFormat(format))
        return IsSignedFormat(format) ? kFloat : IsUnsignedFormat(format) ? kUFloat : kDataTypeNone;
    if (IsHalfFormat(format))
        return IsSignedFormat(format) ? kFloat : kUFloat;
    return kDataTypeNone;
}

// Rows and columns are the kit's own numbers, so their order must not change. Row 0 with data type
// 2 gives RGBA8_UNorm. A cell may hold another layout than the rest of its row: row 0 with data
// type 4 gives RGBA16_SFloat. The language fills short rows up with zeros, so kFormatNone has to
// be zero for those gaps to mean no format.
GraphicsFormat GetGraphicsFormat(const PixelFormat& format)
{
    // By the kit's format, then by the data type
    constexpr GraphicsFormat kFormats[][kDataTypeNone] = {
        {kFormatRGBA8_UInt, kFormatRGBA8_SInt, kFormatRGBA8_UNorm, kFormatRGBA8_SNorm, kFormatRGBA16_SFloat,
         kFormatBC6H_UFloat, kFormatRGBA8_SRGB},
        {kFormatRGBA16_UInt, kFormatRGBA16_SInt, kFormatRGBA16_UNorm, kFormatRGBA16_SNorm, kFormatRGBA16_SFloat,
         kFormatBC6H_UFloat, kFormatBC1_SRGB},
        {kFormatRGBA32_UInt, kFormatRGBA32_SInt, kFormatBC1_UNorm, kFormatBC5_SNorm, kFormatRGBA32_SFloat,
         kFormatBC6H_UFloat, kFormatBC1_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatBC1_UNorm, kFormatBC5_SNorm, kFormatBC6H_SFloat, kFormatBC6H_UFloat,
         kFormatBC1_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatBC3_UNorm, kFormatBC5_SNorm, kFormatBC6H_SFloat, kFormatBC6H_UFloat,
         kFormatBC3_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatBC5_UNorm, kFormatBC5_SNorm, kFormatBC6H_SFloat, kFormatBC6H_UFloat,
         kFormatBC7_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatBC7_UNorm, kFormatBC4_SNorm, kFormatBC6H_SFloat, kFormatBC6H_UFloat,
         kFormatBC7_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatBC4_UNorm, kFormatBC4_SNorm, kFormatBC6H_SFloat, kFormatBC6H_UFloat,
         kFormatASTC4X4_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatBC4_UNorm, kFormatBC4_SNorm, kFormatR32_SFloat, kFormatNone,
         kFormatASTC4X4_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatASTC4X4_UNorm, kFormatR16_SNorm, kFormatR32_SFloat, kFormatNone,
         kFormatASTC4X4_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatASTC8X8_UNorm, kFormatR16_SNorm, kFormatR32_SFloat, kFormatNone,
         kFormatASTC8X8_SRGB},
        {kFormatR32_UInt, kFormatR32_SInt, kFormatR16_UNorm, kFormatR16_SNorm, kFormatR32_SFloat},
        {kFormatRG32_UInt, kFormatRG32_SInt, kFormatR16_UNorm, kFormatR16_SNorm, kFormatRG32_SFloat},
        {kFormatRGB32_UInt, kFormatRGB32_SInt, kFormatR16_UNorm, kFormatR16_SNorm, kFormatRGB32_SFloat},
        {kFormatR8_UInt, kFormatR8_SInt, kFormatR8_UNorm, kFormatR8_SNorm, kFormatRGBA16_SFloat, kFormatBC6H_UFloat,
         kFormatR8_SRGB},
        {kFormatRG8_UInt, kFormatRG8_SInt, kFormatRG8_UNorm, kFormatRG8_SNorm, kFormatRGBA16_SFloat, kFormatBC6H_UFloat,
         kFormatRG8_SRGB},
        {kFormatRGB8_UInt, kFormatRGB8_SInt, kFormatRGB8_UNorm, kFormatRGB8_SNorm, kFormatRGBA16_SFloat,
         kFormatBC6H_UFloat, kFormatRGB8_SRGB},
        {kFormatR16_UInt, kFormatR16_SInt, kFormatR16_UNorm, kFormatR16_SNorm, kFormatR16_SFloat},
        {kFormatRG16_UInt, kFormatRG16_SInt, kFormatRG16_UNorm, kFormatRG16_SNorm, kFormatRG16_SFloat},
        {kFormatRGB16_UInt, kFormatRGB16_SInt, kFormatRGB16_UNorm, kFormatRGB16_SNorm, kFormatRGB16_SFloat},
        {kFormatRGB10A2_UInt, kFormatRGB10A2_SInt, kFormatRGB10A2_UNorm},
    };
    // Both numbers are checked before they index the table. It has 21 rows, so format 21 is the
    // first to be refused; kDataTypeNone is the width of a row and thus refused as well.
    if (format.format >= std::size(kFormats) || format.dataType >= kDataTypeNone)
        return kFormatNone;
    return kFormats[format.format][format.dataType];
}
