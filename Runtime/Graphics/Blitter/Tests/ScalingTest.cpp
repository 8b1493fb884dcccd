/*
 * Scales small images through BlitImage and compares the pixels with values worked out by hand,
 * for nearest and bilinear modes and for formats of different precision. Scale covers the cases in
 * which both images share a format; the last test calls BlitImage itself, to change format and
 * size together. A test with random images checks four-channel pixels against their channels
 * scaled one at a time. The expected numbers fix where samples are taken and that mixtures of
 * integers are cut off, so a change to either shows up here.
 */
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <random>

namespace
{
template <class T>
std::vector<T> Scale(GraphicsFormat format, std::vector<T> pixels, int width, int newWidth, int newHeight,
                     ImageBlitMode mode)
{
    // Counts elements of T in a pixel, not colors: 4 for RGBA32 floats, but 1 for packed formats
    // such as B5G6B5 in a uint16_t.
    const int channels = ComputeTextureRowBytes(1, format) / int(sizeof(T));
    const int rowBytes = ComputeTextureRowBytes(width, format);
    std::vector<T> scaled(size_t(channels) * newWidth * newHeight);
    // The old height follows from the amount of data, which must fill whole rows: 4 bytes of R8 at
    // width 2 are 2 rows.
    BlitImage({width, int(pixels.size() * sizeof(T)) / rowBytes, rowBytes, format, pixels.data()},
              {newWidth, newHeight, ComputeTextureRowBytes(newWidth, format), format, scaled.data()}, mode);
    return scaled;
}
} // namespace

