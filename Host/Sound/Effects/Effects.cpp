/*
 * Filters, echoes, distorts or thickens blocks of interleaved samples, and makes such a unit from
 * its type number. SetParameter stores a clamped value and raises a flag; Process takes the flag
 * down, has the unit work out its settings in Prepare, and then calls Run. PassesThrough compares
 * block numbers to learn whether the unit has rested, and makes it drop stale samples. Forget may
 * empty the lists that Run walks through, one entry per channel, so Prepare has to come between
 * the two.
 */
#include "Host/Sound/Effects/Effects.h"

#include "Host/Sound/Mixer.h"

#include <algorithm>
#include <array>
#include <utility>

namespace SoundKit
{
static constexpr float kPi = 3.14159265F;

Result Effect::SetParameter(int32_t index, float value)
{
    // A negative index turns into a huge one here, so a single comparison refuses both ends.
    if (size_t(index) >= m_Values.size())
        return kInvalidParameter;
    // std::clamp lets NaN through, and one NaN would stay in the memory of a filter or an echo.
    if (!std::isfinite(value))
        return kInvalidNumber;
    m_Values[size_t(index)] = std::clamp(value, m_Parameters[index].minimum, m_Parameters[index].maximum);
    // Raised after the value is stored: the other way round, Process could take the flag down,
    // prepare with the old value and miss the new one.
    m_IsDirty = true;
    return kOk;
}

Result Effect::GetParameter(int32_t index, float* value) const
{
    if (size_t(index) >= m_Values.size())
        return kInvalidParameter;
    *value = Get(index);
    return kOk;
}

float Effect::GetSampleRate() const
{
    return float(m_System.GetSoftwareFormat().sampleRate);
}

/// Behaves as if the effect had been bypassed until now. Its wave would otherwise begin in the middle, and click in
/// each echo.
void Effect::JoinSound()
{
    // If PassesThrough runs next in the following block, it finds no gap and keeps the
    // m_WasBypassed set here. Unless the effect is bypassed, Process then fades it in.
    m_Block = GetMixer()->GetBlock();
    m_WasBypassed = m_JoinsSound = true;
}

/// Whether the input goes through unchanged. An effect that is bypassed while it is heard runs for a block more, and
/// what it holds then is no part of what it hears next.
bool Effect::PassesThrough()
{
    const uint64_t block = GetMixer()->GetBlock();
    const bool hasRested = std::exchange(m_Block, block) + 1 != block;
    // After a rest there is no earlier output to fade from, so the present bypass state also
    // counts as the last one, and Process doesn't fade.
    if (hasRested)
        m_WasBypassed = GetBypass();
    if (GetBypass() && m_WasBypassed)
        return true;
    if (hasRested || m_WasBypassed)
    {
        Forget();
        m_IsDirty = true;
    }
    return false;
}

/// Coming and going take a block.
void Effect::Process(float* input, float* output, uint32_t frames, int32_t, int32_t channels)
{
    // Taken down before Prepare reads the values, so a change that arrives meanwhile raises it
    // again for the next block.
    if (m_IsDirty.exchange(false))
        Prepare(channels);
    const float* heard = input;
    if (std::exchange(m_JoinsSound, false))
    {
        m_Input.Reserve(size_t(frames) * size_t(channels));
        // Dividing i by the channels gives the frame, so its channels share one gain: 0, 0.25, 0.5
        // and 0.75 for 4 frames. The copy leaves the input whole for the dry part below.
        for (size_t i = 0; i < size_t(frames) * size_t(channels); ++i)
            m_Input[i] = input[i] * float(i / size_t(channels)) / float(frames);
        heard = m_Input.Data();
    }
    Run(heard, output, frames, channels);
    const bool isBypassed = GetBypass();
    if (std::exchange(m_WasBypassed, isBypassed) == isBypassed)
        return;
    for (uint32_t frame = 0; frame < frames; ++frame)
    {
        // Reaches 1 on the last frame. When bypass sets in, that frame equals the input, so the
        // next block can pass through without a step.
        const float part = float(frame + 1) / float(frames);
        const float dry = isBypassed ? part : 1 - part;
        for (int32_t channel = 0; channel < channels; ++channel, ++input, ++output)
            *output += (*input - *output) * dry;
    }
}

namespace
{
/// The plain sum of what goes in.
class MixerEffect final : public DSP
{
public:
    explicit MixerEffect(System& system) : DSP(system, "Mixer") {}

private:
    bool PassesThrough() override { return true; }
};

/// Lets low or high frequencies pass, and may stress those at the border.
class PassFilter final : public Effect
{
public:
    PassFilter(System& system, bool isHighPass)
        : Effect(system, isHighPass ? "High Pass" : "Low Pass", kParameters), m_IsHighPass(isHighPass)
    {
    }

private:
    static constexpr DSPParameter kParameters[] = {{10, 22000, 5000, "Cutoff freq", "Hz"}, {1, 10, 1, "Resonance"}};

