#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"

#include "Platform/Metal/DisplayLinkPacing.h"
#include "Platform/Metal/MetalFrames.h"
#include "Platform/Metal/MetalSurface.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Screens/HDROutputSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeSystemInformation.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/MetalDevice.h"
#include "Tests/Support/ScriptingSystem.h"

#include <chrono>
#include <gmock/gmock.h>
#include <thread>

using testing::ElementsAre;

namespace
{
/// A view that nobody sees, for the device to draw into.
class MetalView
{
public:
    explicit MetalView(Host::Size window, Host::Size image = {})
    {
        helper.hdrSettings = &output;
        InitMetalSurface(helper, layer);
        layer.drawableSize = window;
        helper.size = image;
        SetActiveMetalSurface(helper);
        UpdateMetalSurface(helper);
    }
    ~MetalView() { ReleaseMetalSurface(helper); }

    static void DrawFrame(const ColorRGBAf& color)
    {
        GfxDevice& device = *GetGfxDevice();
        device.BeginFrame();
        device.Clear(kGfxClearAll, color, 0, 0);
        device.EndFrame();
        device.PresentFrame();
    }
    /// After the screen's next refresh.
    Host::Picture GetShown() const
    {
        GetMainMetalDevice()->FinishRendering();
        OnDisplayRefresh();
        GetMainMetalDevice()->FinishRendering();
        return layer.GetShownPicture();
    }

    Host::Gpu::Layer layer;
    MetalSurfaceHelper helper;
    HDROutputSettings output;
};

struct DisplaySurfaceTest : testing::Test, GameObjectSystem
{
    explicit DisplaySurfaceTest(Host::Gpu::DeviceDescriptor card = Host::Gpu::DescribeDiscreteDevice())
        : metal(std::move(card))
    {
    }
    ~DisplaySurfaceTest() { s_DisplayLinkBlit = true; }

    FakeSystemInformation machine;
    MetalDevice metal;
};

Host::Gpu::DeviceDescriptor DescribeTinyDevice()
{
    Host::Gpu::DeviceDescriptor card = Host::Gpu::DescribeDiscreteDevice();
    card.recommendedMaxWorkingSetSize = 64 * 64 * 8;
    return card;
}
struct TinyCardTest : DisplaySurfaceTest
{
    TinyCardTest() : DisplaySurfaceTest(DescribeTinyDevice()) {}
    CapturedLog log;
};
} // namespace

TEST_F(DisplaySurfaceTest, ShowsEachFrame)
{
    constexpr Host::Size kWindow = {64, 32};
    const struct
    {
        bool isDrawnAhead;
        Host::Size image;
        uint32_t samples;
    } cases[] = {{true, {}, 1}, {true, {16, 16}, 1}, {true, {}, 4}, {false, {}, 1}, {false, {16, 16}, 4}};
    for (const auto& [isDrawnAhead, image, samples] : cases)
    {
        SCOPED_TRACE(testing::Message() << isDrawnAhead << " " << image.width << " " << samples);
        s_DisplayLinkBlit = isDrawnAhead;
        const MetalView view(kWindow, image);
        view.helper.surface->RecreateSurface({.sampleCount = samples, .drawableSize = kWindow, .size = image});
        for (uint32_t frame = isDrawnAhead ? 0 : 1; frame < 6; ++frame)
        {
            MetalView::DrawFrame(ColorRGBAf(float(frame) * 0.2F, 1, 0, 1));
            const Host::Picture shown = view.GetShown();
            if (frame == 0) // stays in the dark
                continue;
            ASSERT_EQ(shown.pixels.size(), 64 * 32);
            EXPECT_EQ(shown.pixels[0], 0xFF00FF00 | frame * 51 << 16);
            EXPECT_EQ(shown.pixels.back(), shown.pixels[0]);
        }
    }
}

