#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Tests/Support/GameData/Lighting.h"
#include "Tests/Support/StoredObjects.h"

struct LightCallsTest : testing::Test, CameraSystem
{
};

TEST_F(LightCallsTest, ScriptsSwitchLightsOnAndOff)
{
    RunScript("Game.LightCalls", "CheckLights");
    EXPECT_EQ(GetLightManager().GetRealtimeLights().size(), 1U) << "an area light is one of them again";
    EXPECT_EQ(log.GetText(), "Shadow strength 1.500000 was clamped to 0..1 range.\n");
}

TEST_F(LightCallsTest, ScriptsDecideAboutTheWeather)
{
    RunScript("Game.LightCalls", "CheckRenderSettings");
}

TEST_F(LightCallsTest, ScriptsChangeBakedLight)
{
    GetSceneManager().CreateStartupScene();
    GameData::StoredObject stored = GameData::LightProbes({{1, 2, 3}});
    stored["m_Data"]["m_ProbeSets"].Append()["m_Size"] = 1;
    stored["m_BakedCoefficients"].Append();
    LightProbes& probes = *MakeObject<LightProbes>();
    ReadStored(probes, stored);
    GetLightmapSettings().SetLightProbes(&probes);
    GetLightmapSettings().SetLightmaps({{.m_DirLightmap = MakeObject<Texture2D>()}});
    RunScript("Game.LightCalls", "CheckBakedLight");
    EXPECT_EQ(log.GetText(), "Trying to set 3 coefficients, but number of probes is 1.\n");
}

TEST_F(LightCallsTest, ScriptsAskForReflections)
{
    RunScript("Game.LightCalls", "CheckReflectionProbes");
    EXPECT_EQ(log.GetText(), "Attempting to update a disabled Reflection Probe. Action will be ignored.\n");
}

TEST_F(LightCallsTest, ScriptsMakeEffectsOfLight)
{
    RunScript("Game.LightCalls", "CheckEffects");
}

TEST_F(LightCallsTest, ScriptsSteerLightThatBounces)
{
    LightingSettings::PostInitializeClass();
    GetSceneManager().CreateStartupScene();
    RunScript("Game.LightCalls", "CheckNoGI");
    EXPECT_EQ(log.GetText(),
              "Unable to set Indirect Scale. Please set up a new Lighting Settings asset in the Lighting Settings "
              "Window. \nDynamicGI.materialUpdateTimeSlice needs to be non-negative, was set to -3, clamped to 0.\n");
}
