/*
 * Tests EncodeImage by looking at the bytes of its files and by reading them back with
 * ImageDecoder or tinyexr. Encode turns a plain list of pixels into an image with padded rows and
 * returns the file, and DecodeAsRGBA turns a file into RGBA pixels without padding. Both keep the
 * lowest row first, so a lossless round trip can be compared with the list it began with.
 */
#include "Modules/ImageConversion/ImageEncoders.h"

#include "Modules/ImageConversion/ImageDecoder.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <algorithm>

#include <tinyexr.h>

using testing::ElementsAre;

namespace
{
/// The rows of the image are a few bytes longer than its pixels.
template <class T>
std::vector<uint8_t> Encode(TextureEncodeFormat file, int32_t option, GraphicsFormat format, int width,
                            const std::vector<T>& pixels)
{
    // With padding, an encoder that takes the row's pixels for its whole stride would let 0xCD
    // bytes into the file or shift the rows, and the comparisons would fail.
    constexpr int kPadding = 4;
    // The height follows from the amount of data: 8 bytes of RGBA8 at width 1 make rows of 4
    // bytes, hence 2 rows.
    const int rowSize = ComputeTextureRowBytes(width, format), height = int(pixels.size() * sizeof(T)) / rowSize;
    std::vector<uint8_t> padded(size_t(rowSize + kPadding) * height, 0xCD);
    for (int y = 0; y < height; ++y)
        std::copy_n(reinterpret_cast<const uint8_t*>(pixels.data()) + y * rowSize, rowSize,
                    padded.data() + y * (rowSize + kPadding));
    dynamic_array<uint8_t> out;
    const bool isWritten = EncodeImage({width, height, rowSize + kPadding, format, padded.data()}, file, option, out);
    // A refused image must leave the array empty, which lets the tests take an empty result for a
    // refusal.
    EXPECT_EQ(isWritten, !out.empty());
    return std::vector<uint8_t>(out.begin(), out.end());
}

std::vector<uint8_t> DecodeAsRGBA(const std::vector<uint8_t>& file)
{
    // An empty result means that no decoder wanted the file.
    const std::unique_ptr<ImageDecoder> decoder = ImageDecoder::Open(file);
    if (!decoder)
        return {};
    std::vector<uint8_t> pixels(size_t(decoder->GetWidth()) * decoder->GetHeight() * 4);
    EXPECT_TRUE(decoder->Decode(
        {decoder->GetWidth(), decoder->GetHeight(), decoder->GetWidth() * 4, kFormatRGBA8_UNorm, pixels.data()}));
    return pixels;
}
} // namespace

TEST(ImageEncoders, PNGHasTheHighestRowFirst)
{
    const std::vector<uint8_t> pixels = {10, 20, 30, 40, 50, 60, 70, 80};
    const std::vector<uint8_t> file = Encode(kEncodePNG, 0, kFormatRGBA8_UNorm, 1, pixels);
    EXPECT_EQ(std::string(file.begin() + 1, file.begin() + 4), "PNG");
    // These are the 13 bytes of IHDR's data: width 1 and height 2 with the higher byte first, 8
    // bits, color type 6 for RGBA, and three zeros for compression, filter and interlacing.
    EXPECT_THAT(std::vector(file.begin() + 16, file.begin() + 29), ElementsAre(0, 0, 0, 1, 0, 0, 0, 2, 8, 6, 0, 0, 0));
    EXPECT_EQ(DecodeAsRGBA(file), pixels);

    // One channel stays one; 16 bits stay, too, but not halves.
    const std::vector<uint8_t> grey16 = Encode<uint16_t>(kEncodePNG, 0, kFormatR16_UNorm, 1, {0x1234});
    // The bit depth is at 24, behind 8 bytes of signature, 8 of chunk length and name, and 8 of
    // width and height.
    EXPECT_EQ(grey16[24], 16);
    EXPECT_EQ(DecodeAsRGBA(grey16)[0], 0x12);
    // 0x3800 is 0.5 as a half; 0.5 * 255 = 127.5 is rounded up to 128.
    EXPECT_EQ(DecodeAsRGBA(Encode<uint16_t>(kEncodePNG, 0, kFormatR16_SFloat, 1, {0x3800}))[0], 128);
    // 7 is cut to 1 and so to 255, and the alpha that the format lacks is read as opaque.
    EXPECT_THAT(DecodeAsRGBA(Encode<float>(kEncodePNG, 0, kFormatRGB32_SFloat, 1, {0, 1, 7})),
                ElementsAre(0, 255, 255, 255));
}

