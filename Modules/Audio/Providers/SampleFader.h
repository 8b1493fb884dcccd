#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

/// Keeps streams of samples from clicking where they begin, end, or have a gap: the frames next to it fade.
///
///     fader.FadeOut(last samples that there are);
///     ...
///     if (fader.IsSilent())
///         fader.FadeIn(first samples that there are again);
///
/// A stream begins silent. Samples lie side by side, the channels of a frame together; there is at least one.
class SampleFader
{
public:
    static constexpr uint32_t kFadeFrames = 64;

    explicit SampleFader(uint16_t channels) : m_Channels(channels) {}

    bool IsSilent() const { return m_IsSilent; }
    void MarkSilent() { m_IsSilent = true; }

    /// Fades the first frames in, as many as there are up to kFadeFrames.
    void FadeIn(std::span<float> samples);
    /// Fades the last frames out, as many as there are up to kFadeFrames.
    void FadeOut(std::span<float> samples);

    /// Fades from `samples` to `others` within so many frames. Does `count` of these, from `first` on.
    static void Crossfade(float* samples, const float* others, size_t first, size_t count, size_t frames,
                          uint16_t channels);

private:
    uint16_t m_Channels;
    bool m_IsSilent = true;
};
