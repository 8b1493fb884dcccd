/*
 * Mixers are described as stored data, loaded into engine objects, and then judged by the loudness
 * of test tones in the rendered blocks and by the text in the log. Tests that play sound first
 * edit the description, then add it to the scene, store sources that point at its groups, and
 * load; from then on they work on the loaded objects. Each source has a tone of its own frequency,
 * so one recording tells several of them apart. Gains are checked as factors of kTone, with
 * decibels adding up along the way from group to parent to output mixer.
 */
#include "Modules/Audio/Mixer/AudioMixer.h"

#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/DSP.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"
#include "Modules/Audio/Tests/MixerSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>
#include <cmath>

namespace
{
// GoogleTest builds a new fixture for each test, so edits to the description, the scene and the
// log do not leak from one test into the next.
struct AudioMixerTest : testing::Test, MixerSystem
{
};
} // namespace

// --- Files ---

TEST_F(AudioMixerTest, MixersAreStored)
{
    // Group 0 is there from the start, so the first added group has index 1.
    mixer.AddGroup("Music");
    mixer.groups[1].solo = true;
    mixer.snapshots = {"Day", "Night"};
    // Parameters are indices into the mixer's values, not the values themselves.
    mixer.effects = {{.type = 3, .group = 1, .parameters = {0, 1}}, {.type = -4, .group = 0, .bypass = true}};
    mixer.exposed = {{"Volume", 0}};
    mixer.plugins = {"Crusher"};
    mixer.transitions = {{0, 4}};
    const GameData::StoredObject stored = mixer.DescribeMixer();
    AudioMixer& loaded = *MakeObject<AudioMixer>();
    ReadStored(loaded, stored);
    // Reading and writing must give the same bytes back; the layouts are compared as well, since
    // equal bytes alone do not show that the fields are described alike.
    EXPECT_EQ(WriteStored(loaded), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(loaded), DescribeLayout(stored));
    EXPECT_EQ(log.TakeText(), "");

    // A mixer that was never read has no runtime data to write. It gets its name first because the
    // message quotes it.
    AudioMixer& empty = *MakeObject<AudioMixer>();
    empty.SetName("Empty");
    WriteStored(empty);
    EXPECT_EQ(log.TakeText(), "Unable to generate valid runtime data for serialization of AudioMixer: Empty.\n");
}

TEST_F(AudioMixerTest, DamagedMixersDoNothing)
{
    using Change = void (*)(StoredMixer&);
    // Each entry breaks one rule of a mixer with groups 0 to 2: parents that form a ring, a parent
    // out of range, a root with a parent, no snapshot, a value too few, or an index that points at
    // nothing. Lambdas without captures turn into plain function pointers, which lets the table be
    // constexpr.
    constexpr Change kChanges[] = {
        [](StoredMixer& m) { m.groups[1].parent = 2, m.groups[2].parent = 1; },
        [](StoredMixer& m) { m.groups[1].parent = 3; },
        [](StoredMixer& m) { m.groups[0].parent = 0; },
        [](StoredMixer& m) { m.snapshots.clear(); },
        [](StoredMixer& m) { m.values.pop_back(); },
        [](StoredMixer& m) { m.exposed["x"] = 1000; },
        [](StoredMixer& m) { m.transitions[1000] = 1; },
        [](StoredMixer& m) { m.effects = {{.type = 3, .group = 3}}; },
        [](StoredMixer& m) { m.effects = {{.type = -3, .group = 0, .sendTarget = 1}}; },
        [](StoredMixer& m) { m.effects = {{.type = 3, .group = 0, .wetMixLevel = 1000}}; },
        [](StoredMixer& m) { m.effects = {{.type = 3, .group = 0, .parameters = {1000}}}; },
    };
    // The loop variable has to be a reference: its address minus the start of the table is the
    // index shown when a case fails.
    for (const Change& change : kChanges)
    {
        StoredMixer damaged;
        damaged.AddGroup("Music");
        damaged.AddGroup("Voices");
        change(damaged);
        AudioMixer& loaded = *MakeObject<AudioMixer>();
        ReadStored(loaded, damaged.DescribeMixer());
        loaded.WakeUp();
        loaded.WakeUp(); // the log stays small
        // One copy of the message is expected for the reading and both calls of WakeUp together,
        // so the second call must add nothing.
        EXPECT_EQ(log.TakeText(), "Mixer is not initialized\nIt is 'Mixer'\n") << &change - kChanges;
    }
}

