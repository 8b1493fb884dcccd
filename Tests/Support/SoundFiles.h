#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Sound files for tests.

/// Frames of any number of channels, side by side.
struct TestSamples
{
    int32_t channels = 1;
    int32_t frequency = 48000;
    std::vector<float> samples;
};

/// A tone on every channel.
TestSamples MakeTone(float hertz, uint32_t frames, int32_t channels = 1, int32_t frequency = 48000, float level = 0.5F);

/// `bits` is 8, 16, 24 or 32; 32 are floats.
std::string WriteWAV(const TestSamples& samples, int32_t bits = 16);
/// Writes the file with another library: "ogg", "flac", "aiff", "mp3".
std::string WriteSoundFile(const TestSamples& samples, const std::string& type);

/// What every sound device gets while it lives, in this process and in those that it starts:
///
///     SoundDeviceRecorder device(game.folder / "output.raw");
///     game.Play();
///     std::vector<float> heard = device.ReadFromFirstSound();
class SoundDeviceRecorder
{
public:
    explicit SoundDeviceRecorder(const std::string& file);
    SoundDeviceRecorder(const SoundDeviceRecorder&) = delete;
    ~SoundDeviceRecorder();

    /// Reads a stereo sound from its first sample that is not silent, without the gaps that a busy machine leaves.
    std::vector<float> ReadFromFirstSound() const;

private:
    std::string m_File;
};

/// How strong a frequency is in one channel, where 1 is a full sine.
float MeasureTone(const std::vector<float>& samples, int32_t channels, int32_t channel, float hertz, int32_t frequency);
