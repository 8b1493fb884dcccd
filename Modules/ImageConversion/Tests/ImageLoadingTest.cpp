/*
 * Loads PNG and JPG files into textures and checks the format, size, mip levels and bytes that
 * result. MakePNG assembles its files by hand, which gives bit depths, palettes and damage that
 * the engine's own encoder need not offer, while MakeJPG uses that encoder. The fixture holds the
 * texture that the tests load into, and a recorder whose calls show what reached the device when
 * the texture keeps no pixels to read.
 */
#include "Modules/ImageConversion/ImageLoading.h"

#include "Modules/ImageConversion/ImageDecoder.h"
#include "Modules/ImageConversion/ImageEncoders.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/TextureRecorder.h"

#include <gmock/gmock.h>

#include <zlib.h>

using testing::ElementsAre;

namespace
{
using Bytes = std::vector<uint8_t>;

/// A writer of its own: `rows` have a filter type of 0 before each, the highest first.
Bytes MakePNG(int width, int height, int bits, int colorType, const Bytes& rows,
              const std::vector<std::pair<std::string, Bytes>>& extraChunks = {})
{
    Bytes file = {0x89, 'P', 'N', 'G', 13, 10, 26, 10};
    const auto addNumber = [&](uLong number)
    {
        // PNG has the higher byte first: 13 becomes 0, 0, 0, 13.
        for (int shift = 24; shift >= 0; shift -= 8)
            file.push_back(uint8_t(number >> shift));
    };
    const auto addChunk = [&](const std::string& name, const Bytes& data)
    {
        // The length counts the data alone, but the checksum below covers the name as well, so
        // `begin` is taken between the two.
        addNumber(data.size());
        const size_t begin = file.size();
        file.insert(file.end(), name.begin(), name.end());
        file.insert(file.end(), data.begin(), data.end());
        addNumber(crc32(0, file.data() + begin, uInt(file.size() - begin)));
    };
    // Just the lowest byte of each size is filled in, so width and height must stay below 256.
    addChunk("IHDR", {0, 0, 0, uint8_t(width), 0, 0, 0, uint8_t(height), uint8_t(bits), uint8_t(colorType), 0, 0, 0});
    // PLTE, tRNS and gAMA have to come before IDAT.
    for (const auto& [name, data] : extraChunks)
        addChunk(name, data);
    // compressBound gives room for the worst case; compress then sets `size` to what it really
    // used.
    Bytes packed(compressBound(rows.size()));
    uLongf size = packed.size();
    compress(packed.data(), &size, rows.data(), rows.size());
    packed.resize(size);
    addChunk("IDAT", packed);
    addChunk("IEND", {});
    return file;
}

Bytes MakeJPG(int width, int height)
{
    const Image image(width, height, kFormatRGB8_UNorm);
    // A single color survives JPG nearly unchanged, so tests can expect its blue of 50 within 3.
    image.ClearImage(ColorRGBA32(200, 100, 50));
    dynamic_array<uint8_t> file;
    EncodeImage(image, kEncodeJPG, 95, file);
    return Bytes(file.begin(), file.end());
}

struct ImageLoadingTest : testing::Test, ScriptingSystem
{
    Bytes GetPixels() const
    {
        const SharedTextureData* data = texture->GetSharedTextureData();
        return Bytes(data->GetImageData(), data->GetImageData() + data->GetImageSize());
    }
    std::string GetKind() const
    {
        return std::to_string(texture->GetDataWidth()) + " x " + std::to_string(texture->GetDataHeight()) + " " +
               GetFormatString(texture->GetStoredGraphicsFormat()).c_str() + ", " +
               std::to_string(texture->GetMipmapCount()) + " levels";
    }

    // Members are built in this order, so the recorder is there before the texture is created.
    TextureRecorder device;
    Texture2D* texture = Texture2D::Create();
};
} // namespace

