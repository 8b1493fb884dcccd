#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{
struct AsyncGPUReadbackTest : testing::Test, ScriptingSystem
{
    AsyncGPUReadbackTest()
    {
        // 4 x 2 pixels, and a smaller level
        EXPECT_TRUE(texture->InitTexture(4, 2, kTextureFormatRGBA32, {.flags = kTextureCreateMipChain}));
        ColorRGBA32 colors[8];
        for (int i = 0; i < 8; ++i)
            colors[i] = ColorRGBA32(uint8_t(i), 1, 2, 3);
        texture->SetAllPixels32(0, colors, 8);
        texture->SetAllPixels32(1, colors, 2);
        texture->Apply(false);
    }
    ~AsyncGPUReadbackTest() override
    {
        GlobalCallbacks::Get().playerCleanup.Invoke();
        DestroyAllObjects(); // before the device
    }

    OffscreenDevice offscreen;
    CapturedLog log;
    Texture2D* texture = Texture2D::Create();
    AsyncGPUReadbackManager& manager = AsyncGPUReadbackManager::Get();
};

struct CountCalls final : AsyncGPUReadbackCallback
{
    explicit CountCalls(int& inCount) : count(inCount) {}
    void Invoke(const AsyncGPUReadbackRequest& request) override
    {
        ++count;
        AsyncGPUReadbackManager::Get().Update(request, false); // which must not call again
    }
    int& count;
};
} // namespace

TEST_F(AsyncGPUReadbackTest, BringsPixelsInAnyFormat)
{
    const AsyncGPUReadbackRequest request =
        manager.RequestTexture(texture, {.x = 1, .width = 2, .height = 2}, kFormatBGR8_UNorm);
    ASSERT_TRUE(request.Find());
    int callCount = 0;
    manager.SetCallback(request, std::make_unique<CountCalls>(callCount));
    manager.Update(request, true);
    EXPECT_EQ(callCount, 1);
    const AsyncGPUReadbackData& data = request.Find()->data;
    ASSERT_EQ(data.GetStatus(), kAsyncReadbackDone);
    EXPECT_EQ(data.GetLayerSize(), 12U);
    const auto* pixels = static_cast<const uint8_t*>(data.GetLayerData(0));
    EXPECT_THAT(std::vector(pixels, pixels + 12), ElementsAre(2, 1, 1, 2, 1, 2, 2, 1, 5, 2, 1, 6));
    EXPECT_FALSE(data.GetLayerData(1));

    manager.SetCallback(request, std::make_unique<CountCalls>(callCount));
    EXPECT_EQ(callCount, 2) << "at once";
    manager.UpdateFrame();
    EXPECT_TRUE(request.Find()) << "a frame long";
    manager.UpdateFrame();
    EXPECT_FALSE(request.Find());
    manager.SetCallback(request, std::make_unique<CountCalls>(callCount));
    EXPECT_EQ(callCount, 3);

    const AsyncGPUReadbackRequest level =
        manager.RequestTexture(texture, TextureRegion::OfLevel(*texture, 1), kFormatRGBA8_UNorm);
    EXPECT_EQ(level.record, request.record) << "used again";
    manager.WaitAllRequests();
    EXPECT_EQ(level.Find()->data.GetWidth(), 2U);
    EXPECT_EQ(static_cast<const uint8_t*>(level.Find()->data.GetLayerData(0))[4], 1);
}

TEST_F(AsyncGPUReadbackTest, BringsBytesOfBuffers)
{
    GraphicsBuffer buffer(5, 4, kGfxBufferVertex, kGfxBufferModeImmutable);
    const uint32_t numbers[] = {1, 2, 3, 4, 5};
    buffer.SetData(numbers, sizeof(numbers), 0);
    uint32_t read[2] = {};
    const ReadbackNativeArrayData array = {read, sizeof(read)};
    manager.RequestBuffer(buffer.GetBufferID(), 20, 8, 8, &array);
    manager.WaitAllRequests();
    EXPECT_THAT(read, ElementsAre(3, 4));

    EXPECT_FALSE(manager.RequestBuffer(buffer.GetBufferID(), 20, 16, 8).record);
    EXPECT_EQ(log.TakeText(), "AsyncGPUReadback - Out of bounds arguments - src offset:8 dst size:16 src size:20\n");
    EXPECT_FALSE(manager.RequestBuffer(buffer.GetBufferID(), 20, 32, uint32_t(-16)).record);
    log.TakeText();
    EXPECT_FALSE(manager.RequestBuffer(buffer.GetBufferID(), 20, 20, 0, &array).record);
    EXPECT_EQ(log.GetText(),
              "Size of source buffer data (20 bytes) is larger than the destination nativeArray (8 bytes).\n");
}

/// Slow devices take many frames.
TEST_F(AsyncGPUReadbackTest, MayWaitForLong)
{
    ASSERT_TRUE(manager.RequestTexture(texture, TextureRegion::OfLevel(*texture, 0), kFormatRGBA32_SFloat).record);
    for (int frame = 0; frame < 10; ++frame)
        GetMemoryManager().FrameMaintenance(false);
    manager.WaitAllRequests();
    for (int frame = 0; frame < 2; ++frame)
        manager.UpdateFrame();
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AsyncGPUReadbackTest, SaysWhatCannotBeRead)
{
    const struct
    {
        TextureRegion region;
        GraphicsFormat format;
        const char* log;
    } cases[] = {
        {{}, kFormatBC1_UNorm, "The destination format RGB Compressed DXT1|BC1 UNorm (97) is a compressed format"},
        {{}, kFormatRGBA8_UInt, "RGBA8 UInt (16) graphics format is not supported as destination"},
        {{}, kFormatR32_UInt, "RGBA8 UNorm (8) -> R32 UInt (37) graphics formats conversion is not supported"},
        {{.mip = 3}, kFormatRGBA8_UNorm, "Invalid mipIndex: 3"},
        {{.width = 0}, kFormatRGBA8_UNorm, "width, height and depth cannot be 0"},
        {{.x = 1, .width = 4}, kFormatRGBA8_UNorm, "src offset:(1,0,0) dst dim:(4,1,1) src dim:(4,2,1)"},
        {{.x = 2, .width = 0xFFFFFFFF}, kFormatRGBA8_UNorm, "Out of bounds arguments"},
    };
    for (const auto& c : cases)
    {
        EXPECT_FALSE(manager.RequestTexture(texture, c.region, c.format).record);
        EXPECT_THAT(log.TakeText(), testing::HasSubstr(c.log));
    }
}

TEST_F(AsyncGPUReadbackTest, ScriptsGetPixelsBack)
{
    RunScript("Game.AsyncGPUReadbackCalls", "CheckReadback");
}
