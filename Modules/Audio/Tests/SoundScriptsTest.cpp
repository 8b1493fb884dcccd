/*
 * Runs script methods and script components against the sound system and checks what they log and
 * what can be heard. Scripts set up game objects such as "organ" and "stream", which the tests
 * then look up by name to go on from native code. Taking the log's text empties it, so each check
 * sees only what came since the last one. After the sound system is configured or reset, the
 * renderer has to be started again before anything is played.
 */
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"

#include <thread>

namespace
{
struct SoundScriptsTest : testing::Test, AudioSystem
{
    /// Streams are made ahead, while time passes.
    std::vector<float> PlayWhenReady()
    {
        // Ten frames with 10 ms between them give other threads about 100 ms of real time; the
        // returned ten frames come after that.
        for (int i = 0; i < 10; ++i)
        {
            PlayFrames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return PlayFrames(10);
    }
};
} // namespace

TEST_F(SoundScriptsTest, ClipsAndSourcesSayWhatIsWrong)
{
    RunScript("Game.SoundCalls", "CheckClips");
    EXPECT_EQ(log.TakeText(), "Cannot create an AudioClip with a sample frequency less than 1000 Hz (input: 500); "
                              "frequency capped to 1000 Hz\n");
    RunScript("Game.SoundCalls", "CheckSources");
    EXPECT_EQ(
        log.TakeText(),
        "Attempt to set pitch to NaN value from script ignored!\n"
        "PlayOneShot has no clip to play.\n"
        "AudioSource.GetSpectrumData failed; Length of sample buffer must be a power of two between 64 and 8192.\n"
        "AudioSource.GetOutputData failed; Length of sample buffer must be smaller than or equal to 16384.\n");
}

TEST_F(SoundScriptsTest, ScriptsMakeSamples)
{
    RunScript("Game.SoundCalls", "PlayMadeTone");
    EXPECT_NEAR(MeasureStereo(PlayWhenReady(), 1000).first, 0.3535F, 0.002F);
    DestroyObjectHighLevel(FindGameObject("organ").GetComponent<AudioSource>()->GetClip()); // while it plays
    PlayFrames(50); // as far as it had been made

    RunScript("Game.SoundCalls", "PlayFilter");
    // Left and right alternate in the mix, so index 960 is the left sample of frame 480 and 962
    // that of frame 481: the sound has to drop to zero within one frame.
    const std::vector<float> mix = PlayFrames(5);
    EXPECT_NEAR(mix[960], 0.25F, 0.001F);
    EXPECT_EQ(mix[962], 0);
}

TEST_F(SoundScriptsTest, SourcesPlaySampleProviders)
{
    RunScript("Game.SoundCalls", "CheckSampleProviders");
    EXPECT_EQ(log.TakeText(), "AudioSampleProvider buffer overflow. 10 sample frames discarded.\n"
                              "AudioSampleProviderChannel could not initialize source with 9 channels.  The maximum "
                              "supported number of channels is 8.\n");
    AudioSource& source = *FindGameObject("stream").GetComponent<AudioSource>();
    EXPECT_TRUE(source.IsPlaying());
    // Setting the configuration it already has still restarts the output. The source must then go
    // on with its provider without being told to play again.
    EXPECT_TRUE(GetAudioManager().SetConfiguration(GetAudioManager().GetConfiguration())) << "all begins anew";
    GetAudioManager().GetRenderer().Start();
    PlayFrames(5);
    EXPECT_NEAR(MeasureStereo(PlayFrames(50), 1000).first, 0.3535F, 0.002F);
    RunScript("Game.SoundCalls", "StopSampleProvider");
    EXPECT_FALSE(source.IsPlaying());
    PlayFrames(1); // it fades
    EXPECT_EQ(MeasureStereo(PlayFrames(10), 1000).first, 0);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(SoundScriptsTest, ScriptsFilterWhatIsPlayed)
{
    AudioSource& source = AddSource();
    // The script filter halves a tone of 1000 Hz, so 0.3535 becomes about 0.177 while the script
    // is enabled, and is whole again once it is disabled or destroyed.
    source.GetGameObject().AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Comb"));
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.Play();
    const auto measure = [&] { return MeasureStereo(PlayFrames(10), 1000).first; };
    EXPECT_NEAR(measure(), 0.3535F / 2, 0.001F);

    auto& script = *source.GetGameObject().GetComponent<MonoBehaviour>();
    script.SetEnabled(false);
    EXPECT_NEAR(measure(), 0.3535F, 0.001F);
    script.SetEnabled(true);
    EXPECT_NEAR(measure(), 0.3535F / 2, 0.001F);
    DestroyObjectHighLevel(&script);
    EXPECT_NEAR(measure(), 0.3535F, 0.001F);
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(SoundScriptsTest, ScriptsFilterLongerBlocksOnceTheyAreSet)
{
    AudioSource& source = AddSource();
    source.GetGameObject().AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Comb"));
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.Play();
    // Lets the filter run once with the short block, before the block grows tenfold.
    PlayFrames(1);

    AudioConfiguration configuration = manager.GetConfiguration();
    configuration.dspBufferSize = 10 * int32_t(kBlock);
    manager.SetConfiguration(configuration);
    manager.GetRenderer().Start();
    source.Play();
    manager.Update();
    // One long block is rendered directly into this buffer. Its size counts floats, two for each
    // frame, and so does the length given to Render.
    std::vector<float> mix(size_t(configuration.dspBufferSize) * 2);
    manager.GetRenderer().Render(mix.data(), uint32_t(mix.size()));
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, 0.3535F / 2, 0.001F);
}

TEST_F(SoundScriptsTest, AHandlerMayConfigureTheSoundAnew)
{
    RunScript("Game.SoundCalls", "ListenToSettings");
    manager.GetRenderer().Stop();
    manager.ResetSoundSystem();
    ScriptingObjectPtr count = RunScript("Game.SoundCalls", "CountRestarts");
    // Only one reset is made here, yet two are counted: the second comes from within the handler,
    // which is what the warning below is about.
    EXPECT_EQ(GetScriptingObjectData<int32_t>(count), 2);
    EXPECT_TRUE(log.TakeText().starts_with("It appears that OnAudioConfigurationChanged is being called recursively"));
}
