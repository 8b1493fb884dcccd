#include "Runtime/Graphics/Cubemap.h"

#include "GameData/SerializedFile.h"
#include "GameData/Texture.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/CubeEdgeFixup.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TextureRecorder.h"

#include <gmock/gmock.h>

#include <numeric>

namespace
{
std::string CountUp(size_t size)
{
    std::string bytes(size, '\0');
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

struct Texture2DTest : testing::Test, JobThreads, LoadingSystem
{
    Texture2DTest() { InitializeAsyncUploadManager(); }
    ~Texture2DTest() override
    {
        DestroyAllObjects();
        CleanupAsyncUploadManager();
    }

    /// 64 pixels wide and high, and not readable.
    GameData::StoredObject WriteStreamedWall()
    {
        folder.Write("wall.resource", "--" + CountUp(5461));
        GameData::StoredObject stored = GameData::Texture2D({.name = "Wall", .width = 64, .height = 64, .mipCount = 7});
        stored["m_TextureFormat"] = 63;
        stored["m_CompleteImageSize"] = 5461;
        stored["m_StreamData"]["offset"] = 2;
        stored["m_StreamData"]["size"] = 5461;
        stored["m_StreamData"]["path"] = "wall.resource";
        return stored;
    }

    TextureRecorder device;
    CapturedLog log;
};
} // namespace

/// As on servers, where nothing is drawn.
TEST_F(Texture2DTest, LeavesNothingBehindWhenResized)
{
    const auto makeMany = [this]
    {
        for (int i = 0; i < 20000; ++i)
        {
            Texture2D* const texture = Texture2D::Create();
            for (const int size : {2, 4})
            {
                texture->InitTexture(size, size, kTextureFormatRGBA32);
                texture->Apply(false);
            }
            DestroyObjectImmediate(texture);
            device.TakeCalls();
        }
    };
    makeMany(); // what threads and tables keep for the next ones
    const uint64_t before = GetMemoryManager().GetTotalAllocatedMemory();
    makeMany();
    EXPECT_LT(GetMemoryManager().GetTotalAllocatedMemory(), before + 50000);
}

TEST_F(Texture2DTest, RefusesWhatNoDeviceCanHave)
{
    const struct
    {
        int width, height;
        GraphicsFormat format;
        TextureCreationOptions options;
        TextureCrunchKind crunchKind;
        const char* log;
    } cases[] = {
        {16385, 1, kFormatR8_UNorm, {}, {}, "Texture has out of range width / height\n"},
        {-1, 1, kFormatR8_UNorm, {}, {}, "Texture has out of range width / height\n"},
        {4, 4, GraphicsFormat(152), {}, {}, "Invalid TextureFormat (0)/GraphicsFormat (0) for Texture2D\n"},
        {4, 4, kFormatRGBA32_SFloat, {}, {}, "GraphicsFormat 52 is not supported on this platform\n"},
        {30,
         30,
         kFormatBC3_UNorm,
         {},
         {},
         "Compressed TextureFormat RGBA Compressed DXT5|BC3 requires a texture size that is a multiple of 4\n"},
        {30,
         32,
         kFormatBC1_UNorm,
         {},
         kTextureCrunched,
         "Crunched TextureFormat RGB Crunched DXT1|BC1 requires a texture size that is a multiple of 4\n"},
        {256,
         256,
         kFormatR8_UNorm,
         {.mipCount = 10},
         {},
         "Invalid mip count (10) for 256 by 256 Texture2D with a max mip count of 9.\n"},
    };
    GetGraphicsCaps().m_FormatCaps[kFormatRGBA32_SFloat] = 0;
    Texture2D* texture = Texture2D::Create();
    ASSERT_TRUE(texture->InitTexture(2, 2, kTextureFormatRGBA32));
    for (const auto& test : cases)
    {
        EXPECT_FALSE(texture->InitTexture(test.width, test.height, test.format, 0, test.crunchKind, test.options));
        EXPECT_EQ(log.TakeText(), test.log);
        EXPECT_EQ(texture->GetRuntimeMemorySize(), 16) << "it stays as it was";
    }
    EXPECT_TRUE(texture->InitTexture(30, 30, kTextureFormatASTC_6x6)) << "blocks at the edge may be cut";
}

TEST_F(Texture2DTest, HasMipLevelsWhereTheDeviceHas)
{
    Texture2D* texture = Texture2D::Create();
    ASSERT_TRUE(texture->InitTexture(100, 60, kTextureFormatR8, {.flags = kTextureCreateMipChain}));
    EXPECT_EQ(texture->GetMipmapCount(), 7);
    EXPECT_EQ(texture->GetPixelDataOffset(2), 100 * 60 + 50 * 30);
    GetGraphicsCaps().m_NPOTSupport = 1;
    ASSERT_TRUE(texture->InitTexture(100, 60, kTextureFormatR8, {.flags = kTextureCreateMipChain}));
    EXPECT_EQ(texture->GetMipmapCount(), 1);
    EXPECT_EQ(log.TakeText(), "NPOT Textures are not supported on the current graphics API. Mipmapping is disabled for "
                              "100 by 60 Texture2D.\n");
}

TEST_F(Texture2DTest, StoredPixelsGoToTheDevice)
{
    GameData::StoredObject stored = GameData::Texture2D(
        {.name = "Wall", .width = 4, .height = 2, .pixels = CountUp(44), .mipCount = 3, .isReadable = true});
    Texture2D* texture = MakeObject<Texture2D>();
    ReadStored(*texture, stored);
    texture->AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(device.TakeCalls(), "flat 4 x 2 format 8, 3 levels, 44 bytes from 0; filter 1 wrap 1; 'Wall'; ");
    EXPECT_EQ(Texture::FindTextureByID(texture->GetTextureID()), texture);
    EXPECT_EQ(WriteStored(*texture), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(*texture), DescribeLayout(stored));

    stored["m_IsReadable"] = false;
    ReadStored(*texture, stored);
    texture->AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(texture->GetRuntimeMemorySize(), 0) << "only the device still needs them";
    texture->SetFilterMode(kTexFilterTrilinear);
    EXPECT_EQ(device.TakeCalls(), "gone; flat 4 x 2 format 8, 3 levels, 44 bytes from 0; filter 1 wrap 1; 'Wall'; "
                                  "filter 2 wrap 1; ");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(Texture2DTest, DamagedDataLeaveTheTextureEmpty)
{
    const struct
    {
        const char* field;
        int value;
    } damages[] = {{"m_Width", 8},
                   {"m_MipCount", 3},
                   {"m_ImageCount", 2},
                   {"m_TextureFormat", 20},
                   {"m_CompleteImageSize", 1 << 30}};
    for (const auto& damage : damages)
    {
        GameData::StoredObject stored = GameData::Texture2D({.width = 4, .height = 4, .pixels = CountUp(64)});
        stored[damage.field] = damage.value;
        Texture2D* texture = MakeObject<Texture2D>();
        ReadStored(*texture, stored);
        texture->AwakeFromLoad(kAwakeFromFile);
        EXPECT_EQ(log.TakeText(), "Texture '' has less data than its size, format and mip levels ask for.\n")
            << damage.field;
        EXPECT_EQ(device.TakeCalls(), "") << damage.field;
    }
}

TEST_F(Texture2DTest, OlderAndForeignFilesAreUnderstood)
{
    GameData::StoredObject stored =
        GameData::Texture2D({.width = 2, .height = 2, .pixels = CountUp(10), .mipCount = 2, .format = 13});
    Texture2D* texture = MakeObject<Texture2D>();
    ReadStoredWithTypeTree(*texture, stored, GameData::ByteOrder::Big);
    EXPECT_EQ(texture->GetSharedTextureData()->GetImageData()[0], 1) << "halves of a pixel change places";
    EXPECT_EQ(texture->GetSharedTextureData()->GetImageData()[1], 0);

    stored = GameData::Texture2D({.width = 12, .height = 12, .pixels = CountUp(64), .format = 56});
    ReadStored(*texture, stored);
    EXPECT_EQ(texture->GetStoredGraphicsFormat(), kFormatASTC6X6_UNorm);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(Texture2DTest, StreamedPixelsComeFromTheirFile)
{
    GameData::StoredObject stored = WriteStreamedWall();
    Texture::SetMipmapLimitSettings(1, {}, {});
    Texture2D* texture = MakeObject<Texture2D>();
    ReadStored(*texture, stored);
    texture->AwakeFromLoadThreaded();
    texture->AwakeFromLoad(kAwakeFromFile);
    const int firstByte = 4096 % 256;
    EXPECT_EQ(device.TakeCalls(), "gone; flat 32 x 32 format 5, 6 levels, 1365 bytes from " +
                                      std::to_string(firstByte) + "; filter 1 wrap 1; 'Wall'; ");
    Texture::SetMipmapLimitSettings(0, {}, {});

    stored["m_StreamData"]["size"] = 5000; // what the file has got is not enough
    Texture2D* damaged = MakeObject<Texture2D>();
    ReadStored(*damaged, stored);
    damaged->AwakeFromLoadThreaded();
    damaged->AwakeFromLoad(kAwakeFromFile);
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("has less data than its size"));
    EXPECT_THAT(device.TakeCalls(), testing::Not(testing::HasSubstr("flat")));
}

TEST_F(Texture2DTest, WhatScriptsChangeOutlivesTheFile)
{
    GameData::SerializedFile file;
    file.Add(WriteStreamedWall());
    folder.Write("assets", file.Bytes());
    ASSERT_TRUE(GetPersistentManager()->LoadFileCompletely("assets"));
    Texture2D& texture = *FindAllObjects<Texture2D>()[0];
    const auto finishLoad = [&]
    {
        while (texture.IsAsyncUploadPending())
            GetAsyncUploadManager().ProcessUploads(device, 1, {1, true});
    };
    device.TakeCalls();

    ASSERT_TRUE(texture.RequestStreamedMipLevel(1));
    texture.SetFilterMode(kTexFilterPoint);
    finishLoad();
    EXPECT_THAT(device.TakeCalls(), testing::EndsWith("from 0; filter 0 wrap 1; 'Wall'; "));

    ASSERT_TRUE(texture.RequestStreamedMipLevel(0));
    ASSERT_TRUE(texture.InitTexture(4, 4, kTextureFormatRGBA32, {.flags = kTextureCreateMipChain}));
    texture.ForgetStoredPixels();
    texture.Apply();
    finishLoad();
    EXPECT_THAT(device.TakeCalls(), testing::HasSubstr("gone; flat 4 x 4 format 8, 3 levels, 84 bytes from 205"));
    Texture::SetMipmapLimitSettings(1, {}, {});
    EXPECT_EQ(device.TakeCalls(), "") << "nobody else has these pixels";
    Texture::SetMipmapLimitSettings(0, {}, {});
}

TEST_F(Texture2DTest, WritersLeaveReadersTheOldPixels)
{
    Texture2D* texture = Texture2D::Create();
    ASSERT_TRUE(texture->InitTexture(2, 1, kTextureFormatRGBA32));
    SharedTextureData* old = texture->AcquireSharedTextureData();
    const ColorRGBA32 colors[] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 9, 9, 9}};
    EXPECT_EQ(texture->SetAllPixels32(0, colors, 1), kTextureAccessSourceTooSmall);
    EXPECT_EQ(texture->SetAllPixels32(0, colors, 3), kTextureAccessOutOfBounds);
    EXPECT_EQ(texture->SetAllPixels32(0, colors, 2), kTextureAccessOK);
    EXPECT_EQ(old->GetImageData()[0], 0xCD) << "what nobody has written";
    old->Release();

