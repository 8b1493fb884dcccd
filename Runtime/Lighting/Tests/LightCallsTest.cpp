#include "GameData/Lighting.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Player/PlayerSceneManager.h"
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

static LightProbes& MakeProbe(float x)
{
    GameData::StoredObject stored = GameData::LightProbes({{x, 2, 3}});
    GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
    set["m_Hash"]["bytes[0]"] = int(x);
    set["m_Size"] = 1;
    stored["m_BakedCoefficients"].Append();
    LightProbes& probes = *MakeObject<LightProbes>();
    ReadStored(probes, stored);
    return probes;
}

TEST_F(LightCallsTest, ScriptsChangeBakedLight)
{
    GetSceneManager().CreateStartupScene();
    LightProbes& probes = MakeProbe(1);
    GetLightmapSettings().SetLightProbes(&probes);
    GetLightmapSettings().SetLightmaps({{.m_DirLightmap = MakeObject<Texture2D>()}});
    RunScript("Game.LightCalls", "CheckBakedLight");
    EXPECT_EQ(log.GetText(), "Trying to set 3 coefficients, but number of probes is 1.\n");
}

TEST_F(LightCallsTest, ScriptsChangeTheLightOfSeveralScenes)
{
    GetSceneManager().CreateStartupScene();
    LightProbes &hall = MakeProbe(1), &cellar = MakeProbe(2);
    GetCurrentLightProbes().AddLightProbes(hall);
    GetCurrentLightProbes().AddLightProbes(cellar);
    TetrahedralizeCurrentLightProbes(false);
    GetLightmapSettings().SetLightProbes(&cellar);
    RunScript("Game.LightCalls", "NumberProbes");
    EXPECT_EQ(GetCurrentLightProbes().GetSharedData().coefficients[0].sh[0], 1);
    ASSERT_EQ(cellar.GetBakedCoefficients().size(), 1) << "and not those of the hall";
    EXPECT_EQ(cellar.GetBakedCoefficients()[0].sh[0], 2);
    GetCurrentLightProbes().Clear();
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
