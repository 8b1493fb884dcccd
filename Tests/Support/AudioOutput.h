#pragma once

#include "GameData/SerializedFile.h"

#include <vector>

class AudioListener;
class AudioManager;

/// A sound system whose mix the test asks for, block by block, and sees: 48,000 stereo frames a second, in blocks of
/// 480. List it after the base that makes game objects: it ends first, when no objects are left.
///
///     struct RadioTest : testing::Test, ScriptingSystem, AudioOutput {};
///     ...
///     audio.PlayFrames(5); // with the engine's updates
struct AudioOutput
{
    static constexpr int32_t kRate = 48000;
    static constexpr uint32_t kBlock = 480;

    explicit AudioOutput(const GameData::StoredObject& settings = MakeSettings());
    AudioOutput(const AudioOutput&) = delete;
    ~AudioOutput();
    static GameData::StoredObject MakeSettings();

    /// Plays frames of 10 ms each. Returns the samples, left and right in turns.
    std::vector<float> PlayFrames(int count);
    /// Returns how loud a tone was, on the left and on the right.
    static std::pair<float, float> MeasureStereo(const std::vector<float>& samples, float hertz);

    AudioManager& manager;
    AudioListener& listener;
};
