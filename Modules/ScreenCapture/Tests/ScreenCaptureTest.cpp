/*
 * Checks captures by their pixels: enlarged images, canvases, draws for one camera, files with
 * their failures, and calls from scripts. The fixture takes over the drawing of the display: a
 * repaint records the camera's shift and the texture's mip bias, then clears the window to a red
 * one step brighter, so the red of a pixel tells which draw it came from. Files follow a fixed
 * order: Request(), Update(), Wait(), and then the check.
 */
#include "Modules/ImageConversion/ImageDecoder.h"
#include "Modules/ScreenCapture/CaptureScreen.h"
#include "Modules/ScreenCapture/ScreenshotFiles.h"
#include "Modules/UI/Tests/CanvasScene.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <csignal>
#include <gmock/gmock.h>
#include <sys/resource.h>

using testing::ElementsAre;

namespace
{
// Unequal, so that a mix-up of width and height fails.
constexpr int kWidth = 4, kHeight = 3;

struct ScreenCaptureTest : testing::Test, RenderingSystem, TestScripts, FakeGUI
{
    ScreenCaptureTest() : RenderingSystem(kWidth, kHeight)
    {
        camera = CreateActiveGameObjectWithComponents("Eye", {"Transform", "Camera"})->GetComponent<Camera>();
        texture = Texture2D::Create();
        texture->InitTexture(2, 2, kTextureFormatRGBA32, {.flags = kTextureCreateMipChain});
        RenderDisplay(0); // with the first and last frame of the splash screen
        // Forgets the draws of the setup, so the next one gives red 1.
        renders.clear();
    }

    /// Each time the screen is drawn it has another colour.
    void RepaintDisplay(int32_t) override
    {
        // These two entries of the matrix shift the picture in clip space, where the whole screen
        // is 2 wide and 2 high.
        renders.push_back({camera->GetProjectionMatrix().Get(0, 2), camera->GetProjectionMatrix().Get(1, 2),
                           texture->GetSettings().m_MipBias});
        // The entry is already added, so the third draw clears to 3/255 and reads back as 3.
        window.device.Clear(kGfxClearColor, ColorRGBAf(float(renders.size()) / 255, 0, 0, 1), 1, 0);
    }

    core::string GetPath(const char* name) const { return (folder / name).c_str(); }
    // Holds for four bytes a pixel with red first, as in RGBA8.
    static uint8_t GetRed(const Image& image, int x, int y) { return image.GetRowPtr(y)[4 * x]; }

    struct Render
    {
        float shiftX, shiftY, mipBias;
    };
    Camera* camera;
    Texture2D* texture;
    std::vector<Render> renders;
};
} // namespace

TEST_F(ScreenCaptureTest, LargerImagesAreDrawnPointByPoint)
{
    const float aspectBefore = camera->GetProjectionMatrix().Get(0, 0);
    const std::unique_ptr<Image> image = CaptureScreen(2, 1);
    ASSERT_TRUE(image);
    EXPECT_EQ(image->GetWidth(), 2 * kWidth);
    EXPECT_EQ(image->GetHeight(), 2 * kHeight);
    // A factor of 2 takes four draws, and each gives one pixel of every 2 x 2 block: the first the
    // even columns and rows, the second the odd columns, the third the odd rows, the fourth both.
    // Pixel (7, 5) is odd in both, hence 4.
    EXPECT_THAT((std::vector{GetRed(*image, 0, 0), GetRed(*image, 1, 0), GetRed(*image, 0, 1), GetRed(*image, 7, 5)}),
                ElementsAre(1, 2, 3, 4));
    ASSERT_EQ(renders.size(), 4U);
    // A pixel is 2 / 4 = 0.5 wide in clip space, so this shift of -0.25 is half a pixel of the
    // window.
    EXPECT_FLOAT_EQ(renders[0].shiftX, -0.5F / (kWidth * 0.5F));
    EXPECT_FLOAT_EQ(renders[1].shiftX, 0);
    EXPECT_FLOAT_EQ(renders[1].shiftY, -0.5F / (kHeight * 0.5F));
    EXPECT_EQ(renders[0].mipBias, -2);

    CaptureScreen(4, 1);
    EXPECT_TRUE(renders.back().shiftX == 0 && renders.back().shiftY == 0) << "what the window shows then";
    // Bias and projection are changed for the capture alone and have to be back afterwards.
    EXPECT_EQ(texture->GetSettings().m_MipBias, 0);
    EXPECT_EQ(camera->GetProjectionMatrix().Get(0, 2), 0);
    EXPECT_EQ(camera->GetProjectionMatrix().Get(0, 0), aspectBefore);
}

