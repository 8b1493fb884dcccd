#include "GameData/SceneComponents.h"
#include "GameData/Sound.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/SoundFiles.h"

#include <gtest/gtest.h>

/// A whole game whose script plays a graph, and forgets it: it is heard to the end, and there is an end.
TEST(GameGraphTest, AGameMakesItsSoundInAGraph)
{
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef script = game.data.AddScript("Organist", "Game");
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Church.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Organ"), script, {});
    AddBehaviour(scene, AddGameObject(scene, "Ears"), GameData::AudioListener());
    game.data.Manager("AudioManager")["m_SampleRate"] = 48000;

    const SoundDeviceRecorder device(game.folder / "output.raw");
    EXPECT_EQ(game.Play(), 7) << game.output;
    EXPECT_NE(game.output.find("Destroyed 1 DSPNodes"), std::string::npos) << game.output;

    std::vector<float> heard = device.ReadFromFirstSound();
    ASSERT_GT(heard.size(), 20000U);
    heard.resize(20000);
    EXPECT_NEAR(MeasureTone(heard, 2, 1, 1000, 48000), 0.25F, 0.005F);
}
