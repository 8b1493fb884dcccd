#include "Runtime/Graphics/Image.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <numeric>

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace
{
template <class T>
ImageReference View(std::vector<T>& pixels, int width, GraphicsFormat format)
{
    const int rowBytes = ComputeTextureRowBytes(width, format);
    return ImageReference(width, int(pixels.size() * sizeof(T)) / rowBytes, rowBytes, format, pixels.data());
}
} // namespace

TEST(Image, KeepsItsMemoryWhileItIsLargeEnough)
{
    Image image(64, 64, kFormatRGBA8_UNorm);
    const uint8_t* const first = image.GetPixels();
    image.Reformat(32, 32, kFormatRGBA8_UNorm, false);
    EXPECT_EQ(image.GetPixels(), first);
    EXPECT_EQ(image.GetRowBytes(), 128);
    image.Reformat(128, 128, kFormatRGBA8_UNorm, false);
    EXPECT_TRUE(image.IsValidImage());
    image.Reformat(16, 16, kFormatNone, false);
    EXPECT_FALSE(image.GetPixels());

    EXPECT_FALSE(Image(0, 5, kFormatRGB32_SFloat).GetPixels());
    EXPECT_FALSE(Image(5, 5, kFormatBC1_UNorm).GetPixels());
}

TEST(Image, TakesOtherImagesInAnyFormatAndSize)
{
    std::vector<uint8_t> source = {1, 2, 3, 4};
    Image image(1, 1, kFormatRGBA8_UNorm);
    image.SetImage(View(source, 2, kFormatR8_UNorm), true);
    EXPECT_THAT(std::vector(image.GetPixels(), image.GetPixels() + 4), ElementsAre(1, 2, 3, 4));
    image.ReformatImage(1, 2, kFormatRG8_UNorm, kBlitScaleNearest);
    EXPECT_THAT(std::vector(image.GetPixels(), image.GetPixels() + 4), ElementsAre(2, 255, 4, 255));

    std::vector<uint32_t> integers = {7}, floats = {9};
    View(floats, 1, kFormatR32_SFloat).SetImage(View(integers, 1, kFormatR32_UInt));
    EXPECT_EQ(floats[0], 9U) << "integers are no colors";
    View(floats, 1, kFormatR32_UInt).SetImage(View(integers, 1, kFormatR32_UInt));
    EXPECT_EQ(floats[0], 7U);
}

TEST(Image, CopiesTheCommonPart)
{
    const struct
    {
        int x, y;
        bool flip;
        std::vector<int> expected;
    } cases[] = {{0, 0, false, {1, 2, 3, 4, 5, 6, 0, 0, 0}},  {0, 0, true, {4, 5, 6, 1, 2, 3, 0, 0, 0}},
                 {1, 2, false, {0, 0, 0, 0, 0, 0, 0, 1, 2}},  {-1, -1, false, {5, 6, 0, 0, 0, 0, 0, 0, 0}},
                 {-1, -1, true, {2, 3, 0, 0, 0, 0, 0, 0, 0}}, {3, 0, false, std::vector<int>(9)},
                 {-2147483647, 0, false, std::vector<int>(9)}};
    for (const auto& c : cases)
    {
        std::vector<uint8_t> source = {1, 2, 3, 4, 5, 6}, image(9);
        View(image, 3, kFormatR8_UNorm).BlitImage(c.x, c.y, View(source, 3, kFormatR8_UNorm), kBlitCopy, c.flip);
        EXPECT_THAT(image, ElementsAreArray(c.expected)) << c.x << ", " << c.y;
    }
}

TEST(Image, ViewsOfAPartStayInside)
{
    std::vector<uint8_t> pixels(16);
    const ImageReference image = View(pixels, 4, kFormatR8_UNorm);
    const auto clip = [&](int x, int y, int width, int height)
    {
        const ImageReference part = image.ClipImage(x, y, width, height);
        return std::array{int(part.GetPixels() - pixels.data()), part.GetWidth(), part.GetHeight()};
    };
    EXPECT_THAT(clip(-5, -5, 10, 10), ElementsAre(0, 4, 4));
    EXPECT_THAT(clip(3, 3, 10, 2147483647), ElementsAre(15, 1, 1));
    EXPECT_EQ(clip(9, 0, 2, 2)[1], 0);
}

