#include "Runtime/Camera/Tests/CameraSystem.h"

struct RenderTextureCallsTest : testing::Test, CameraSystem
{
};

TEST_F(RenderTextureCallsTest, ScriptsDrawIntoTextures)
{
    GetGraphicsCaps().m_MaxRenderTextureSize = 4096;
    RunScript("Game.RenderTextureCalls", "CheckRenderTextures");
    RunScript("Game.RenderTextureCalls", "CheckCustomRenderTextures");
    RunScript("Game.RenderTextureCalls", "CheckFences");
}