TEST_F(AudioMixerTest, EffectsWithTooManyValuesTellItOnce)
{
    const uint32_t lost = mixer.AddValue({NAN});
    // All twenty parameters share the index of the one NaN value.
    mixer.effects = {{.type = 3, .group = 0, .parameters = std::vector<uint32_t>(20, lost)}};
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[0].object);
    Load();
    // Capturing starts after Load, so what loading prints does not count; the three frames
    // themselves must print nothing.
    testing::internal::CaptureStdout();
    PlayFrames(3);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

TEST_F(AudioMixerTest, OldGroupsAreRead)
{
    mixer.AddTo(scene);
    // The class ID is changed in the stored scene before loading, and the source's reference must
    // still lead to a group.
    scene[mixer.groups[0].object].classID = 243;
    StoreSource("Radio", 1000, mixer.groups[0].object);
    Load();
    EXPECT_TRUE(FindSource("Radio").GetOutputAudioMixerGroup());
}

// --- Groups ---

TEST_F(AudioMixerTest, SourcesPlayThroughGroups)
{
    const uint32_t music = mixer.AddGroup("Music");
    mixer.values[StoredMixer::Volume(0)] = {-6};
    mixer.values[StoredMixer::Volume(music)] = {-6};
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[music].object);
    StoreSource("Bird", 3000, {});
    Load();

    // These frames are thrown away, so that the measured ones hold the settled sound.
    PlayFrames(5);
    const std::vector<float> mix = PlayFrames(10);
    // Music's -6 dB and its parent's -6 dB add up to -12 dB, a factor of about 0.25. Bird has no
    // group and keeps its full loudness.
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, kTone * Decibels(-12), 0.001F);
    EXPECT_NEAR(MeasureStereo(mix, 3000).first, kTone, 0.001F);
    EXPECT_NEAR(FindMixer().GetAbsoluteAudibilityFromGroup(FindSource("Radio").GetOutputAudioMixerGroup()),
                Decibels(-12), 0.001F);

    FindSource("Radio").SetOutputAudioMixerGroup(nullptr);
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioMixerTest, MuteAndSoloReachAllThatIsInside)
{
    const uint32_t music = mixer.AddGroup("Music");
    const uint32_t drums = mixer.AddGroup("Drums", int32_t(music));
    const uint32_t voices = mixer.AddGroup("Voices");
    // Drums lies inside Music. Muting Music silences Drums too; soloing a muted Music makes it
    // heard again, with Drums; soloing Drums and Voices leaves the sources directly in Music and
    // in group 0 silent, although the sound of Drums passes through both.
    const struct
    {
        std::vector<uint32_t> muted, soloed;
        std::vector<uint32_t> heard;
    } cases[] = {{{}, {}, {0, music, drums, voices}},
                 {{music}, {}, {0, voices}},
                 {{music}, {music}, {music, drums}},
                 {{}, {drums, voices}, {drums, voices}}};
    for (const auto& c : cases)
    {
        // The flags are set on a copy, so that one case does not mute or solo groups in the next.
        StoredMixer changed = mixer;
        for (const uint32_t group : c.muted)
            changed.groups[group].mute = true;
        for (const uint32_t group : c.soloed)
            changed.groups[group].solo = true;
        scene = {};
        changed.AddTo(scene);
        // Group i gets a source named after its index with a tone of 1000 * (i + 1) Hz, so one
        // recording shows all four groups.
        for (uint32_t i = 0; i < 4; ++i)
            StoreSource(std::to_string(i), 1000.0F * float(i + 1), changed.groups[i].object);
        Load("level" + std::to_string(&c - cases));
        PlayFrames(5);
        const std::vector<float> mix = PlayFrames(10);
        for (uint32_t i = 0; i < 4; ++i)
        {
            EXPECT_NEAR(MeasureStereo(mix, 1000.0F * float(i + 1)).first, std::ranges::count(c.heard, i) ? kTone : 0,
                        0.001F)
                << &c - cases << ", " << i;
            // The next case uses the same names and tones again, so this source must be gone by
            // then.
            DestroyObjectHighLevel(&FindGameObject(std::to_string(i)));
        }
    }
}

// --- Snapshots and parameters ---