TEST(Image, ClearsTheChannelsThatAreWanted)
{
    const struct
    {
        GraphicsFormat format;
        uint32_t mode;
        std::vector<uint8_t> expected; ///< of a pixel whose bytes were 0x11
    } cases[] = {
        {kFormatRGBA8_UNorm, kClearAlphaChannel, {0x11, 0x11, 0x11, 0xFF}},
        {kFormatBGR8_UNorm, kClearColorChannels, {0, 128, 255}},
        {kFormatB5G6B5_UNorm, kClearAllChannels, {0x00, 0xFC}},
        {kFormatBGRA4_UNorm, kClearColorChannels, {0x80, 0x1F}},
        {kFormatRGBA16_UNorm, kClearAllChannels, {0, 255, 0, 128, 0, 0, 0, 255}},
        {kFormatR16_SFloat, kClearAlphaChannel, {0x11, 0x11}},
        {kFormatRG16_SFloat, kClearColorChannels, {0, 0x3C, 0x04, 0x38}},
        {kFormatARGB32_SFloat,
         kClearAlphaChannel,
         {0, 0, 0x80, 0x3F, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11}},
        {kFormatRGB9E5_UFloat, kClearAlphaChannel, {0x11, 0x11, 0x11, 0x11}},
        {kFormatRGB9E5_UFloat, kClearColorChannels, {0x00, 0x03, 0x01, 0x80}},
    };
    for (const auto& c : cases)
    {
        constexpr int kWidth = 21, kHeight = 2;
        std::vector<uint8_t> pixels(c.expected.size() * kWidth * kHeight, 0x11), expected;
        for (int i = 0; i < kWidth * kHeight; ++i)
            expected.insert(expected.end(), c.expected.begin(), c.expected.end());
        View(pixels, kWidth, c.format).ClearImage(ColorRGBAf(ColorRGBA32(255, 128, 0, 255)), c.mode);
        EXPECT_EQ(pixels, expected) << GetFormatString(c.format).c_str();
    }
    CapturedLog log;
    std::vector<float> pixel = {3};
    View(pixel, 1, kFormatR32_SFloat).ClearImage(ColorRGBA32(0, 0, 0, 0));
    EXPECT_EQ(log.GetText(), "Clearing float images not supported in player\n");
    EXPECT_EQ(pixel[0], 3);
}

TEST(Image, MakesSmallerLevels)
{
    std::vector<uint8_t> flat = {10, 20, 30, 40, 50, 60, 70, 80, 0, 0, 0};
    CreateMipMap(flat.data(), 4, 2, 1, 3, kFormatR8_UNorm);
    EXPECT_THAT(flat, ElementsAre(10, 20, 30, 40, 50, 60, 70, 80, 35, 55, 45));

    // Pairs of slices; the third of three is left out.
    std::vector<uint8_t> volume = {10, 20, 30, 40, 200, 200, 0};
    CreateMipMap(volume.data(), 2, 1, 3, 2, kFormatR8_UNorm);
    EXPECT_EQ(volume.back(), 25);
    std::vector<float> floats = {1, 2, 3, 5, 0};
    CreateMipMap(floats.data(), 2, 1, 2, 2, kFormatR32_SFloat);
    EXPECT_EQ(floats.back(), 2.75F);

    CapturedLog log;
    CreateMipMap(flat.data(), 0, 2, 1, 3, kFormatR8_UNorm);
    EXPECT_EQ(log.GetText(), "Invalid width (0) or height (2) used for creating mipmaps.\n");
}

TEST(Image, HelpsTexturesToFitTheDevice)
{
    std::vector<uint8_t> pixels = {1, 2, 0, 3, 4, 0, 0, 0, 0};
    PadImageEdges(View(pixels, 3, kFormatR8_UNorm), 2, 2);
    EXPECT_THAT(pixels, ElementsAre(1, 2, 2, 3, 4, 4, 3, 4, 4));

    const uint16_t grey = 0x12FF;
    uint8_t rgba[4];
    ConvertImageToRGBA32(&grey, kFormatR16_UNorm, rgba, 1, 1, 4);
    EXPECT_THAT(rgba, ElementsAre(0x12, 0x12, 0x12, 0xFF));

    std::vector<uint8_t> blocks(16), larger(6 * 8, 0xCD);
    std::iota(blocks.begin(), blocks.end(), 1); // 8 x 1 pixels
    CopyImageBlocksPadded(kFormatBC1_UNorm, blocks.data(), 8, 1, larger.data(), 9, 5, true);
    EXPECT_EQ(std::vector(larger.begin(), larger.begin() + 16), blocks);
    EXPECT_THAT(std::vector(larger.begin() + 16, larger.end()), testing::Each(0));
    ConvertDXT1ToDXT5Blocks(blocks.data(), 8, 1, larger.data(), 8);
    EXPECT_THAT(std::vector(larger.begin() + 14, larger.begin() + 26),
                ElementsAre(7, 8, 255, 255, 255, 255, 255, 255, 255, 255, 9, 10));
}