TEST_F(ImageLoadingTest, TexturesGetAlphaRedGreenAndBlueFromPNGs)
{
    // The first case has one bit per pixel: 0b01000000 picks entry 0, then 1. tRNS gives an alpha
    // of 128 to entry 0 only, so red comes out as 128, 255, 0, 0 and green as 255, 0, 255, 0.
    const Bytes palette = {255, 0, 0, 0, 255, 0};
    const struct
    {
        Bytes file;
        // Alpha comes first, and the lowest row too: in the 16-bit case 0xFFFF, the second row of
        // the file, leads, and 0x1234 follows as 0x12. Two bits of grey are stretched, 1 of 3 to
        // 85 of 255.
        Bytes pixels;
    } cases[] = {
        {MakePNG(2, 1, 1, 3, {0, 0b01000000}, {{"PLTE", palette}, {"tRNS", {128}}}), {128, 255, 0, 0, 255, 0, 255, 0}},
        {MakePNG(1, 2, 16, 0, {0, 0x12, 0x34, 0, 0xFF, 0xFF}), {255, 255, 255, 255, 255, 0x12, 0x12, 0x12}},
        {MakePNG(1, 1, 2, 0, {0, 0b01000000}), {255, 85, 85, 85}},
        {MakePNG(1, 1, 8, 4, {0, 7, 99}), {99, 7, 7, 7}},
        {MakePNG(1, 1, 8, 2, {0, 1, 2, 3}), {255, 1, 2, 3}},
        {MakePNG(1, 1, 8, 6, {0, 1, 2, 3, 4}), {4, 1, 2, 3}},
    };
    for (const auto& c : cases)
    {
        SCOPED_TRACE(&c - cases);
        EXPECT_TRUE(LoadImageIntoTexture(*texture, c.file, false));
        EXPECT_EQ(texture->GetStoredGraphicsFormat(), kFormatARGB8_UNorm);
        EXPECT_EQ(GetPixels(), c.pixels);
    }

    // gAMA holds the gamma times 100000: 0xB18F is 45455, or 0.45455.
    const Bytes withGamma = MakePNG(1, 1, 8, 0, {0, 128}, {{"gAMA", {0, 0, 0xB1, 0x8F}}}); // 1 / 2.2
    EXPECT_TRUE(LoadImageIntoTexture(*texture, withGamma, false));
    // The chunk has no effect unless the legacy behavior is on; then 128 gets somewhat darker.
    EXPECT_EQ(GetPixels()[1], 128);
    SetEnableLegacyPngGammaRuntimeLoadBehavior(true);
    EXPECT_TRUE(LoadImageIntoTexture(*texture, withGamma, false));
    EXPECT_GT(GetPixels()[1], 110);
    EXPECT_LT(GetPixels()[1], 128);
    // Turned off again, so that later loads ignore gAMA as before.
    SetEnableLegacyPngGammaRuntimeLoadBehavior(false);
}

TEST_F(ImageLoadingTest, MipLevelsAndCompressionStay)
{
    ASSERT_TRUE(texture->InitTexture(4, 4, kTextureFormatRGBA32,
                                     {.flags = kTextureCreateMipChain | kTextureCreateIgnoreMipmapLimit}));
    EXPECT_TRUE(LoadImageIntoTexture(*texture, MakeJPG(16, 8), false));
    // The file decides size and format, the texture whether there are mip levels: widths of 16, 8,
    // 4, 2 and 1 make 5.
    EXPECT_EQ(GetKind(), "16 x 8 RGB8 UNorm, 5 levels");
    // The last byte is the blue of the smallest level, so this shows that the levels were filled,
    // too.
    EXPECT_NEAR(GetPixels().back(), 50, 3);
    EXPECT_TRUE(texture->IgnoreMipmapLimit());

    // DXT1 has blocks of 4 x 4 pixels. 15 is no multiple of 4, so the texture falls back to an
    // uncompressed format; 16 x 8 can be compressed.
    ASSERT_TRUE(texture->InitTexture(4, 4, kTextureFormatDXT1));
    EXPECT_TRUE(LoadImageIntoTexture(*texture, MakeJPG(15, 8), false)) << "which blocks can't cover";
    EXPECT_EQ(GetKind(), "15 x 8 RGB8 UNorm, 1 levels");

    ASSERT_TRUE(texture->InitTexture(4, 4, kTextureFormatDXT1, {.flags = kTextureCreateMipChain}));
    // Drops what InitTexture sent, so that the next calls come from the load alone.
    device.TakeCalls();
    EXPECT_TRUE(LoadImageIntoTexture(*texture, MakeJPG(16, 8), true));
    EXPECT_THAT(device.TakeCalls(), testing::HasSubstr("flat 16 x 8 format 101, 5 levels"));
    // The `true` above gives up the pixels in memory after the upload, hence the look at the
    // device's calls instead of GetPixels.
    EXPECT_FALSE(texture->GetIsReadable());
    EXPECT_FALSE(texture->GetSharedTextureData());
}

