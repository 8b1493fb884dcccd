/*
 * Checks the effects inside mixer groups, both in a loaded scene and, for the fader, by calling
 * its process function directly. The scene tests first describe a mixer in memory, then load it
 * with two sources whose pitches tell the groups apart: 1000 Hz goes into the music group and 3000
 * Hz into the voices. After that they change exposed values by name and measure one pitch. Levels
 * are in decibels, where 0 leaves a sound as it is, -20 is a tenth and -80 counts as silence.
 */
#include "Modules/Audio/MixerRuntime/AudioMixerEffects.h"

#include "Modules/Audio/Effects/AudioPluginEffect.h"
#include "Modules/Audio/Tests/MixerSystem.h"
#include "Runtime/Modules/AudioModuleInterface.h"

#include <algorithm>
#include <cmath>
#include <thread>

namespace
{
// The types as numbers, as they stand in a stored mixer. The negative ones belong to the mixer
// itself: ducking, receiving, sending and the fader's place in the chain.
constexpr int32_t kDuck = -5, kReceive = -4, kSend = -3, kEmbeddedFader = -2, kLowPass = 3, kEcho = 6, kDistortion = 8;

struct AudioMixerEffectsTest : testing::Test, MixerSystem
{
    // Members are set up in the order of their declaration, music before voices, and after the
    // bases, so the mixer exists by then.
    AudioMixerEffectsTest() : music(mixer.AddGroup("Music")), voices(mixer.AddGroup("Voices")) {}

    // Call it last in the preparation: the mixer is put into the scene and loaded as it is now, so
    // groups, values and effects must be complete.
    void LoadWithSources()
    {
        mixer.AddTo(scene);
        StoreSource("Radio", 1000, mixer.groups[music].object);
        StoreSource("Bird", 3000, mixer.groups[voices].object);
        Load();
    }

    /// A value that the test may set by this name.
    uint32_t Expose(const std::string& name, float value) { return mixer.exposed[name] = mixer.AddValue({value}); }

    // Half a second passes before measuring, so that neither the old value nor the transition is
    // in the result.
    float MeasureWith(const char* parameter, float value, float hertz)
    {
        EXPECT_TRUE(FindMixer().SetFloat(parameter, value));
        PlayFrames(50);
        return Measure(hertz);
    }

    const uint32_t music, voices;
};

/// A block of constant samples in two channels goes through it; returns the last one.
template <size_t kFrames>
float Process(const AudioEffectDefinition& effect, AudioEffectState& state, const float (&frames)[kFrames])
{
    // Samples of the two channels alternate, so i / 2 gives both channels the same frame: samples
    // 0 and 1 take frame 0. The value returned belongs to the second channel.
    float input[2 * kFrames], output[2 * kFrames];
    for (size_t i = 0; i < 2 * kFrames; ++i)
        input[i] = frames[i / 2];
    effect.process(&state, input, output, kFrames, 2, 2);
    return output[2 * kFrames - 1];
}
} // namespace

TEST_F(AudioMixerEffectsTest, EffectsChangeTheirGroup)
{
    const uint32_t wet = Expose("Wet", 0);
    // The distortion would change the voices if it ran, so their plain level shows that bypass
    // works.
    mixer.effects = {{.type = kLowPass,
                      .group = music,
                      .wetMixLevel = wet,
                      .parameters = {Expose("Cutoff", 22000), mixer.AddValue({1})}},
                     {.type = kDistortion, .group = voices, .parameters = {mixer.AddValue({0.9F})}, .bypass = true}};
    LoadWithSources();
    EXPECT_NEAR(Measure(1000), kTone, 0.02F);
    EXPECT_NEAR(Measure(3000), kTone, 0.001F) << "bypassed";
    const float filtered = MeasureWith("Cutoff", 100, 1000);
    EXPECT_LT(filtered, 0.1F * kTone);
    // -6.0206 dB is a factor of 0.5. Half of the filtered tone, which is nearly nothing, and half
    // of the untouched one give about half the level.
    EXPECT_NEAR(MeasureWith("Wet", -6.0206F, 1000), kTone / 2, 0.05F) << "half of it is as it was";
    // The cutoff is still 100 Hz. At -80 dB none of the filtered sound is left and the untouched
    // one is whole again.
    EXPECT_NEAR(MeasureWith("Wet", -80, 1000), kTone, 0.001F);
    EXPECT_EQ(log.GetText(), "");
}

