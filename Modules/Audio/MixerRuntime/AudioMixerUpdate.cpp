#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/DSP.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/FastPower.h"
#include "Modules/Audio/MixerRuntime/AudioMixerRuntime.h"

#include <algorithm>
#include <cmath>

// How a mixer's parameters change from frame to frame, and reach the sound system.

float GetMixerGain(float decibels)
{
    constexpr float kLoudest = 120; // an infinite sample would stay in effects for good
    return decibels > -80 ? FastExp2(std::min(decibels, kLoudest) * 0.05F * 3.322996F) : 0;
}

/// The curves of transitions, with their numbers in stored mixers.
enum TransitionCurve : uint32_t
{
    kLinear,
    kSmooth,
    kSlowStart,
    kFastStart,
    kJumpAtStart,
    kJumpAtEnd,
    kEvenAmplitude, ///< of a value in decibels
    kCurveCount
};

/// The value on the way from one snapshot to another.
static float Interpolate(uint32_t curve, float from, float to, float t)
{
    if (from == to || (t >= 1 && curve < kCurveCount))
        return to;
    switch (curve)
    {
    case kLinear:
        return from + (to - from) * t;
    case kSmooth:
        return from + (to - from) * (3 * t * t - 2 * t * t * t);
    case kSlowStart:
        return from + (to - from) * t * t;
    case kFastStart:
        return from + (to - from) * std::sqrt(t);
    case kJumpAtStart:
        return t > 1e-9F ? to : from;
    case kJumpAtEnd:
        return from;
    case kEvenAmplitude:
        return 6.0206003F *
               FastLog2(FastExp2(from * 0.1660964F + FastLog2(1 - t)) + FastExp2(to * 0.1660964F + FastLog2(t)));
    default:
        return 0;
    }
}

// --- Transitions ---

void AudioMixerRuntime::BeginTransition(float duration)
{
    m_Settings.startValues.assign(m_CurrentValues.begin(), m_CurrentValues.end());
    m_Settings.position = 0;
    m_Settings.duration = duration;
}

void AudioMixerRuntime::TransitionToSnapshot(uint32_t snapshot, float duration)
{
    if (!m_Settings.isBlending && snapshot == m_Settings.snapshotIndex)
    {
        m_Settings.duration = duration; // the target is the same: it goes on from where it is
        return;
    }
    BeginTransition(duration);
    m_Settings.isBlending = false;
    m_Settings.snapshotIndex = snapshot;
}

void AudioMixerRuntime::TransitionToSnapshots(std::span<const uint32_t> snapshots, std::span<const float> weights,
                                              float duration)
{
    const auto getWeight = [&](size_t i) { return std::isfinite(weights[i]) ? std::max(weights[i], 0.0F) : 0; };
    float total = 0;
    for (size_t i = 0; i < snapshots.size(); ++i)
        total += getWeight(i);
    std::fill(m_Settings.blendTargetValues.begin(), m_Settings.blendTargetValues.end(), 0.0F);
    for (size_t i = 0; i < snapshots.size() && total > 0; ++i)
    {
        const dynamic_array<float>& values = m_Constant.snapshots[snapshots[i]].values;
        for (size_t parameter = 0; parameter < values.size(); ++parameter)
            m_Settings.blendTargetValues[parameter] += values[parameter] * (getWeight(i) / total);
    }
    BeginTransition(duration);
    m_Settings.isBlending = true;
}

void AudioMixerRuntime::AdvanceTransition(float deltaTime)
{
    const float step = m_Settings.duration > 0 ? deltaTime / m_Settings.duration : 1;
    m_Settings.position = std::min(m_Settings.position + step, 1.0F);
}

