/*
 * Lets scripts and cameras act on each other: one test runs a script's own checks, the other
 * changes the current camera from a callback in the middle of rendering.
 */
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"

struct CameraCallsTest : testing::Test, CameraSystem
{
};

TEST_F(CameraCallsTest, ScriptsLookThroughCameras)
{
    // The fixture sets up no tag manager, so this test brings its own.
    TagManager& tags = *MakeObject<TagManager>();
    tags.Reset();
    SetManagerPtrInContext(kTagManager, &tags);
    RunScript("Game.CameraCalls", "CheckCameras");
}

TEST_F(CameraCallsTest, CamerasRenderOnWhenAScriptMakesAnotherOneCurrent)
{
    Add("first");
    Add("second");
    static int s_RenderedCount;
    // The static lets the callback count without a capture, but it outlives the test, so it starts
    // from 0 each time.
    s_RenderedCount = 0;
    const auto change = [](Camera&)
    {
        ++s_RenderedCount;
        RunScript("Game.CameraCalls", "ChangeCurrentCamera");
    };
    GlobalCallbacks::Get().cameraWillRender.Register(change);
    GetRenderManager().RenderCameras(0);
    GlobalCallbacks::Get().cameraWillRender.Unregister(change);
    // Both cameras are still drawn although the callback interferes before each one, and no stack
    // is left current afterwards.
    EXPECT_EQ(s_RenderedCount, 2);
    EXPECT_EQ(GetRenderManager().GetCurrentStackState(), nullptr);
}