/// The mixer rests only when the last one is over.
TEST_F(AudioMixerEffectsTest, EchoesComeLongAfterTheirSound)
{
    mixer.effects = {{.type = kEcho, .group = music, .parameters = {mixer.AddValue({1500}), mixer.AddValue({0.5F})}}};
    LoadWithSources();
    // Both sources stop, and seven seconds let the radio's own echoes fade. The new sound has a
    // pitch of its own, 2000 Hz, so leftovers wouldn't count either.
    for (const char* name : {"Radio", "Bird"})
        FindSource(name).Stop();
    PlayFrames(700);
    FindSource("Radio").PlayOneShot(MakeClip(2000, 4800), 1);
    std::string heard;
    for (int i = 0; i < 35; ++i) // 100 ms each
        heard += MeasureStereo(PlayFrames(10), 2000).first > 0.1F ? '!' : '.';
    // One character is 100 ms, so marks at 0, 15 and 30 are the sound and its echoes after 1.5 and
    // 3 seconds.
    EXPECT_EQ(heard, "!..............!..............!....");
}

TEST_F(AudioMixerEffectsTest, SendsReachOtherGroups)
{
    // The voices' volume is 0, but they are sent on before that.
    mixer.values[StoredMixer::Volume(voices)] = {-80};
    // A send target is an index into this list: 0 is the receiver, while 1 is a send and can't
    // take anything in. Such sends must leave the music as it is.
    mixer.effects = {{.type = kReceive, .group = music},
                     {.type = kSend, .group = voices, .sendTarget = 0, .wetMixLevel = Expose("Send", 0)},
                     {.type = kSend, .group = music, .sendTarget = 1},                // leads to no receiver
                     {.type = kSend, .group = music, .wetMixLevel = Expose("No", 0)}, // nor does this
                     {.type = kLowPass, .group = music, .parameters = {mixer.AddValue({22000}), mixer.AddValue({1})}}};
    LoadWithSources();
    // The voices are silent in their own group, so this full level has come through the send into
    // the music.
    EXPECT_NEAR(Measure(3000), kTone, 0.001F);
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
    // An infinite level puts values that aren't finite into the low pass behind the receiver. A
    // filter remembers earlier samples, so without a remedy they would spoil everything after. The
    // next line expects an exact tenth again.
    MeasureWith("Send", INFINITY, 3000); // the filter doesn't keep it
    EXPECT_NEAR(MeasureWith("Send", -20, 3000), kTone / 10, 0.002F);
    EXPECT_NEAR(MeasureWith("Send", -80, 3000), 0, 0.0001F);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioMixerEffectsTest, LoudGroupsMakeOthersQuiet)
{
    // The send delivers the voices to the ducking effect, which measures them and turns down the
    // music accordingly.
    mixer.effects = {
        {.type = kDuck,
         .group = music,
         .parameters = {mixer.AddValue({-40}), Expose("Ratio", 2), mixer.AddValue({0.01F}), mixer.AddValue({0.01F}),
                        mixer.AddValue({0}), mixer.AddValue({0}), mixer.AddValue({1})}},
        {.type = kSend, .group = voices, .sendTarget = 0, .wetMixLevel = Expose("Send", 0)}};
    LoadWithSources();
    EXPECT_NEAR(MeasureWith("Send", -80, 1000), kTone, 0.001F);
    // The peaks are 9 dB below full level: half of the 31 dB above the threshold go.
    const float ducked = MeasureWith("Send", 0, 1000);
    // 31 dB at a ratio of 2 lose 15.5 dB, which lies between the two limits.
    EXPECT_GT(ducked, kTone * Decibels(-16.5F));
    EXPECT_LT(ducked, kTone * Decibels(-13));
    // One can't divide by a ratio of 0, so the result needs only to be finite. Going back to 2
    // must then give the earlier level, which shows that no bad value stayed behind.
    EXPECT_TRUE(std::isfinite(MeasureWith("Ratio", 0, 1000)));
    EXPECT_NEAR(MeasureWith("Ratio", 2, 1000), ducked, 0.001F) << "it finds back";
}

