/*
 * Unpacks block-compressed images into plain pixels, 4x4 at a time. The public function picks a
 * decoder and its block size by format, and one template walks over the image, calls the decoder
 * for each block and copies the four rows of its result into place. BC1 to BC3 share the decoding
 * of colors and BC3 to BC5 that of a single channel, while BC6H and BC7 rely on the Host::Gpu
 * decoders. No state is kept between calls.
 */
#include "Runtime/Graphics/Image/BlockDecompression.h"

#include "Host/Gpu/Memory/BPTCBlocks.h"
#include "Runtime/Math/HalfFloat.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace
{
constexpr int kBlockWidth = 4, kTexelCount = 16;
constexpr uint32_t kOpaque = 0xFF000000;

/// Red in the lowest byte, row by row.
struct BlockPixels
{
    uint32_t pixels[kTexelCount];
};

// --- Colors: two ends, and 2 bits a pixel ---

uint32_t MixColors(uint32_t first, uint32_t firstWeight, uint32_t second, uint32_t secondWeight)
{
    uint32_t result = kOpaque;
    // Channels are mixed one by one, so that no carry runs into the next. The division rounds
    // down: 100 and 0 with weights 2 and 1 give 200 / 3 = 66. The alpha of both colors is ignored.
    for (int shift = 0; shift < 24; shift += 8)
        result |= ((first >> shift & 255) * firstWeight + (second >> shift & 255) * secondWeight) /
                      (firstWeight + secondWeight)
                  << shift;
    return result;
}

uint32_t ExpandColor(uint32_t rgb565)
{
    // The upper bits are repeated below, so that the full range is reached: 31 becomes 248 | 7 =
    // 255, and 16 becomes 128 | 4 = 132. Red moves from the top bits to the lowest byte.
    const uint32_t r = rgb565 >> 11, g = rgb565 >> 5 & 63, b = rgb565 & 31;
    return (r << 3 | r >> 2) | (g << 2 | g >> 4) << 8 | (b << 3 | b >> 2) << 16 | kOpaque;
}

BlockPixels DecodeColors(const uint8_t* block, bool mayBeClear)
{
    uint16_t ends[2];
    uint32_t indices;
    memcpy(ends, block, sizeof(ends));
    memcpy(&indices, block + sizeof(ends), sizeof(indices));
    // The last two entries start as 0. When the block has three colors, entry 3 stays that way and
    // is transparent black.
    uint32_t colors[4] = {ExpandColor(ends[0]), ExpandColor(ends[1])};
    // The ends are compared as packed 16-bit numbers, before they are expanded. Equal ends take
    // the branch with three colors if that is allowed.
    if (ends[0] > ends[1] || !mayBeClear)
    {
        colors[2] = MixColors(colors[0], 2, colors[1], 1);
        colors[3] = MixColors(colors[0], 1, colors[1], 2);
    }
    else
        colors[2] = MixColors(colors[0], 1, colors[1], 1);
    BlockPixels result;
    // The lowest two bits belong to the first pixel.
    for (int i = 0; i < kTexelCount; ++i)
        result.pixels[i] = colors[indices >> 2 * i & 3];
    return result;
}

// --- One channel: two ends, and 3 bits a pixel ---

BlockPixels DecodeChannel(const uint8_t* block)
{
    uint64_t indices;
    memcpy(&indices, block, sizeof(indices));
    // Drops the two ends, which leaves 48 bits: 3 for each of the 16 pixels.
    indices >>= 16;
    const uint32_t first = block[0], second = block[1];
    uint32_t values[8] = {first, second};
    // Seven steps put six values between the ends. Five steps put four there, which leaves entries
    // 6 and 7 for the fixed values 0 and 255.
    const uint32_t steps = first > second ? 7 : 5;
    // Half the divisor is added to round to the nearest: for ends 255 and 0, entry 2 is (6 * 255 +
    // 3) / 7 = 219, where rounding down would give 218.
    for (uint32_t i = 1; i < steps; ++i)
        values[i + 1] = ((steps - i) * first + i * second + steps / 2) / steps;
    if (steps == 5)
        values[7] = 255; // and values[6] is 0
    BlockPixels result;
    for (int i = 0; i < kTexelCount; ++i)
        result.pixels[i] = values[indices >> 3 * i & 7];
    return result;
}

// --- The formats ---

/// The order of the ends tells whether there is a transparent color.
BlockPixels DecodeBC1(const uint8_t* block)
{
    return DecodeColors(block, true);
}

BlockPixels DecodeBC2(const uint8_t* block)
{
    uint64_t alphas;
    memcpy(&alphas, block, sizeof(alphas));
    BlockPixels result = DecodeColors(block + 8, false);
    // Four bits are stretched to eight by 17, so 15 becomes 255 and 8 becomes 136. The opaque
    // alpha from the colors has to be removed first, or it would cover the new one.
    for (int i = 0; i < kTexelCount; ++i)
        result.pixels[i] = (result.pixels[i] & ~kOpaque) | uint32_t(alphas >> 4 * i & 15) * 17 << 24;
    return result;
}

BlockPixels DecodeBC3(const uint8_t* block)
{
    const BlockPixels alphas = DecodeChannel(block);
    BlockPixels result = DecodeColors(block + 8, false);
    for (int i = 0; i < kTexelCount; ++i)
        result.pixels[i] = (result.pixels[i] & ~kOpaque) | alphas.pixels[i] << 24;
    return result;
}

BlockPixels DecodeBC4(const uint8_t* block)
{
    BlockPixels result = DecodeChannel(block);
    for (uint32_t& pixel : result.pixels)
        pixel |= kOpaque;
    return result;
}

BlockPixels DecodeBC5(const uint8_t* block)
{
    const BlockPixels greens = DecodeChannel(block + 8);
    // Supplies red and opaque alpha, and leaves the green byte at 0 so that it can be combined
    // below.
    BlockPixels result = DecodeBC4(block);
    for (int i = 0; i < kTexelCount; ++i)
        result.pixels[i] |= greens.pixels[i] << 8;
    return result;
}

BlockPixels DecodeBC7(const uint8_t* block)
{
    BlockPixels result;
    Host::Gpu::DecodeBC7Block(block, reinterpret_cast<uint8_t*>(result.pixels));
    return result;
}

// --- BC6H ---

using HalfPixel = std::array<uint16_t, 4>;
using FloatPixel = std::array<float, 4>;

std::array<HalfPixel, kTexelCount> DecodeBC6HToHalves(const uint8_t* block)
{
    constexpr uint16_t kOne = FloatToHalf(1);
    uint16_t colors[kTexelCount][3];
    Host::Gpu::DecodeBC6HBlock(block, false, colors);
    std::array<HalfPixel, kTexelCount> result;
    // The decoder yields three channels, so alpha is set to 1 here, for the float and byte results
    // as well.
    for (int i = 0; i < kTexelCount; ++i)
        result[i] = {colors[i][0], colors[i][1], colors[i][2], kOne};
    return result;
}

std::array<FloatPixel, kTexelCount> DecodeBC6HToFloats(const uint8_t* block)
{
    std::array<FloatPixel, kTexelCount> result;
    const std::array<HalfPixel, kTexelCount> halves = DecodeBC6HToHalves(block);
    for (int i = 0; i < kTexelCount; ++i)
        std::transform(halves[i].begin(), halves[i].end(), result[i].begin(), HalfToFloat);
    return result;
}

/// Cuts off what is brighter than 1.
BlockPixels DecodeBC6HToBytes(const uint8_t* block)
{
    BlockPixels result = {};
    const std::array<FloatPixel, kTexelCount> floats = DecodeBC6HToFloats(block);
    // Apart from the tiny addition the value is cut off, not rounded: 0.5 gives 127.501 and is
    // stored as 127, while 1 gives 255. Channels are combined by OR, which needs the zeros
    // `result` starts with.
    for (int i = 0; i < kTexelCount; ++i)
        for (int channel = 0; channel < 4; ++channel)
            result.pixels[i] |= uint32_t(std::min(floats[i][channel], 1.0F) * 255 + 0.001F) << 8 * channel;
    return result;
}

/// `decode` makes 16 pixels from a block.
template <int blockSize, auto decode>
bool DecompressBlocks(int width, int height, const void* source, int pitch, void* destination)
{
    // Follows from what the decoder returns: 4 bytes for BlockPixels, 8 for halves and 16 for
    // floats. The call inside sizeof is never made.
    constexpr size_t kPixelSize = sizeof(decode(nullptr)) / kTexelCount;
    const auto* block = static_cast<const uint8_t*>(source);
    // Sizes that are no multiple of 4 still use whole blocks: a width of 5 reads 2 blocks a row
    // and writes 8 columns.
    for (int y = 0; y < height; y += kBlockWidth)
        for (int x = 0; x < width; x += kBlockWidth, block += blockSize)
        {
            const auto texels = decode(block);
            // The pitch counts pixels, not bytes: at y = 4, x = 8 with a pitch of 16 and 4 bytes a
            // pixel, the block starts at byte (64 + 8) * 4 = 288.
            uint8_t* out = static_cast<uint8_t*>(destination) + (size_t(y) * pitch + x) * kPixelSize;
            for (int row = 0; row < kBlockWidth; ++row)
                memcpy(out + size_t(row) * pitch * kPixelSize,
                       reinterpret_cast<const uint8_t*>(&texels) + row * kBlockWidth * kPixelSize,
                       kBlockWidth * kPixelSize);
        }
    return true;
}
} // namespace

