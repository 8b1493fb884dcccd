#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <cmath>

using testing::ElementsAre;

namespace
{
ImageReference MakeImage(int width, int height, GraphicsFormat format, const void* pixels)
{
    return ImageReference(width, height, ComputeTextureRowBytes(width, format), format, const_cast<void*>(pixels));
}
} // namespace

TEST(PixelAccess, ReadsAndWritesEachKindOfPixel)
{
    constexpr float kThird = 1 / 3.0F;
    const ColorRGBAf color(kThird, 0.2F, 2, NAN);
    const struct
    {
        GraphicsFormat format;
        std::vector<uint8_t> written;
        ColorRGBAf read;
    } cases[] = {
        {kFormatR8_UNorm, {85}, {85 / 255.0F, 1, 1, 1}},
        {kFormatAlpha8_UNorm, {0}, {1, 1, 1, 0}},
        {kFormatBGR8_UNorm, {255, 51, 85}, {85 / 255.0F, 0.2F, 1, 1}},
        {kFormatARGB8_UNorm, {0, 85, 51, 255}, {85 / 255.0F, 0.2F, 1, 0}},
        {kFormatRG16_UNorm, {0x55, 0x55, 0x33, 0x33}, {0x5555 / 65535.0F, 0x3333 / 65535.0F, 1, 1}},
        {kFormatB5G6B5_UNorm, {0xBF, 0x51}, {10 * (1 / 31.0F), 13 * (1 / 63.0F), 1, 1}},
        {kFormatRGBA4_UNorm, {0xF0, 0x53}, {5 * (1 / 15.0F), 3 * (1 / 15.0F), 1, 0}},
        {kFormatRG16_SFloat, {0x55, 0x35, 0x66, 0x32}, {0.33325195F, 0.19995117F, 1, 1}},
        {kFormatRGB32_SFloat, {0xAB, 0xAA, 0xAA, 0x3E, 0xCD, 0xCC, 0x4C, 0x3E, 0, 0, 0, 0x40}, {kThird, 0.2F, 2, 1}},
        {kFormatRGB9E5_UFloat, {0x2B, 0x34, 0x00, 0x8C}, {43 / 128.0F, 26 / 128.0F, 2, 1}},
    };
    for (const auto& c : cases)
    {
        std::vector<uint8_t> pixel(c.written.size());
        const ImageReference image = MakeImage(1, 1, c.format, pixel.data());
        SetImagePixel(image, 5, -5, kTexWrapRepeat, kTexWrapClamp, color);
        EXPECT_EQ(pixel, c.written) << GetFormatString(c.format).c_str();
        EXPECT_EQ(GetImagePixel(image, -5, 5, kTexWrapRepeat, kTexWrapClamp), c.read)
            << GetFormatString(c.format).c_str();
    }

    CapturedLog log;
    uint32_t packed = 7;
    SetImagePixel(MakeImage(1, 1, kFormatRGB10A2_UNorm, &packed), 0, 0, kTexWrapClamp, kTexWrapClamp, color);
    GetImagePixel(MakeImage(1, 1, kFormatRGB10A2_UNorm, &packed), 0, 0, kTexWrapClamp, kTexWrapClamp);
    EXPECT_EQ(log.GetText(), "Unsupported GraphicsFormat(75) for SetPixel operations.\n"
                             "Unsupported GraphicsFormat(75) for GetPixel operations.\n");
    EXPECT_EQ(packed, 7U);
}

TEST(PixelAccess, MixesPixelsFromTheirCornersOn)
{
    const uint8_t pixels[] = {0, 51, 102, 153, 204, 255, 0, 51};
    const auto sample = [&](float u, float v, TextureWrapMode wrap)
    { return GetImagePixelBilinear(MakeImage(4, 2, kFormatR8_UNorm, pixels), u, v, wrap, wrap).r * 5; };
    EXPECT_FLOAT_EQ(sample(0, 0, kTexWrapRepeat), 0);
    EXPECT_FLOAT_EQ(sample(0.125F, 0, kTexWrapRepeat), 0.5F);
    EXPECT_FLOAT_EQ(sample(0, 0.25F, kTexWrapRepeat), 2);
    EXPECT_FLOAT_EQ(sample(-0.125F, 0, kTexWrapRepeat), 1.5F);
    EXPECT_FLOAT_EQ(sample(-0.125F, 0, kTexWrapClamp), 0);
    EXPECT_FLOAT_EQ(sample(INFINITY, 0, kTexWrapClamp), 3);
    EXPECT_FLOAT_EQ(sample(NAN, -INFINITY, kTexWrapClamp), 0);

    uint8_t slices[] = {0, 51, 102, 153, 204, 255};
    const VolumeReference volume = {MakeImage(2, 1, kFormatR8_UNorm, slices), 3, kTexWrapClamp, kTexWrapClamp,
                                    kTexWrapRepeat};
    ColorRGBAf color;
    EXPECT_EQ(GetImagePixel3D(volume, 7, 7, -1, color), kTextureAccessOK);
    EXPECT_EQ(color, ColorRGBAf(1, 1, 1, 1));
    EXPECT_FLOAT_EQ(GetImagePixelBilinear3D(volume, 0.25F, 0, 0.5F).r * 5, 3.5F);
    EXPECT_TRUE(SetImagePixel3D(volume, 0, 0, 4, ColorRGBAf(0, 0, 0, 0)));
    EXPECT_THAT(slices, ElementsAre(0, 51, 0, 153, 204, 255));
}

