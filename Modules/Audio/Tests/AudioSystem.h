#pragma once

#include "GameData/Managers.h"
#include "GameData/SceneComponents.h"
#include "GameData/Sound.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AudioOutput.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

/// Has sources and clips to play.
struct AudioSystem : ScriptingSystem, AudioOutput
{
    explicit AudioSystem(const GameData::StoredObject& settings = MakeSettings()) : AudioOutput(settings) {}
    ~AudioSystem() { DestroyAllObjects(); }

    /// Adds a source on a game object of its own, which has other components, too. It plays when it is told.
    static AudioSource& AddSource(ComponentNames components = {"Transform", "AudioSource"});

    /// A stored clip of a tone.
    AudioClip& MakeClip(float hertz, uint32_t frames = kRate, int32_t loadType = 0, int32_t channels = 1);

    CapturedLog log;
};
