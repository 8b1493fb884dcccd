#include "Modules/Audio/Mixer/AudioMixer.h"

#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Modules/Audio/Tests/StoredMixer.h"
#include "Tests/Support/GameData/Scene.h"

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
    void AddSource(GameData::SerializedFile& scene, const std::string& name, float hertz, GameData::ObjectRef group)
    {
        const std::string tone = WriteWAV(MakeTone(hertz, kRate));
        folder.Write(name + ".resource", tone);
        GameData::StoredObject source = GameData::AudioSource(
            scene.Add(GameData::AudioClip(name, {.source = name + ".resource", .size = tone.size()})));
        source["OutputAudioMixerGroup"] = group;
        source["Loop"] = true;
        GameData::AddBehaviour(scene, GameData::AddGameObject(scene, name), source);
    }

    void Load(const GameData::SerializedFile& scene)
    {
        folder.Write("level0", scene.Bytes());
        ASSERT_TRUE(LoadScene("level0"));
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

    float Measure(float hertz, int frames = 10) { return MeasureStereo(PlayFrames(frames), hertz).first; }
};
} // namespace

TEST_F(AudioMixerTest, SourcesPlayThroughGroups)
{
    GameData::SerializedFile scene;
    StoredMixer mixer;
    const uint32_t music = mixer.AddGroup("Music");
    mixer.values[StoredMixer::Volume(0)] = {-6};
    mixer.values[StoredMixer::Volume(music)] = {-6};
    mixer.AddTo(scene);
    AddSource(scene, "Radio", 1000, mixer.groups[music].object);
    AddSource(scene, "Bird", 3000, {});
    Load(scene);

    PlayFrames(5);
    const std::vector<float> mix = PlayFrames(10);
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, kTone * Decibels(-12), 0.001f);
    EXPECT_NEAR(MeasureStereo(mix, 3000).first, kTone, 0.001f);
    EXPECT_EQ(log.GetText(), "");
}