TEST_F(DisplaySurfaceTest, BeginsEachFrameAnew)
{
    const MetalView view({64, 32});
    for (int frame = 0; frame < 3; ++frame)
        MetalView::DrawFrame({1, 0, 0, 1});

    GfxDevice& device = metal.device;
    device.BeginFrame();
    const RenderSurfaceHandle window = device.GetBackBufferColorSurface();
    RenderSurfaceDesc desc;
    desc.width = desc.height = 8;
    desc.format = kFormatRGBA8_UNorm;
    RenderSurfaceHandle texture = device.CreateRenderColorSurfaceFromDesc(desc);
    for (const RenderSurfaceHandle surface : {window, texture, window, window}) // as when scripts let cameras render
    {
        RenderTargetSetup setup = {.color = {surface}, .colorCount = 1};
        setup.colorLoadActions[0] = std::exchange(surface->loadAction, kGfxLoad); // as render textures do
        device.SetRenderTargets(setup);
    }
    device.SetScissorRect({0, 0, 8, 8});
    device.Clear(kGfxClearColor, {0, 1, 0, 1}, 0, 0);
    device.EndFrame();
    device.PresentFrame();
    const Host::Picture shown = view.GetShown();
    EXPECT_EQ(shown.pixels[31 * 64] & 0xFFFFFF, 0x00FF00U);
    EXPECT_EQ(shown.pixels[0] & 0xFFFFFF, 0U) << "the last frame shines through";
    device.DestroyRenderSurface(texture);
}

TEST_F(TinyCardTest, ShowsWhatFitsIntoItsMemory)
{
    s_DisplayLinkBlit = false;
    const MetalView view({64, 64});
    const auto show = [&](const MetalSurfaceParams& params)
    {
        view.helper.surface->RecreateSurface(params);
        GetGfxDevice()->SetBackBufferColorDepthSurface(view.helper.surface->GetColorSurface(),
                                                       view.helper.surface->GetDepthSurface());
        MetalView::DrawFrame({0, 1, 0, 1});
        return view.GetShown().pixels.size();
    };
    EXPECT_EQ(show({.sampleCount = 8, .drawableSize = {32, 64}, .hasDepth = true}), 32 * 64) << "without samples";
    EXPECT_EQ(show({.drawableSize = {512, 512}, .hasDepth = true}), 32 * 64) << "the last image";
    EXPECT_EQ(show({.drawableSize = {32, 32}}), 32 * 32);
    EXPECT_NE(log.TakeText().find("there is no memory for the window's targetAAColorRT"), std::string::npos);
}

TEST_F(DisplaySurfaceTest, StretchesSmallerImages)
{
    s_DisplayLinkBlit = false;
    const MetalView view({64, 32}, {16, 8});
    MetalView::DrawFrame({});
    Gpu::Trace trace;
    MetalView::DrawFrame(ColorRGBAf(1, 0.5F, 0, 1));
    EXPECT_THAT(trace.Take(),
                ElementsAre("1 NewRenderCommandEncoder color0 targetColorRT Clear(1 0.5 0 1) Unknown",
                            "1 SetColorStoreAction Store 0", "1 EndEncoding",
                            "1 NewRenderCommandEncoder color0 ? DontCare Store", "1 SetRenderPipelineState Final Blit",
                            "1 SetCullMode 0", "1 SetBuffer Vertex ? 0 0", "1 SetTexture Fragment targetColorRT 0",
                            "1 DrawIndexedPrimitives Triangle 6 0 ? 0 1", "1 EndEncoding", "1 PresentDrawable",
                            "1 Commit"));
}

TEST_F(DisplaySurfaceTest, IsNoLargerThanTheCardCanDraw)
{
    const MetalView view({64, 30000}, {30000, 16});
    EXPECT_EQ(view.layer.drawableSize, (Host::Size{64, 16384}));
    EXPECT_EQ(view.helper.surface->GetColorSurface()->width, 16384);
    MetalView::DrawFrame({});
}

