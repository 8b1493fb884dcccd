#include "Runtime/Camera/Tests/CameraSystem.h"

struct LightCallsTest : testing::Test, CameraSystem
{
};

TEST_F(LightCallsTest, ScriptsSwitchLightsOnAndOff)
{
    RunScript("Game.LightCalls", "CheckLights");
    EXPECT_EQ(log.GetText(), "Shadow strength 1.500000 was clamped to 0..1 range.\n");
}

TEST_F(LightCallsTest, ScriptsDecideAboutTheWeather)
{
    RunScript("Game.LightCalls", "CheckRenderSettings");
}
