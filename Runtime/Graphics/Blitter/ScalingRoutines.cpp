/*
 * Makes one row of scaled pixels out of one or two source rows of the same format.
 * GetScalingRoutine picks the routine: nearest goes by the size of a pixel, bilinear by its
 * format, and null means there is none. Each routine walks along the source with a position that
 * has 16 bits behind the point and grows by a fixed step per pixel written. Bilinear ones load
 * four neighbours, mix them along the columns, then between the rows, and store the result. The
 * routines keep no state between rows and rely on the caller for positions that lie inside the
 * source.
 */
#include "Runtime/Graphics/Blitter/ScalingRoutines.h"

#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/PixelConversion.h"
#include "Runtime/Graphics/Blitter/WideVectors.h"

#include <algorithm>
#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace
{
// Moves whole pixels without looking into them, so the size is all that matters. Starting at
// 0x10000 with a step of 0x20000, it takes pixels 1, 3, 5 and so on. Positions are not checked
// against sourceWidth.
template <int size>
BLIT_ROUTINE void ScaleNearest(const BlitScanline& row)
{
    uint8_t* out = row.destination;
    uint64_t position = row.position;
    for (size_t i = 0; i < row.pixelCount; ++i, out += size, position += row.step)
        memcpy(out, row.source + (position >> 16) * size, size);
}

/// Four neighbours, and how far the wanted place is from the first, below 0x10000.
struct Neighbours
{
    // The low pair comes from the row's source, the high pair from its nextSource.
    LoadedPixel low, lowRight, high, highRight;
    uint32_t columnFraction, rowFraction;
};

/// Rounds down after each of the two steps. `weightBits` is how many bits of the fractions count.
template <int weightBits>
uint32_t MixFractions(uint32_t low, uint32_t lowRight, uint32_t high, uint32_t highRight, uint32_t columnFraction,
                      uint32_t rowFraction)
{
    // The two weights of a step add up to kOne, so equal inputs come out unchanged and 16-bit
    // channels with 16-bit weights still fit: 65535 * 65536 is below 2^32. With 8 bits, a fraction
    // of 0x8000 becomes 128, and 10 and 21 mix to 3968 >> 8 = 15.
    constexpr uint32_t kOne = 1 << weightBits;
    const uint32_t right = columnFraction >> (16 - weightBits), up = rowFraction >> (16 - weightBits);
    const uint32_t bottom = (low * (kOne - right) + lowRight * right) >> weightBits;
    const uint32_t top = (high * (kOne - right) + highRight * right) >> weightBits;
    return (bottom * (kOne - up) + top * up) >> weightBits;
}

float MixFloats(float low, float lowRight, float high, float highRight, uint32_t columnFraction, uint32_t rowFraction)
{
    // Scales the fractions to 0 up to just below 1: 0x8000 becomes 0.5.
    const float right = float(int(columnFraction)) * 0x1p-16F, up = float(int(rowFraction)) * 0x1p-16F;
    const float bottom = lowRight * right + low * (1 - right);
    const float top = highRight * right + high * (1 - right);
    return top * up + bottom * (1 - up);
}

template <GraphicsFormat format, int weightBits, int channel>
uint32_t MixChannel(const Neighbours& from)
{
    // Channels with a shared exponent count as floats here, since LoadPixel has already unpacked
    // them and StorePixel packs them again.
    constexpr int kind = GetLoadedKind(kLayoutOf<format>.kinds[channel]);
    const uint32_t low = from.low.channels[channel], lowRight = from.lowRight.channels[channel];
    const uint32_t high = from.high.channels[channel], highRight = from.highRight.channels[channel];
    // StorePixel ignores channels that the format lacks, so any value would do.
    if constexpr (kind == kChannelMissing)
        return 0;
    else if constexpr (kind > 16)
        return MakeChannel<kind>(MixFloats(GetChannelAsFloat<kind>(low), GetChannelAsFloat<kind>(lowRight),
                                           GetChannelAsFloat<kind>(high), GetChannelAsFloat<kind>(highRight),
                                           from.columnFraction, from.rowFraction));
    else
        return MixFractions<weightBits>(low, lowRight, high, highRight, from.columnFraction, from.rowFraction);
}

// Reads and writes the same format; conversions happen before or after. Both source rows must be
// given, and sourceWidth must be at least 1.
template <GraphicsFormat format, int weightBits = 16>
BLIT_ROUTINE void ScaleBilinear(const BlitScanline& row)
{
    constexpr int size = kLayoutOf<format>.size;
    uint8_t* out = row.destination;
    uint64_t position = row.position;
    for (size_t i = 0; i < row.pixelCount; ++i, out += size, position += row.step)
    {
        // In the last column the right neighbour is the pixel itself, so nothing is read past the
        // end of the row.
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

#ifdef __x86_64__
// --- The same for four pixels of four bytes at once ---

#pragma GCC push_options
#pragma GCC target("avx2")
/// Words hold a byte each, weights are below 256. What overflows on the way comes back.
__m256i Mix(__m256i from, __m256i to, __m256i weights)
{
    // The sum is from * (256 - weight) + to * weight, at most 65280, so it is right modulo 2^16
    // whatever the parts do. From 200 to 100 at 128, the product is -12800, and 51200 - 12800 =
    // 38400 gives 150. The shift must be the unsigned one, as sums may exceed 32767. The result
    // equals that of MixFractions with 8 bits.
    const __m256i difference = _mm256_mullo_epi16(_mm256_sub_epi16(to, from), weights);
    return _mm256_srli_epi16(_mm256_add_epi16(_mm256_slli_epi16(from, 8), difference), 8);
}

// Treats the four bytes alike, so it serves any order of channels.
void ScaleBilinear4x8(const BlitScanline& row)
{
    constexpr int kGroup = 4;
    const uint64_t step = row.step, end = (row.sourceWidth - 1) << 16; // from where on there is no neighbour
    uint64_t position = row.position;

    // In each half of a vector lie two pixels and their neighbours on the right.
    const __m256i leftBytes =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, -1, 1, -1, 2, -1, 3, -1, 8, -1, 9, -1, 10, -1, 11, -1));
    // An index of -1 yields a zero byte, which widens each channel to a word. The shuffle works
    // within each half of the vector, hence the same pattern twice.
    const __m256i rightBytes =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(4, -1, 5, -1, 6, -1, 7, -1, 12, -1, 13, -1, 14, -1, 15, -1));
    // Uses the current position, so both rows must be mixed before it moves on.
    const auto mixColumns = [&](const uint8_t* source, __m256i weights)
    {
        const auto load = [&](int i)
        {
            // Eight bytes are a pixel and its right neighbour. They need not be aligned, hence the
            // memcpy.
            long long pair;
            memcpy(&pair, source + ((position + i * step) >> 16) * 4, sizeof(pair));
            return pair;
        };
        // The arguments run from the highest element to the lowest, which puts the first pixel
        // lowest and keeps the order of the output.
        const __m256i pairs = _mm256_set_epi64x(load(3), load(2), load(1), load(0));
        return Mix(_mm256_shuffle_epi8(pairs, leftBytes), _mm256_shuffle_epi8(pairs, rightBytes), weights);
    };

    // The second byte of each position is its weight, for all channels.
    const __m256i weightBytes =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(1, -1, 1, -1, 1, -1, 1, -1, 9, -1, 9, -1, 9, -1, 9, -1));
    const __m256i rowWeights = _mm256_set1_epi16(short(row.rowFraction >> 8));
    // Holds the same places as position, for the weights; both must advance together. Bits 8 to 15
    // are the upper half of the fraction: 0x28000 gives a weight of 128.
    __m256i positions = _mm256_add_epi64(_mm256_set1_epi64x(position), _mm256_set_epi64x(3 * step, 2 * step, step, 0));
    size_t done = 0;
    // Positions only grow, so it is enough that the last of the group still has a right neighbour.
    // With 8 pixels and a step of 0x10000, the second group would end at the last pixel itself and
    // is left to the plain routine. A source one pixel wide makes end 0, and no group runs.
    for (; done + kGroup <= row.pixelCount && position + (kGroup - 1) * step < end; done += kGroup)
    {
        const __m256i weights = _mm256_shuffle_epi8(positions, weightBytes);
        const __m256i mixed = Mix(mixColumns(row.source, weights), mixColumns(row.nextSource, weights), rowWeights);
        // Words are at most 255 here, so packing doesn't clip them. Packing the two halves one
        // after the other keeps the pixels in order.
        const __m128i bytes = _mm_packus_epi16(_mm256_castsi256_si128(mixed), _mm256_extracti128_si256(mixed, 1));
        memcpy(row.destination + done * 4, &bytes, sizeof(bytes));
        position += kGroup * step;
        positions = _mm256_add_epi64(positions, _mm256_set1_epi64x(kGroup * step));
    }
    // What is left are fewer than four pixels or those near the right edge. The plain routine
    // takes them over at the same position and rounds the same way, so no seam shows.
    BlitScanline rest = row;
    rest.destination += done * 4;
    rest.pixelCount -= done;
    rest.position = position;
    ScaleBilinear<kFormatRGBA8_UNorm, 8>(rest);
}
#pragma GCC pop_options
#else
// Lets GetBilinearRoutine use the same name on other processors.
constexpr BlitRoutine ScaleBilinear4x8 = ScaleBilinear<kFormatRGBA8_UNorm, 8>;
#endif

