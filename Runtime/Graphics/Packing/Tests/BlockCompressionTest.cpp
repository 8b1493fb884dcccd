/*
 * Compresses a small image of alternating columns to four block formats, unpacks it again and
 * expects the colours that each format can hold.
 */
#include "Runtime/Graphics/Packing/BlockCompression.h"

#include "Runtime/Graphics/Image/BlockDecompression.h"

#include <gmock/gmock.h>

#include <array>

// Each block has two colours at most, which the formats keep.
TEST(BlockCompression, KeepsWhatBlocksCanHold)
{
    // The image takes 2 x 2 blocks, of which those at the right and bottom are partly filled.
    constexpr int kWidth = 7, kHeight = 6;
    using Pixel = std::array<uint8_t, 4>;
    std::vector<Pixel> pixels;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            pixels.push_back(x % 2 ? Pixel{255, 0, 255, 0} : Pixel{0, 255, 0, 255});
    const struct
    {
        GraphicsFormat format;
        int size;
        // BC1 gives the second colour back as opaque, though its alpha was 0; BC4 keeps only red,
        // BC5 red and green.
        Pixel first, second;
    } cases[] = {{kFormatBC1_UNorm, 32, {0, 255, 0, 255}, {255, 0, 255, 255}},
                 {kFormatBC3_UNorm, 64, {0, 255, 0, 255}, {255, 0, 255, 0}},
                 {kFormatBC4_UNorm, 32, {0, 0, 0, 255}, {255, 0, 0, 255}},
                 {kFormatBC5_UNorm, 64, {0, 255, 0, 255}, {255, 0, 0, 255}}};
    for (const auto& c : cases)
    {
        // The extra byte shows whether anything is written just past the blocks.
        std::vector<uint8_t> blocks(c.size + 1, 0xCD);
        CompressImageToBlocks(c.format, kWidth, kHeight, pixels.data(), blocks.data(), false);
        EXPECT_EQ(blocks.back(), 0xCD);
        Pixel unpacked[8 * 8];
        DecompressBlockCompressedImage(c.format, kFormatRGBA8_UNorm, kWidth, kHeight, blocks.data(), 8, unpacked);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                EXPECT_EQ(unpacked[y * 8 + x], x % 2 ? c.second : c.first) << GetFormatString(c.format).c_str();
    }
}