TEST(Scaling, TakesTheNearestPixelOrMixesFour)
{
    // Shrinking samples at the middle of each new pixel: from 4 to 2, these lie between the first
    // two and the last two pixels, so 30 and 41 give 35.5, cut off to 35. Enlarging spreads the
    // samples from the first pixel to the last: from 2 to 3 they lie at 0, 1/2 and 1, so 0 and 255
    // give 127 in the middle. Rows follow the same rules as columns.
    const struct
    {
        std::vector<uint8_t> pixels;
        int width, newWidth, newHeight;
        ImageBlitMode mode;
        std::vector<uint8_t> expected;
    } cases[] = {
        {{10, 20, 30, 40}, 4, 2, 1, kBlitScaleNearest, {20, 40}},
        {{10, 20}, 2, 4, 1, kBlitScaleNearest, {10, 10, 20, 20}},
        {{10, 20}, 2, 2, 1, kBlitScaleBilinear, {10, 20}},
        {{0, 255}, 2, 3, 1, kBlitScaleBilinear, {0, 127, 255}},    // from the first pixel to the last
        {{10, 20, 30, 41}, 4, 2, 1, kBlitScaleBilinear, {15, 35}}, // the middle of each pixel
        {{10, 20, 30, 40}, 2, 1, 1, kBlitScaleBilinear, {25}},
        {{10, 20}, 1, 3, 3, kBlitScaleBilinear, {10, 10, 10, 15, 15, 15, 20, 20, 20}},
        {{10, 20, 30, 40}, 2, 2, 3, kBlitScaleBilinear, {10, 20, 20, 30, 30, 40}},
        {{10, 20, 30, 40}, 2, 1, 2, kBlitScaleBilinear, {15, 35}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Scale(kFormatR8_UNorm, c.pixels, c.width, c.newWidth, c.newHeight, c.mode), c.expected)
            << testing::PrintToString(c.pixels) << " to " << c.newWidth << " x " << c.newHeight;
}

TEST(Scaling, MixesAsPreciselyAsTheFormatIs)
{
    // Places 0, 1/3 and 2/3 between two pixels, and the last.
    EXPECT_EQ(Scale<uint8_t>(kFormatRG8_UNorm, {0, 255, 255, 0}, 2, 4, 1, kBlitScaleBilinear),
              (std::vector<uint8_t>{0, 255, 84, 170, 169, 85, 254, 0}));
    // The last value is 65534, not 65535, because a third has no exact binary fraction. The
    // numbers fit a step of 21845/65536: three steps reach 65535/65536, just short of the last
    // pixel. A step of 1/2 is exact, so the cases with three pixels end on the full value.
    EXPECT_EQ(Scale<uint16_t>(kFormatR16_UNorm, {0, 65535}, 2, 4, 1, kBlitScaleBilinear),
              (std::vector<uint16_t>{0, 21844, 43689, 65534}));
    // Each packed channel is mixed by itself: half of 31 is 15, half of 63 is 31. Mixing the
    // 16-bit value as one number would carry bits from one channel into the next.
    EXPECT_EQ(Scale<uint16_t>(kFormatB5G6B5_UNorm, {0, 0xFFFF}, 2, 3, 1, kBlitScaleBilinear),
              (std::vector<uint16_t>{0, 15 << 11 | 31 << 5 | 15, 0xFFFF}));
    // Half of 15 is 7 in each of the four channels.
    EXPECT_EQ(Scale<uint16_t>(kFormatBGRA4_UNorm, {0, 0xFFFF}, 2, 3, 1, kBlitScaleBilinear),
              (std::vector<uint16_t>{0, 0x7777, 0xFFFF}));
    // Halfway between 1.0 and 2.0 is 1.5, which is 0x3E00 as a half.
    EXPECT_EQ(Scale<uint16_t>(kFormatR16_SFloat, {0x3C00, 0x4000}, 2, 3, 1, kBlitScaleBilinear),
              (std::vector<uint16_t>{0x3C00, 0x3E00, 0x4000}));
    // Asks for the nearest pixel, yet expects the mean of both in the middle.
    EXPECT_EQ(Scale<float>(kFormatRGBA32_SFloat, {-1, 2, 3, 4, 5, 6, 7, 9}, 2, 3, 1, kBlitScaleNearest),
              (std::vector<float>{-1, 2, 3, 4, 2, 4, 5, 6.5F, 5, 6, 7, 9})); // never the nearest
    // The two pixels have different shared exponents: all colors are 1.0 in the first and 2.0 in
    // the second. The middle is 1.5, mantissa 384 with the exponent of the first.
    EXPECT_EQ(Scale<uint32_t>(kFormatRGB9E5_UFloat, {0x84020100, 0x8C020100}, 2, 3, 1, kBlitScaleBilinear),
              (std::vector<uint32_t>{0x84020100, 0x86030180, 0x8C020100}));
}

// Pixels of four bytes go through other code than single ones.
TEST(Scaling, TreatsAllChannelsAlike)
{
    std::mt19937 random(1);
    for (int i = 0; i < 50; ++i)
    {
        // Sizes start at 1 and go both up and down, so the rules for shrinking and enlarging meet
        // in one image, for example wider but lower.
        const int width = 1 + int(random() % 40), height = 1 + int(random() % 5);
        const int newWidth = 1 + int(random() % 60), newHeight = 1 + int(random() % 5);
        std::vector<uint8_t> pixels(size_t(4) * width * height);
        for (uint8_t& value : pixels)
            value = uint8_t(random());
        const std::vector<uint8_t> scaled =
            Scale(kFormatRGBA8_UNorm, pixels, width, newWidth, newHeight, kBlitScaleBilinear);
        const auto getChannel = [](const std::vector<uint8_t>& all, int channel)
        {
            std::vector<uint8_t> result(all.size() / 4);
            for (size_t pixel = 0; pixel < result.size(); ++pixel)
                result[pixel] = all[pixel * 4 + channel];
            return result;
        };
        // Scaling one channel as an R8 image of the same size must give exactly the bytes that it
        // has in the RGBA8 result.
        for (int channel = 0; channel < 4; ++channel)
            ASSERT_EQ(getChannel(scaled, channel), Scale(kFormatR8_UNorm, getChannel(pixels, channel), width, newWidth,
                                                         newHeight, kBlitScaleBilinear))
                << width << " x " << height << " to " << newWidth << " x " << newHeight;
    }
}

TEST(Scaling, ConvertsBeforeOrAfterwards)
{
    CapturedLog log;
    uint8_t rgba[] = {0, 100, 200, 1, 10, 110, 210, 2, 20, 120, 220, 3, 30, 130, 230, 4}, bgr[6], one[1];
    // Each row of two pixels becomes one: red 0 and 10 give 5, blue 200 and 210 give 205, which
    // comes first in BGR.
    BlitImage({2, 2, 8, kFormatRGBA8_UNorm, rgba}, {1, 2, 3, kFormatBGR8_UNorm, bgr}, kBlitScaleBilinear);
    EXPECT_THAT(bgr, testing::ElementsAre(205, 105, 5, 225, 125, 25));
    float colors[8];
    // Here the rows are mixed instead: green 100 and 120 give 110, now as a fraction of 255.
    BlitImage({2, 2, 8, kFormatRGBA8_UNorm, rgba}, {2, 1, 32, kFormatRGBA32_SFloat, colors}, kBlitScaleBilinear);
    EXPECT_FLOAT_EQ(colors[1], 110 / 255.0F);
    // Reads the floats from the step before: red 10/255 and 20/255 give 15.
    BlitImage({2, 1, 32, kFormatRGBA32_SFloat, colors}, {1, 1, 1, kFormatR8_UNorm, one}, kBlitScaleBilinear);
    EXPECT_EQ(one[0], 15);
    // Rows may lie upside down.
    BlitImage({2, 2, 8, kFormatRGBA8_UNorm, rgba}, {1, 2, -3, kFormatBGR8_UNorm, bgr + 3}, kBlitScaleBilinear);
    EXPECT_THAT(bgr, testing::ElementsAre(225, 125, 25, 205, 105, 5));
    EXPECT_EQ(log.GetText(), "");

    // Any value will do, as long as the refused blits below would be seen to change it.
    uint16_t half = 7;
    BlitImage({2, 1, 32, kFormatRGBA32_SFloat, colors}, {1, 1, 2, kFormatR16_SFloat, &half}, kBlitScaleBilinear);
    EXPECT_EQ(log.TakeText(), "Bilinear floating-point blitter is not supported for different pixel formats\n");
    BlitImage({2, 2, 8, kFormatRGB10A2_UNorm, rgba}, {1, 1, 1, kFormatR8_UNorm, one}, kBlitScaleBilinear);
    EXPECT_EQ(log.TakeText(), "Image blit conversion between formats 75 -> 5 is not supported\n");
    BlitImage({2, 2, 8, kFormatRG11B10_UFloat, rgba}, {1, 1, 1, kFormatR8_UNorm, one}, kBlitScaleBilinear);
    EXPECT_EQ(log.GetText(), "Image blit conversion between formats 74 -> 5 is not supported\n");
    // Refused blits write nothing: half keeps its first value, and one still holds the 15 of the
    // last blit that worked.
    EXPECT_EQ(half, 7);
    EXPECT_EQ(one[0], 15);
}
