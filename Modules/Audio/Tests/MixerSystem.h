#pragma once

#include "GameData/Mixer.h"
#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Modules/Audio/Tests/AudioSystem.h"

using GameData::StoredMixer;

/// Scenes in which sources play through mixers:
///
///     mixer.AddTo(scene);
///     StoreSource("Radio", 1000, mixer.groups[0].object);
///     Load();
///     EXPECT_NEAR(Measure(1000), kTone, 0.001F);
struct MixerSystem : AudioSystem
{
    using AudioSystem::AudioSystem;

    static constexpr float kTone = 0.35355F; // of a source, in each loudspeaker

    static float Decibels(float level); ///< as a factor

    /// Plays a tone without end.
    void StoreSource(const std::string& name, float hertz, GameData::ObjectRef group);
    void Load(const std::string& file = "level0");

    static AudioMixer& FindMixer(const std::string& name = "Mixer"); ///< throws when there is none
    static AudioSource& FindSource(const std::string& name);

    /// Sets how much time passes in each of the frames that follow.
    static void SetFrameTime(float seconds);
    /// Once all changes have had their time.
    float Measure(float hertz);

    GameData::SerializedFile scene;
    StoredMixer mixer;
};