    void Prepare(int32_t channels) override
    {
        m_State.resize(size_t(channels));
        // The tangent runs off to infinity at half the sample rate, hence the limit: 22000 Hz at
        // 44100 is 0.4989 of the rate, and becomes 0.49.
        m_TargetSlope = std::tan(kPi * std::min(Get(0) / GetSampleRate(), kHighestCutoff));
        m_TargetDamping = 1 / (Get(1) * 0.70710678F);
        // 0 means never prepared, as any cutoff gives a larger slope. Without this start, Run
        // would divide by 0 to get its growth.
        if (m_Slope == 0)
        {
            m_Slope = m_TargetSlope;
            m_Damping = m_TargetDamping;
        }
    }

    void Forget() override { m_State.clear(); }

    /// Two integrators in a ring. What they hold stays right when their numbers change, which they do within a block.
    void Run(const float* input, float* output, uint32_t frames, int32_t channels) override
    {
        static const float kOpen = std::tan(kPi * kHighestCutoff);
        if (!m_IsHighPass && m_Slope >= kOpen && m_TargetSlope >= kOpen)
        {
            std::copy_n(input, size_t(frames) * size_t(channels), output);
            // For a steady input, the filter rests with band at 0 and low at the input. Leaving it
            // so lets it take over later without a jump.
            for (int32_t channel = 0; channel < channels; ++channel)
                m_State[size_t(channel)] = {0, input[size_t(frames - 1) * size_t(channels) + size_t(channel)]};
            return;
        }
        const bool isChanging = m_Slope != m_TargetSlope || m_Damping != m_TargetDamping;
        // Equal ratios make an even sweep to the ear: from 0.1 to 0.4, the slope is 0.2 half way.
        const float growth = isChanging ? std::pow(m_TargetSlope / m_Slope, 1 / float(frames)) : 1;
        const float dampingStep = (m_TargetDamping - m_Damping) / float(frames);
        float gain = 1 / (1 + m_Slope * (m_Slope + m_Damping));
        for (uint32_t frame = 0; frame < frames; ++frame)
        {
            if (isChanging)
            {
                m_Slope *= growth;
                m_Damping += dampingStep;
                gain = 1 / (1 + m_Slope * (m_Slope + m_Damping));
            }
            for (auto& [band, low] : m_State)
            {
                const float in = *input++;
                // The ring feeds middle back within the same frame. The division in gain solves
                // that equation, so no sample of delay is needed.
                const float middle = gain * (band + m_Slope * (in - low));
                const float bottom = low + m_Slope * middle;
                band = 2 * middle - band;
                low = 2 * bottom - low;
                *output++ = m_IsHighPass ? in - m_Damping * middle - bottom : bottom;
            }
        }
        // Rounding may leave the values slightly off, and isChanging compares exactly.
        m_Slope = m_TargetSlope;
        m_Damping = m_TargetDamping;
    }

    static constexpr float kHighestCutoff = 0.49F; // of the sample rate

    const bool m_IsHighPass;
    float m_Slope = 0; // of the integrators: grows with the cutoff
    float m_TargetSlope = 0;
    float m_Damping = 1;
    float m_TargetDamping = 1;
    std::vector<std::array<float, 2>> m_State;
};

// Each channel's line is fed with the input and a share of its own output: with a decay of 0.5, a
// single 1 comes back as 1, 0.5, 0.25 and so on.
class Echo final : public Effect
{
public:
    explicit Echo(System& system) : Effect(system, "Echo", kParameters) {}

private:
    static constexpr DSPParameter kParameters[] = {{10, 5000, 500, "Delay", "ms"},
                                                   {0, 1, 0.5F, "Decay ratio"},
                                                   {0, 16, 0, "Max channels"},
                                                   {0, 1, 1, "Drymix"},
                                                   {0, 1, 1, "Wetmix"}};

    struct Setting
    {
        size_t delay;
        float decay, dry, wet;
    };

    void Prepare(int32_t channels) override
    {
        const auto delay = size_t(Get(0) * GetSampleRate() / 1000);
        m_Setting.Set({delay, Get(1), Get(3), Get(4)});
        m_Lines.resize(size_t(channels));
        // Lines never shrink here, so while a shorter delay fades in, the old one can still be
        // read.
        for (DelayLine& line : m_Lines)
            line.SetLength(delay);
    }
    void Forget() override { m_Lines.clear(); }
    void Run(const float* input, float* output, uint32_t frames, int32_t) override
    {
        // While a setting changes, make calls its function twice, for the old and the new one.
        // Taking input and writing to the line must therefore stay outside those functions.
        const auto runFrame = [&](auto make)
        {
            for (DelayLine& line : m_Lines)
            {
                const float in = *input++;
                // Read comes before Write, so 1 is the frame before this one, and a delay of 3
                // repeats frame 0 in frame 3.
                const float echo = make([&](const Setting& set) { return line.Read(set.delay); });
                line.Write(in + echo * make([](const Setting& set) { return set.decay; }));
                *output++ = make([=](const Setting& set) { return in * set.dry + echo * set.wet; });
            }
        };
        m_Setting.ForEachFrame(frames, runFrame);
    }

