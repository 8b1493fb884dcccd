/*
 * Runs render textures, 2D textures, render passes and script buffers on a Metal device described
 * as a discrete card, and reads back what they hold. Every test runs twice, once with direct and
 * once with threaded graphics calls. MakeRows and ReadRows turn pictures into short lists: the red
 * channel holds a number for each row, and reading gives these numbers back from the active render
 * texture. A target must therefore be made active before ReadRows is called.
 */
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/ScriptableRendering/ScriptableRenderPass.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/MetalDevice.h"
#include "Tests/Support/ObjectSystem.h"

#include <gmock/gmock.h>

namespace
{
/// What games have, on this device.
struct EngineResourcesTest : testing::TestWithParam<bool>, ObjectSystem
{
    // The members are built before this body runs, so the manager starts with a device in place.
    EngineResourcesTest() { RenderBufferManager::Initialize(); }
    // The members go after this body, so the textures and buffers are released while there is
    // still a device.
    ~EngineResourcesTest() override
    {
        RenderTexture::SetActive(nullptr);
        RenderBufferManager::Get()->Cleanup();
        RenderBufferManager::Shutdown();
        DestroyAllObjects();
    }

    /// The number of its row, from below, is in each pixel.
    static Texture2D& MakeRows(int size)
    {
        Texture2D& texture = *Texture2D::Create();
        EXPECT_TRUE(texture.InitTextureFromGraphicsFormat(size, size, kFormatRGBA8_UNorm));
        // For size 4, i = 6 is column 2 of row 1, and its red is 1 / 255.
        for (int i = 0; i < size * size; ++i)
            texture.SetPixel(0, 0, i % size, i / size, ColorRGBAf(float(i / size) / 255, 0, 0, 1));
        texture.Apply();
        return texture;
    }
    /// As scripts read what is drawn into.
    static std::vector<int> ReadRows(int size)
    {
        Texture2D& texture = *Texture2D::Create();
        EXPECT_TRUE(texture.InitTextureFromGraphicsFormat(size, size, kFormatRGBA8_UNorm));
        texture.ReadPixels(0, 0, 0, size, size, 0, 0, GetGfxDevice()->GetInvertProjectionMatrix(), false);
        std::vector<int> rows;
        // One pixel stands for its row, so differences between columns go unnoticed. Rounding
        // undoes what the way through floats loses: 5 / 255 comes back as 5.
        for (int y = 0; y < size; ++y)
            rows.push_back(int(std::lround(texture.GetPixel(0, 0, 0, y).r * 255)));
        return rows;
    }

    MetalDevice metal{Host::Gpu::DescribeDiscreteDevice(),
                      GetParam() ? kGfxThreadingModeThreaded : kGfxThreadingModeDirect};
    CapturedLog log;
};

INSTANTIATE_TEST_SUITE_P(Threads, EngineResourcesTest, testing::Bool(),
                         [](const auto& test) { return test.param ? "RenderThread" : "Direct"; });
} // namespace

TEST_P(EngineResourcesTest, RenderTexturesShowWhatWasCopiedThere)
{
    for (const int samples : {1, 4})
    {
        SCOPED_TRACE(samples);
        RenderTexture& target = *MakeObject<RenderTexture>();
        target.SetWidth(4);
        target.SetHeight(4);
        target.SetAntiAliasing(samples);
        ASSERT_TRUE(target.Create());
        // The source has one sample per pixel, so the target with four is only cleared and read.
        if (samples == 1)
        {
            EXPECT_TRUE(Graphics::CopyTexture(&MakeRows(4), &target));
            RenderTexture::SetActive(&target);
            EXPECT_THAT(ReadRows(4), testing::ElementsAre(0, 1, 2, 3));
        }
        RenderTexture::SetActive(&target);
        // Replaces the copied rows, so a 5 in every row can't be left from the step before.
        GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf(5 / 255.0F, 0, 0, 1), 1, 0);
        EXPECT_THAT(ReadRows(4), testing::Each(5));
        RenderTexture::SetActive(nullptr);
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_P(EngineResourcesTest, ScaledTexturesAreReadAndWrittenAsFarAsTheyReach)
{
    // What the rows of ReadRows' new texture hold when ReadPixels doesn't reach them.
    constexpr int kUntouched = 205;
    RenderTexture& target = *MakeObject<RenderTexture>();
    target.SetWidth(4);
    target.SetHeight(4);
    target.SetUseDynamicScale(true);
    // At half scale the 4 x 4 target reaches 2 x 2 pixels, so rows 0 and 1 are read and the other
    // two are not.
    GetScalableBufferManager().ResizeBuffers(0.5F, 0.5F);
    RenderTexture::SetActive(&target);
    GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf(5 / 255.0F, 0, 0, 1), 1, 0);
    EXPECT_THAT(ReadRows(4), testing::ElementsAre(5, 5, kUntouched, kUntouched));
    // The copy is cut to the same 2 x 2 pixels and doesn't shrink the picture: the rows are 0 and
    // 1, not 0 and 2.
    EXPECT_TRUE(Graphics::CopyTexture(&MakeRows(4), &target));
    EXPECT_THAT(ReadRows(4), testing::ElementsAre(0, 1, kUntouched, kUntouched));
    // The manager is shared by the whole process, so later tests would run at half scale without
    // this.
    GetScalableBufferManager().ResizeBuffers(1, 1);
}