TEST_F(AudioMixerTest, SnapshotsFollowEachOther)
{
    const uint32_t music = mixer.AddGroup("Music");
    mixer.snapshots = {"Day", "Night", "Dawn"};
    // There is one value for each snapshot, in the order of their names: Day, Night, Dawn.
    mixer.values[StoredMixer::Volume(0)] = {0, -20, 0};
    mixer.values[StoredMixer::Volume(music)] = {0, -12, -6};
    mixer.transitions = {{StoredMixer::Volume(0), 5}}; // the last moment
    mixer.exposed = {{"MusicVolume", StoredMixer::Volume(music)}, {"Volume", StoredMixer::Volume(0)}};
    mixer.AddTo(scene);
    Load();
    AudioMixer& loaded = FindMixer();
    const auto get = [&](const char* name)
    {
        // NaN equals nothing, so a failed read cannot pass for an expected value.
        float value = NAN;
        EXPECT_TRUE(loaded.GetFloat(name, value));
        return value;
    };
    // With half a second a frame, a transition of two seconds has done a quarter after one frame:
    // -12 * 0.25 = -3.
    SetFrameTime(0.5F);
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), 0);

    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 2);
    PlayFrames(1);
    EXPECT_NEAR(get("MusicVolume"), -3, 0.001F);
    EXPECT_EQ(get("Volume"), 0);
    // The transition keeps the quarter it has done and goes on at the new pace: 0.25 + 0.5 / 1 =
    // 0.75, which gives -9. Starting afresh from -3 would give -7.5.
    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 1); // only faster
    PlayFrames(1);
    EXPECT_NEAR(get("MusicVolume"), -9, 0.001F);
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), -12);
    EXPECT_EQ(get("Volume"), -20);

    EXPECT_TRUE(loaded.SetFloat("MusicVolume", 3));
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), 3);
    // A value set by hand hides that of the snapshot until it is cleared; then Night's -12 is
    // back.
    EXPECT_TRUE(loaded.ClearFloat("MusicVolume"));
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), -12);

    const auto blend = [&](std::initializer_list<const char*> names, std::initializer_list<float> weights)
    {
        dynamic_array<AudioMixerSnapshot*> snapshots(kMemTempAlloc);
        for (const char* name : names)
            snapshots.push_back(loaded.FindSnapshot(name));
        loaded.TransitionToSnapshots(snapshots, std::span(weights.begin(), weights.end()), 0);
        PlayFrames(1);
    };
    // A negative weight counts as none: (2 * 0 + 2 * -6) / 4 = -3. Had Night's -1 been counted,
    // the result would be 0.
    blend({"Day", "Night", "Dawn"}, {2, -1, 2});
    EXPECT_NEAR(get("MusicVolume"), -3, 0.001F);
    // The infinite weight is left out as well, which leaves Day's 0 and not Night's -12.
    blend({"Night", "Day"}, {INFINITY, 1});
    EXPECT_EQ(get("MusicVolume"), 0);

    loaded.FindSnapshot("Dawn")->SetName("Dusk"); // what it was stored as, counts
    EXPECT_EQ(log.TakeText(), "");
    // An unknown name drops the whole blend. If just that snapshot were skipped, Night alone would
    // give -12.
    blend({"Night", "Dusk"}, {1, 1});
    EXPECT_EQ(log.TakeText(), "Snapshot name does not exist: Dusk\n");
    EXPECT_EQ(get("MusicVolume"), 0);

    loaded.SetFloat("Volume", -3);
    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 0);
    PlayFrames(1);
    // The reset goes back to Day, the first snapshot, and also drops the -3 set by hand. It is
    // read without a frame in between, so it must work at once.
    loaded.ResetToStartSnapshot();
    EXPECT_EQ(get("MusicVolume"), 0);
    EXPECT_EQ(get("Volume"), 0);
    EXPECT_FALSE(loaded.SetFloat("Pitch", 2));
    EXPECT_EQ(log.TakeText(), "Exposed name does not exist: Pitch\n");
}

TEST_F(AudioMixerTest, ParametersReachTheSound)
{
    const uint32_t music = mixer.AddGroup("Music");
    mixer.exposed = {{"Pitch", StoredMixer::Pitch(music)}, {"Volume", StoredMixer::Volume(music)}};
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[music].object);
    Load();
    AudioMixer& loaded = FindMixer();
    loaded.SetFloat("Pitch", 2);
    EXPECT_NEAR(Measure(2000), kTone, 0.005F);
    loaded.SetFloat("Pitch", 1);
    // 6.0206 dB is a factor of 10^(6.0206 / 20) = 2. Minus infinity must come out as 0 dB, neither
    // as silence nor as the gain of 2 from the case before it.
    const struct
    {
        float decibels, gain;
    } cases[] = {{-80, 0}, {-20, 0.1F}, {6.0206F, 2}, {-INFINITY, 1}, {-200, 0}, {0, 1}};
    for (const auto& [decibels, gain] : cases)
    {
        loaded.SetFloat("Volume", decibels);
        EXPECT_NEAR(Measure(1000), kTone * gain, 0.002F) << decibels;
    }
}

