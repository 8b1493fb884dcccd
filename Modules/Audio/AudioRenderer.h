#pragma once

#include <cstdint>

class AudioManager;
class AudioMixerGroup;

/// Captures the mix for films that are made frame by frame: while it runs, nothing reaches the device, and time in the
/// mix passes only as far as it is asked for.
///
///     renderer.Start();
///     ...
///     std::vector<float> samples(renderer.GetSampleCountForCaptureFrame() * channels); // once a frame
///     renderer.Render(samples.data(), samples.size());
///     ...
///     renderer.Stop();
class AudioRenderer
{
public:
    explicit AudioRenderer(AudioManager& manager) : m_Manager(manager) {}

    bool Start();
    bool Stop();
    bool IsRecording() const { return m_IsRecording; }

    float GetFrameDeltaTime() const; ///< what a frame of the film lasts, in seconds
    /// The number of frames that are due, as far as they make whole blocks.
    uint32_t GetSampleCountForCaptureFrame() const;
    /// Mixes whole blocks into the buffer, whose length is in floats, as long as there is room for one.
    bool Render(float* buffer, uint32_t length);

    /// Has the group play into this buffer, too, in the next Render. With `isExcluded`, it doesn't play into the mix
    /// then.
    bool AddMixerGroupSink(const AudioMixerGroup& group, float* buffer, uint32_t length, bool isExcluded);

private:
    double GetSamplesDue() const;

    AudioManager& m_Manager;
    bool m_IsRecording = false;
    double m_CarriedSamples = 0; // due, but not rendered yet
};
