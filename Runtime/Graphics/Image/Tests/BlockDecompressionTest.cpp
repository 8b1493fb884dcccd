#include "Runtime/Graphics/Image/BlockDecompression.h"

#include "Host/Gpu/Memory/BPTCBlocks.h"
#include "Runtime/Math/HalfFloat.h"
#include "Tests/Support/OffscreenDevice.h"

#include <gmock/gmock.h>

#include <random>

#define GL_GLEXT_PROTOTYPES
#include <GL/glcorearb.h>

namespace
{
template <class Pixel>
std::vector<Pixel> UnpackByDevice(GLenum format, GLenum type, const std::vector<uint8_t>& blocks, int width)
{
    std::vector<Pixel> pixels(size_t(width) * 4);
    GLuint texture;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glCompressedTexImage2D(GL_TEXTURE_2D, 0, format, width, 4, 0, GLsizei(blocks.size()), blocks.data());
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, type, pixels.data());
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    glDeleteTextures(1, &texture);
    return pixels;
}
} // namespace

// The device has a decoder of its own.
TEST(BlockDecompression, AgreesWithTheGraphicsDevice)
{
    constexpr int kBlockCount = 4096, kWidth = kBlockCount * 4;
    OffscreenDevice offscreen;
    const struct
    {
        GraphicsFormat format;
        GLenum deviceFormat;
        int blockSize, tolerance;
    } cases[] = {{kFormatBC1_UNorm, 0x83F1 /* GL_COMPRESSED_RGBA_S3TC_DXT1_EXT */, 8, 1},
                 {kFormatBC2_UNorm, 0x83F2, 16, 1},
                 {kFormatBC3_UNorm, 0x83F3, 16, 2},
                 {kFormatBC4_UNorm, GL_COMPRESSED_RED_RGTC1, 8, 2},
                 {kFormatBC5_UNorm, GL_COMPRESSED_RG_RGTC2, 16, 2},
                 {kFormatBC7_UNorm, GL_COMPRESSED_RGBA_BPTC_UNORM, 16, 0}};
    std::mt19937 random(1);
    for (const auto& c : cases)
    {
        std::vector<uint8_t> blocks(size_t(kBlockCount) * c.blockSize);
        for (uint8_t& byte : blocks)
            byte = uint8_t(random());
        if (c.format == kFormatBC7_UNorm) // all modes alike
            for (int i = 0; i < kBlockCount; ++i)
                blocks[i * 16] = uint8_t((blocks[i * 16] | 1) << i % 8);
        std::vector<uint8_t> pixels(size_t(kWidth) * 4 * 4);
        ASSERT_TRUE(DecompressBlockCompressedImage(c.format, kFormatRGBA8_UNorm, kWidth, 4, blocks.data(), kWidth,
                                                   pixels.data()));
        const auto expected = UnpackByDevice<std::array<uint8_t, 4>>(c.deviceFormat, GL_UNSIGNED_BYTE, blocks, kWidth);
        int differences = 0;
        for (size_t i = 0; i < pixels.size(); ++i)
            if (std::abs(pixels[i] - expected[i / 4][i % 4]) > c.tolerance && ++differences < 5)
                ADD_FAILURE() << GetFormatString(c.format).c_str() << " block " << i / 4 % kWidth / 4 << " channel "
                              << i % 4 << ": " << int(pixels[i]) << " not " << int(expected[i / 4][i % 4]);
        EXPECT_EQ(differences, 0);
    }

    constexpr int kModes[] = {0, 1, 2, 6, 10, 14, 18, 22, 26, 30, 3, 7, 11, 15};
    std::vector<uint8_t> blocks(size_t(kBlockCount) * 16);
    for (uint8_t& byte : blocks)
        byte = uint8_t(random());
    for (int i = 0; i < kBlockCount; ++i)
    {
        const int mode = kModes[i % 14], modeBits = mode < 2 ? 3 : 31;
        blocks[i * 16] = uint8_t((blocks[i * 16] & ~modeBits) | mode);
    }
    std::vector<std::array<uint16_t, 4>> pixels(size_t(kWidth) * 4);
    ASSERT_TRUE(DecompressBlockCompressedImage(kFormatBC6H_UFloat, kFormatRGBA16_SFloat, kWidth, 4, blocks.data(),
                                               kWidth, pixels.data()));
    const auto expected =
        UnpackByDevice<std::array<uint16_t, 4>>(GL_COMPRESSED_RGB_BPTC_UNSIGNED_FLOAT, GL_HALF_FLOAT, blocks, kWidth);
    const auto signedPixels =
        UnpackByDevice<std::array<float, 4>>(GL_COMPRESSED_RGB_BPTC_SIGNED_FLOAT, GL_FLOAT, blocks, kWidth);
    for (size_t i = 0; i < pixels.size(); ++i)
    {
        const size_t block = i % kWidth / 4;
        ASSERT_EQ(pixels[i], expected[i]) << "mode " << kModes[block % 14];
        uint16_t halves[16][3];
        Host::Gpu::DecodeBC6HBlock(&blocks[block * 16], true, halves);
        for (int channel = 0; channel < 3; ++channel)
            ASSERT_EQ(HalfToFloat(halves[i / kWidth * 4 + i % 4][channel]), signedPixels[i][channel])
                << "mode " << kModes[block % 14] << " with signs";
    }
}

