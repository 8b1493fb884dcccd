#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

#include <vector>

class AudioListener;
class AudioManager;

/// A sound system whose mix the test asks for, block by block, and sees: 48,000 stereo frames a second, in blocks of
/// 480. Comes behind what makes game objects, and goes before it: by then there are none.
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

    /// Each lasts 10 ms. Left and right in turns.
    std::vector<float> PlayFrames(int count);
    /// How loud a tone was, in both.
    static std::pair<float, float> MeasureStereo(const std::vector<float>& samples, float hertz);

    AudioManager& manager;
    AudioListener& listener;
};
