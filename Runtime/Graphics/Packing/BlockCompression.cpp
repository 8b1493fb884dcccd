/*
 * Compresses an image in blocks of 4 x 4 pixels with stb_dxt. GatherBlock copies the pixels of a
 * block, and its output is then either a copy of the block before, or comes from CompressChannels
 * for BC4 and BC5, or straight from stb for the other formats.
 */
#include "Runtime/Graphics/Packing/BlockCompression.h"

#include <algorithm>
#include <cstring>

#define STB_DXT_STATIC
#define STB_DXT_IMPLEMENTATION
#include <stb/stb_dxt.h>

namespace
{
constexpr int kBlockWidth = 4, kPixelSize = 4;
using Block = uint8_t[kBlockWidth * kBlockWidth * kPixelSize];

/// At the edges of the image, pixels are repeated so that no new colours come in.
void GatherBlock(const uint8_t* image, int width, int height, int x, int y, Block& out)
{
    constexpr int kColumns[kBlockWidth][kBlockWidth] = {{0, 0, 0, 0}, {0, 1, 0, 1}, {0, 1, 2, 1}, {0, 1, 2, 3}};
    constexpr int kRows[kBlockWidth][kBlockWidth] = {{0, 0, 0, 0}, {0, 1, 0, 1}, {0, 1, 2, 0}, {0, 1, 2, 3}};
    // In an image 6 wide, the block at x = 4 has 2 columns left and takes 0, 1, 0, 1, so nothing
    // is read past the end of the row.
    const int(&columns)[kBlockWidth] = kColumns[std::min(width - x, kBlockWidth) - 1];
    const int(&rows)[kBlockWidth] = kRows[std::min(height - y, kBlockWidth) - 1];
    for (int row = 0; row < kBlockWidth; ++row)
        for (int column = 0; column < kBlockWidth; ++column)
            memcpy(out + (row * kBlockWidth + column) * kPixelSize,
                   image + (size_t(y + rows[row]) * width + x + columns[column]) * kPixelSize, kPixelSize);
}

void CompressChannels(const Block& block, int channelCount, uint8_t* out)
{
    uint8_t values[kBlockWidth * kBlockWidth * 2];
    // The BC4 and BC5 functions of stb take their channels without gaps, so the others are dropped
    // here.
    for (int i = 0; i < kBlockWidth * kBlockWidth; ++i)
        std::copy_n(block + i * kPixelSize, channelCount, values + i * channelCount);
    if (channelCount == 1)
        stb_compress_bc4_block(out, values);
    else
        stb_compress_bc5_block(out, values);
}
} // namespace

void CompressImageToBlocks(GraphicsFormat format, int width, int height, const void* pixels, void* blocks,
                           bool highQuality)
{
    // After this, the comparisons below need to name just the linear variant.
    format = GetLinearFormat(format);
    const size_t blockSize = GetBlockSize(format);
    auto* out = static_cast<uint8_t*>(blocks);
    Block block, last;
    for (int y = 0; y < height; y += kBlockWidth)
        for (int x = 0; x < width; x += kBlockWidth, out += blockSize)
        {
            GatherBlock(static_cast<const uint8_t*>(pixels), width, height, x, y, block);
            // Masks, the holes of terrains among them, are flat nearly everywhere.
            const bool isAsLast = out != blocks && memcmp(block, last, sizeof(Block)) == 0;
            // Done for repeated blocks as well, so that last is the direct predecessor, whose
            // output lies at out - blockSize. The first block has none, hence the test of out
            // above.
            memcpy(last, block, sizeof(Block));
            if (isAsLast)
                memcpy(out, out - blockSize, blockSize);
            else if (format == kFormatBC4_UNorm || format == kFormatBC5_UNorm)
                CompressChannels(block, format == kFormatBC4_UNorm ? 1 : 2, out);
            else
                stb_compress_dxt_block(out, block, format == kFormatBC3_UNorm,
                                       highQuality ? STB_DXT_HIGHQUAL : STB_DXT_NORMAL);
        }
}
