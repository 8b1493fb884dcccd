#include "Modules/Audio/Mixer/AudioMixer.h"

#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/DSP.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Modules/Audio/Tests/StoredMixer.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/GameData/Scene.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr float kTone = 0.35355f; // of a source, in each loudspeaker

float Decibels(float level)
{
    return std::pow(10.0f, level / 20);
}

struct AudioMixerTest : testing::Test, AudioSystem
{
    /// Plays a tone without end.
    void AddSource(const std::string& name, float hertz, GameData::ObjectRef group)
    {
        const std::string tone = WriteWAV(MakeTone(hertz, kRate));
        folder.Write(name + ".resource", tone);
        GameData::StoredObject source = GameData::AudioSource(
            scene.Add(GameData::AudioClip(name, {.source = name + ".resource", .size = tone.size()})));
        source["OutputAudioMixerGroup"] = group;
        source["Loop"] = true;
        GameData::AddBehaviour(scene, GameData::AddGameObject(scene, name), source);
    }

    void Load(const std::string& file = "level0")
    {
        folder.Write(file, scene.Bytes());
        ASSERT_TRUE(LoadScene(file.c_str()));
    }

    static AudioMixer& FindMixer(const std::string& name = "Mixer")
    {
        dynamic_array<Object*> mixers(kMemTempAlloc);
        Object::FindObjectsOfType(AudioMixer::GetClassType(), mixers, false);
        for (Object* mixer : mixers)
            if (mixer->GetName() == name)
                return static_cast<AudioMixer&>(*mixer);
        throw std::logic_error("no such mixer");
    }

    static AudioSource& FindSource(const std::string& name)
    {
        return *FindGameObject(name).GetComponent<AudioSource>();
    }

    /// In each of the frames that follow, so much time passes.
    void SetFrameTime(float seconds)
    {
        TimeManager& time = GetTimeManager();
        time.SetCaptureDeltaTime(seconds);
        time.Update(time.GetRealtimeSinceStartup());
    }

    /// When all changes have had their time.
    float Measure(float hertz)
    {
        PlayFrames(5);
        return MeasureStereo(PlayFrames(10), hertz).first;
    }

    GameData::SerializedFile scene;
    StoredMixer mixer;
};
} // namespace

// --- Files ---

TEST_F(AudioMixerTest, MixersAreStored)
{
    mixer.AddGroup("Music");
    mixer.groups[1].solo = true;
    mixer.snapshots = {"Day", "Night"};
    mixer.effects = {{.type = 3, .group = 1, .parameters = {0, 1}}, {.type = -4, .group = 0, .bypass = true}};
    mixer.exposed = {{"Volume", 0}};
    mixer.plugins = {"Crusher"};
    mixer.transitions = {{0, 4}};
    const GameData::StoredObject stored = mixer.DescribeMixer();
    AudioMixer& loaded = *MakeObject<AudioMixer>();
    ReadStored(loaded, stored);
    EXPECT_EQ(WriteStored(loaded), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(loaded), DescribeLayout(stored));
    EXPECT_EQ(log.TakeText(), "");

    AudioMixer& empty = *MakeObject<AudioMixer>();
    empty.SetName("Empty");
    WriteStored(empty);
    EXPECT_EQ(log.TakeText(), "Unable to generate valid runtime data for serialization of AudioMixer: Empty.\n");
}

TEST_F(AudioMixerTest, DamagedMixersDoNothing)
{
    using Change = void (*)(StoredMixer&);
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
    for (const Change& change : kChanges)
    {
        StoredMixer damaged;
        damaged.AddGroup("Music");
        damaged.AddGroup("Voices");
        change(damaged);
        AudioMixer& loaded = *MakeObject<AudioMixer>();
        ReadStored(loaded, damaged.DescribeMixer());
        loaded.WakeUp();
        EXPECT_EQ(log.TakeText(), "Mixer is not initialized\n") << &change - kChanges;
    }
}