TEST_F(AudioMixerEffectsTest, FadersMayStandBeforeEffects)
{
    // What the group sends is already as quiet as the group.
    mixer.values[StoredMixer::Volume(voices)] = {-20};
    // The fader's place in the list decides: standing before the send, it makes the voices quiet
    // first. Without it the send would take them at full level.
    mixer.effects = {{.type = kEmbeddedFader, .group = voices},
                     {.type = kReceive, .group = music},
                     {.type = kSend, .group = voices, .sendTarget = 1, .wetMixLevel = Expose("Send", 0)}};
    LoadWithSources();
    // -20 dB is a tenth. One tenth comes from the voices themselves and another through the music,
    // which makes a fifth.
    EXPECT_NEAR(Measure(3000), kTone / 5, 0.001F); // from both
}

TEST_F(AudioMixerEffectsTest, MissingEffectsAreReported)
{
    mixer.plugins = {"Crusher"};
    // None of the three effects can be made, each for a reason of its own. The music must still
    // pass through its group at full level.
    mixer.effects = {{.type = 1000, .group = music}, {.type = 1001, .group = music}, {.type = 999, .group = voices}};
    LoadWithSources();
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
    const std::string text = log.TakeText();
    EXPECT_NE(text.find("Audio effect Crusher could not be found."), std::string::npos);
    EXPECT_NE(text.find("Could not initialise internal audio effect"), std::string::npos);
    EXPECT_NE(text.find("DSP effect of type 999 failed"), std::string::npos);
}

