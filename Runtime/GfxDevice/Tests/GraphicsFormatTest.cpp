/*
 * The format tables are checked against each other entry by entry, then names, format kinds and
 * mip chain sizes against fixed values. The two loops test relations that must hold for every
 * entry, so a new format with an inconsistent row fails without a test of its own. The size checks
 * concentrate on rounding up to whole blocks, on smallest sizes and on empty textures.
 */
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/TextureFormat.h"

#include <gtest/gtest.h>

#include <string>

namespace
{
// Lies outside the table, to show that lookups give a neutral answer: block size 0, and the name
// None for the same number.
constexpr GraphicsFormat kUnknownFormat = GraphicsFormat(200);
}

TEST(GraphicsFormatTest, TablesAgreeWithEachOther)
{
    for (int i = 0; i < kGraphicsFormatCount; ++i)
    {
        const GraphicsFormat format = GraphicsFormat(i);
        const GraphicsFormat linear = GetLinearFormat(format);
        EXPECT_FALSE(IsSRGBFormat(linear)) << i;
        EXPECT_EQ(GetBlockSize(linear), GetBlockSize(format)) << i;
        // Going to sRGB and back must end at the linear format, also for formats that are linear
        // already.
        EXPECT_EQ(GetLinearFormat(GetSRGBFormat(format)), linear) << i;
        // A block wider than one texel means compression, except for the two video formats.
        EXPECT_EQ(IsCompressedFormat(format),
                  GetBlockWidth(format) > 1 && format != kFormatYUV && format != kFormatVideoAuto);
        EXPECT_TRUE(ConvertToAlphaFormat(format) == kFormatNone || HasAlphaChannel(ConvertToAlphaFormat(format))) << i;
        // Compares with the negated flag, so it demands that the pointer be set exactly when the
        // flag is.
        EXPECT_NE(GetGraphicsFormatDesc(format).substitutes != nullptr,
                  !HasFormatFlags(format, kFormatFlagSubstitutes));
    }
    for (int i = 0; i < kTextureFormatCount; ++i)
    {
        const TextureFormat format = TextureFormat(i);
        if (!IsValidTextureFormat(format))
            continue;
        const GraphicsFormat graphicsFormat = GetGraphicsFormat(format, false);
        EXPECT_EQ(IsCompressedFormat(graphicsFormat), IsCompressedTextureFormat(format)) << i;
        EXPECT_EQ(HasAlphaChannel(graphicsFormat), HasAlphaTextureFormat(format)) << i;
        EXPECT_EQ(IsHDRFormat(graphicsFormat), IsHDRTextureFormat(format)) << i;
        // The graphics format does not tell whether the data is crunched, so that has to be passed
        // in for the round trip to work.
        EXPECT_EQ(GetTextureFormat(graphicsFormat, IsCrunchedTextureFormat(format)), format) << i;
        EXPECT_EQ(GetBytesFromTextureFormat(format),
                  IsCompressedTextureFormat(format) ? 0 : GetBlockSize(graphicsFormat))
            << i;
    }
}

TEST(GraphicsFormatTest, NamesFormats)
{
    const struct
    {
        int format;
        const char* name;
    } cases[] = {{0, "None"},
                 {8, "RGBA8 UNorm"},
                 {5, "R8 UNorm"},
                 {48, "RGBA16 SFloat"},
                 {53, "Luminance8 UNorm"},
                 {54, "Alpha8 UNorm"},
                 {57, "BGRA8 sRGB"},
                 {74, "RG11B10 UFloat"},
                 {92, "D24 UNorm S8 UInt"},
                 {97, "RGB Compressed DXT1|BC1 UNorm"},
                 {128, "RG Compressed EAC SNorm"},
                 {141, "YUV"},
                 {142, "Depth Deprecated"},
                 {200, "None"}};
    for (const auto& [format, name] : cases)
        EXPECT_EQ(GetFormatString(GraphicsFormat(format)), name);
    EXPECT_STREQ(GetTextureFormatString(kTextureFormatRGBA32), "RGBA 32 bit");
    EXPECT_STREQ(GetTextureFormatString(TextureFormat(35)), "Unsupported");
    EXPECT_EQ(CanonicalizeTextureFormat(TextureFormat(57)), kTextureFormatASTC_8x8);
}

TEST(GraphicsFormatTest, TellsKindsApart)
{
    EXPECT_TRUE(IsHalfFormat(kFormatRGBA16_SFloat) && !IsFloatFormat(kFormatRGBA16_SFloat));
    EXPECT_TRUE(IsHDRFormat(kFormatBC6H_UFloat) && !IsHDRFormat(kFormatRGBA8_UNorm));
    EXPECT_TRUE(IsSwizzleFormat(kFormatBGRA8_SRGB) && !IsSwizzleFormat(kFormatR8_UNorm));
    EXPECT_TRUE(Is16BitPackedFormat(kFormatB5G6B5_UNorm) && !Is16BitPackedFormat(kFormatRG8_UNorm));
    // Stencil bits are not counted.
    EXPECT_EQ(GetDepthBits(kFormatD16_UNorm_S8_UInt), 16);
    EXPECT_EQ(GetBlockSize(kUnknownFormat), 0);
}

TEST(MipChainTest, CountsWholeBlocks)
{
    // BC1 stores 4 x 4 texels in 8 bytes: 16 texels are four blocks, and a single texel still
    // takes a whole one.
    EXPECT_EQ(ComputeTextureRowBytes(16, kFormatBC1_UNorm), 32);
    EXPECT_EQ(ComputeTextureSize(1, 1, kFormatBC1_UNorm), 8u);
    EXPECT_EQ(ComputeTextureSize(1, 1, kFormatRGB_PVRTC_2BPP_UNorm), 32u); // 16 x 8
    EXPECT_EQ(ComputeTextureSize(0, 5, kFormatRGBA8_UNorm), 0u);
    EXPECT_EQ(ComputeMipmapCountForFormat(256, 256, 1, kFormatRGBA8_UNorm), 9);
    // The full chain from 256 down to 1 has 9 levels; this one stops at 8, after 6.
    EXPECT_EQ(ComputeMipmapCountForFormat(256, 256, 1, kFormatRGB_PVRTC_4BPP_UNorm), 6);

    // A count of -1 means the whole chain: 8 x 4, 4 x 2, 2 x 1 and 1 x 1 texels of 4 bytes.
    EXPECT_EQ(ComputeMipChainSize2D(8, 4, kFormatRGBA8_UNorm, -1), 4u * (32 + 8 + 2 + 1));
    EXPECT_EQ(ComputeMipChainSize(4, 4, 4, kFormatR8_UNorm, 2), 64u + 8);
    EXPECT_EQ(ComputeMipChainSize2D(0, 4, kFormatRGBA8_UNorm, -1), 0u);
    // 10 x 10 rounds up to 3 x 3 blocks and the next level, 5 x 5, to 2 x 2.
    EXPECT_EQ(ComputeDeviceMipChainSize(10, 10, kFormatBC1_UNorm, 2), 8u * (9 + 4));
    // Slice 5 becomes slice 2 at level 1, where a slice has 4 x 4 bytes.
    EXPECT_EQ(ComputeSliceOffset3D(5, 8, 8, 8, 1, kFormatR8_UNorm), 2u * 16);

    int width, height;
    // Each 8-byte BC1 block becomes one 8-byte texel, so 10 x 8 turns into 3 x 2.
    ConvertBlockDimensions(kFormatBC1_UNorm, 10, 8, kFormatRGBA16_UNorm, width, height);
    EXPECT_EQ(width, 3);
    EXPECT_EQ(height, 2);
}