void AudioMixerRuntime::EvaluateSnapshot()
{
    const AudioMixerConstant::SnapshotConstant& target = m_Constant.snapshots[m_Settings.snapshotIndex];
    const auto evaluate = [&](uint32_t parameter, uint32_t curve)
    {
        m_CurrentValues[parameter] =
            Interpolate(curve, m_Settings.startValues[parameter], target.values[parameter], m_Settings.position);
    };
    for (uint32_t i = 0; i < m_CurrentValues.size(); ++i)
        evaluate(i, kLinear);
    for (size_t i = 0; i < target.transitionIndices.size(); ++i)
        evaluate(target.transitionIndices[i], target.transitionTypes[i]);
}

void AudioMixerRuntime::EvaluateBlend()
{
    for (size_t i = 0; i < m_CurrentValues.size(); ++i)
        m_CurrentValues[i] =
            Interpolate(kLinear, m_Settings.startValues[i], m_Settings.blendTargetValues[i], m_Settings.position);
}

void AudioMixerRuntime::ApplySettings(const AudioMixerSettings& settings)
{
    m_Settings = settings;
    UpdateMixer(0, kSuspendAtAnyLevel);
}

// --- Parameters that scripts may set ---

void AudioMixerRuntime::ClearAllExposedParameters()
{
    std::fill(m_Settings.exposedValues.begin(), m_Settings.exposedValues.end(), kNotSet);
}

float AudioMixerRuntime::GetExposedParameter(int32_t index) const
{
    const float value = m_Settings.exposedValues[size_t(index)];
    return value > kNotSet ? value : m_CurrentValues[m_Constant.exposedParameterIndices[size_t(index)]];
}

void AudioMixerRuntime::ApplyExposedValues()
{
    for (size_t i = 0; i < m_Settings.exposedValues.size(); ++i)
        if (m_Settings.exposedValues[i] > kNotSet)
            m_CurrentValues[m_Constant.exposedParameterIndices[i]] = m_Settings.exposedValues[i];
}

// --- The sound system ---

void AudioMixerRuntime::ApplyGroups()
{
    for (size_t i = 0; i < m_Constant.groups.size(); ++i)
    {
        const AudioMixerConstant::GroupConstant& group = m_Constant.groups[i];
        const float gain = GetMixerGain(m_CurrentValues[group.volumeIndex]);
        for (AudioMixerFader* fader : {&m_GroupFaders[i], &m_EmbeddedFaders[i]})
        {
            if (!(fader->flags & AudioMixerFader::kHasVolume) || !fader->dsp)
                continue;
            fader->targetGain.store(gain, std::memory_order_relaxed);
            fader->dsp->SetRelativeAudibility(gain);
        }
        if (HasChanged(group.pitchIndex))
            m_ChannelGroups[i]->SetPitch(m_CurrentValues[group.pitchIndex]);
    }
}

void AudioMixerRuntime::ApplyWetLevel(uint32_t index)
{
    const EffectConstant& constant = m_Constant.effects[index];
    AudioMixerEffect& effect = m_Effects[index];
    float wet = GetMixerGain(m_CurrentValues[constant.wetMixLevelIndex]);
    if (constant.type == AudioMixerConstant::kSend &&
        m_GroupMuted[m_Constant.effects[constant.sendTargetEffectIndex].groupConstantIndex])
        wet = 0;
    effect.wetLevel.store(wet, std::memory_order_relaxed);
    if (effect.sendConnection)
        effect.sendConnection->SetRelativeAudibility(wet);
    for (const auto& [connection, level] : {std::pair(effect.wetConnection, wet), {effect.dryConnection, 1 - wet}})
    {
        if (!connection)
            continue;
        connection->SetMix(level);
        connection->SetRelativeAudibility(level);
    }
}

/// The engine's own effects always run: a silent send still has to fade out.
void AudioMixerRuntime::ApplyBypass(uint32_t index)
{
    const EffectConstant& constant = m_Constant.effects[index];
    const AudioMixerEffect& effect = m_Effects[index];
    const bool isBypassed =
        effect.wetLevel == 0
            ? constant.type != AudioMixerConstant::kSend
            : constant.type >= 0 && (constant.bypass || m_Constant.groups[constant.groupConstantIndex].bypassEffects);
    if (effect.dsp->GetBypass() != isBypassed)
        effect.dsp->SetBypass(isBypassed);
}