/// One canvas hangs before the camera. Another one lies above everything, and shines through where no camera draws.
TEST(CanvasCaptureTest, LargerImagesShowTheSame)
{
    CanvasScene scene;
    Camera& camera = *CanvasScene::Make("Eye", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    // The camera draws the left half, so the right half shows the overlay canvas alone.
    camera.SetNormalizedViewportRect({0, 0, 0.5F, 1});
    Canvas& before = CanvasScene::MakeCanvas("before");
    before.SetRenderMode(Canvas::kScreenSpaceCamera);
    before.SetWorldCamera(&camera);
    CanvasScene::MakeImage(before, {0, 0}, {50, 50}, {1, 0, 0, 1});
    Canvas& above = CanvasScene::MakeCanvas("above");
    above.SetRenderMode(Canvas::kScreenSpaceOverlay);
    CanvasScene::MakeImage(above, {50, 0}, {50, 50}, {0, 1, 0, 0.5F});

    GetCanvasManager()->UpdateCanvasesForRendering(false);
    GetCanvasManager()->EmitCanvasGeometry();
    RenderDisplay(0);
    const std::unique_ptr<Image> image = CaptureScreen(1, 1), large = CaptureScreen(2, 1);
    for (const int x : {50, 150})
    {
        const uint8_t* const pixel = image->GetRowPtr(50) + x * 4;
        // At 50 the red canvas of the camera covers the pixel. At 150 green with an alpha of 0.5
        // lies over black: 0.5 * 255 rounds to 128.
        EXPECT_THAT(std::vector(pixel, pixel + 2), x == 50 ? ElementsAre(255, 0) : ElementsAre(0, 128));
        // Pixel (x, 50) becomes a 2 x 2 block in the large image, whose last pixel is (2x + 1,
        // 101): column 101 or 301. Alpha isn't compared.
        EXPECT_TRUE(std::equal(pixel, pixel + 3, large->GetRowPtr(101) + (2 * x + 1) * 4)) << x;
    }
}

/// Like films behind the scene.
TEST(CubeCaptureTest, LargerImagesShowWhatIsDrawnForOneCamera)
{
    CubeScene scene;
    Material& material = *Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
    // Adds a cube for this camera alone, and for a single frame.
    const auto show = [&](float x)
    {
        Matrix4x4f matrix = Matrix4x4f::identity;
        matrix.SetPosition({x, 1, 0});
        const RenderParams params{.material = material.GetInstanceID(), .camera = scene.m_Camera.GetInstanceID()};
        AddIntermediateRenderer(new MeshIntermediateRenderer(params, scene.m_Cube, 0, matrix), params.camera);
    };
    show(-1);
    CameraDataMap::EndRepeatableDraws();
    RenderDisplay(0);
    show(1); // for the next frame
    // Twice, because a capture must neither use up the draws it repeats nor take those that wait
    // for the next frame.
    for (int i = 0; i < 2; ++i)
    {
        const std::unique_ptr<Image> large = CaptureScreen(2, 1);
        // Twice the coordinates of the check at the end: (66, 186) is (33, 93) at double size,
        // where the left cube is. The right one would be at column 254.
        EXPECT_EQ(large->GetRowPtr(186)[4 * 66], 255);
        EXPECT_EQ(large->GetRowPtr(186)[4 * 254], 0);
    }
    RenderDisplay(0);
    const std::unique_ptr<Image> next = CaptureScreen(1, 1);
    // Now the left cube is gone and the right one has its turn.
    EXPECT_EQ(next->GetRowPtr(93)[4 * 33], 0);
    EXPECT_EQ(next->GetRowPtr(93)[4 * 127], 255);
}

TEST_F(ScreenCaptureTest, FilesShowTheFrameThatIsDrawnNext)
{
    window.device.Clear(kGfxClearColor, ColorRGBAf(1, 0.2F, 0, 0), 1, 0);
    for (const bool keepsAlpha : {true, false})
    {
        GetPlayerSettings().preserveFramebufferAlpha = keepsAlpha;
        // The window was cleared with an alpha of 0, which shows up only if the setting keeps it.
        EXPECT_EQ(CaptureScreen(1, 1)->GetPixels()[3], keepsAlpha ? 0 : 255);
    }
    ScreenshotFiles& files = ScreenshotFiles::Get();
    files.Request(GetPath("first.png"), 1, 1);
    // Replaces the first request before any Update(). The factor of -3 has to give a picture of
    // normal size, which is checked below.
    files.Request(GetPath("second.jpg"), -3, 1);
    files.Update();
    files.Wait();
    EXPECT_FALSE(IsFileCreated(GetPath("first.png")));
    std::string png(GetFileLength(GetPath("second.jpg")), 0);
    ASSERT_TRUE(ReadFileRange(GetPath("second.jpg"), png.data(), 0, png.size()));
    // In a PNG, 8 bytes of signature, 8 of chunk header and 8 for the size come before the bit
    // depth at 24 and the colour type at 25.
    EXPECT_EQ(png.substr(24, 2), "\x08\x02") << "8 bits, without alpha, whatever the name says";
    const std::unique_ptr<ImageDecoder> decoder =
        ImageDecoder::Open({reinterpret_cast<const uint8_t*>(png.data()), png.size()});
    ASSERT_TRUE(decoder);
    Image image(kWidth, kHeight, kFormatRGBA8_UNorm);
    ASSERT_TRUE(decoder->GetWidth() == kWidth && decoder->GetHeight() == kHeight && decoder->Decode(image));
    EXPECT_THAT(std::vector(image.GetPixels(), image.GetPixels() + 4), ElementsAre(255, 51, 0, 255));

    // The disk is full: the old picture stays.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Ten bytes don't even hold the PNG header, so the write fails, and with the signal ignored it
    // does so without ending the process. The hard limit stays as it was, or the soft one couldn't
    // be raised again.
    const rlimit full = {10, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    files.Request(GetPath("second.jpg"), 1, 1);
    files.Update();
    files.Wait();
    // After Wait(), since the writer could otherwise still finish under the old limit.
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(GetFileLength(GetPath("second.jpg")), png.size());
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Failed to store screen shot ("));

    files.Request(GetPath("missing/third.png"), 1, 1);
    files.Update();
    files.Wait();
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Failed to store screen shot ("));
    // The failed request is used up, so this call does nothing.
    files.Update();
    EXPECT_EQ(log.GetText(), "") << "nobody has asked";
}

TEST_F(ScreenCaptureTest, ScriptsTakePictures)
{
    GetPlayerSettings().m_ActiveColorSpace = kLinearColorSpace;
    RunScript("Game.ScreenCaptureCalls", "CheckCaptures");
    EXPECT_THAT(log.GetText(), testing::HasSubstr("The RenderTexture passed in argument is null."));
    // A script's request for a file is met by Update(), and Wait() lets the file be complete
    // before the check.
    ScreenshotFiles::Get().Update();
    ScreenshotFiles::Get().Wait();
    EXPECT_TRUE(IsFileCreated("screen.jpg"));
}