TEST_P(EngineResourcesTest, PassesResolveIntoOtherTexturesForOnce)
{
    const auto make = [](int samples) -> RenderTexture&
    {
        RenderTexture& texture = *MakeObject<RenderTexture>();
        texture.SetWidth(4);
        texture.SetHeight(4);
        texture.SetAntiAliasing(samples);
        return texture;
    };
    const auto read = [](RenderTexture& texture)
    {
        RenderTexture::SetActive(&texture);
        return ReadRows(4);
    };
    constexpr int kSamples = 4;
    // One texture has four samples and the other has one, which the resolve needs as its target.
    RenderTexture &drawn = make(kSamples), &resolved = make(1);
    ScriptableRenderPass::Attachment attachment = {
        .loadAction = kGfxLoadClear, .storeAction = kGfxStoreAndResolve, .format = kFormatRGBA8_UNorm};
    attachment.target = {{kRenderTargetRenderTexture, -1, drawn.GetInstanceID()}};
    attachment.resolveTarget = {{kRenderTargetRenderTexture, -1, resolved.GetInstanceID()}};
    attachment.clearColor = {1 / 255.0F, 0, 0, 1};
    ScriptableRenderPass pass({4, 4, 1, kSamples}, {&attachment, 1}, -1);
    SubPass subPass;
    subPass.colors.push_back(0);
    pass.AddSubPass(subPass);
    // The pass draws nothing. The clear at its start gives the color, and the store action at its
    // end brings it to the resolve target.
    ASSERT_TRUE(pass.Begin({}));
    pass.End();
    EXPECT_THAT(read(resolved), testing::Each(1));

    // The same texture is now cleared outside of a pass. The other one must keep its 1, or the
    // resolve target would have outlived the pass.
    RenderTexture::SetActive(&drawn);
    GetGfxDevice()->Clear(kGfxClearAll, ColorRGBAf(2 / 255.0F, 0, 0, 1), 1, 0);
    EXPECT_THAT(read(drawn), testing::Each(2));
    EXPECT_THAT(read(resolved), testing::Each(1));
    RenderTexture::SetActive(nullptr);
    EXPECT_EQ(log.GetText(), "");
}

TEST_P(EngineResourcesTest, BuffersOfScriptsComeBackAsTheyWereWritten)
{
    for (const GfxBufferMode mode : {kGfxBufferModeImmutable, kGfxBufferModeInPlace})
    {
        SCOPED_TRACE(mode);
        GraphicsBuffer buffer(8, 4, kGfxBufferStructured, mode);
        const uint32_t numbers[] = {1, 2, 3, 4, 5, 6, 7, 8};
        buffer.SetData(numbers, sizeof(numbers), 0);
        // Offsets are in bytes: 8 is the third element, which changes from 3 to 8.
        buffer.SetData(&numbers[7], sizeof(uint32_t), 8);
        // Only this mode is written through a pointer. Byte 12 is the fourth element, so it reads
        // 9 here and stays 4 in the other mode.
        if (mode == kGfxBufferModeInPlace)
        {
            *static_cast<uint32_t*>(buffer.BeginWrite(12, sizeof(uint32_t))) = 9;
            buffer.EndWrite(sizeof(uint32_t));
        }
        uint32_t read[8] = {};
        buffer.GetData(read, sizeof(read), 0);
        EXPECT_THAT(read, testing::ElementsAre(1, 2, 8, mode == kGfxBufferModeInPlace ? 9 : 4, 5, 6, 7, 8));
    }
}
