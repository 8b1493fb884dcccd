/*
 * Checks the audio manager as a whole: its stored settings, its clock, capture of the mix frame by
 * frame, recording, a sound device that turns up late, and audio that is switched off. Three
 * fixtures differ in what is true before the AudioSystem part is built: default settings, disabled
 * settings, or no device driver. Most of the tests take the mix by hand and so don't depend on
 * real time. Recording and the late device do, and therefore poll with an upper limit.
 */
#include "Modules/Audio/AudioManager.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Player/TimeManager.h"

#include <chrono>
#include <thread>

namespace
{
struct AudioManagerTest : testing::Test, AudioSystem
{
};

// The setting has to be there when the system is built, so it goes through the constructor instead
// of being changed later.
GameData::StoredObject DisabledSettings()
{
    GameData::StoredObject settings = GameData::DefaultAudioManager();
    settings["m_DisableAudio"] = true;
    return settings;
}
struct DisabledAudioTest : testing::Test, AudioSystem
{
    DisabledAudioTest() : AudioSystem(DisabledSettings()) {}
};

// Acts through its constructor alone: SDL reads this variable when it chooses a driver, so it must
// be set before audio starts.
struct MissingDevice
{
    MissingDevice() { setenv("SDL_AUDIODRIVER", "none", 1); }
};
// Base classes are built in the order they are listed. MissingDevice must stay before AudioSystem,
// or the system would start with the usual driver.
struct LateDeviceTest : testing::Test, MissingDevice, AudioSystem
{
};
} // namespace

TEST_F(AudioManagerTest, SettingsAreStoredAndLimited)
{
    GameData::StoredObject stored = GameData::DefaultAudioManager();
    // A second manager, apart from the one that the fixture runs, so that odd settings don't reach
    // the mix.
    AudioManager& other = *MakeObject<AudioManager>();
    other.Reset();
    EXPECT_EQ(DescribeLayout(other), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(other), StoredBytes(stored));
    FillWithDistinctValues(stored);
    ReadStored(other, stored);
    EXPECT_EQ(WriteStored(other), StoredBytes(stored));

    // One bad value for each limited field. The same record is then changed to the expected
    // results and compared as a whole, which also shows that CheckConsistency leaves the other
    // fields alone.
    stored["m_Volume"] = NAN;
    stored["Rolloff Scale"] = -1;
    stored["Default Speaker Mode"] = 9;
    stored["m_SampleRate"] = 200000;
    stored["m_DSPBufferSize"] = -5;
    stored["m_VirtualVoiceCount"] = 0;
    stored["m_RealVoiceCount"] = 1000;
    stored["m_RequestedDSPBufferSize"] = 10000;
    ReadStored(other, stored);
    other.CheckConsistency();
    // NaN becomes full volume. The others go to the nearest limit: for example 200000 comes down
    // to 96000, and 0 virtual voices go up to 1.
    stored["m_Volume"] = 1;
    stored["Rolloff Scale"] = 0;
    stored["Default Speaker Mode"] = 7;
    stored["m_SampleRate"] = 96000;
    stored["m_DSPBufferSize"] = 0;
    stored["m_VirtualVoiceCount"] = 1;
    stored["m_RealVoiceCount"] = 255;
    stored["m_RequestedDSPBufferSize"] = 8192;
    EXPECT_EQ(WriteStored(other), StoredBytes(stored));
}

TEST_F(AudioManagerTest, TimeGoesOnWhateverIsConfigured)
{
    PlayFrames(100);
    // 100 frames of 10 ms have been played, so the clock must show at least one second.
    const double before = manager.GetDSPTime();
    EXPECT_GE(before, 1);
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.Play();
    PlayFrames(2);

    AudioConfiguration configuration = manager.GetConfiguration();
    EXPECT_EQ(configuration, (AudioConfiguration{SoundKit::kStereo, int32_t(kBlock), kRate, 32, 512}));
    configuration.sampleRate = 24000;
    configuration.numRealVoices = 3;
    EXPECT_TRUE(manager.SetConfiguration(configuration));
    EXPECT_EQ(manager.GetConfiguration(), configuration);
    // Two more frames, 0.02 s, were played before the change. The clock must neither start again
    // at zero nor leap ahead when the rate changes.
    EXPECT_GE(manager.GetDSPTime(), before + 0.02);
    EXPECT_LT(manager.GetDSPTime(), before + 0.3);
    // A new configuration stops what was playing, and the source doesn't resume by itself.
    EXPECT_FALSE(source.IsPlaying());

    manager.GetRenderer().Start();
    source.Play(); // the clip is there again
    PlayFrames(1);
    // The mix now has 24000 samples a second, so the rate is given here. The clip must keep its
    // pitch of 1000 Hz.
    EXPECT_NEAR(MeasureTone(PlayFrames(10), 2, 0, 1000, 24000), 0.3535F, 0.001F);
}

TEST_F(AudioManagerTest, CapturesAsMuchAsAFrameLasts)
{
    AudioRenderer& renderer = manager.GetRenderer();
    // The fixture has started the renderer already, and a second start is refused.
    EXPECT_FALSE(renderer.Start());
    GetTimeManager().SetCaptureDeltaTime(0.025F); // two and a half blocks
    std::vector<float> mix(10000);
    std::vector<uint32_t> counts;
    for (int i = 0; i < 4; ++i)
    {
        // Counts are whole blocks, and what is left over is carried on. 2.5 gives 2 and leaves a
        // half; with the next 2.5 that makes 3. Four frames add up to 10 blocks, exactly 0.1 s.
        counts.push_back(renderer.GetSampleCountForCaptureFrame());
        // The count is for one channel, so a stereo mix needs twice as many floats.
        EXPECT_TRUE(renderer.Render(mix.data(), counts.back() * 2));
    }
    EXPECT_EQ(counts, (std::vector<uint32_t>{2 * kBlock, 3 * kBlock, 2 * kBlock, 3 * kBlock}));
    EXPECT_TRUE(renderer.Stop());
    EXPECT_FALSE(renderer.Stop());
    EXPECT_FALSE(renderer.Render(mix.data(), 1000));
}