TEST_F(AudioMixerTest, OldGroupsAreRead)
{
    mixer.AddTo(scene);
    scene[mixer.groups[0].object].classID = 243;
    AddSource("Radio", 1000, mixer.groups[0].object);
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
    AddSource("Radio", 1000, mixer.groups[music].object);
    AddSource("Bird", 3000, {});
    Load();

    PlayFrames(5);
    const std::vector<float> mix = PlayFrames(10);
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, kTone * Decibels(-12), 0.001f);
    EXPECT_NEAR(MeasureStereo(mix, 3000).first, kTone, 0.001f);
    EXPECT_NEAR(FindMixer().GetAbsoluteAudibilityFromGroup(FindSource("Radio").GetOutputAudioMixerGroup()),
                Decibels(-12), 0.001f);

    FindSource("Radio").SetOutputAudioMixerGroup(nullptr);
    EXPECT_NEAR(Measure(1000), kTone, 0.001f);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioMixerTest, MuteAndSoloReachAllThatIsInside)
{
    const uint32_t music = mixer.AddGroup("Music");
    const uint32_t drums = mixer.AddGroup("Drums", int32_t(music));
    const uint32_t voices = mixer.AddGroup("Voices");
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
        StoredMixer changed = mixer;
        for (const uint32_t group : c.muted)
            changed.groups[group].mute = true;
        for (const uint32_t group : c.soloed)
            changed.groups[group].solo = true;
        scene = {};
        changed.AddTo(scene);
        for (uint32_t i = 0; i < 4; ++i)
            AddSource(std::to_string(i), 1000.0f * float(i + 1), changed.groups[i].object);
        Load("level" + std::to_string(&c - cases));
        PlayFrames(5);
        const std::vector<float> mix = PlayFrames(10);
        for (uint32_t i = 0; i < 4; ++i)
        {
            EXPECT_NEAR(MeasureStereo(mix, 1000.0f * float(i + 1)).first, std::ranges::count(c.heard, i) ? kTone : 0,
                        0.001f)
                << &c - cases << ", " << i;
            DestroyObjectHighLevel(&FindGameObject(std::to_string(i)));
        }
    }
}

// --- Snapshots and parameters ---

TEST_F(AudioMixerTest, SnapshotsFollowEachOther)
{
    const uint32_t music = mixer.AddGroup("Music");
    mixer.snapshots = {"Day", "Night", "Dawn"};
    mixer.values[StoredMixer::Volume(0)] = {0, -20, 0};
    mixer.values[StoredMixer::Volume(music)] = {0, -12, -6};
    mixer.transitions = {{StoredMixer::Volume(0), 5}}; // the last moment
    mixer.exposed = {{"MusicVolume", StoredMixer::Volume(music)}, {"Volume", StoredMixer::Volume(0)}};
    mixer.AddTo(scene);
    Load();
    AudioMixer& loaded = FindMixer();
    const auto get = [&](const char* name)
    {
        float value = NAN;
        EXPECT_TRUE(loaded.GetFloat(name, value));
        return value;
    };
    SetFrameTime(0.5f);
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), 0);

    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 2);
    PlayFrames(1);
    EXPECT_NEAR(get("MusicVolume"), -3, 0.001f);
    EXPECT_EQ(get("Volume"), 0);
    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 1); // only faster
    PlayFrames(1);
    EXPECT_NEAR(get("MusicVolume"), -9, 0.001f);
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), -12);
    EXPECT_EQ(get("Volume"), -20);

    EXPECT_TRUE(loaded.SetFloat("MusicVolume", 3));
    PlayFrames(1);
    EXPECT_EQ(get("MusicVolume"), 3);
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
    blend({"Day", "Night", "Dawn"}, {2, -1, 2});
    EXPECT_NEAR(get("MusicVolume"), -3, 0.001f);
    blend({"Night", "Day"}, {INFINITY, 1});
    EXPECT_EQ(get("MusicVolume"), 0);

    loaded.FindSnapshot("Dawn")->SetName("Dusk"); // what it was stored as, counts
    EXPECT_EQ(log.TakeText(), "");
    blend({"Night", "Dusk"}, {1, 1});
    EXPECT_EQ(log.TakeText(), "Snapshot name does not exist: Dusk\n");
    EXPECT_EQ(get("MusicVolume"), 0);

    loaded.SetFloat("Volume", -3);
    loaded.TransitionToSnapshot(loaded.FindSnapshot("Night"), 0);
    PlayFrames(1);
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
    AddSource("Radio", 1000, mixer.groups[music].object);
    Load();
    AudioMixer& loaded = FindMixer();
    loaded.SetFloat("Pitch", 2);
    EXPECT_NEAR(Measure(2000), kTone, 0.005f);
    loaded.SetFloat("Pitch", 1);
    const struct
    {
        float decibels, gain;
    } cases[] = {{-80, 0}, {-20, 0.1f}, {6.0206f, 2}, {-INFINITY, 1}, {-200, 0}, {0, 1}};
    for (const auto& [decibels, gain] : cases)
    {
        loaded.SetFloat("Volume", decibels);
        EXPECT_NEAR(Measure(1000), kTone * gain, 0.002f) << decibels;
    }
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
    mixer.output = output.groups[0].object;
    mixer.AddTo(scene);
    AddSource("Radio", 1000, mixer.groups[music].object);
    Load();
    RunScript("Game.SoundCalls", "CheckMixers");
    EXPECT_EQ(log.TakeText(), "Exposed name does not exist: Volume\n"
                              "Passed null argument to 'SetFloat'.\n"
                              "Cannot set Output Mixer for AudioMixer: Mixer, creates curcular routing.\n");
    EXPECT_NEAR(Measure(1000), kTone / 10, 0.001f);
}
