/*
 * Processes blocks of interleaved samples for a mixer's own effects and offers them as plug-in
 * definitions. Each process function finds its state in effectData. A fader applies its gain and
 * then meters the result or watches it for silence. A send adds its sound to the side chain of its
 * target, where Receive mixes it in and Duck Volume lets it control the gain. Targets of faders
 * and sends arrive through relaxed atomics, and ramps on the mixer thread follow them.
 */
#include "Modules/Audio/MixerRuntime/AudioMixerEffects.h"

#include "Modules/Audio/Effects/AudioPluginEffect.h"
#include "Modules/Audio/FastPower.h"
#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace
{
constexpr float kNotQuiteZero = 1e-16F; // keeps numbers that fade away from becoming denormal, which is slow
constexpr float kAudibleStep = 0.001F;

// --- Faders ---

void Copy(const float* input, float* output, size_t count)
{
    if (input != output)
        std::memcpy(output, input, count * sizeof(float));
}

/// Applies the gain. Sounds that begin now have it from their first sample on, while it changes slowly for all others,
/// which would click.
void ApplyGain(AudioMixerFader& fader, const float* input, float* output, uint32_t length, int32_t channels)
{
    if (length == 0)
        return;
    const size_t count = size_t(length) * size_t(channels);
    // Reads the last frame before anything is written, as input and output may be the same buffer.
    // An empty block has no such frame, hence the return above.
    const bool isSounding = std::any_of(input + count - channels, input + count, [](float x) { return x != 0; });
    const bool goesOn = std::exchange(fader.hadSound, isSounding) || fader.currentGain != 0;
    const float target = fader.targetGain.load(std::memory_order_relaxed);
    const bool hasVolume = fader.flags.load(std::memory_order_relaxed) & AudioMixerFader::kHasVolume;
    if (hasVolume && goesOn && std::fabs(target - fader.currentGain) >= kAudibleStep)
    {
        // The first frame still has the old gain; the new one is reached after the last. From 0.5
        // to 1 over 4 frames the step is 0.125, and the factors are 0.5, 0.625, 0.75 and 0.875.
        const float step = (target - fader.currentGain) / float(length);
        for (uint32_t frame = 0; frame < length; ++frame, fader.currentGain += step)
            for (int32_t channel = 0; channel < channels; ++channel)
                *output++ = *input++ * fader.currentGain;
        return;
    }
    if (hasVolume && std::fabs(target - 1) >= kAudibleStep)
        std::transform(input, input + count, output, [=](float sample) { return sample * target; });
    else
        Copy(input, output, count);
    fader.currentGain = target;
}

// Runs once per frame for each channel, so the counter counts frames. A new maximum is held at
// once and restarts the wait; after it the held value falls by a constant factor until the level
// exceeds it again.
void Hold(AudioMixerLevel& level, const AudioMixerFader& fader)
{
    if (level.level > level.hold)
    {
        level.hold = level.level;
        level.holdCounter = fader.holdSamples;
    }
    else if (level.holdCounter > 0)
        --level.holdCounter;
    else
        level.hold = level.hold * fader.holdDecay + kNotQuiteZero;
}

void StoreMaxima(const AudioMixerLevel* levels, int32_t count, std::atomic<float>& level, std::atomic<float>& hold)
{
    level = std::max_element(levels, levels + count, [](auto& a, auto& b) { return a.level < b.level; })->level;
    hold = std::max_element(levels, levels + count, [](auto& a, auto& b) { return a.hold < b.hold; })->hold;
}

void Measure(AudioMixerFader& fader, const float* samples, uint32_t length, int32_t channels)
{
    const int32_t metered = std::min(channels, AudioMixerFader::kMeteredChannels);
    for (const float* end = samples + size_t(length) * size_t(channels); samples != end; samples += channels)
        for (int32_t channel = 0; channel < metered; ++channel)
        {
            const float sample = samples[channel];
            AudioMixerLevel& rms = fader.rms[channel];
            rms.level += (sample * sample - rms.level) * fader.rmsCoefficient + kNotQuiteZero;
            Hold(rms, fader);
            AudioMixerLevel& peak = fader.peaks[channel];
            const float amplitude = std::fabs(sample);
            peak.level = amplitude < peak.level ? peak.level * fader.peakRelease + kNotQuiteZero : amplitude;
            Hold(peak, fader);
        }
    if (length == 0)
        return;
    StoreMaxima(fader.rms, metered, fader.maxRms, fader.maxRmsHold);
    StoreMaxima(fader.peaks, metered, fader.maxPeak, fader.maxPeakHold);
}

// Follows the power of each frame's loudest channel, and counts all channels, unlike the meters.
// Needs rmsCoefficient, which is 0 until SetMeteringCoefficients has run.
void MonitorSilence(AudioMixerFader& fader, const float* samples, uint32_t length, int32_t channels)
{
    float level = fader.suspendLevel.load(std::memory_order_relaxed);
    for (const float* end = samples + size_t(length) * size_t(channels); samples != end; samples += channels)
    {
        float loudest = 0;
        for (int32_t channel = 0; channel < channels; ++channel)
            loudest = std::max(loudest, std::fabs(samples[channel]));
        level += (loudest * loudest - level) * fader.rmsCoefficient + kNotQuiteZero;
    }
    fader.suspendLevel.store(level, std::memory_order_relaxed);
    int32_t countdown = fader.suspendCountdown.load(std::memory_order_relaxed);
    // Stops at 0, because negative values would run into kIsSuspended: with 300 samples left, a
    // block of 512 gives 0 and not -212.
    if (countdown > 0) // the main thread may set it meanwhile, and then it stays
        fader.suspendCountdown.compare_exchange_strong(countdown, std::max(countdown - int32_t(length), 0));
}

int32_t ProcessFader(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t channels, int32_t)
{
    auto& fader = *static_cast<AudioMixerFader*>(state->effectData);
    ApplyGain(fader, input, output, length, channels);
    const uint32_t flags = fader.flags.load(std::memory_order_relaxed);
    // Both look at the output, so a fader turned down to 0 counts as silent even while sound comes
    // in.
    if (flags & AudioMixerFader::kMeters)
        Measure(fader, output, length, channels);
    if (flags & AudioMixerFader::kMonitorsSilence)
        MonitorSilence(fader, output, length, channels);
    return 0;
}

// --- Sends ---

int32_t ProcessSend(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t channels, int32_t)
{
    const size_t count = size_t(length) * size_t(channels);
    Copy(input, output, count);
    if (count == 0)
        return 0;
    auto& send = *static_cast<AudioMixerEffect*>(state->effectData);
    float level = send.sendRampLevel;
    // Steps by sample, not by frame: from 0 to 1 in a stereo block of 512 frames that is 1/1024
    // each.
    const float step = (send.wetLevel.load(std::memory_order_relaxed) - level) / float(count);
    for (size_t i = 0; i < count; ++i, level += step)
        state->sideChainBuffer[i] += input[i] * level;
    send.sendRampLevel = level;
    return 0;
}

int32_t ProcessReceive(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t channels, int32_t)
{
    const size_t count = size_t(length) * size_t(channels);
    std::transform(input, input + count, state->sideChainBuffer, output, std::plus<>());
    return 0;
}

// --- "Duck Volume" ---

enum DuckParameter
{
    // One index serves this enum, kDuckParameters and DuckVolume::parameters, so the order must be
    // the same in all.
    kThreshold,
    kRatio,
    kAttackTime,
    kReleaseTime,
    kMakeupGain,
    kKnee,
    kSideChainMix,
    kDuckParameterCount
};

constexpr AudioEffectParameterDefinition kDuckParameters[kDuckParameterCount] = {
    {"Threshold", "dB", "Sidechain threshold above which ducking is applied", -80, 0, -10, 1, 1},
    {"Ratio", "%", "Ducking ratio", 0.2F, 10, 2, 1, 1},
    {"Attack Time", "s", "Attack time for sidechain level detector", 0, 10, 0.1F, 1, 3},
    {"Release Time", "s", "Release time for sidechain level detector", 0, 10, 0.3F, 1, 3},
    {"Make-up Gain", "dB", "Make-up gain", -80, 40, 0, 1, 1},
    {"Knee", "dB", "Sharpness of compression curve knee", 0, 50, 10, 1, 1},
    {"Sidechain Mix", "%",
     "Sidechain/source mix. If set to 100% the compressor detects level entirely from sidechain signal.", 0, 1, 1, 100,
     1}};

struct DuckVolume
{
    DuckVolume()
    {
        for (int32_t i = 0; i < kDuckParameterCount; ++i)
            parameters[i] = kDuckParameters[i].initial;
    }

    float envelope = 0; // power
    float gain = 0;
    float gainStep = 0;
    float parameters[kDuckParameterCount];
    int32_t counter = 0;
};

/// How quiet it gets, by how loud the other one is. The levels of a block's beginning hold for all of it.
struct DuckingCurve
{
    // Works on powers, so that GetGain needs no logarithm outside the knee. The factor 0.5 in the
    // exponent leads from power to amplitude: a ratio of 2 gives -0.25, and a sound 20 dB above
    // the threshold gets 100^-0.25 = 0.316, which is -10 dB.
    explicit DuckingCurve(const float* parameters)
        : makeup(std::pow(10.0F, parameters[kMakeupGain] * 0.05F))
        , thresholdFactor(std::pow(10.0F, -0.1F * parameters[kThreshold]))
        , knee(parameters[kKnee])
        , kneeFactor(std::pow(10.0F, -0.1F * knee))
        , exponent((1 / parameters[kRatio] - 1) * 0.5F)
        , kneeSlope(0.025F * exponent / (knee > 0 ? knee : 1))
    {
    }

    float GetGain(float power) const
    {
        // The knee reaches as far below the threshold as above it, and there the gain is a
        // parabola in decibels that meets both neighbours. With ratio 2 and knee 10, the threshold
        // itself gives 10^(-0.000625 * 100) = 0.866, and 10 dB above it both formulas give 0.562.
        // With a knee of 0 the parabola is never reached.
        const float excess = power * thresholdFactor;
        if (excess < kneeFactor)
            return makeup;
        if (excess >= 1 / kneeFactor)
            return std::pow(excess, exponent) * makeup;
        const float inKnee = 10 * std::log10(excess) + knee;
        return std::pow(10.0F, kneeSlope * inKnee * inKnee) * makeup;
    }

    float makeup, thresholdFactor, knee, kneeFactor, exponent, kneeSlope;
};

int32_t CreateDuckVolume(AudioEffectState* state)
{
    // Replaces whatever effectData held with a state of its own, which ReleaseDuckVolume frees
    // under the same label.
    state->effectData = NewWithLabel<DuckVolume>(kMemAudio);
    return 0;
}

int32_t ReleaseDuckVolume(AudioEffectState* state)
{
    DeleteWithLabel(static_cast<DuckVolume*>(state->effectData), kMemAudio);
    state->effectData = nullptr;
    return 0;
}

int32_t SetDuckParameter(AudioEffectState* state, int32_t index, float value)
{
    if (uint32_t(index) < kDuckParameterCount)
        static_cast<DuckVolume*>(state->effectData)->parameters[index] =
            std::clamp(value, kDuckParameters[index].minimum, kDuckParameters[index].maximum);
    return 0;
}

int32_t GetDuckLevels(AudioEffectState* state, const char*, float* buffer, int32_t count)
{
    const auto& duck = *static_cast<const DuckVolume*>(state->effectData);
    // The envelope is a power and takes 10, the gain an amplitude and takes 20. Both read minus
    // infinity before the first block.
    const float levels[] = {10 * std::log10(duck.envelope), 20 * std::log10(duck.gain)};
    std::copy_n(levels, std::clamp(count, 0, 2), buffer);
    return 0;
}

int32_t ProcessDuckVolume(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t channels,
                          int32_t)
{
    constexpr int32_t kGainSteps = 8;
    auto& duck = *static_cast<DuckVolume*>(state->effectData);
    const float* p = duck.parameters;
    const DuckingCurve curve(p);
    const auto getCoefficient = [&](float seconds)
    {
        const float steps = seconds * float(state->sampleRate) * float(channels);
        // Leaves one percent of the difference after as many updates as steps says. A time of 0
        // gives 1, with which the envelope jumps.
        return steps > 0 ? 1 - std::pow(0.01F, 1 / steps) : 1;
    };
    const float attack = getCoefficient(p[kAttackTime]);
    const float release = getCoefficient(p[kReleaseTime]);

    const float* sideChain = state->sideChainBuffer;
    for (uint32_t frame = 0; frame < length; ++frame)
    {
        // The floor of -110 dB keeps logarithms finite in silence. The loudest channel decides,
        // and all get the same gain.
        float power = 1e-11F;
        for (int32_t channel = 0; channel < channels; ++channel)
        {
            const float detected = input[channel] + (sideChain[channel] - input[channel]) * p[kSideChainMix];
            power = std::max(power, detected * detected);
        }
        duck.envelope += (power - duck.envelope) * (duck.envelope < power ? attack : release) + kNotQuiteZero;

        // The curve is costly, so it is evaluated in every 8th frame and the gain moves there in
        // equal steps: from 1 to 0.6 by -0.05. The counter set to 8 is 1 after 7 more frames, and
        // the one after that passes the test again.
        if (duck.counter-- < 2)
        {
            duck.counter = kGainSteps;
            duck.gainStep = (curve.GetGain(duck.envelope) - duck.gain) / kGainSteps;
        }
        duck.gain += duck.gainStep;
        for (int32_t channel = 0; channel < channels; ++channel)
            output[channel] = input[channel] * duck.gain;
        input += channels;
        output += channels;
        sideChain += channels;
    }
    return 0;
}
} // namespace