template <BlitRoutine routine>
BlitRoutine Choose()
{
    // The choice is made when the routine is fetched, not for each row.
    return HasWideVectors() ? RunWithWideVectors<routine> : routine;
}

BlitRoutine GetNearestRoutine(int pixelSize)
{
    switch (pixelSize)
    {
    case 1:
        return Choose<ScaleNearest<1>>();
    case 2:
        return Choose<ScaleNearest<2>>();
    case 3:
        return Choose<ScaleNearest<3>>();
    case 4:
        return Choose<ScaleNearest<4>>();
    case 6:
        return Choose<ScaleNearest<6>>();
    case 8:
        return Choose<ScaleNearest<8>>();
    // Pixels of 12 and 16 bytes are floats in kPixelLayouts, and ScaleImage scales those
    // bilinearly.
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
        // The number is how many bits of the fractions count. Alpha8 can share this routine
        // because its only byte lies in the same place.
        return Choose<ScaleBilinear<kFormatR8_UNorm, 8>>();
    case kFormatRGB8_UNorm:
    case kFormatBGR8_UNorm:
        return Choose<ScaleBilinear<kFormatRGB8_UNorm, 8>>();
    case kFormatRGBA8_UNorm:
    case kFormatARGB8_UNorm:
    case kFormatBGRA8_UNorm:
        // Needs no wrapper, as it is compiled for AVX2 itself where that exists, but it must be
        // handed out only after the check.
        return HasWideVectors() ? ScaleBilinear4x8 : ScaleBilinear<kFormatRGBA8_UNorm, 8>;
    case kFormatB5G6B5_UNorm:
        return Choose<ScaleBilinear<kFormatB5G6B5_UNorm, 5>>();
    case kFormatRGBA4_UNorm:
    case kFormatBGRA4_UNorm:
        return Choose<ScaleBilinear<kFormatRGBA4_UNorm, 4>>();
    case kFormatRG8_UNorm:
        // Uses all 16 bits of the fractions, so results can differ from those of the other byte
        // formats: 0 and 255 at 0x80FF mix to 128 here, but to 127 with 8 bits.
        return Choose<ScaleBilinear<kFormatRG8_UNorm>>();
    case kFormatR16_UNorm:
        return Choose<ScaleBilinear<kFormatR16_UNorm>>();
    case kFormatRG16_UNorm:
        return Choose<ScaleBilinear<kFormatRG16_UNorm>>();
    case kFormatRGB16_UNorm:
        return Choose<ScaleBilinear<kFormatRGB16_UNorm>>();
    case kFormatRGBA16_UNorm:
        return Choose<ScaleBilinear<kFormatRGBA16_UNorm>>();
    case kFormatR16_SFloat:
        return Choose<ScaleBilinear<kFormatR16_SFloat>>();
    case kFormatRG16_SFloat:
        return Choose<ScaleBilinear<kFormatRG16_SFloat>>();
    case kFormatRGBA16_SFloat:
        return Choose<ScaleBilinear<kFormatRGBA16_SFloat>>();
    case kFormatR32_SFloat:
        return Choose<ScaleBilinear<kFormatR32_SFloat>>();
    case kFormatRG32_SFloat:
        return Choose<ScaleBilinear<kFormatRG32_SFloat>>();
    case kFormatRGB32_SFloat:
        return Choose<ScaleBilinear<kFormatRGB32_SFloat>>();
    case kFormatRGBA32_SFloat:
    case kFormatARGB32_SFloat:
        return Choose<ScaleBilinear<kFormatRGBA32_SFloat>>();
    case kFormatRGB9E5_UFloat:
        return Choose<ScaleBilinear<kFormatRGB9E5_UFloat>>();
    // ScaleImage answers null by going through kFormatARGB8_UNorm, unless floats are involved.
    default:
        return nullptr;
    }
}
} // namespace

BlitRoutine GetScalingRoutine(GraphicsFormat format, ImageBlitMode mode)
{
    // Every mode other than bilinear is taken for nearest. The bytes of a row one pixel wide are
    // the size of a pixel.
    return mode == kBlitScaleBilinear ? GetBilinearRoutine(format)
                                      : GetNearestRoutine(ComputeTextureRowBytes(1, format));
}