    ColorRGBA32 read[2];
    EXPECT_EQ(texture->GetPixels32(0, read, 2), kTextureAccessOK);
    EXPECT_EQ(read[1], colors[1]);
    EXPECT_EQ(texture->GetPixel(0, 0, -1, 0), ColorRGBAf(colors[1])) << "wraps around";
    EXPECT_EQ(texture->GetPixel(0, 1, 0, 0), ColorRGBAf::kWhite);
    EXPECT_EQ(log.TakeText(), "GetPixel called on an undefined mip (valid values are 0 - 0\n");

    texture->Apply(true, true);
    EXPECT_EQ(device.TakeCalls(), "flat 2 x 1 format 8, 1 levels, 8 bytes from 1; filter 1 wrap 0; ''; ");
    EXPECT_EQ(texture->SetAllPixels32(0, colors, 2), kTextureAccessNoData);
    texture->UnloadFromGfxDevice(false);
    EXPECT_EQ(device.TakeCalls(), "") << "the device's pixels are the only ones";
    texture->UnloadFromGfxDevice(true);
    EXPECT_EQ(device.TakeCalls(), "gone; ");
}

TEST_F(Texture2DTest, ScriptsKeepTheAddressOfPixelsWhileARenderThreadReads)
{
    struct : TextureRecorder
    {
        void ReleaseSharedObject(SharedObject* object) override { inUse.push_back(object); }
        std::vector<SharedObject*> inUse;
    } busyDevice;
    g_GfxThreadingMode = kGfxThreadingModeThreaded;
    Cubemap* cube = MakeObject<Cubemap>();
    ASSERT_TRUE(cube->InitTexture(4, 4, kFormatRGBA8_UNorm, {.flags = kTextureCreateMipChain}));
    Texture2D* flat = Texture2D::Create();
    ASSERT_TRUE(flat->InitTexture(4, 4, kTextureFormatRGBA32, {.flags = kTextureCreateMipChain}));
    EXPECT_EQ(flat->LendImageData(1), nullptr);
    for (Texture2D* texture : {flat, static_cast<Texture2D*>(cube)})
    {
        void* const pixels = texture->LendImageData(0);
        for (int frame = 0; frame < 3; ++frame)
        {
            texture->Apply();
            EXPECT_EQ(texture->GetSharedTextureData()->GetImageData(), pixels) << frame;
        }
    }
    for (SharedObject* object : busyDevice.inUse)
        object->Release();
    g_GfxThreadingMode = kGfxThreadingModeDirect;
}

