#include "Runtime/Graphics/Blitter/ScalingRoutines.h"

#include "Runtime/Graphics/Blitter/PixelConversion.h"
#include "Runtime/Graphics/MipChain.h"

#include <algorithm>

namespace
{
template <int size>
void ScaleNearest(const BlitScanline& row)
{
    uint8_t* out = row.destination;
    uint64_t position = row.position;
    for (size_t i = 0; i < row.pixelCount; ++i, out += size, position += row.step)
        memcpy(out, row.source + (position >> 16) * size, size);
}

/// Four neighbours, and how far the wanted place is from the first, below 0x10000.
struct Neighbours
{
    LoadedPixel low, lowRight, high, highRight;
    uint32_t columnFraction, rowFraction;
};

/// Rounds down after each of the two steps. `weightBits` is how many bits of the fractions count.
template <int weightBits>
uint32_t MixFractions(uint32_t low, uint32_t lowRight, uint32_t high, uint32_t highRight, uint32_t columnFraction,
                      uint32_t rowFraction)
{
    constexpr uint32_t kOne = 1 << weightBits;
    const uint32_t right = columnFraction >> (16 - weightBits), up = rowFraction >> (16 - weightBits);
    const uint32_t bottom = (low * (kOne - right) + lowRight * right) >> weightBits;
    const uint32_t top = (high * (kOne - right) + highRight * right) >> weightBits;
    return (bottom * (kOne - up) + top * up) >> weightBits;
}

float MixFloats(float low, float lowRight, float high, float highRight, uint32_t columnFraction, uint32_t rowFraction)
{
    const float right = float(int(columnFraction)) * 0x1p-16F, up = float(int(rowFraction)) * 0x1p-16F;
    const float bottom = lowRight * right + low * (1 - right);
    const float top = highRight * right + high * (1 - right);
    return top * up + bottom * (1 - up);
}

template <GraphicsFormat format, int weightBits, int channel>
uint32_t MixChannel(const Neighbours& from)
{
    constexpr int kind = GetLoadedKind(kLayoutOf<format>.kinds[channel]);
    const uint32_t low = from.low.channels[channel], lowRight = from.lowRight.channels[channel];
    const uint32_t high = from.high.channels[channel], highRight = from.highRight.channels[channel];
    if constexpr (kind == kChannelMissing)
        return 0;
    else if constexpr (kind > 16)
        return MakeChannel<kind>(MixFloats(GetChannelAsFloat<kind>(low), GetChannelAsFloat<kind>(lowRight),
                                           GetChannelAsFloat<kind>(high), GetChannelAsFloat<kind>(highRight),
                                           from.columnFraction, from.rowFraction));
    else
        return MixFractions<weightBits>(low, lowRight, high, highRight, from.columnFraction, from.rowFraction);
}

template <GraphicsFormat format, int weightBits = 16>
void ScaleBilinear(const BlitScanline& row)
{
    constexpr int size = kLayoutOf<format>.size;
    uint8_t* out = row.destination;
    uint64_t position = row.position;
    for (size_t i = 0; i < row.pixelCount; ++i, out += size, position += row.step)
    {
        const size_t left = position >> 16, right = std::min(left + 1, row.sourceWidth - 1);
        const Neighbours from = {LoadPixel<format>(row.source + left * size),
                                 LoadPixel<format>(row.source + right * size),
                                 LoadPixel<format>(row.nextSource + left * size),
                                 LoadPixel<format>(row.nextSource + right * size),
                                 uint32_t(position & 0xFFFF),
                                 row.rowFraction};
        StorePixel<format>(out, {MixChannel<format, weightBits, 0>(from), MixChannel<format, weightBits, 1>(from),
                                 MixChannel<format, weightBits, 2>(from), MixChannel<format, weightBits, 3>(from)});
    }
}

BlitRoutine GetNearestRoutine(int pixelSize)
{
    switch (pixelSize)
    {
    case 1:
        return ScaleNearest<1>;
    case 2:
        return ScaleNearest<2>;
    case 3:
        return ScaleNearest<3>;
    case 4:
        return ScaleNearest<4>;
    case 6:
        return ScaleNearest<6>;
    case 8:
        return ScaleNearest<8>;
    default:
        return nullptr;
    }
}

/// Formats that differ in the order of their channels alone share a routine.
BlitRoutine GetBilinearRoutine(GraphicsFormat format)
{
    switch (format)
    {
    case kFormatR8_UNorm:
    case kFormatAlpha8_UNorm:
        return ScaleBilinear<kFormatR8_UNorm, 8>;
    case kFormatRGB8_UNorm:
    case kFormatBGR8_UNorm:
        return ScaleBilinear<kFormatRGB8_UNorm, 8>;
    case kFormatRGBA8_UNorm:
    case kFormatARGB8_UNorm:
    case kFormatBGRA8_UNorm:
        return ScaleBilinear<kFormatRGBA8_UNorm, 8>;
    case kFormatB5G6B5_UNorm:
        return ScaleBilinear<kFormatB5G6B5_UNorm, 5>;
    case kFormatRGBA4_UNorm:
    case kFormatBGRA4_UNorm:
        return ScaleBilinear<kFormatRGBA4_UNorm, 4>;
    case kFormatRG8_UNorm:
        return ScaleBilinear<kFormatRG8_UNorm>;
    case kFormatR16_UNorm:
        return ScaleBilinear<kFormatR16_UNorm>;
    case kFormatRG16_UNorm:
        return ScaleBilinear<kFormatRG16_UNorm>;
    case kFormatRGB16_UNorm:
        return ScaleBilinear<kFormatRGB16_UNorm>;
    case kFormatRGBA16_UNorm:
        return ScaleBilinear<kFormatRGBA16_UNorm>;
    case kFormatR16_SFloat:
        return ScaleBilinear<kFormatR16_SFloat>;
    case kFormatRG16_SFloat:
        return ScaleBilinear<kFormatRG16_SFloat>;
    case kFormatRGBA16_SFloat:
        return ScaleBilinear<kFormatRGBA16_SFloat>;
    case kFormatR32_SFloat:
        return ScaleBilinear<kFormatR32_SFloat>;
    case kFormatRG32_SFloat:
        return ScaleBilinear<kFormatRG32_SFloat>;
    case kFormatRGB32_SFloat:
        return ScaleBilinear<kFormatRGB32_SFloat>;
    case kFormatRGBA32_SFloat:
    case kFormatARGB32_SFloat:
        return ScaleBilinear<kFormatRGBA32_SFloat>;
    case kFormatRGB9E5_UFloat:
        return ScaleBilinear<kFormatRGB9E5_UFloat>;
    default:
        return nullptr;
    }
}
} // namespace

BlitRoutine GetScalingRoutine(GraphicsFormat format, ImageBlitMode mode)
{
    return mode == kBlitScaleBilinear ? GetBilinearRoutine(format)
                                      : GetNearestRoutine(ComputeTextureRowBytes(1, format));
}