    Fading<Setting> m_Setting;
    std::vector<DelayLine> m_Lines;
};

class Distortion final : public Effect
{
public:
    explicit Distortion(System& system) : Effect(system, "Distortion", kParameters) {}

private:
    static constexpr DSPParameter kParameters[] = {{0, 1, 0.5F, "Level"}};

    void Prepare(int32_t) override
    {
        // Level 1 would divide by 0; the limit gives a hardness of 198.
        constexpr float kHardest = 0.99F;
        const float level = std::min(Get(0), kHardest);
        // Level 0.5 gives hardness 2, which lifts a sample of 0.5 to 0.5 * 3 / 2 = 0.75, while 0,
        // 1 and -1 stay where they are.
        m_Hardness.Set(2 * level / (1 - level));
    }
    void Forget() override {}
    void Run(const float* input, float* output, uint32_t frames, int32_t channels) override
    {
        const auto runFrame = [&](auto make)
        {
            for (int32_t channel = 0; channel < channels; ++channel)
                *output++ = make([in = *input++](float hardness)
                                 { return in * (1 + hardness) / (1 + hardness * std::fabs(in)); });
        };
        m_Hardness.ForEachFrame(frames, runFrame);
    }

    Fading<float> m_Hardness;
};

/// Three voices that follow a moment later, and never quite as long.
class Chorus final : public Effect
{
public:
    explicit Chorus(System& system) : Effect(system, "Chorus", kParameters) {}

private:
    static constexpr DSPParameter kParameters[] = {{0, 1, 0.5F, "Dry mix"},        {0, 1, 0.5F, "Wet mix tap 1"},
                                                   {0, 1, 0.5F, "Wet mix tap 2"},  {0, 1, 0.5F, "Wet mix tap 3"},
                                                   {0.1F, 100, 40, "Delay", "ms"}, {0, 20, 0.8F, "Rate", "Hz"},
                                                   {0, 1, 0.03F, "Depth"}};

    struct Setting
    {
        float Mix(float in, const DelayLine& line, const float (&waves)[3]) const
        {
            float out = in * dry;
            // A delay of 1920 samples with a depth of 0.03 swings between 1862.4 and 1977.6. Below
            // 1, ReadBetween would mix in place 0, which holds the oldest sample.
            for (int tap = 0; tap < 3; ++tap)
                out += line.ReadBetween(std::max(delay * (1 + depth * waves[tap]), 1.0F)) * wet[tap];
            return out;
        }

        float dry, wet[3];
        float delay, depth;
    };

    void Prepare(int32_t channels) override
    {
        const float delay = Get(4) * GetSampleRate() / 1000;
        m_Setting.Set({Get(0), {Get(1), Get(2), Get(3)}, delay, Get(6)});
        m_Lines.resize(size_t(channels));
        // At depth 1 a tap reaches twice the delay; the rest is room for the neighbour that
        // ReadBetween takes.
        for (DelayLine& line : m_Lines)
            line.SetLength(size_t(delay * 2) + 4);
    }
    void Forget() override { m_Lines.clear(); }
    void Run(const float* input, float* output, uint32_t frames, int32_t) override
    {
        const float turn = 2 * kPi * Get(5) / GetSampleRate();
        const float turnSine = std::sin(turn), turnCosine = std::cos(turn);
        const auto runFrame = [&](auto make)
        {
            const float waves[] = {m_Sine, m_Cosine, -m_Sine}; // a quarter of a turn apart
            // Turning a point on the unit circle saves a sine per frame. The result waits in a
            // local, because the next line needs the old m_Sine.
            const float sine = m_Sine * turnCosine + m_Cosine * turnSine;
            m_Cosine = m_Cosine * turnCosine - m_Sine * turnSine;
            m_Sine = sine;
            for (DelayLine& line : m_Lines)
            {
                const float in = *input++;
                // Written first, so 1 is the present sample, unlike in Echo.
                line.Write(in);
                *output++ = make([&](const Setting& set) { return set.Mix(in, line, waves); });
            }
        };
        m_Setting.ForEachFrame(frames, runFrame);
        const float length = std::hypot(m_Sine, m_Cosine); // rounding makes it drift away from 1
        m_Sine /= length;
        m_Cosine /= length;
    }

    Fading<Setting> m_Setting;
    float m_Sine = 0;
    float m_Cosine = 1;
    std::vector<DelayLine> m_Lines;
};
} // namespace

DSP* CreateEffect(System& system, int32_t type)
{
    switch (type)
    {
    case kMixerUnit:
        return new MixerEffect(system);
    case kLowPassUnit:
    case kHighPassUnit:
        return new PassFilter(system, type == kHighPassUnit);
    case kEchoUnit:
        return new Echo(system);
    case kDistortionUnit:
        return new Distortion(system);
    case kChorusUnit:
        return new Chorus(system);
    case kReverbUnit:
        return CreateReverbEffect(system);
    default:
        return nullptr;
    }
}
} // namespace SoundKit
