#include "Modules/UI/Tests/CanvasScene.h"

#include <cstdlib>
#include <string>

namespace
{
/// Jobs draw a frame while the next one begins.
struct CanvasJobsTest : testing::Test, OffscreenMetal
{
    CanvasJobsTest() { setenv("OFFSCREEN_THREADS", std::to_string(kGfxThreadingModeNativeJobs).c_str(), true); }
    ~CanvasJobsTest() override { unsetenv("OFFSCREEN_THREADS"); }
};

TEST_F(CanvasJobsTest, DrawACanvasThatHasGone)
{
    CanvasScene scene;
    Camera& camera = *CanvasScene::Make("camera", {"Transform", "Camera"}).GetComponent<Camera>();
    camera.GetGameObject().GetTransform()->SetPosition({0, 0, -10});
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
} // namespace
