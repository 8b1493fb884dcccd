#pragma once

#include "Host/Sound/DSP.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace SoundKit
{
/// Makes one of the kit's own units. Returns null for unknown types.
DSP* CreateEffect(System& system, int32_t type);

/// A unit with numbers as parameters. Prepare works out what the effect needs from them. After a change, it is called
/// on the mixer thread, for the next block.
class Effect : public DSP
{
public:
    int32_t GetNumParameters() const override { return m_Count; }
    Result SetParameter(int32_t index, float value) override;
    Result GetParameter(int32_t index, float* value) const override;

protected:
    template <size_t kCount>
    Effect(System& system, const char* name, const DSPParameter (&parameters)[kCount])
        : DSP(system, name), m_Parameters(parameters), m_Count(int32_t(kCount)), m_Values(kCount)
    {
        for (size_t i = 0; i < kCount; ++i)
            m_Values[i] = parameters[i].initial;
    }

    float Get(int32_t index) const { return m_Values[size_t(index)].load(std::memory_order_relaxed); }
    float GetSampleRate() const;

    virtual void Prepare(int32_t channels) = 0;
    virtual void Run(const float* input, float* output, uint32_t frames, int32_t channels) = 0;
    /// Forgets what it holds of earlier blocks. Prepare is called next.
    virtual void Forget() = 0;

private:
    void JoinSound() override;
    bool PassesThrough() override;
    void Process(float* input, float* output, uint32_t frames, int32_t inputChannels, int32_t channels) final;

    const DSPParameter* m_Parameters;
    const int32_t m_Count;
    std::vector<std::atomic<float>> m_Values;
    std::atomic<bool> m_IsDirty{true};
    uint64_t m_Block = 0;       // the last block that the effect took part in
    bool m_WasBypassed = false; // in that block
    bool m_JoinsSound = false;
    Buffer<float> m_Input{kMixMemory}; // a copy of the input, which fades in or out when m_WasBypassed changes
};

/// The setting of an effect, which is one number or several. A new setting takes over within a block: the output of the
/// old one fades into that of the new one, so that nothing jumps.
///
///     m_Setting.ForEachFrame(frames, [&](auto make) { *output++ = make([&](const Setting& set) { return ...; }); });
template <class Setting>
class Fading
{
public:
    void Set(const Setting& next)
    {
        m_Last = std::exchange(m_Next, next);
        m_IsChanging = std::exchange(m_IsSet, true);
    }
    template <class Function>
    void ForEachFrame(uint32_t frames, Function function)
    {
        const Setting last = m_Last, next = m_Next; // copies, which writing samples can't change
        if (!std::exchange(m_IsChanging, false))
        {
            for (uint32_t frame = 0; frame < frames; ++frame)
                function([&](auto make) { return make(next); });
            return;
        }
        for (uint32_t frame = 0; frame < frames; ++frame)
            function(
                [&, part = float(frame) / float(frames)](auto make)
                {
                    const float before = make(last);
                    return before + (make(next) - before) * part;
                });
    }

private:
    Setting m_Last{};
    Setting m_Next{};
    bool m_IsSet = false;
    bool m_IsChanging = false;
};

/// Holds the last samples of one channel.
class DelayLine
{
public:
    /// Changes the length. A longer line keeps what it holds; the oldest of that fades in, as there is nothing before
    /// it.
    void SetLength(size_t length)
    {
        size_t size = 1;
        while (size <= length)
            size *= 2;
        if (size <= m_Samples.size())
            return;
        std::vector<float> samples(size, 0);
        const float fading = float(m_Samples.size()) / 8;
        for (size_t back = 1; back <= m_Samples.size(); ++back)
            samples[(m_Next - back) & (size - 1)] =
                Read(back) * std::min(float(m_Samples.size() - back) / fading, 1.0F);
        m_Samples.swap(samples);
    }
    void Write(float sample) { m_Samples[m_Next++ & (m_Samples.size() - 1)] = sample; }
    /// Reads a sample, of which 1 is the newest.
    float Read(size_t back) const { return m_Samples[(m_Next - back) & (m_Samples.size() - 1)]; }
    float ReadBetween(float back) const
    {
        const auto whole = size_t(back);
        const float part = back - float(whole);
        return Read(whole) * (1 - part) + Read(whole + 1) * part;
    }

private:
    std::vector<float> m_Samples;
    size_t m_Next = 0;
};

enum ReverbParameter : int32_t
{
    kReverbDryLevel,
    kReverbRoom,
    kReverbRoomHF,
    kReverbDecayTime,
    kReverbDecayHFRatio,
    kReverbReflectionsLevel,
    kReverbReflectionsDelay,
    kReverbLevel,
    kReverbDelay,
    kReverbDiffusion,
    kReverbDensity,
    kReverbHFReference,
    kReverbRoomLF,
    kReverbLFReference
};
DSP* CreateReverbEffect(System& system);
} // namespace SoundKit
