#include "Modules/UI/Tests/CanvasScene.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"

#include <cstdlib>
#include <string>

namespace
{
/// Jobs draw a frame while the next one begins.
struct NativeJobsTest : testing::Test, OffscreenMetal
{
    NativeJobsTest() { setenv("OFFSCREEN_THREADS", std::to_string(kGfxThreadingModeNativeJobs).c_str(), true); }
    ~NativeJobsTest() override { unsetenv("OFFSCREEN_THREADS"); }
};

TEST_F(NativeJobsTest, DrawACanvasThatHasGone)
{
    CanvasScene scene;
    Camera& camera = *CanvasScene::Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.GetTransform().SetPosition({0, 0, -10});
    for (int i = 0; i < 20; ++i)
    {
        Canvas& canvas = CanvasScene::MakeCanvas("sign");
        canvas.SetRenderMode(Canvas::kWorldSpace);
        CanvasScene::MakeImage(canvas, {0, 0}, {10, 10}, ColorRGBAf(1, 0, 0, 1));
        scene.RenderAll();
        DestroyObjectHighLevel(&canvas.GetGameObject());
        ASSERT_EQ(scene.window.GetPixel(100, 50), (OffscreenDevice::Pixel{255, 0, 0, 255}));
    }
}

TEST_F(NativeJobsTest, GrabWhatIsBehindGlass)
{
    CubeScene scene;
    scene.m_Camera.SetBackgroundColor({1, 0, 0, 1});
    scene.AddCube(Vector3f::kZero, 1, *Material::CreateMaterial(AddShaderFile("Platform/Metal/Tests/Glass.shader"), 0));
    scene.AddCube({0, 1, 2}, {0, 0, 0, 1}, -1, 2);
    scene.RenderFrame();
    const int x = scene.window.width / 2, y = scene.window.height * 3 / 8;
    EXPECT_EQ(scene.window.GetPixel(x, y - 4), (OffscreenDevice::Pixel{0, 255, 255, 255}));
    EXPECT_EQ(scene.window.GetPixel(x, y + 4), (OffscreenDevice::Pixel{255, 255, 255, 255})) << "above";
}
} // namespace
