/*
 * Loads a native plug-in and tests its three kinds of effect through the engine: a spatializer, an
 * ambisonic decoder and a mixer effect. The fixture names the first two in the audio settings and
 * loads the library before a test begins; mixers name theirs in their own list of plug-ins. The
 * plug-in's effects are so simple that the expected levels can be worked out by hand, and each
 * test ends by checking that nothing was logged.
 */
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Tests/MixerSystem.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "TestFolders.h"

#include <filesystem>
#include <numeric>

namespace
{
GameData::StoredObject MakePluginSettings()
{
    GameData::StoredObject settings = AudioSystem::MakeSettings();
    // These must be the names that the plug-in gives its effects, or the engine can't match them.
    settings["m_SpatializerPlugin"] = "Sides";
    settings["m_AmbisonicDecoderPlugin"] = "First";
    return settings;
}

struct PluginEffectsTest : testing::Test, MixerSystem
{
    PluginEffectsTest() : MixerSystem(MakePluginSettings())
    {
        const std::filesystem::path plugins = folder / "Contents/PlugIns";
        std::filesystem::create_directories(plugins);
        std::filesystem::create_symlink(TEST_BUILD_FOLDER "/AudioTest/libEffects.dylib", plugins / "libEffects.dylib");
        // The plug-in is looked up from the working directory, so the test's folder takes that
        // place during the load. Afterwards the old one returns, for the sake of all other tests
        // in the process.
        const std::filesystem::path before = std::filesystem::current_path();
        std::filesystem::current_path(folder.GetPath());
        FindAndLoadPlugin("Effects");
        std::filesystem::current_path(before);
    }
};
} // namespace

TEST_F(PluginEffectsTest, SpatializersPlaceTheSound)
{
    EXPECT_EQ(manager.GetSpatializerPluginName(), "Sides");
    AudioSource& source = AddSource({"Transform", "AudioSource", "AudioLowPassFilter"});
    source.GetTransform().SetPosition(Vector3f(-2, 0, 0));
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.SetSpatialBlend(1);
    source.SetSpatialize(true);
    EXPECT_TRUE(source.SetSpatializerFloat(0, 2));
    float gain = 0;
    EXPECT_TRUE(source.GetSpatializerFloat(0, gain));
    EXPECT_EQ(gain, 2);
    // The effect has a single parameter, so index 1 is refused.
    EXPECT_FALSE(source.SetSpatializerFloat(1, 2));
    source.Play();

    // Both loudspeakers' sound goes to one, at half the level for the distance, and twice as loud as asked for.
    const float expected = 0.3535F * 2;
    // The place in the chain, before or after the low-pass filter, must make no difference to the
    // side or the level.
    for (const bool postEffects : {false, true})
    {
        source.SetSpatializePostEffects(postEffects);
        PlayFrames(5);
        const auto [left, right] = MeasureStereo(PlayFrames(10), 1000);
        EXPECT_NEAR(left, expected, 0.05F) << postEffects;
        EXPECT_EQ(right, 0);
    }
    // The source at -2 is now 2 to the right of the listener at -4. The distance is as before, so
    // the level only changes sides.
    listener.GetTransform().SetPosition(Vector3f(-4, 0, 0));
    PlayFrames(5);
    const auto [left, right] = MeasureStereo(PlayFrames(10), 1000);
    EXPECT_NEAR(right, expected, 0.05F);
    EXPECT_EQ(left, 0);
    // Both move on. The mix doesn't wait for the next update, in which the listener follows.
    source.GetTransform().SetPosition(Vector3f(-12, 0, 0));
    listener.GetTransform().SetPosition(Vector3f(-14, 0, 0));
    source.PlayOneShot(MakeClip(1000), 1);
    // One block is rendered without an update. Source and listener moved to -12 and -14, so the
    // source is still 2 to the right. Were the new source position used with the old listener at
    // -4, it would be 8 to the left and the left side would sound.
    std::vector<float> next(kBlock * 2);
    manager.GetRenderer().Render(next.data(), kBlock * 2);
    EXPECT_EQ(MeasureStereo(next, 1000).first, 0);
    source.SetSpatialize(false);
    PlayFrames(5);
    EXPECT_GT(MeasureStereo(PlayFrames(10), 1000).second, 0.2F);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(PluginEffectsTest, AmbisonicClipsHaveADecoder)
{
    const std::string file = WriteWAV(MakeTone(1000, kRate, 4));
    folder.Write("field.resource", file);
    GameData::StoredObject stored =
        GameData::AudioClip("Field", {.source = "field.resource", .size = file.size(), .channels = 4});
    // Marks the four channels as a sound field, so that the clip goes through the decoder.
    stored["m_Ambisonic"] = true;
    AudioClip& clip = *MakeObject<AudioClip>();
    ReadStored(clip, stored);
    clip.AwakeFromLoad(kAwakeDefault);
    AudioSource& source = AddSource();
    source.SetClip(&clip);
    float gain = 0;
    // There is nothing to get until a value is set, but setting works before the source plays.
    EXPECT_FALSE(source.GetAmbisonicDecoderFloat(0, gain));
    EXPECT_TRUE(source.SetAmbisonicDecoderFloat(0, 0.5F));
    EXPECT_FALSE(source.SetAmbisonicDecoderFloat(1, 0.5F));
    source.Play();
    const float half = MeasureStereo(PlayFrames(10), 1000).first;
    // Keeps the comparison below from passing with silence, as twice nothing is nothing.
    EXPECT_GT(half, 0.1F);
    EXPECT_TRUE(source.SetAmbisonicDecoderFloat(0, 1));
    EXPECT_NEAR(MeasureStereo(PlayFrames(10), 1000).first, 2 * half, 0.001F);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(PluginEffectsTest, MixersHaveTheirEffects)
{
    const uint32_t voices = mixer.AddGroup("Voices");
    const uint32_t silent = mixer.AddGroup("Silent");
    // The group's own way to the Master is all but silent, so the bird is heard only by its send.
    mixer.values[StoredMixer::Volume(voices)] = {-80};
    mixer.groups[silent].mute = true;
    mixer.plugins = {"Other", "Gather"};
    mixer.effects = {{.type = 1001, .group = 0, .parameters = {mixer.AddValue({2})}},
                     {.type = -3, .group = voices, .sendTarget = 0, .wetMixLevel = mixer.AddValue({-20})},
                     {.type = 1001, .group = silent}};
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[0].object);
    StoreSource("Bird", 3000, mixer.groups[voices].object);
    Load();
    PlayFrames(5);
    const std::vector<float> mix = PlayFrames(10);
    // Gather on the Master doubles what it gets. The radio comes straight in, at 2 * kTone; the
    // bird comes by a send of -20, a factor of 0.1, at 0.2 * kTone.
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, 2 * kTone, 0.001F);
    EXPECT_NEAR(MeasureStereo(mix, 3000).first, 0.2F * kTone, 0.001F);
    // Tones average to zero, so the mean shows only the constant 0.25 that Gather puts out in the
    // muted group, doubled by the Master.
    EXPECT_NEAR(std::accumulate(mix.begin(), mix.end(), 0.0F) / float(mix.size()), 0.5F, 0.001F)
        << "from the muted group, twice as loud";
    EXPECT_EQ(log.GetText(), "");
}
