/*
 * Builds a scene with a scripted radio and a listener, plays it as a game of its own, and then
 * measures what reached the sound device. The stereo tone is cut so that one side sounds at a
 * time, which shows swapped or mixed channels as well as a wrong level.
 */
#include "GameData/SceneComponents.h"
#include "GameData/Sound.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/SoundFiles.h"

#include <fstream>
#include <gtest/gtest.h>

/// A whole game, whose device writes what it gets into a file: first a tone on the left, then one on the right.
TEST(GameSoundTest, TheDeviceGetsWhatSourcesPlay)
{
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef script = game.data.AddScript("Musician", "Game");
    constexpr size_t kHalf = 12000;
    TestSamples tones = MakeTone(440, 2 * kHalf, 2);
    // Frames below 12000 lose their right sample (index 2 * frame + 1), the next 12000 their left
    // one.
    for (size_t frame = 0; frame < 2 * kHalf; ++frame)
        tones.samples[2 * frame + (frame < kHalf ? 1 : 0)] = 0;
    // 96000 samples are 48000 frames of two channels: half of them tone, half silence.
    tones.samples.resize(8 * kHalf); // a pause, or the end of the game cuts them off
    const std::string file = WriteWAV(tones);

    GameData::SerializedFile& scene = game.data.AddScene("Assets/Hall.quarn").objects;
    const GameData::ObjectRef clip = scene.Add(
        GameData::AudioClip("Tones", {.source = "tones.resource", .size = file.size(), .channels = 2, .length = 1}));
    const GameData::GameObjectRef radio = AddGameObject(scene, "Radio");
    AddBehaviour(scene, radio, GameData::AudioSource(clip));
    AddScriptComponent(scene, radio, script, {});
    AddBehaviour(scene, AddGameObject(scene, "Ears"), GameData::AudioListener());

    game.data.Manager("AudioManager")["m_SampleRate"] = 48000;
    const SoundDeviceRecorder device(game.folder / "output.raw");
    const int exitCode = game.Play("", [&](const std::filesystem::path& data)
                                   { std::ofstream(data / "tones.resource", std::ios::binary) << file; });
    ASSERT_EQ(exitCode, 7) << game.output;

    const std::vector<float> heard = device.ReadFromFirstSound();
    // The second half below is read up to sample 24000 + 4 + 24000 - 8 = 47996, so there must be
    // more than that.
    ASSERT_GT(heard.size(), 4 * kHalf - 4);
    for (const int side : {0, 1})
    {
        // Two frames are left out at either end of each half, where the sides change.
        const auto begin = heard.begin() + side * 2 * int(kHalf) + 4;
        const std::vector<float> half(begin, begin + 2 * int(kHalf) - 8);
        EXPECT_NEAR(MeasureTone(half, 2, side, 440, 48000), 0.5F, 0.005F);
        EXPECT_EQ(MeasureTone(half, 2, 1 - side, 440, 48000), 0);
    }
}
