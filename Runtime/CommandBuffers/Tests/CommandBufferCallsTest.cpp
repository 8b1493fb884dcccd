/*
 * Scripts attach a command buffer to the camera of a small scene and take it off again, and a
 * pixel of the window tells after each frame whether the buffer ran.
 */
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

namespace
{
struct CommandBufferCallsTest : testing::Test, RenderingSystem, TestScripts
{
};
} // namespace

TEST_F(CommandBufferCallsTest, ScriptsRecordAndAttachThem)
{
    AddEngineShader("BlitCopy");
    GameData::SerializedFile scene;
    AddBehaviour(scene, AddGameObject(scene, "Eye"), GameData::Camera());
    LoadScene(scene);
    RunScript("Game.CommandBufferCalls", "CheckBuffer");

    const OffscreenDevice::Pixel kBlue = {0, 0, 255, 255};
    RunScript("Game.CommandBufferCalls", "Attach");
    RenderFrame();
    EXPECT_EQ(window.GetPixel(32, 32), kBlue);
    RunScript("Game.CommandBufferCalls", "Detach");
    RenderFrame();
    EXPECT_NE(window.GetPixel(32, 32), kBlue);

    RunScript("Game.CommandBufferCalls", "ReadBack");
    // The whole log is compared, so messages left by the earlier scripts would fail here too.
    EXPECT_EQ(log.TakeText(), "AsyncGPUReadback - Texture is NULL\n");
}