TEST(BlockDecompression, DecodesBlocksWorkedOutByHand)
{
    using Pixel = std::array<uint8_t, 4>;
    const struct
    {
        GraphicsFormat format;
        std::vector<uint8_t> block;
        Pixel first, second;
    } cases[] = {
        // equal ends: the fourth color is transparent
        {kFormatBC1_UNorm, {0, 0xF8, 0, 0xF8, 0b1101}, {255, 0, 0, 255}, {0, 0, 0, 0}},
        {kFormatBC1_UNorm, {0, 0xF8, 0, 0, 0b1110}, {170, 0, 0, 255}, {85, 0, 0, 255}},
        {kFormatBC2_UNorm,
         {0x8F, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0b0110},
         {85, 85, 85, 255},
         {255, 255, 255, 136}},
        // alpha has an order of ends of its own
        {kFormatBC3_UNorm,
         {255, 0, 0b111010, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0b1101},
         {255, 255, 255, 219},
         {170, 170, 170, 36}},
        {kFormatBC4_UNorm, {0, 255, 0b111010}, {51, 0, 0, 255}, {255, 0, 0, 255}},
        {kFormatBC5_UNorm, {0, 255, 0b111010, 0, 0, 0, 0, 0, 9, 5}, {51, 9, 0, 255}, {255, 9, 0, 255}},
        {kFormatBC6H_UFloat, {19}, {0, 0, 0, 255}, {0, 0, 0, 255}},
        {kFormatBC7_UNorm, {}, {0, 0, 0, 0}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases)
    {
        std::vector<uint8_t> block = c.block;
        block.resize(16);
        Pixel pixels[16];
        EXPECT_TRUE(DecompressBlockCompressedImage(c.format, kFormatRGBA8_UNorm, 1, 1, block.data(), 4, pixels));
        EXPECT_EQ(pixels[0], c.first) << GetFormatString(c.format).c_str();
        EXPECT_EQ(pixels[1], c.second) << GetFormatString(c.format).c_str();
    }
    uint8_t block[16] = {}, out = 7;
    EXPECT_FALSE(DecompressBlockCompressedImage(kFormatBC4_SNorm, kFormatRGBA8_UNorm, 4, 4, block, 4, &out));
    EXPECT_FALSE(DecompressBlockCompressedImage(kFormatBC1_UNorm, kFormatRGBA8_UNorm, 4, 4, nullptr, 4, &out));
    EXPECT_EQ(out, 7);
}