TEST_F(Texture2DTest, ClonesNeedReadablePixels)
{
    Texture2D& texture = *Texture2D::Create();
    ASSERT_TRUE(texture.InitTexture(2, 2, kTextureFormatRGBA32));
    CloneObject(texture);
    EXPECT_EQ(log.TakeText(), "");
    texture.Apply(false, true);
    CloneObject(texture);
    EXPECT_EQ(log.TakeText(), "No texture data available. Please mark the texture readable or don't instantiate it.\n");
}

TEST_F(Texture2DTest, BytesAreTakenOnlyWhereTheyFit)
{
    Texture2D* texture = Texture2D::Create();
    ASSERT_TRUE(texture->InitTexture(4, 4, kTextureFormatR8, {.flags = kTextureCreateMipChain}));
    const uint16_t bytes[8] = {0x0201, 0x0403, 0x0605};
    const struct
    {
        int mip, elementSize;
        int64_t count, first;
        TextureAccessResult result;
    } cases[] = {{0, 2, 8, 0, kTextureAccessOK},
                 {1, 2, 3, 1, kTextureAccessOK},
                 {1, 2, 3, 2, kTextureAccessSourceTooSmall},
                 {1, 2, 3, -1, kTextureAccessInvalidArgument},
                 {3, 2, 8, 0, kTextureAccessInvalidMip}};
    for (const auto& test : cases)
        EXPECT_EQ(texture->SetPixelData(bytes, test.mip, test.elementSize, test.count, test.first), test.result)
            << &test - cases;
    EXPECT_EQ(texture->GetSharedTextureData()->GetImageData()[16], 3);
}