bool DecompressBlockCompressedImage(GraphicsFormat format, GraphicsFormat destinationFormat, int width, int height,
                                    const void* source, int pitch, void* destination)
{
    if (!source)
        return false;
    // An sRGB format is decoded like its linear form, and its values stay as they are stored.
    switch (GetLinearFormat(format))
    {
    case kFormatBC1_UNorm:
        return DecompressBlocks<8, DecodeBC1>(width, height, source, pitch, destination);
    case kFormatBC2_UNorm:
        return DecompressBlocks<16, DecodeBC2>(width, height, source, pitch, destination);
    case kFormatBC3_UNorm:
        return DecompressBlocks<16, DecodeBC3>(width, height, source, pitch, destination);
    case kFormatBC4_UNorm:
        return DecompressBlocks<8, DecodeBC4>(width, height, source, pitch, destination);
    case kFormatBC5_UNorm:
        return DecompressBlocks<16, DecodeBC5>(width, height, source, pitch, destination);
    case kFormatBC6H_UFloat:
        if (destinationFormat == kFormatRGBA32_SFloat)
            return DecompressBlocks<16, DecodeBC6HToFloats>(width, height, source, pitch, destination);
        if (destinationFormat == kFormatRGBA16_SFloat)
            return DecompressBlocks<16, DecodeBC6HToHalves>(width, height, source, pitch, destination);
        // Any other destination format ends up here and gets four bytes a pixel.
        return DecompressBlocks<16, DecodeBC6HToBytes>(width, height, source, pitch, destination);
    case kFormatBC7_UNorm:
        return DecompressBlocks<16, DecodeBC7>(width, height, source, pitch, destination);
    default:
        return false;
    }
}