TEST(PixelAccess, ReadsRectanglesOfCompressedImages)
{
    // 6 x 6 pixels in four blocks: red, green, blue and white.
    constexpr uint16_t kColors[] = {0xF800, 0x07E0, 0x001F, 0xFFFF};
    uint16_t blocks[4][4] = {};
    for (int i = 0; i < 4; ++i)
        blocks[i][0] = kColors[i];
    const ImageReference image = MakeImage(6, 6, kFormatBC1_UNorm, blocks);
    ColorRGBA32 colors[4];
    EXPECT_EQ(GetImagePixels32(image, 3, 3, 2, 2, colors), kTextureAccessOK);
    EXPECT_THAT(colors, ElementsAre(ColorRGBA32(255, 0, 0), ColorRGBA32(0, 255, 0), ColorRGBA32(0, 0, 255),
                                    ColorRGBA32(255, 255, 255)));
    ColorRGBAf all[36];
    EXPECT_EQ(GetImagePixels(image, 0, 0, 6, 6, all), kTextureAccessOK);
    EXPECT_EQ(all[6 * 3 + 5], ColorRGBAf(0, 1, 0, 1));
    EXPECT_EQ(GetImagePixel(image, -1, -1, kTexWrapRepeat, kTexWrapRepeat), ColorRGBAf(1, 1, 1, 1));
    EXPECT_EQ(GetImagePixelBilinear(image, 3.5F / 6, 3.5F / 6, kTexWrapClamp, kTexWrapClamp),
              ColorRGBAf(0.5F, 0.5F, 0.5F, 1));
    EXPECT_EQ(GetImagePixelBilinear(image, 5.5F / 6, 0, kTexWrapRepeat, kTexWrapRepeat), ColorRGBAf(0.5F, 0.5F, 0, 1));

    CapturedLog log;
    const ImageReference withSigns = MakeImage(6, 6, kFormatBC4_SNorm, blocks);
    EXPECT_EQ(GetImagePixels32(withSigns, 3, 3, 2, 2, colors), kTextureAccessUnsupportedFormat);
    EXPECT_EQ(GetImagePixelBilinear(withSigns, 0, 0, kTexWrapClamp, kTexWrapClamp), ColorRGBAf::kWhite);
    EXPECT_EQ(log.GetText(), "Unsupported GraphicsFormat(103) for GetPixel operations.\n");
}

TEST(PixelAccess, ChecksRectanglesBeforeItTouchesThem)
{
    uint8_t pixels[16] = {};
    const ImageReference image = MakeImage(4, 4, kFormatAlpha8_UNorm, pixels);
    ColorRGBAf colors[16];
    constexpr int kMost = 2147483647;
    EXPECT_EQ(GetImagePixels(image, 99, 0, 0, 1, colors), kTextureAccessInvalidArgument);
    EXPECT_EQ(GetImagePixels(image, 1, 0, 4, 1, colors), kTextureAccessOutOfBounds);
    EXPECT_EQ(GetImagePixels(image, 1, 0, kMost, 1, colors), kTextureAccessOutOfBounds);
    EXPECT_EQ(GetImagePixels(image, -1, 0, 2, 1, colors), kTextureAccessOutOfBounds);
    EXPECT_EQ(GetImagePixels(MakeImage(4, 4, kFormatRGBA8_UInt, pixels), 0, 0, 1, 1, colors),
              kTextureAccessUnsupportedFormat);
    EXPECT_EQ(SetImagePixels(MakeImage(2, 2, kFormatRGB10A2_UNorm, pixels), 0, 0, 1, 1, colors, 16),
              kTextureAccessUnsupportedFormat); // it can only be read
    EXPECT_EQ(SetImagePixels(image, 0, 0, 4, 5, colors, 16), kTextureAccessSourceTooSmall);
    EXPECT_EQ(SetImagePixels(image, 2, 2, 2, 2, colors, 4), kTextureAccessOK);
    EXPECT_EQ(GetImagePixels(image, 1, 2, 2, 1, colors), kTextureAccessOK);
    EXPECT_EQ(colors[0], ColorRGBAf(1, 1, 1, 0));
}