void AudioMixerRuntime::UpdateBypass()
{
    for (uint32_t i = 0; i < m_Constant.effects.size(); ++i)
        if (m_Effects[i].dsp)
            ApplyBypass(i);
}

void AudioMixerRuntime::ApplyEffects()
{
    for (uint32_t i = 0; i < m_Constant.effects.size(); ++i)
    {
        const EffectConstant& constant = m_Constant.effects[i];
        SoundKit::DSP* unit = m_Effects[i].dsp;
        if (!unit)
            continue;
        if (constant.wetMixLevelIndex != AudioMixerConstant::kNone)
        {
            ApplyWetLevel(i);
            ApplyBypass(i);
        }
        size_t& count = m_Effects[i].parameterCount;
        for (size_t p = 0; p < std::min(constant.parameterIndices.size(), count); ++p)
        {
            const uint32_t parameter = constant.parameterIndices[p];
            if (!HasChanged(parameter))
                continue;
            const SoundKit::Result result = unit->SetParameter(int32_t(p), m_CurrentValues[parameter]);
            if (result == SoundKit::kInvalidParameter)
                count = p;
            if (result != SoundKit::kInvalidNumber)
                Check(result);
        }
    }
}

void AudioMixerRuntime::UpdateMixer(float deltaTime, float suspendThreshold)
{
    AdvanceTransition(deltaTime);
    if (m_Settings.isBlending)
        EvaluateBlend();
    else
        EvaluateSnapshot();
    ApplyExposedValues();
    ApplyGroups();
    ApplyEffects();
    m_AppliedValues.assign(m_CurrentValues.begin(), m_CurrentValues.end());
    SuspendWhenSilent(suspendThreshold);
}

// --- Rest ---

/// Suspends the mixer when it has been silent. It stays awake as long as something plays and for a second afterwards,
/// and then while it can still be heard or another echo may follow.
void AudioMixerRuntime::SuspendWhenSilent(float threshold)
{
    if (IsChannelGroupPlaying(*m_ChannelGroups[0]))
    {
        SetSuspended(false);
        return;
    }
    AudioMixerFader& master = m_GroupFaders[0];
    if (!(master.flags & AudioMixerFader::kMonitorsSilence) || master.suspendCountdown == AudioMixerFader::kIsSuspended)
        return;
    if (!(threshold > master.suspendLevel))
    {
        if (const int32_t echo = GetEchoDelay(); master.suspendCountdown < echo)
            master.suspendCountdown = echo;
        return;
    }
    if (master.suspendCountdown != 0)
        return;
    master.suspendCountdown = AudioMixerFader::kIsSuspended;
    SetSuspended(true);
}

/// For how many samples the mixer may be silent between two echoes.
int32_t AudioMixerRuntime::GetEchoDelay() const
{
    float longest = 0;
    for (uint32_t i = 0; i < m_Constant.effects.size(); ++i)
    {
        float milliseconds = 0;
        if (m_Constant.effects[i].type == SoundKit::kEchoUnit && m_Effects[i].dsp)
            m_Effects[i].dsp->GetParameter(0, &milliseconds);
        longest = std::max(longest, milliseconds);
    }
    return int32_t(longest / 1000 * float(m_System.GetSoftwareFormat().sampleRate));
}

void AudioMixerRuntime::SetSuspended(bool suspended)
{
    SoundKit::DSP* head = m_ChannelGroups[0]->GetDSPHead();
    if (!suspended && head->GetActive())
        m_GroupFaders[0].suspendCountdown = m_System.GetSoftwareFormat().sampleRate;
    if (head->GetActive() == suspended)
        head->SetActive(!suspended);
}
