#include "Tests/Support/GameBundle.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/Sound.h"
#include "Tests/Support/SoundFiles.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>

/// A whole game, whose device writes what it gets into a file: first a tone on the left, then one on the right.
TEST(GameSoundTest, TheDeviceGetsWhatSourcesPlay)
{
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef script = game.data.AddScript("Musician", "Game");
    constexpr size_t kHalf = 12000;
    TestSamples tones = MakeTone(440, 2 * kHalf, 2);
    for (size_t frame = 0; frame < 2 * kHalf; ++frame)
        tones.samples[2 * frame + (frame < kHalf ? 1 : 0)] = 0;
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
    const std::string output = game.folder / "output.raw";
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", output.c_str(), 1);
    const int exitCode = game.Play("", [&](const std::filesystem::path& data)
                                   { std::ofstream(data / "tones.resource", std::ios::binary) << file; });
    unsetenv("SDL_AUDIODRIVER");
    unsetenv("SDL_DISKAUDIOFILE");
    ASSERT_EQ(exitCode, 7) << game.output;

    std::ifstream stream(output, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(stream), {}};
    std::vector<float> heard(bytes.size() / sizeof(float));
    std::memcpy(heard.data(), bytes.data(), heard.size() * sizeof(float));
    const auto isHeard = [](float sample) { return sample != 0; };
    const auto first = std::ranges::find_if(heard, isHeard);
    ASSERT_GT(heard.end() - first, 4 * int(kHalf) - 4);
    for (const int side : {0, 1})
    {
        const auto begin = first + side * 2 * int(kHalf) + 4;
        const std::vector<float> half(begin, begin + 2 * int(kHalf) - 8);
        EXPECT_NEAR(MeasureTone(half, 2, side, 440, 48000), 0.5F, 0.005F);
        EXPECT_EQ(MeasureTone(half, 2, 1 - side, 440, 48000), 0);
    }
}
