/*
 * Adds the sound of a room. Each frame is summed into one signal, filtered and written to an input
 * line, from which six reflections and the late part are read; the late part passes two diffusers
 * and feeds eight delay lines, whose ends are mixed and written back. Prepare turns the parameters
 * into filter numbers, line lengths and targets. Run moves gains and delays to those targets
 * between BeginBlock and EndBlock, and relies on the lines that Prepare sizes, also after Forget
 * has emptied them.
 */
#include "Host/Sound/Effects/Effects.h"
#include "Host/Sound/Panning.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace SoundKit
{
namespace
{
constexpr float kPi = 3.14159265F;
constexpr size_t kLines = 8;
constexpr float kLineSeconds[kLines] = {0.0297F, 0.0371F, 0.0411F, 0.0437F, 0.0533F, 0.0589F, 0.0631F, 0.0713F};
constexpr float kReflectionSeconds[] = {0, 0.0043F, 0.0077F, 0.0119F, 0.0161F, 0.0213F};
constexpr size_t kReflections = std::size(kReflectionSeconds);
constexpr float kLongestDelay = 0.3F + 0.1F + kReflectionSeconds[kReflections - 1];

float ToGain(float hundredthsOfDecibel)
{
    // -2000 gives 0.1. The lowest value becomes real silence rather than 0.00001.
    return hundredthsOfDecibel <= -10000 ? 0 : std::pow(10.0F, hundredthsOfDecibel / 2000);
}

/// Lets low frequencies pass.
struct Damper
{
    float Run(float in) { return m_Last = in + (m_Last - in) * m_Memory; }

    /// Sets the filter so that `frequency`, in turns a sample, keeps this share of its level.
    void Set(float share, float frequency)
    {
        const float square = share * share;
        // Solves a quadratic for the memory at which the filter's power at this frequency equals
        // square. Its two roots multiply to 1, and the smaller keeps the filter stable. A share of
        // 0.7071 at 0.25 gives (1 - 0.866) / 0.5 = 0.268.
        const float middle = 1 - square * std::cos(2 * kPi * std::min(frequency, 0.5F));
        // For a share of 1, the formula would be 0 / 0.
        m_Memory =
            square >= 0.9999F
                ? 0
                : (middle - std::sqrt(std::max(middle * middle - (1 - square) * (1 - square), 0.0F))) / (1 - square);
    }

    float m_Memory = 0;
    float m_Last = 0;
};

/// Spreads a sound in time, and leaves its frequencies as they are.
struct Diffuser
{
    // Feeding back and subtracting with the same amount is what keeps all frequencies equally
    // loud. With 0.5, a single 1 gives -0.5, then 0.75 and 0.375, one length apart.
    float Run(float in, float amount)
    {
        const float old = m_Line.Read(m_Length);
        const float inner = in + old * amount;
        m_Line.Write(inner);
        return old - inner * amount;
    }
    void SetLength(size_t length)
    {
        m_Length = length;
        m_Line.SetLength(length);
    }

    DelayLine m_Line;
    size_t m_Length = 1;
};

/// A gain or a delay that goes from one value to the next within a block.
class Smooth
{
public:
    void Set(float value) { m_Target = value; }
    void BeginBlock(uint32_t frames)
    {
        // Gains and delays here are never negative, so -1 can stand for none. The first block then
        // starts at the target rather than sweeping up to it.
        if (m_Value < 0)
            m_Value = m_Target;
        m_Step = (m_Target - m_Value) / float(frames);
    }
    float GetNext() { return m_Value += m_Step; }
    void EndBlock() { m_Value = m_Target; }

private:
    float m_Value = -1; // none yet
    float m_Target = 0;
    float m_Step = 0;
};

/// A room: a few reflections first, then eight delay lines that feed each other until all has faded. Each line loses as
/// much as its length takes, and more of the high frequencies.
class ReverbEffect final : public Effect
{
public:
    explicit ReverbEffect(System& system) : Effect(system, "SFX Reverb", kParameters) {}

private:
    // In the order of ReverbParameter, whose values index this table.
    static constexpr DSPParameter kParameters[] = {
        {-10000, 0, 0, "Dry Level", "mB"},      {-10000, 0, 0, "Room", "mB"},
        {-10000, 0, 0, "Room HF", "mB"},        {0.1F, 20, 1, "Decay Time", "s"},
        {0.1F, 2, 0.5F, "Decay HF Ratio"},      {-10000, 1000, -10000, "Reflections", "mB"},
        {0, 0.3F, 0.02F, "Reflect Delay", "s"}, {-10000, 2000, 0, "Reverb", "mB"},
        {0, 0.1F, 0.04F, "Reverb Delay", "s"},  {0, 100, 100, "Diffusion", "%"},
        {0, 100, 100, "Density", "%"},          {20, 20000, 5000, "HF Reference", "Hz"},
        {-10000, 0, 0, "Room LF", "mB"},        {20, 10000, 250, "LF Reference", "Hz"}};

    void Prepare(int32_t) override
    {
        const float rate = GetSampleRate();
        m_Dry.Set(ToGain(Get(kReverbDryLevel)));
        const float room = ToGain(Get(kReverbRoom));
        // The reflections add up roughly as powers, so the six are divided by sqrt(6).
        m_ReflectionGain.Set(room * ToGain(Get(kReverbReflectionsLevel)) / std::sqrt(float(kReflections)));
        m_HighDamper.Set(ToGain(Get(kReverbRoomHF)), Get(kReverbHFReference) / rate);
        m_LowDamper.Set(0.70710678F, Get(kReverbLFReference) / rate);
        // The share of the low frequencies that Run takes away: 0 for 0 mB, 1 for silence.
        m_LowCut.Set(1 - ToGain(Get(kReverbRoomLF)));

        m_Input.SetLength(size_t(kLongestDelay * rate) + 3);
        const float reflectionsDelay = Get(kReverbReflectionsDelay);
        // Whole samples keep a settled delay from being blurred between neighbours. Run writes to
        // m_Input before reading, so 1 is the present sample.
        for (size_t i = 0; i < kReflections; ++i)
            m_ReflectionDelays[i].Set(1 + std::floor((reflectionsDelay + kReflectionSeconds[i]) * rate));
        m_LateDelay.Set(1 + std::floor((reflectionsDelay + Get(kReverbDelay)) * rate));

        m_Diffusion.Set(0.7F * Get(kReverbDiffusion) / 100);
        m_Diffusers[0].SetLength(size_t(0.0047F * rate));
        m_Diffusers[1].SetLength(size_t(0.0036F * rate));

        constexpr float kLargest = 1.5F;
        const float size = kLargest - Get(kReverbDensity) / 200; // dense rooms have short ways
        const float decay = Get(kReverbDecayTime);
        // Capped at 1, since a damper can only take away: high frequencies never outlast the rest.
        const float highDecay = decay * std::min(Get(kReverbDecayHFRatio), 1.0F);
        float energy = 0;
        std::array<size_t, kLines> lengths;
        for (size_t i = 0; i < kLines; ++i)
        {
            const float seconds = kLineSeconds[i] * size;
            lengths[i] = size_t(seconds * rate);
            m_Lines[i].SetLength(size_t(kLineSeconds[i] * kLargest * rate));
            // A way of 0.05 s fits 20 times into a decay of 1 s, so each trip costs 3 decibels, a
            // factor of 0.708.
            m_Feedback[i] = std::pow(10.0F, -3 * seconds / decay); // 60 decibels in the decay time
            m_Dampers[i].Set(std::pow(10.0F, -3 * seconds * (1 / highDecay - 1 / decay)),
                             Get(kReverbHFReference) / rate);
            // The energy of all trips through a line, as the sum of a geometric series: about 2
            // for a feedback of 0.708. m_LateGain divides by the root of the mean, so that a
            // longer decay isn't much louder.
            energy += 1 / (1 - m_Feedback[i] * m_Feedback[i]);
        }
        m_Lengths.Set(lengths);
        m_LateGain.Set(room * ToGain(Get(kReverbLevel)) / std::sqrt(energy / kLines));
    }

    void Forget() override
    {
        m_HighDamper = m_LowDamper = {};
        m_Input = {};
        std::fill(std::begin(m_Diffusers), std::end(m_Diffusers), Diffuser());
        std::fill(std::begin(m_Lines), std::end(m_Lines), DelayLine());
        std::fill(std::begin(m_Dampers), std::end(m_Dampers), Damper());
    }

    void Run(const float* input, float* output, uint32_t frames, int32_t channels) override
    {
        ForEachSmooth([=](Smooth& value) { value.BeginBlock(frames); });
        // As loud from many loudspeakers as from two. The one for the bass is no part of the room.
        const int32_t bass = HasBassSpeaker(channels) ? kBassSpeaker : -1;
        const int32_t heard = bass < 0 ? channels : channels - 1;
        const float share = 1 / float(std::min(heard, 2));
        // Five heard loudspeakers get 0.632 each, whose powers add up to 2, as from a pair at full
        // level.
        const float wet = std::sqrt(2 / float(std::max(heard, 2)));
        const auto runFrame = [&](auto make)
        {
            // GetNext stays outside make, which runs its function twice while lengths change and
            // would step twice.
            const float dry = m_Dry.GetNext(), reflectionGain = m_ReflectionGain.GetNext();
            float sum = 0;
            for (int32_t channel = 0; channel < channels; ++channel)
                sum += channel != bass ? input[channel] : 0;
            sum = m_HighDamper.Run(sum * share);
            m_Input.Write(sum - m_LowDamper.Run(sum) * m_LowCut.GetNext());

            float sides[2] = {};
            for (size_t i = 0; i < kReflections; ++i)
                sides[i % 2] += m_Input.ReadBetween(m_ReflectionDelays[i].GetNext()) * reflectionGain;
            RunLines(sides, make);
            for (int32_t channel = 0; channel < channels; ++channel)
                output[channel] = input[channel] * dry + (channel != bass ? sides[channel % 2] * wet : 0);
            input += channels;
            output += channels;
        };
        m_Lengths.ForEachFrame(frames, runFrame);
        ForEachSmooth([](Smooth& value) { value.EndBlock(); });
    }

    template <class Function>
    void RunLines(float (&sides)[2], Function make)
    {
        float in = m_Input.ReadBetween(m_LateDelay.GetNext());
        const float diffusion = m_Diffusion.GetNext();
        for (Diffuser& diffuser : m_Diffusers)
            in = diffuser.Run(in, diffusion);
        // All ends are read before any line is written, so each length counts from the frame
        // before.
        std::array<float, kLines> ends;
        for (size_t i = 0; i < kLines; ++i)
            ends[i] = make([&](const auto& lengths) { return m_Lines[i].Read(lengths[i]); });
        const float lateGain = m_LateGain.GetNext() * 0.5F;
        for (size_t i = 0; i < kLines; ++i)
            sides[i % 2] += (i % 4 < 2 ? ends[i] : -ends[i]) * lateGain;

        // Every line gets something of every other one, and nothing is lost.
        for (size_t distance = 1; distance < kLines; distance *= 2)
            for (size_t i = 0; i < kLines; ++i)
                if (!(i & distance))
                {
                    // Each of the three rounds doubles the power, and kScale takes that factor of
                    // 8 back. A single 1 ends up as 0.354, with either sign, in all eight lines.
                    const float first = ends[i], second = ends[i + distance];
                    ends[i] = first + second;
                    ends[i + distance] = first - second;
                }
        constexpr float kScale = 0.35355339F; // 1 / sqrt(kLines)
        for (size_t i = 0; i < kLines; ++i)
            m_Lines[i].Write(in + m_Dampers[i].Run(ends[i] * kScale * m_Feedback[i]));
    }

    template <class Function>
    void ForEachSmooth(Function function)
    {
        // Every Smooth has to be visited here or below: one left out would stay at -1.
        for (Smooth* value : {&m_Dry, &m_ReflectionGain, &m_LateGain, &m_LateDelay, &m_LowCut, &m_Diffusion})
            function(*value);
        std::for_each_n(m_ReflectionDelays, kReflections, function);
    }

    Smooth m_Dry, m_ReflectionGain, m_LateGain, m_LowCut, m_Diffusion;
    Damper m_HighDamper, m_LowDamper;
    DelayLine m_Input;
    Smooth m_ReflectionDelays[kReflections];
    Smooth m_LateDelay;
    Diffuser m_Diffusers[2];
    DelayLine m_Lines[kLines];
    Fading<std::array<size_t, kLines>> m_Lengths;
    float m_Feedback[kLines] = {};
    Damper m_Dampers[kLines];
};
} // namespace

DSP* CreateReverbEffect(System& system)
{
    return new ReverbEffect(system);
}
} // namespace SoundKit
