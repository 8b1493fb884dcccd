/*
 * Scales the frames next to a gap along half a cosine wave, or mixes two signals along it. The
 * curve is a table, filled at the first use and read with linear interpolation; the fades turn
 * their frame numbers into positions that fall from 63 towards 0. FadeIn and FadeOut also note
 * whether the stream is silent afterwards.
 */
#include "Modules/Audio/Providers/SampleFader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

/// Half of a cosine wave, from 0 to 1. Positions run through it backwards.
static float GetFallingGain(float position)
{
    static const auto s_Curve = []
    {
        std::array<float, SampleFader::kFadeFrames + 1> curve;
        for (size_t i = 0; i < SampleFader::kFadeFrames; ++i)
            curve[i] = float((1 - std::cos(std::numbers::pi * double(i) / SampleFader::kFadeFrames)) / 2);
        curve.back() = 1;
        return curve;
    }();
    // The position must be at least 0 and below 64. The entry after the index is read as well,
    // which is why the curve has one more than kFadeFrames.
    const auto index = size_t(position);
    return s_Curve[index] + (s_Curve[index + 1] - s_Curve[index]) * (position - float(index));
}

/// Calls function(frame, falling gain) for a fade over so many frames.
template <class Function>
static void ForEachFadingFrame(size_t frames, Function function)
{
    // There may be 64 frames at most, as more would make the position negative. 64 frames run from
    // 63 down to 0; 32 take every other step, from 63 down to 1.
    for (size_t frame = 0; frame < frames; ++frame)
        function(frame, GetFallingGain(63 - float(frame) * 64 / float(frames)));
}

void SampleFader::FadeIn(std::span<float> samples)
{
    m_IsSilent = false;
    const auto fade = [&](size_t frame, float gain)
    {
        for (float& sample : samples.subspan(frame * m_Channels, m_Channels))
            sample *= 1 - gain;
    };
    ForEachFadingFrame(std::min<size_t>(samples.size() / m_Channels, kFadeFrames), fade);
}

void SampleFader::FadeOut(std::span<float> samples)
{
    m_IsSilent = true;
    const size_t frames = std::min<size_t>(samples.size() / m_Channels, kFadeFrames);
    const std::span<float> last = samples.last(frames * m_Channels);
    const auto fade = [&](size_t frame, float gain)
    {
        for (float& sample : last.subspan(frame * m_Channels, m_Channels))
            sample *= gain;
    };
    ForEachFadingFrame(frames, fade);
}

void SampleFader::Crossfade(float* samples, const float* others, size_t first, size_t count, size_t frames,
                            uint16_t channels)
{
    // Both pointers already stand at `first`, which only picks the gain, so a fade can be done in
    // pieces. Frame 128 of 256 has position 31.5 and a gain of about 0.49.
    for (size_t frame = first; frame < first + count; ++frame)
    {
        const float gain = GetFallingGain((1 - float(frame) / float(frames)) * 63);
        for (uint16_t channel = 0; channel < channels; ++channel, ++samples, ++others)
            *samples = *others * (1 - gain) + *samples * gain;
    }
}