TEST_F(Texture2DTest, CubesAgreeAtTheirEdges)
{
    Cubemap* cube = MakeObject<Cubemap>();
    EXPECT_FALSE(cube->InitTexture(4, 2, kFormatRGBA8_UNorm));
    EXPECT_EQ(log.TakeText(), "Cubemap faces must be square\n");
    ASSERT_TRUE(cube->InitTexture(4, 4, kFormatRGBA32_SFloat, {.flags = kTextureCreateMipChain}));
    for (int face = 0; face < Cubemap::kFaceCount; ++face)
        for (int i = 0; i < 16; ++i)
            cube->SetPixel(face, 0, i % 4, i / 4, ColorRGBAf(float(face == 0), 0, 0, 1));
    cube->RebuildMipMap();
    cube->SmoothEdges(2);
    // +X lies between +Z and -Z; three faces share each corner.
    EXPECT_FLOAT_EQ(cube->GetPixel(0, 0, 0, 1).r, 0.5F);
    EXPECT_FLOAT_EQ(cube->GetPixel(4, 0, 3, 1).r, 0.5F);
    EXPECT_FLOAT_EQ(cube->GetPixel(5, 0, 0, 2).r, 0.5F);
    EXPECT_FLOAT_EQ(cube->GetPixel(0, 0, 0, 0).r, 1 / 3.0F);
    EXPECT_FLOAT_EQ(cube->GetPixel(1, 0, 1, 1).r, 0);
    EXPECT_FLOAT_EQ(cube->GetPixel(1, 2, 0, 0).r, 1 / 6.0F) << "one pixel";

    device.TakeCalls();
    cube->Apply(false);
    EXPECT_EQ(device.TakeCalls(), "cube 4 format 52, 3 levels, 2016 bytes; filter 1 wrap 1; ''; ");
    EXPECT_EQ(cube->SetPixelData(nullptr, 0, 6, 1, 0, 0), kTextureAccessInvalidArgument);
}
