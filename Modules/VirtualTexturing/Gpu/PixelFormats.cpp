#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"

#include <iterator>

using namespace TileKit;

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

uint32_t GetTileDataType(GraphicsFormat format)
{
    if (IsSRGBFormat(format))
        return kSRGB;
    if (IsUNormFormat(format))
        return kUNorm;
    if (IsSNormFormat(format) || IsIntegerFormat(format))
        return kDataTypeNone;
    if (IsFloatFormat(format))
        return IsSignedFormat(format) ? kFloat : IsUnsignedFormat(format) ? kUFloat : kDataTypeNone;
    if (IsHalfFormat(format))
        return IsSignedFormat(format) ? kFloat : kUFloat;
    return kDataTypeNone;
}

GraphicsFormat GetGraphicsFormat(const PixelFormat& format)
{
    // By the kit's format, then by the data type
    constexpr uint8_t kFormats[][kDataTypeNone] = {{16, 20, 8, 12, 48, 106, 4},
                                                   {32, 36, 24, 28, 48, 106, 96},
                                                   {40, 44, 97, 105, 52, 106, 96},
                                                   {37, 41, 97, 105, 107, 106, 96},
                                                   {37, 41, 101, 105, 107, 106, 100},
                                                   {37, 41, 104, 105, 107, 106, 108},
                                                   {37, 41, 109, 103, 107, 106, 108},
                                                   {37, 41, 102, 103, 107, 106, 129},
                                                   {37, 41, 102, 103, 49, 0, 129},
                                                   {37, 41, 130, 25, 49, 0, 129},
                                                   {37, 41, 136, 25, 49, 0, 135},
                                                   {37, 41, 21, 25, 49},
                                                   {38, 42, 21, 25, 50},
                                                   {39, 43, 21, 25, 51},
                                                   {13, 17, 5, 9, 48, 106, 1},
                                                   {14, 18, 6, 10, 48, 106, 2},
                                                   {15, 19, 7, 11, 48, 106, 3},
                                                   {29, 33, 21, 25, 45},
                                                   {30, 34, 22, 26, 46},
                                                   {31, 35, 23, 27, 47},
                                                   {76, 77, 75}};
    if (format.format >= std::size(kFormats) || format.dataType >= kDataTypeNone)
        return kFormatNone;
    return GraphicsFormat(kFormats[format.format][format.dataType]);
}