TEST_F(AudioManagerTest, RecordsIntoClips)
{
    Microphone& microphone = manager.GetMicrophone();
    ASSERT_EQ(microphone.GetMicrophoneDevices().size(), 1);
    const int32_t device = microphone.GetMicrophoneDeviceIDFromName("");
    EXPECT_EQ(device, 0);
    EXPECT_EQ(microphone.GetMicrophoneDeviceIDFromName("nobody's"), -1);

    // Each of the three calls breaks one rule and must log its own line, in this order. A length
    // of 3600 is refused too, so the limit itself is out of range.
    EXPECT_EQ(microphone.StartRecord(device, false, 0, 44100), nullptr);
    EXPECT_EQ(microphone.StartRecord(device, false, 3600, 44100), nullptr);
    EXPECT_EQ(microphone.StartRecord(device, false, 1, 0), nullptr);
    EXPECT_EQ(log.TakeText(), "Length of the recording must be greater than zero (0)\n"
                              "Length of the recording must be less than one hour\n"
                              "Frequency must be greater than zero (0)\n");
    // This passes the checks on length and frequency, but 3500 * 700000 is 2.45 billion samples,
    // more than a signed 32-bit number can hold even at one byte each.
    EXPECT_EQ(microphone.StartRecord(device, false, 3500, 700000), nullptr) << "more bytes than a sound can have";
    EXPECT_NE(log.TakeText(), "");

    // Two seconds at 22050 Hz make the 44100 samples expected below.
    AudioClip* clip = microphone.StartRecord(device, true, 2, 22050);
    ASSERT_TRUE(clip);
    EXPECT_EQ(clip->GetSampleCount(), 44100);
    EXPECT_EQ(clip->GetChannelCount(), 1);
    EXPECT_TRUE(microphone.IsRecording(device) && microphone.IsAnyDeviceRecording());
    // Recording runs in real time, so the test waits for the first samples, for about five seconds
    // at most.
    for (int i = 0; i < 500 && microphone.GetRecordPosition(device) == 0; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_GT(microphone.GetRecordPosition(device), 0);
    // The recording must notice that its clip is gone and end by itself. EndRecord afterwards has
    // nothing left to stop and must cope with that.
    DeleteObjectInternal(clip); // while it records
    PlayFrames(2);
    EXPECT_FALSE(microphone.IsRecording(device));
    microphone.EndRecord(device);
    EXPECT_FALSE(microphone.IsAnyDeviceRecording());
}

TEST_F(LateDeviceTest, HearsWhatPlaysAlready)
{
    // Ends rendering by hand, so that from now on the sound goes to a device once there is one.
    EXPECT_TRUE(manager.GetRenderer().Stop());
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.Play();
    // A lambda without captures can still use a static variable. It outlives the test, so it is
    // set to 0 for each run.
    static int s_DeviceChanges;
    s_DeviceChanges = 0;
    // Adding the flag counts true as 1 and false as 0, so changes that have nothing to do with the
    // device don't count.
    const auto countChange = [](bool wasDeviceChanged) { s_DeviceChanges += wasDeviceChanged; };
    GlobalCallbacks::Get().audioConfigurationChanged.Register(countChange);

    const SoundDeviceRecorder device(folder / "output.raw");
    constexpr size_t kEnough = 9600;
    // The device is found during updates, so they must go on while waiting. 2000 turns of 10 ms
    // set a limit of about 20 seconds.
    for (int i = 0; i < 2000 && device.ReadFromFirstSound().size() < kEnough; ++i)
    {
        GetAudioModuleInterface()->Update();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // The list of callbacks is global and would otherwise keep this function after the test.
    GlobalCallbacks::Get().audioConfigurationChanged.Unregister(countChange);
    EXPECT_EQ(s_DeviceChanges, 1);
    EXPECT_TRUE(source.IsPlaying());
    std::vector<float> heard = device.ReadFromFirstSound();
    ASSERT_GE(heard.size(), kEnough);
    heard.resize(kEnough);
    EXPECT_NEAR(MeasureTone(heard, 2, 0, 1000, kRate), 0.3535F, 0.01F);
}

// With audio disabled there is no sound system behind the manager. Calls must still be harmless
// and quiet: clips load and know their length, the pause flag is kept, the clock stays at 0 and
// nothing is logged.
TEST_F(DisabledAudioTest, NothingPlaysAndNothingBreaks)
{
    EXPECT_EQ(manager.GetFMODSystem(), nullptr);
    EXPECT_FALSE(manager.GetRenderer().Start());
    EXPECT_FALSE(manager.SetConfiguration({}));
    AudioSource& source = AddSource({"Transform", "AudioSource", "AudioEchoFilter", "AudioReverbZone"});
    AudioClip& clip = MakeClip(1000);
    source.SetClip(&clip);
    source.Play();
    source.PlayOneShot(clip, 1);
    source.SetSpatialize(true);
    EXPECT_FALSE(source.IsPlaying());
    EXPECT_TRUE(clip.LoadAudioData() && clip.UnloadAudioData());
    EXPECT_EQ(clip.GetLength(), 1);
    manager.Update();
    EXPECT_EQ(manager.GetDSPTime(), 0);
    manager.SetListenerPause(true);
    EXPECT_TRUE(manager.GetListenerPause());
    EXPECT_EQ(log.GetText(), "");
}
