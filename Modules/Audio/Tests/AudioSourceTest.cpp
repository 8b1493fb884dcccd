#include "Modules/Audio/Source/AudioSource.h"

#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Tests/Support/GameData/Scene.h"

#include <numbers>

namespace
{
struct AudioSourceTest : testing::Test, AudioSystem
{
};
} // namespace

TEST_F(AudioSourceTest, PlaysStoredClipOfScene)
{
    const std::string tone = WriteWAV(MakeTone(440, kRate));
    folder.Write("level0.resource", "somebody else's" + tone);
    GameData::SerializedFile scene;
    const GameData::ObjectRef clip =
        scene.Add(GameData::AudioClip("Tone", {.source = "level0.resource", .size = tone.size(), .offset = 15}));
    GameData::AddBehaviour(scene, GameData::AddGameObject(scene, "Box"), GameData::AudioSource(clip));
    GameData::AddBehaviour(scene, GameData::AddGameObject(scene, "Ears"), GameData::AudioListener());
    folder.Write("level0", scene.Bytes());
    ASSERT_TRUE(LoadScene("level0"));

    const std::vector<float> mix = PlayFrames(110);
    const auto [left, right] = MeasureStereo(mix, 440);
    constexpr float kHeard =
        0.5f * std::numbers::sqrt2_v<float> / 2 * 100 / 110; // one loudspeaker of two, and then silence
    EXPECT_NEAR(left, kHeard, 0.001f);
    EXPECT_NEAR(right, kHeard, 0.001f);
    EXPECT_FALSE(FindGameObject("Box").GetComponent<AudioSource>()->IsPlaying());
    EXPECT_EQ(log.GetText(), "");
}