/// The device mixes on a thread of its own meanwhile.
TEST_F(AudioMixerEffectsTest, MixersChangeWhileTheyPlay)
{
    mixer.exposed["Volume"] = StoredMixer::Volume(voices);
    mixer.effects = {{.type = kDuck, .group = music, .parameters = {mixer.AddValue({-40}), Expose("Ratio", 2)}},
                     {.type = kEmbeddedFader, .group = voices},
                     {.type = kSend, .group = voices, .sendTarget = 0, .wetMixLevel = Expose("Send", 0)},
                     {.type = kLowPass, .group = music, .wetMixLevel = Expose("Wet", 0)}};
    LoadWithSources();
    // From here until Start the test no longer takes the mix itself, so the changes below meet a
    // mixer in use.
    manager.GetRenderer().Stop();
    AudioMixer& loaded = FindMixer();
    for (int i = 0; i < 200; ++i)
    {
        // The value runs through -100, -80 and so on up to 20, then starts again. The ratio gets
        // it too, and with it zero and negative numbers.
        for (const char* name : {"Volume", "Ratio", "Send", "Wet"})
            loaded.SetFloat(name, float(i % 7 * 20 - 100));
        // This happens four times, the last in the final turn, so the update after it has to build
        // the mixer again before measuring.
        if (i % 50 == 49)
            loaded.ReleaseRuntime(); // and begins anew
        GetAudioModuleInterface()->Update();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    manager.GetRenderer().Start();
    // Clearing gives the stored values back to the mixer, whatever was set last.
    for (const char* name : {"Volume", "Ratio", "Send", "Wet"})
        loaded.ClearFloat(name);
    EXPECT_NEAR(Measure(3000), kTone, 0.01F);
    EXPECT_EQ(log.GetText(), "");
}

// --- Faders alone ---

TEST(AudioMixerFaderTest, GainsChangeWithinABlock)
{
    AudioMixerFader fader;
    AudioEffectState state;
    // The process function finds its fader through this pointer, so no engine is needed. The fader
    // must outlive the calls.
    state.effectData = &fader;
    fader.flags = AudioMixerFader::kHasVolume;
    const AudioEffectDefinition effect = GetVUFaderDefinition();
    // The gain moves in equal steps from the old value and reaches the target with the next block:
    // from 0 to 0.5 over four frames it is 0, 0.125, 0.25, 0.375. Differences as small as 0.0004
    // or 0.0005 are applied at once; a ramp would end at 0.5003 in the fourth case.
    const struct
    {
        float before, target;
        float last;         // of four frames
    } cases[] = {{0, 1, 1}, // the sound begins, and then goes on
                 {0, 0.5F, 0.375F},
                 {1, 0.5F, 0.625F},
                 {0.5F, 0.5004F, 0.5004F},
                 {0.9995F, 1, 1}};
    for (const auto& [before, target, last] : cases)
    {
        fader.currentGain = before;
        fader.targetGain = target;
        EXPECT_FLOAT_EQ(Process(effect, state, {1, 1, 1, 1}), last) << before << " to " << target;
        // The next block starts from here, so the gain must land exactly on the target.
        EXPECT_FLOAT_EQ(fader.currentGain, target);
    }
    fader.currentGain = 0.25F;
    // An empty block has no buffers and no length to divide by. The gain must stay at 0.25 and not
    // jump to the target, which is still 1.
    effect.process(&state, nullptr, nullptr, 0, 2, 2);
    EXPECT_EQ(fader.currentGain, 0.25F);
}

TEST(AudioMixerFaderTest, MetersFollowTheSound)
{
    AudioMixerFader fader;
    AudioEffectState state;
    state.effectData = &fader;
    fader.flags = AudioMixerFader::kMeters | AudioMixerFader::kMonitorsSilence;
    // At 1000 samples a second one frame lasts a millisecond, so the frame counts below read as
    // times.
    fader.SetMeteringCoefficients(1000);
    fader.suspendCountdown = 1500;
    const AudioEffectDefinition effect = GetVUFaderDefinition();
    // Plays blocks of ten frames, so the number of frames should be a multiple of ten; a remainder
    // is dropped.
    const auto play = [&](float level, int frames)
    {
        for (int i = 0; i < frames / 10; ++i)
            Process(effect, state, {level, level, level, level, level, level, level, level, level, level});
    };
    play(0.5F, 1000);
    EXPECT_FLOAT_EQ(fader.maxPeak, 0.5F);
    // The level is a mean of squares without the root: 0.5 * 0.5 is 0.25. The suspend level is
    // kept the same way.
    EXPECT_NEAR(fader.maxRms, 0.25F, 0.001F);
    EXPECT_NEAR(fader.suspendLevel, 0.25F, 0.001F);
    // It counts frames down even while there is sound: 1500 less 1000.
    EXPECT_EQ(fader.suspendCountdown, 500);
    play(0, 900);
    EXPECT_FLOAT_EQ(fader.maxPeakHold, 0.5F) << "for two seconds";
    play(0, 800);
    EXPECT_NEAR(fader.maxPeak, 0.05F, 0.01F) << "90 percent fall in 1.7 seconds";
    EXPECT_LT(fader.maxRms, 0.00001F);
    // 500 were left and 1700 silent frames have passed, so the count stops at 0 and doesn't go
    // below.
    EXPECT_EQ(fader.suspendCountdown, 0);
    // This is about 0.22. The held peak begins to fall later and is still far above the peak
    // itself, which is near 0.05.
    EXPECT_NEAR(fader.maxPeakHold, 0.5F * std::pow(10.0F, -0.35F), 0.02F);
}
