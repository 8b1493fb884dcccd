/*
 * Checks three texture classes through their public calls: creation limits, pixel access by level,
 * slice or tile, and the exact text logged on mistakes. The fixture sets the graphics limits
 * first, so that results rest on fixed numbers. Within a test, later checks build on what earlier
 * calls wrote, and TakeText compares the messages gathered since it was last called.
 */
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Volumes/SparseTexture.h"
#include "Runtime/Graphics/Volumes/Texture2DArray.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>
#include <vector>

namespace
{
struct VolumesTest : testing::Test, ObjectSystem
{
    VolumesTest()
    {
        // The messages expected below quote these limits, 2048 for volumes and 256 for slices, so
        // they change together.
        GraphicsCaps& caps = GetGraphicsCaps();
        caps.m_ShaderCaps |= kShaderCaps2DArray;
        caps.m_MaxTextureArraySlices = 256;
        caps.m_MaxTexture3DSize = 2048;
        caps.m_Has3DTextures = true;
        caps.m_NPOTSupport = kNPOTFull;
    }
    // Members are destroyed after this body, so device and log still exist while the objects go.
    ~VolumesTest() override { DestroyAllObjects(); }

    TextureRecorder device;
    CapturedLog log;
};
} // namespace

TEST_F(VolumesTest, VolumesAreReadAndWrittenInAllDirections)
{
    Texture3D& volume = *MakeObject<Texture3D>();
    // Each side is within 2048, but 2048 * 2048 * 256 * 4 bytes are 4 GB, so the size is refused
    // and not the range.
    EXPECT_FALSE(volume.InitTexture(2048, 2048, 256, kFormatRGBA8_UNorm, 0));
    EXPECT_FALSE(volume.InitTexture(-1, 2, 2, kFormatRGBA8_UNorm, 0));
    EXPECT_EQ(log.TakeText(), "Texture3D (2048x2048x256) is too large, currently up to 2GB is allowed\n"
                              "Texture3D has out of range width / height / depth (-1x2x2, max allowed 2048)\n");

    ASSERT_TRUE(volume.InitTexture(4, 2, 3, kFormatRGBA8_UNorm, kTextureCreateMipChain));
    // The sides halve down to 1: 4x2x3, 2x1x1, 1x1x1.
    EXPECT_EQ(volume.GetMipmapCount(), 3);
    // Level 0 has 4 * 2 * 3 = 24 pixels; one colour more or fewer is refused.
    const std::vector<ColorRGBA32> black(25, ColorRGBA32(0, 0, 0, 255));
    EXPECT_EQ(volume.SetPixels(black.data(), 25, 0), kTextureAccessOutOfBounds);
    EXPECT_EQ(volume.SetPixels(black.data(), 23, 0), kTextureAccessSourceTooSmall);
    EXPECT_EQ(volume.SetPixels(black.data(), 24, 0), kTextureAccessOK);
    const ColorRGBAf red(1, 0, 0, 1);
    volume.SetPixel(0, 3, 1, 2, red);
    EXPECT_EQ(volume.GetPixel(0, 3, 1, 2), red);
    EXPECT_EQ(volume.GetPixel(0, -1, -1, -1), red) << "it goes on at the other side";
    std::vector<ColorRGBA32> read(24);
    EXPECT_EQ(volume.GetPixels(read.data(), 24, 0), kTextureAccessOK);
    // Pixel (3, 1, 2) is the last: 3 + 4 * (1 + 2 * 2) = 23.
    EXPECT_EQ(read[23], ColorRGBA32(255, 0, 0, 255));
    EXPECT_EQ(volume.GetPixel(5, 0, 0, 0), ColorRGBAf::kWhite);
    EXPECT_EQ(log.TakeText(), "GetPixel called on an undefined mip (valid values are 0 - 2\n");
    // After this call the pixels can no longer be read from memory.
    volume.Apply(false, true);
    EXPECT_EQ(volume.GetPixels(read.data(), 24, 0), kTextureAccessNoData);
}

TEST_F(VolumesTest, SlicesOfArraysAreKeptApart)
{
    Texture2DArray& array = *MakeObject<Texture2DArray>();
    EXPECT_FALSE(array.InitTexture(2, 2, 0, kFormatRGBA8_UNorm, 0));
    EXPECT_EQ(log.TakeText(), "Texture2DArray has out of range depth (got 0 max supported 256)\n");
    ASSERT_TRUE(array.InitTexture(2, 1, 3, kFormatRGBA8_UNorm, kTextureCreateMipChain));
    const ColorRGBA32 colors[] = {{1, 1, 1, 1}, {3, 3, 3, 3}};
    EXPECT_EQ(array.SetPixels(colors, 2, 1, 0), kTextureAccessOK);
    ColorRGBA32 read[2];
    // InitTexture asks for a fill with 0xFF bytes, so the untouched slice 2 reads as white.
    EXPECT_EQ(array.GetPixels(read, 2, 2, 0), kTextureAccessOK);
    EXPECT_EQ(read[0], ColorRGBA32(255, 255, 255, 255)) << "what nobody has written";
    EXPECT_EQ(array.GetPixels(read, 2, 3, 0), kTextureAccessInvalidElement);
    // The variant for bytes does not go through FindSlice, so the same wrong slice gives another
    // result.
    EXPECT_EQ(array.SetPixelData(colors, 0, 3, 4, 2, 0), kTextureAccessInvalidArgument);
    array.Apply();
    // Level 1 of a 2x1 slice is a single pixel: (1 + 3) / 2 = 2 in each channel.
    EXPECT_EQ(array.GetPixels(read, 1, 1, 1), kTextureAccessOK);
    EXPECT_EQ(read[0], ColorRGBA32(2, 2, 2, 2)) << "the next level is the mean";

    Texture2DArray& copy = *MakeObject<Texture2DArray>();
    CopySerialized(array, copy);
    EXPECT_EQ(copy.GetPixels(read, 2, 1, 0), kTextureAccessOK);
    EXPECT_EQ(read[1], colors[1]);
}

TEST_F(VolumesTest, SparseTexturesGetPixelsTileByTile)
{
    SparseTexture& texture = *MakeObject<SparseTexture>();
    EXPECT_FALSE(texture.Create(64, 64, kFormatRGBA8_UNorm, 0, -1));
    GetGraphicsCaps().m_SparseTextureSupport = 1;
    EXPECT_FALSE(texture.Create(16385, 1, kFormatRGBA8_UNorm, 0, -1));
    const ColorRGBA32 red(255, 0, 0, 255);
    texture.UpdateTile(0, 0, 0, {&red, 1});
    ASSERT_TRUE(texture.Create(4, 2, kFormatR8_UNorm, 0, 20));
    EXPECT_EQ(texture.GetMipmapCount(), 3);
    texture.UpdateTile(3, 1, 0, {&red, 1}); // this device has tiles of one pixel
    // Level 0 is four tiles wide, so 4 is the first X index that is refused.
    texture.UpdateTile(4, 1, 0, {&red, 1});
    EXPECT_EQ(log.TakeText(), "Sparse textures are not supported\n"
                              "SparseTexture has out of range width / height\n"
                              "Uploading sparse texture tile before the texture is initialized!\n"
                              "Invalid tile X index for sparse texture tile upload\n");
}
