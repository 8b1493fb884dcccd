#include "Runtime/Graphics/CubemapArray.h"

#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>

namespace
{
struct CubemapArrayTest : testing::Test, ObjectSystem
{
    CubemapArrayTest()
    {
        GetGraphicsCaps().m_ShaderCaps |= kShaderCapsCubeArray;
        GetGraphicsCaps().m_MaxTextureArraySlices = 12000;
        EXPECT_TRUE(array.InitTexture(2, 2, 2, kFormatRGBA8_UNorm, kTextureCreateMipChain));
    }
    ~CubemapArrayTest() override { DestroyAllObjects(); }

    TextureRecorder device;
    CubemapArray& array = *MakeObject<CubemapArray>();
    CapturedLog log;
};
} // namespace

TEST_F(CubemapArrayTest, RefusesWhatIsTooLarge)
{
    EXPECT_FALSE(array.InitTexture(4096, 4096, 1024, kFormatRGBA32_SFloat, 0));
    EXPECT_FALSE(array.InitTexture(4, 4, 0, kFormatRGBA8_UNorm, 0));
    EXPECT_EQ(log.TakeText(), "TextureCubeArray is too large; only support up to 2GB sizes\n"
                              "TextureCubeArray has out of range cubemap count (got 0 max supported 2000)\n");
    EXPECT_EQ(array.GetRuntimeMemorySize(), 2 * 6 * 20) << "it stays as it was";
}

TEST_F(CubemapArrayTest, KeepsFacesApart)
{
    const ColorRGBA32 colors[5] = {{1, 1, 1, 1}, {2, 2, 2, 2}, {3, 3, 3, 3}, {4, 4, 4, 4}};
    const struct
    {
        size_t count;
        int face, cube, mip;
        TextureAccessResult result;
    } cases[] = {{0, 9, 9, 9, kTextureAccessInvalidArgument},
                 {4, 6, 9, 9, kTextureAccessInvalidFace},
                 {4, 5, 2, 9, kTextureAccessInvalidElement},
                 {4, 5, 1, 2, kTextureAccessInvalidMip},
                 {3, 5, 1, 0, kTextureAccessSourceTooSmall},
                 {5, 5, 1, 0, kTextureAccessOutOfBounds},
                 {4, 5, 1, 0, kTextureAccessOK},
                 {1, 4, 1, 1, kTextureAccessOK}};
    for (const auto& test : cases)
        EXPECT_EQ(array.SetPixels(colors, test.count, test.face, test.cube, test.mip), test.result) << &test - cases;
    ColorRGBA32 read[4];
    EXPECT_EQ(array.GetPixels(read, 4, 5, 1, 0), kTextureAccessOK);
    EXPECT_EQ(read[3], colors[3]);
    EXPECT_EQ(array.GetPixels(read, 4, 4, 1, 1), kTextureAccessOK);
    EXPECT_EQ(read[0], colors[0]);
    EXPECT_EQ(array.GetPixels(read, 4, 4, 1, 0), kTextureAccessOK);
    EXPECT_EQ(read[3], ColorRGBA32(255, 255, 255, 255)) << "what nobody has written";
    EXPECT_EQ(array.SetPixelData(colors, 0, 5, 1, 4, 5, 2), kTextureAccessSourceTooSmall);
    EXPECT_EQ(array.SetPixelData(colors, 0, 5, 1, 4, 5, 1), kTextureAccessOK);
}

TEST_F(CubemapArrayTest, IsStoredWithItsPixels)
{
    using namespace GameData;
    StoredObject stored = {.classID = 188,
                           .className = "CubemapArray",
                           .fields = {String("m_Name", "Sky", 0x80001), Int("m_ForcedFallbackFormat", 4),
                                      Bool("m_DownscaleFallback", false),
                                      Bool("m_IsAlphaChannelOptional", false).Align(), Int("m_ColorSpace", 1),
                                      Int("m_Format", 8), Int("m_Width", 1), Int("m_CubemapCount", 1),
                                      Int("m_MipCount", 1), UInt("m_DataSize", 24),
                                      Struct("m_TextureSettings", "GLTextureSettings",
                                             {Int("m_FilterMode", 1), Int("m_Aniso", 1), Float("m_MipBias", 0),
                                              Int("m_WrapU", 0), Int("m_WrapV", 0), Int("m_WrapW", 0)})
                                          .Version(2),
                                      Int("m_UsageMode", 0), Bool("m_IsReadable", true).Align(),
                                      TypelessData("image data", "abcdefghijklmnopqrstuvwx"),
                                      GameData::StreamingInfo("m_StreamData", 0, 0, "")},
                           .version = 2};
    ReadStored(array, stored);
    EXPECT_EQ(WriteStored(array), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(array), DescribeLayout(stored));
    ColorRGBA32 read;
    EXPECT_EQ(array.GetPixels(&read, 1, 5, 0, 0), kTextureAccessOK);
    EXPECT_EQ(read, ColorRGBA32('u', 'v', 'w', 'x'));

    stored["m_CubemapCount"] = 2;
    ReadStored(array, stored);
    EXPECT_EQ(array.GetPixels(&read, 1, 0, 0, 0), kTextureAccessNoData);
    EXPECT_EQ(log.TakeText(), "Texture 'Sky' has less data than its size, format and mip levels ask for.\n"
                              "Texture 'Sky' has no data\n");
}
