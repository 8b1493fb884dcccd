#pragma once

#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/Managers.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/Sound.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

/// A sound system whose mix the test asks for, block by block, and sees: 48,000 stereo frames a second, in blocks of
/// 480.
///
///     audio.PlayFrames(5); // with the engine's updates
struct AudioSystem : ScriptingSystem
{
    static constexpr int32_t kRate = 48000;
    static constexpr uint32_t kBlock = 480;

    explicit AudioSystem(GameData::StoredObject settings = MakeSettings());
    ~AudioSystem();
    static GameData::StoredObject MakeSettings();

    /// Each lasts 10 ms. Left and right in turns.
    std::vector<float> PlayFrames(int count);
    /// How loud a tone was, in both.
    static std::pair<float, float> MeasureStereo(const std::vector<float>& samples, float hertz);

    /// On a game object of its own, which has other components, too. Plays when it is told.
    static AudioSource& AddSource(ComponentNames components = {"Transform", "AudioSource"});

    /// A stored clip of a tone.
    AudioClip& MakeClip(float hertz, uint32_t frames = kRate, int32_t loadType = 0, int32_t channels = 1);

    CapturedLog log;
    AudioManager& manager;
    AudioListener& listener;
};