TEST_F(DisplaySurfaceTest, TellsTheDisplayOfBrightColors)
{
    MetalView view({64, 32});
    view.output.m_MaxToneMapLuminance = 1000;
    view.helper.surface->RecreateSurface({.drawableSize = {64, 32}, .isHDR = true, .hasTenBits = true});
    EXPECT_EQ(view.layer.pixelFormat, Gpu::PixelFormat::RGB10A2Unorm);
    EXPECT_EQ(view.layer.colorSpace, Gpu::LayerColorSpace::ITUR_2100_PQ);
    EXPECT_TRUE(view.output.m_Active);
    EXPECT_EQ(view.output.m_DisplayColorGamut, 4);
    // Green, blue, red, white; the brightest and the darkest
    EXPECT_THAT(view.layer.displayInfo,
                ElementsAre(15000 >> 8, 15000 & 255, 30000 >> 8, 30000 & 255, 7500 >> 8, 7500 & 255, 3000 >> 8,
                            3000 & 255, 32000 >> 8, 32000 & 255, 16500 >> 8, 16500 & 255, 15635 >> 8, 15635 & 255,
                            16450 >> 8, 16450 & 255, 0, 0x98, 0x96, 0x80, 0, 0, 0, 0));
    EXPECT_THAT(view.layer.contentInfo, ElementsAre(7, 0xD0, 1, 0xF4));
}

/// Whose frames wait for the display as often as the quality settings say.
struct FramePacingTest : DisplaySurfaceTest
{
    FramePacingTest()
    {
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        SetManagerPtrInContext(kQualitySettings, &quality);
        quality.Reset();
    }
    QualitySettings& quality = *MakeObject<QualitySettings>();
};

TEST_F(FramePacingTest, GivesFramesBackWhenVerticalSyncChanges)
{
    const MetalView view({64, 32});
    double time = 0;
    for (const int count : {1, 1, 1, 1, 0, 0, 0, 0, 0, 2, 2, 2, 2, 1, 0, 0, 0, 0, 0}) // else one of them never ends
    {
        SCOPED_TRACE(count);
        quality.SetVSyncCount(count);
        const double next = metal.device.GetLastPresentationTime();
        EXPECT_GE(next, time);
        time = next;
        MetalView::DrawFrame({});
    }
}

TEST_F(FramePacingTest, FramesDoNotPileUpWhenTheCardIsSlow)
{
    quality.SetVSyncCount(1);
    const MetalView view({2048, 2048});
    for (int frame = 0; frame < 15; ++frame)
    {
        metal.device.GetLastPresentationTime();
        EXPECT_LE(GetCurrentFrame().value - GetCompletedFrame().value, kMaxMetalFramesInFlight);
        OnDisplayRefresh(); // within a frame, too
        MetalView::DrawFrame({});
    }
}

TEST_F(FramePacingTest, TheUserIsHeardBehindTheWaitForTheScreen)
{
    quality.SetVSyncCount(1);
    const MetalView view({64, 32});
    for (uint32_t frame = 0; frame < 2 * kMaxMetalFramesInFlight; ++frame)
    {
        metal.device.GetLastPresentationTime();
        MetalView::DrawFrame({});
        EXPECT_TRUE(WaitForDisplayLink());
        EXPECT_GT(GetFramesInFlight().GetCount(), 0U) << "the next frame begins at once";
    }

    const TestScripts scripts;
    for (const auto& [method, isDrawn] : {std::pair("DrawEachThirdFrame", false), std::pair("DrawEachFrame", true)})
    {
        TestScripts::RunScript("Game.PlayerLoopCalls", method);
        BeginPlayerLoopFrame();
        PlayerLoop();
        EXPECT_EQ(WaitForDisplayLink(), isDrawn) << "frames that aren't drawn keep the pace by themselves";
    }
    ShutdownPlayerLoop();
}

TEST_F(FramePacingTest, TheScreensSignalsFromBeforeAPauseDoNotCount)
{
    quality.SetVSyncCount(1);
    const MetalView view({64, 32});
    for (uint32_t frame = 0; frame < 2 * kMaxMetalFramesInFlight; ++frame)
    {
        metal.device.GetLastPresentationTime();
        MetalView::DrawFrame({});
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    GetTimeManager().ResetDeltaAfterPause();
    EXPECT_GE(metal.device.GetLastPresentationTime(), GetTimeManager().GetLastGap());
    MetalView::DrawFrame({});
}