TEST_F(ImageLoadingTest, PicturesBecomeTexturesOfTheirOwn)
{
    const std::unique_ptr<Image> image = DecodeImageFile(MakeJPG(16, 8));
    ASSERT_TRUE(image);
    // The fixture's pointer moves to the new texture, because GetKind and GetPixels read through
    // it.
    texture = CreateTextureFromImage(*image, {.hasMipMaps = true});
    EXPECT_EQ(GetKind(), "16 x 8 RGB8 UNorm, 5 levels");
    EXPECT_NEAR(GetPixels().back(), 50, 3);
    EXPECT_EQ(texture->GetStoredColorSpace(), 1);
    EXPECT_FALSE(DecodeImageFile(Bytes{0x89, 2, 3}));
}

TEST_F(ImageLoadingTest, OtherFilesBecomeAQuestionMark)
{
    CapturedLog log;
    Bytes damaged = MakePNG(1, 1, 8, 0, {0, 128});
    // Byte 30 belongs to IHDR's checksum, which fills 29 to 32 behind the signature (8), length
    // (4), name (4) and data (13). The header itself stays plausible.
    damaged[30] ^= 1;
    for (const Bytes& file : {Bytes(), Bytes{1, 2, 3}, Bytes{0xFF, 'P', 'N', 'G'}, damaged})
    {
        device.TakeCalls();
        // False doesn't mean untouched: the texture now holds the mark, 8 x 8 pixels in size.
        EXPECT_FALSE(LoadImageIntoTexture(*texture, file, false));
        EXPECT_EQ(GetKind(), "8 x 8 RGB8 UNorm, 1 levels");
        EXPECT_THAT(device.TakeCalls(), testing::HasSubstr("flat 8 x 8")) << "whoever shows it shows the mark";
        // The last two numbers are column and row, counted from below. Red, white and red again
        // prove both the drawing and that it stands upright.
        EXPECT_EQ(texture->GetPixel(0, 0, 3, 0), ColorRGBAf(1, 0, 0, 1)) << "the point below";
        EXPECT_EQ(texture->GetPixel(0, 0, 3, 2), ColorRGBAf(1, 1, 1, 1));
        EXPECT_EQ(texture->GetPixel(0, 0, 1, 6), ColorRGBAf(1, 0, 0, 1)) << "the bow above";
    }
    EXPECT_EQ(log.GetText(), "");
}

// Run it with the address sanitizer.
TEST_F(ImageLoadingTest, FilesMayBreakOffAnywhere)
{
    // The 20 zeros are two rows of one filter byte and 3 * 3 color bytes. Results aren't compared,
    // since only reads outside the data matter here.
    for (const Bytes& file : {MakePNG(3, 2, 8, 2, Bytes(20)), MakeJPG(20, 20)})
        for (size_t size = 0; size < file.size(); ++size)
        {
            // A copy of exactly this length puts the cut at the end of the allocation, where the
            // sanitizer notices a read beyond it.
            const Bytes part(file.begin(), file.begin() + ptrdiff_t(size));
            LoadImageIntoTexture(*texture, part, false);
        }
}

TEST_F(ImageLoadingTest, ScriptsSaveAndLoadPictures)
{
    ASSERT_TRUE(texture->InitTexture(2, 1, kTextureFormatRGBA32));
    // Nothing is compared on this side, so a failed check must come to light through RunScript.
    RunScript("Game.ImageConversionCalls", "CheckFiles");
}