TEST_F(AudioMixerTest, WhatTheGameHasSetOutlivesTheSoundSystem)
{
    const uint32_t music = mixer.AddGroup("Music");
    mixer.snapshots = {"Day", "Night"};
    mixer.values[StoredMixer::Volume(0)] = {0, -20};
    mixer.exposed = {{"MusicVolume", StoredMixer::Volume(music)}};
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[music].object);
    Load();
    AudioMixer& loaded = FindMixer();
    loaded.SetFloat("MusicVolume", -6.0206F);
    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 0);
    // -6.0206 dB set by hand halves the tone and Night's -20 dB leaves a tenth of that, so a
    // twentieth remains.
    EXPECT_NEAR(Measure(1000), kTone / 20, 0.001F);

    EXPECT_TRUE(manager.SetConfiguration(manager.GetConfiguration())); // as with other loudspeakers
    manager.GetRenderer().Start();
    // The source has to be started again after the restart, but the volume and the snapshot are
    // not set again: the mixer must still have them.
    FindSource("Radio").Play();
    EXPECT_NEAR(Measure(1000), kTone / 20, 0.001F);
    loaded.ResetToStartSnapshot();
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
}

// --- Scripts ---

TEST_F(AudioMixerTest, ScriptsSetMixers)
{
    StoredMixer output("Output");
    output.AddTo(scene);
    const uint32_t music = mixer.AddGroup("Music");
    mixer.snapshots = {"Start", "Night"};
    mixer.values[StoredMixer::Volume(music)] = {0, -20};
    mixer.exposed = {{"MusicVolume", StoredMixer::Volume(music)}};
    // The first mixer is already in the scene, so its group can be stored as the output of this
    // one.
    mixer.output = output.groups[0].object;
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[music].object);
    Load();
    RunScript("Game.SoundCalls", "CheckMixers");
    EXPECT_EQ(log.TakeText(), "Exposed name does not exist: Volume\n"
                              "Passed null argument to 'SetFloat'.\n"
                              "Cannot set Output Mixer for AudioMixer: Mixer, creates curcular routing.\n");
    // A tenth is what -20 dB on Music gives, the value it has in Night.
    EXPECT_NEAR(Measure(1000), kTone / 10, 0.001F);
}

// --- Mixers into mixers ---

TEST_F(AudioMixerTest, MixersPlayIntoOthers)
{
    StoredMixer output("Output");
    output.values[StoredMixer::Volume(0)] = {-20};
    output.AddTo(scene);
    mixer.output = output.groups[0].object;
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[0].object);
    Load();
    EXPECT_NEAR(Measure(1000), kTone / 10, 0.001F);

    AudioMixer& inner = FindMixer();
    AudioMixer& outer = FindMixer("Output");
    // Mixer already plays into Output, so this would close a ring. It is refused with a message,
    // and the old routing stays.
    outer.SetOutputAudioMixerGroup(FindSource("Radio").GetOutputAudioMixerGroup());
    EXPECT_EQ(log.TakeText(), "Cannot set Output Mixer for AudioMixer: Output, creates curcular routing.\n");
    inner.SetOutputAudioMixerGroup(nullptr);
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
    inner.SetOutputAudioMixerGroup(outer.FindMatchingGroups("Master")[0]);
    EXPECT_NEAR(Measure(1000), kTone / 10, 0.001F);

    // The routing made while running must survive the reset. The renderer is stopped around it,
    // and the source is played again afterwards.
    manager.GetRenderer().Stop();
    manager.ResetSoundSystem();
    manager.GetRenderer().Start();
    FindSource("Radio").Play();
    EXPECT_NEAR(Measure(1000), kTone / 10, 0.001F) << "anew";

    // Without its output mixer the inner one plays straight to the device, so the -20 dB are gone.
    // Once the inner one is destroyed too, the source still sounds, and the listener's volume
    // still halves it.
    DestroyObjectHighLevel(&outer);
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
    manager.SetListenerVolume(0.5F);
    EXPECT_NEAR(Measure(1000), kTone / 2, 0.001F);
    DestroyObjectHighLevel(&inner);
    EXPECT_NEAR(Measure(1000), kTone / 2, 0.001F);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioMixerTest, RingsOfMixersAreOpened)
{
    StoredMixer other("Other");
    other.AddTo(scene);
    mixer.output = other.groups[0].object;
    mixer.AddTo(scene);
    // The ring is closed in the stored data, since Other was added before the group it plays into.
    // The next line makes a group its own child, which the search by name must survive, finding it
    // once.
    scene[other.object]["m_OutputGroup"] = mixer.groups[0].object;
    scene[mixer.groups[0].object]["m_Children"] = std::vector{mixer.groups[0].object};
    // This mixer is outside the ring but plays into it, and must be heard as well.
    StoredMixer third("Third");
    third.output = mixer.groups[0].object;
    third.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[0].object);
    StoreSource("Bird", 3000, third.groups[0].object);
    Load();
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
    EXPECT_NEAR(Measure(3000), kTone, 0.001F);
    EXPECT_EQ(FindMixer().FindMatchingGroups("Master").size(), 1);
    EXPECT_NE(
        log.TakeText().find("Invalid AudioMixerGroup output for mixer: Mixer, routing directly to device output."),
        std::string::npos);
}

