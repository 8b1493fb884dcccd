#include "Runtime/Files/AsyncTextureLoad.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/Texture.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/LoadingSystem.h"

#include <gmock/gmock.h>

#include <sstream>

namespace
{
/// 16 x 16 pixels of a byte each, with all their levels.
class StreamedTexture : public Texture
{
    DECLARE_NATIVE_CLASS(StreamedTexture, Texture, 5401)
public:
    using Texture::Texture;

    static constexpr uint32_t kImageSize = 256 + 64 + 16 + 4 + 1;

    void Start(const AsyncTextureLoadData& wanted, const char* path, int mipsToDrop)
    {
        m_Wanted = &wanted;
        m_StreamData.path = path;
        ASSERT_TRUE(StartAsyncUpload(mipsToDrop));
        EXPECT_FALSE(StartAsyncUpload(mipsToDrop)) << "one at a time";
    }

private:
    void FillAsyncUploadDesc(AsyncTextureLoadData& load) override
    {
        load.path = m_StreamData.path;
        load.fileOffset = 100;
        load.dataSize = kImageSize * (m_Wanted->dimension == kTexDimCube ? 6 : 1);
        load.width = load.height = 16;
        load.mipCount = 5;
        load.format = kFormatR8_UNorm;
        load.faceSize = load.sliceSize = kImageSize;
        load.dimension = m_Wanted->dimension;
        load.textureFormat = m_Wanted->textureFormat;
        load.createsEarly = m_Wanted->createsEarly;
        load.writesDirectly = m_Wanted->writesDirectly;
    }

    const AsyncTextureLoadData* m_Wanted = nullptr;
};
REGISTER_NATIVE_CLASS(StreamedTexture, "Test")

/// Writes down what it gets: of data the first byte and the size.
class TextureDevice final : public NullGfxDevice
{
public:
    TextureDevice() : NullGfxDevice(kMemGfxDevice) {}

    void UploadTexture2D(TextureID, TextureDimension, const void* data, size_t size, int width, int, GraphicsFormat,
                         int mipCount, uint32_t) override
    {
        Write("flat", data, size, width, mipCount);
    }
    void UploadTextureCube(TextureID, const void* data, size_t size, size_t faceSize, int edge, GraphicsFormat,
                           int mipCount, uint32_t) override
    {
        Write("cube", data, size, edge, mipCount);
        calls << "last face " << int(static_cast<const uint8_t*>(data)[5 * faceSize]) << "; ";
    }
    void UploadTexture3D(TextureID, const void* data, size_t size, int width, int, int, GraphicsFormat, int mipCount,
                         uint32_t) override
    {
        Write("volume", data, size, width, mipCount);
    }
    uint64_t UploadTextureWithDescImpl(TextureID, const TextureUploadDesc& desc, uint32_t) override
    {
        Write("early", desc.data, desc.dataSize, desc.width, desc.mipCount);
        return 77;
    }
    uint64_t GetNativeTextureData(uint64_t texture, uint64_t, uint64_t* target) override
    {
        *target = mapAttempts++ > 0 ? texture : 0; // not at once
        return 1;
    }
    void RegisterNativeTexture(TextureID, void* native, uint32_t) override
    {
        calls << "takes over " << reinterpret_cast<uint64_t>(native) << "; ";
    }
    void SetTextureParams(TextureID, const TextureSamplerDesc&) override { calls << "settings; "; }
    void SetTextureName(TextureID, const char* name) override { calls << name << "; "; }
    void DeleteTexture(TextureID) override { calls << "delete; "; }