TEST(ImageEncoders, JPGIsNearlyTheSame)
{
    constexpr int kSize = 16;
    // Red climbs by 1 a pixel and green by half of that, so flipped rows or swapped channels would
    // miss the tolerance below. The alpha of 99 is there to get lost: JPG has none, and 255 comes
    // back.
    std::vector<uint8_t> pixels; // dark below, bright above
    for (int i = 0; i < kSize * kSize; ++i)
        for (const int value : {i, i / 2, 20, 99})
            pixels.push_back(uint8_t(value));
    const auto getFile = [&](int quality) { return Encode(kEncodeJPG, quality, kFormatRGBA8_UNorm, kSize, pixels); };
    const std::vector<uint8_t> decoded = DecodeAsRGBA(getFile(95));
    ASSERT_EQ(decoded.size(), pixels.size());
    for (size_t i = 0; i < pixels.size(); ++i)
        ASSERT_NEAR(decoded[i], i % 4 == 3 ? 255 : pixels[i], 12) << i;
    // Qualities beyond 0 to 100 are cut to the nearer end.
    EXPECT_EQ(getFile(150), getFile(100));
    EXPECT_EQ(getFile(-5), getFile(0));
    EXPECT_NE(getFile(0), getFile(100));
    EXPECT_NEAR(DecodeAsRGBA(Encode<uint8_t>(kEncodeJPG, 90, kFormatR8_UNorm, 1, {77}))[1], 77, 2);
}

TEST(ImageEncoders, TGAIsThePixelsBehindAHeader)
{
    // The header says type 2, 1 x 1 pixels and 32 bits; behind it red and blue have changed
    // places, 1 2 3 4 to 3 2 1 4.
    EXPECT_THAT(Encode<uint8_t>(kEncodeTGA, 0, kFormatRGBA8_UNorm, 1, {1, 2, 3, 4}),
                ElementsAre(0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 32, 0, 3, 2, 1, 4));
    // 16 bits of grey shrink to 8: type 3, 1 x 2 pixels, 0xFFFF to 255.
    EXPECT_THAT(Encode<uint16_t>(kEncodeTGA, 0, kFormatR16_UNorm, 1, {0, 0xFFFF}),
                ElementsAre(0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 2, 0, 8, 0, 0, 255));
}

TEST(ImageEncoders, EXRKeepsBrightColors)
{
    CapturedLog log;
    // Each value fits a half exactly, so the same comparison works for both pixel types.
    const std::vector<float> pixels = {1, 2, 3, 0.5F, 1000, 0.25F, -1, 0};
    // Bit 1 asks for floats, the others for a compression. 6 has the bits 2 and 4, of which ZIP
    // wins; 9 combines floats with PIZ.
    for (const uint32_t flags : {0U, 1U, 6U, 4U, 9U})
    {
        const std::vector<uint8_t> file = Encode(kEncodeEXR, int32_t(flags), kFormatRGBA32_SFloat, 1, pixels);
        EXRVersion version;
        EXRHeader header;
        InitEXRHeader(&header);
        ASSERT_EQ(ParseEXRVersionFromMemory(&version, file.data(), file.size()), TINYEXR_SUCCESS);
        ASSERT_EQ(ParseEXRHeaderFromMemory(&header, &version, file.data(), file.size(), nullptr), TINYEXR_SUCCESS);
        EXPECT_EQ(header.compression_type, flags & 2   ? TINYEXR_COMPRESSIONTYPE_ZIP
                                           : flags & 4 ? TINYEXR_COMPRESSIONTYPE_RLE
                                           : flags & 8 ? TINYEXR_COMPRESSIONTYPE_PIZ
                                                       : TINYEXR_COMPRESSIONTYPE_NONE);
        EXPECT_EQ(header.pixel_types[0], flags & 1 ? TINYEXR_PIXELTYPE_FLOAT : TINYEXR_PIXELTYPE_HALF);
        FreeEXRHeader(&header);

        // tinyexr allocates the pixels, and the test has to free them.
        float* read = nullptr;
        int width, height;
        ASSERT_EQ(LoadEXRFromMemory(&read, &width, &height, file.data(), file.size(), nullptr), TINYEXR_SUCCESS);
        EXPECT_THAT(std::vector(read, read + 8), ElementsAre(1000, 0.25F, -1, 0, 1, 2, 3, 0.5F))
            << "the highest row first";
        free(read);
    }
    // Float images pass without a message; the 8-bit one below is still written, but with a
    // warning.
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_FALSE(Encode<uint8_t>(kEncodeEXR, 0, kFormatRGB8_UNorm, 1, {1, 2, 3}).empty());
    EXPECT_EQ(log.GetText(), "Trying to encode an image to EXR with a non-HDR texture format\n");
}

TEST(ImageEncoders, RefusesWhatIsNoColor)
{
    // An integer format, a packed one and a file type that no encoder has: all give nothing.
    EXPECT_TRUE(Encode<uint32_t>(kEncodePNG, 0, kFormatR32_UInt, 1, {7}).empty());
    EXPECT_TRUE(Encode<uint32_t>(kEncodeTGA, 0, kFormatRGB10A2_UNorm, 1, {7}).empty());
    EXPECT_TRUE(Encode<uint32_t>(TextureEncodeFormat(9), 0, kFormatRGBA8_UNorm, 1, {7}).empty());
}