TEST_F(AudioMixerTest, MixersRestWhenNobodyPlays)
{
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[0].object);
    Load();
    AudioSource& source = FindSource("Radio");
    const PPtr<AudioMixerGroup> group = source.GetOutputAudioMixerGroup();
    // The group's channel is looked up anew at each call, and the state of its head DSP tells
    // whether it is being processed.
    const auto isActive = [&] { return FindMixer().GetGroupChannelGroup(*group)->GetDSPHead()->GetActive(); };
    PlayFrames(10);
    EXPECT_TRUE(isActive());
    source.Stop();
    // Active after 90 silent frames and at rest after 180, so the wait ends somewhere between the
    // two.
    PlayFrames(90);
    EXPECT_TRUE(isActive()) << "for a second";
    PlayFrames(90);
    EXPECT_FALSE(isActive());
    source.Play();
    EXPECT_NEAR(Measure(1000), kTone, 0.001F);
}

// --- Capture ---

TEST_F(AudioMixerTest, GroupsAreCapturedOnTheirOwn)
{
    const uint32_t music = mixer.AddGroup("Music");
    mixer.AddTo(scene);
    StoreSource("Radio", 1000, mixer.groups[music].object);
    StoreSource("Bird", 3000, mixer.groups[0].object);
    Load();
    PlayFrames(5);
    AudioRenderer& renderer = manager.GetRenderer();
    const AudioMixerGroup& group = *FindSource("Radio").GetOutputAudioMixerGroup();
    // Room for ten stereo blocks and one sample more, whose value of 5 must stay untouched if no
    // sink writes past its end.
    std::vector<float> taken(10 * kBlock * 2 + 1, 5.0F), mix;
    for (int i = 0; i < 10; ++i)
    {
        // A sink serves one frame, so a new one is added before each, with its own stretch of the
        // buffer. The last argument takes the group out of the mix, which is why the 1000 Hz tone
        // is missing there.
        EXPECT_TRUE(renderer.AddMixerGroupSink(group, taken.data() + size_t(i) * kBlock * 2, kBlock * 2, true));
        const std::vector<float> frame = PlayFrames(1);
        mix.insert(mix.end(), frame.begin(), frame.end());
    }
    EXPECT_EQ(taken.back(), 5);
    taken.pop_back();
    EXPECT_NEAR(MeasureStereo(taken, 1000).first, kTone, 0.001F);
    EXPECT_NEAR(MeasureStereo(taken, 3000).first, 0, 0.001F);
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, 0, 0.001F);
    EXPECT_NEAR(MeasureStereo(mix, 3000).first, kTone, 0.001F);
    EXPECT_NEAR(Measure(1000), kTone, 0.001F) << "without a new one";

    // The renderer stops right after a frame with a sink. A stopped renderer takes no new one, and
    // after the restart the group must be back in the mix.
    renderer.AddMixerGroupSink(group, taken.data(), kBlock * 2, true);
    PlayFrames(1);
    renderer.Stop();
    EXPECT_FALSE(renderer.AddMixerGroupSink(group, taken.data(), kBlock * 2, true));
    EXPECT_NE(log.TakeText(), "");
    renderer.Start();
    EXPECT_NEAR(Measure(1000), kTone, 0.001F) << "none is left";
}