    std::ostringstream calls;
    int mapAttempts = 0;

private:
    void Write(const char* kind, const void* data, size_t size, int width, int mipCount)
    {
        calls << kind << " " << width << " with " << mipCount << " levels, " << size << " bytes from "
              << int(*static_cast<const uint8_t*>(data)) << "; ";
    }
};

struct AsyncTextureLoadTest : testing::Test, JobThreads, LoadingSystem
{
    AsyncTextureLoadTest()
    {
        GetGraphicsCaps() = GraphicsCaps();
        SetGfxDevice(&device);
        SetRealGfxDevice(&device);
        InitializeAsyncUploadManager();

        std::string bytes(100, '\0'); // each level holds its number, and that of its face times 10
        for (int face = 0; face < 6; ++face)
            for (int mip = 0; mip < 5; ++mip)
                bytes.append(256 >> 2 * mip, char(10 * face + mip));
        folder.Write("textures", bytes);
    }
    ~AsyncTextureLoadTest() override
    {
        DestroyAllObjects();
        CleanupAsyncUploadManager();
        SetRealGfxDevice(nullptr);
        SetGfxDevice(nullptr);
    }

    std::string Finish(const AsyncTextureLoadHandle& load)
    {
        GetAsyncUploadManager().WaitForUpload(device, load.upload, {1, true});
        EXPECT_TRUE(load.IsDone());
        GetAsyncUploadManager().ProcessUploads(device, 1000, {1, true}); // what was put off, and is due now
        return std::exchange(device.calls, {}).str();
    }

    TextureDevice device;
    CapturedLog log;
};
} // namespace

TEST_F(AsyncTextureLoadTest, BringsTexturesOfAllKindsToTheDevice)
{
    const struct
    {
        AsyncTextureLoadData wanted;
        int mipsToDrop;
        const char* calls;
        const char* log = "";
    } cases[] = {
        {{}, 0, "delete; flat 16 with 5 levels, 341 bytes from 0; settings; wall; "},
        {{.dimension = kTexDimCube},
         0,
         "delete; cube 16 with 5 levels, 2046 bytes from 0; last face 50; settings; wall; "},
        {{.dimension = kTexDimCube},
         1,
         "delete; cube 8 with 4 levels, 510 bytes from 1; last face 51; settings; wall; "},
        {{.dimension = kTexDim3D}, 0, "wall; "}, // the device has none
        {{.dimension = kTexDimAny}, 0, "wall; ", "AsyncResourceUpload failed.\n"},
        {{.textureFormat = kTextureFormatDXT1Crunched},
         0,
         "wall; ",
         "Failed getting crunch texture info.\nDoDeCruncherJob failed.\n"},
        {{.createsEarly = true}, 0, "early 16 with 5 levels, 341 bytes from 0; takes over 77; settings; wall; "},
        {{.createsEarly = true, .writesDirectly = true},
         0,
         "early 16 with 5 levels, 341 bytes from 0; takes over 77; settings; wall; "},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        StreamedTexture& texture = *MakeObject<StreamedTexture>();
        texture.SetName("wall");
        device.calls = {};
        texture.Start(test.wanted, "textures", test.mipsToDrop);
        EXPECT_EQ(Finish({.upload = texture.GetUploadHandle()}), test.calls);
        EXPECT_EQ(log.TakeText(), test.log);
    }
    EXPECT_EQ(device.mapAttempts, 2);
}

TEST_F(AsyncTextureLoadTest, TexturesMayGoWhileTheyAreLoaded)
{
    const AsyncTextureLoadData flat;
    StreamedTexture& missing = *MakeObject<StreamedTexture>();
    missing.Start(flat, "missing", 0);
    EXPECT_EQ(Finish({.upload = missing.GetUploadHandle()}), "");
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("\nasync texture load: failed to load  from missing"));

    StreamedTexture& texture = *MakeObject<StreamedTexture>();
    texture.Start(flat, "textures", 0);
    const AsyncTextureLoadHandle pending = {.upload = texture.GetUploadHandle()};
    texture.MainThreadCleanup();
    EXPECT_FALSE(texture.GetUploadHandle().request);
    const AsyncTextureLoadHandle deleted = DeleteTextureAfterAsyncLoad(kNoTextureID, pending); // behind the texture's
    EXPECT_EQ(Finish(deleted), "delete; flat 16 with 5 levels, 341 bytes from 0; settings; delete; ");
    EXPECT_EQ(log.GetText(), "");
}