void AudioMixerFader::SetMeteringCoefficients(int32_t sampleRate)
{
    // The RMS takes the share of the new value, the peak the share of the old that remains, hence
    // 1 minus the coefficient. The wait before a held value falls is two seconds, 96000 frames at
    // 48 kHz.
    const auto rate = float(sampleRate);
    rmsCoefficient = CalcSmoothingCoefficient(0.99F, 0.3F * rate);
    peakRelease = 1 - CalcSmoothingCoefficient(0.9F, 1.7F * rate);
    holdDecay = FastExp2(-0.5F / rate * 3.322996F);
    holdSamples = 2 * sampleRate;
}

AudioEffectDefinition GetVUFaderDefinition()
{
    // Has no create or release, because the runtime owns the fader and hands it over as the
    // effect's data.
    return {.name = "VUFader", .process = &ProcessFader};
}

AudioEffectDefinition GetEmbeddedFaderDefinition()
{
    return {.name = "EmbeddedFader", .process = &ProcessFader};
}

AudioEffectDefinition GetSendDefinition()
{
    return {.name = "Send", .process = &ProcessSend};
}

AudioEffectDefinition GetReceiveDefinition()
{
    return {.flags = kEffectIsSideChainTarget, .name = "Receive", .process = &ProcessReceive};
}

// The one definition here with parameters and a state of its own, which create and release look
// after.
AudioEffectDefinition GetDuckVolumeDefinition()
{
    return {.parameterCount = kDuckParameterCount,
            .flags = kEffectIsSideChainTarget,
            .name = "Duck Volume",
            .create = &CreateDuckVolume,
            .release = &ReleaseDuckVolume,
            .process = &ProcessDuckVolume,
            .parameters = kDuckParameters,
            .setFloatParameter = &SetDuckParameter,
            .getFloatBuffer = &GetDuckLevels};
}
