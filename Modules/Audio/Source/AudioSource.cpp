#include "Modules/Audio/Source/AudioSource.h"

#include "Host/Sound/ChannelGroup.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Source/DistanceCurves.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

REGISTER_NATIVE_CLASS(AudioSource, "Audio", {.initialize = &AudioSource::InitializeClass})

constexpr float kShortestRange = 0.000001F;

void AudioSource::InitializeClass()
{
    for (const MessageIdentifier* message : {&kOnDidAddComponent, &kOnDidRemoveComponent})
        GetMessageHandler().Register<AudioSource, &AudioSource::OnNeighbourChanged>(*message);
    GetMessageHandler().Register<AudioSource, &AudioSource::MarkEffectsChanged>(kOnDidReorderComponents);
}

AudioSource::AudioSource(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    SetConstant(m_Curves[kSpatialBlendCurve], 1);
    SetConstant(m_Curves[kSpreadCurve], 0);
    SetConstant(m_Curves[kReverbZoneMixCurve], 1);
}

// --- Files ---

template <class TransferFunction>
void AudioSource::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(4);
    transfer.Transfer(m_OutputGroup, "OutputAudioMixerGroup");
    transfer.Transfer(m_Clip, "m_audioClip");
    transfer.Transfer(m_PlayOnAwake, "m_PlayOnAwake");
    transfer.Align();
    transfer.Transfer(m_Volume, "m_Volume");
    transfer.Transfer(m_Pitch, "m_Pitch");
    transfer.Transfer(m_Loop, "Loop");
    transfer.Transfer(m_Mute, "Mute");
    transfer.Transfer(m_Spatialize, "Spatialize");
    transfer.Transfer(m_SpatializePostEffects, "SpatializePostEffects");
    transfer.Align();
    transfer.Transfer(m_Priority, "Priority");
    transfer.Transfer(m_DopplerLevel, "DopplerLevel");
    transfer.Transfer(m_MinDistance, "MinDistance");
    transfer.Transfer(m_MaxDistance, "MaxDistance");
    transfer.Transfer(m_Pan2D, "Pan2D");
    transfer.Transfer(m_RolloffMode, "rolloffMode");
    transfer.Transfer(m_BypassEffects, "BypassEffects");
    transfer.Transfer(m_BypassListenerEffects, "BypassListenerEffects");
    transfer.Transfer(m_BypassReverbZones, "BypassReverbZones");
    transfer.Align();
    transfer.Transfer(m_Curves[kRolloffCurve], "rolloffCustomCurve");
    transfer.Transfer(m_Curves[kSpatialBlendCurve], "panLevelCustomCurve");
    transfer.Transfer(m_Curves[kSpreadCurve], "spreadCustomCurve");
    transfer.Transfer(m_Curves[kReverbZoneMixCurve], "reverbZoneMixCustomCurve");

    m_WasStoredByOldVersion = transfer.IsVersionSmallerOrEqual(3);
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        float factor = 1, minimum = 0, maximum = 1;
        transfer.Transfer(factor, "m_RolloffFactor");
        transfer.Transfer(minimum, "m_MinVolume");
        transfer.Transfer(maximum, "m_MaxVolume");
        ConvertOldRolloff(factor, minimum, maximum);
    }
    else if (transfer.IsVersionSmallerOrEqual(2) && m_MaxDistance > 0)
    {
        for (const CurveType type : {kRolloffCurve, kSpatialBlendCurve, kSpreadCurve})
            m_Curves[type].ScaleTime(1 / m_MaxDistance);
    }
    m_IsChainDirty = true;
}
IMPLEMENT_OBJECT_TRANSFER(AudioSource)

/// Sounds once had a formula of their own, which a curve over plain distances takes down.
void AudioSource::ConvertOldRolloff(float factor, float minimum, float maximum)
{
    const auto getGain = [&](float distance)
    {
        const float divisor = (distance - 1) * factor + 1;
        return std::max(minimum, std::min(divisor > 0 ? m_Volume / divisor : m_Volume, maximum));
    };
    dynamic_array<Keyframe> keys(kMemTempAlloc);
    keys.emplace_back(0.0F, getGain(0));
    for (float distance = 0.1F; distance < m_MaxDistance; distance *= 2)
    {
        const float step = distance / 10;
        const float gain = getGain(distance);
        Keyframe& key = keys.emplace_back(distance, gain);
        key.inSlope = (gain - getGain(distance - step)) / step;
        key.outSlope = (getGain(distance + step) - gain) / step;
    }
    keys.emplace_back(m_MaxDistance, getGain(m_MaxDistance));
    m_Curves[kRolloffCurve].AssignKeys(keys.data(), keys.data() + keys.size());
    m_RolloffMode = kCustomRolloff;
}

static void SetFadingCurve(AnimationCurve& curve)
{
    const Keyframe keys[] = {Keyframe(0, 1), Keyframe(1, 0)};
    curve.AssignKeys(std::begin(keys), std::end(keys));
}

void AudioSource::CheckConsistency()
{
    Super::CheckConsistency();
    m_Volume = std::clamp(m_Volume, 0.0F, 1.0F);
    m_Priority = std::clamp(m_Priority, 0, 256);
    m_Pitch = std::clamp(m_Pitch, -3.0F, 3.0F);
    m_DopplerLevel = std::clamp(m_DopplerLevel, 0.0F, 5.0F);
    m_MinDistance = std::max(m_MinDistance, 0.0F);
    m_MaxDistance = std::max(m_MaxDistance, m_MinDistance + kShortestRange);

    if (m_Curves[kRolloffCurve].GetKeyCount() == 0)
        SetFadingCurve(m_Curves[kRolloffCurve]);
    constexpr struct
    {
        CurveType type;
        float initial;
        float maximum;
    } kCurves[] = {{kRolloffCurve, 0, 1},
                   {kSpatialBlendCurve, 0, 1},
                   {kSpreadCurve, 0, 1},
                   {kReverbZoneMixCurve, 1, kMaxReverbZoneMix}};
    for (const auto& [type, initial, maximum] : kCurves)
    {
        AnimationCurve& curve = m_Curves[type];
        if (curve.GetKeyCount() == 0)
            SetConstant(curve, initial);
        else if (curve.GetKeyCount() == 1)
            SetConstant(curve, std::clamp(curve.GetKey(0).value, 0.0F, maximum));
    }

    // Clips used to know whether they have a place.
    if (!std::exchange(m_WasStoredByOldVersion, false) || m_Curves[kSpatialBlendCurve].GetKeyCount() != 1)
        return;
    const AudioClip* clip = m_Clip;
    if (!clip || clip->IsLegacy3D())
        return;
    SetConstant(m_Curves[kSpatialBlendCurve], 0);
    SetConstant(m_Curves[kReverbZoneMixCurve], 0);
}

void AudioSource::Reset()
{
    SetFadingCurve(m_Curves[kRolloffCurve]);
    SetConstant(m_Curves[kSpatialBlendCurve], 0);
    SetConstant(m_Curves[kSpreadCurve], 0);
    SetConstant(m_Curves[kReverbZoneMixCurve], 1);
}

// --- Lifecycle ---

void AudioSource::AwakeFromLoad(AwakeFromLoadMode mode)
{
    if (IsAddedToManager())
        ValidateAndApply();
    Super::AwakeFromLoad(mode);
    m_IsChainDirty = true;
}

void AudioSource::AddToManager()
{
    if (m_PlayOnAwake && GetAudioManager().GetListener())
    {
        m_IsWaitingForListener = false;
        Play();
    }
    else if (m_PlayOnAwake)
    {
        m_IsWaitingForListener = true;
        m_IsPaused = false;
        if (AudioClip* clip = m_Clip)
            clip->EnsureLoaded();
        GetAudioManager().AddPlayingSource(m_PlayingNode);
    }

    erase_if(m_ProviderChannels, [](const SoundChannel& channel) { return !channel; });
    if (m_ProviderChannels.empty() || !SetupGroups())
        return;
    for (const SoundChannel& channel : m_ProviderChannels)
        Connect(channel);
    GetAudioManager().AddPlayingSource(m_PlayingNode);
}

void AudioSource::RemoveFromManager()
{
    Cleanup();
    m_ScheduledNode.Unlink();
    m_PlayingNode.Unlink();
}

void AudioSource::Cleanup()
{
    Stop();
    ReleaseFilterDSPs(*this);
    m_FilterDSPs.clear();
    ReleaseSpatializer();
    m_AmbisonicDecoder.reset();
    ReleaseGroups();
    m_PlayableChannels.clear();
    for (const SoundChannel& channel : m_ProviderChannels)
        if (channel)
            channel->SetMute(true);
    m_IsChainDirty = true;
}

/// Ends whatever is left: at the player's end, nobody switches off what is destroyed.
void AudioSource::MainThreadCleanup()
{
    const auto stop = [](SoundChannelInstance& channel) { channel.Stop(); };
    ForEachOwnChannel(stop);
    for (const SoundChannel& channel : m_ProviderChannels)
        if (channel)
            stop(*channel.Get());
    ReleaseSpatializer();
    ReleaseGroups();
}

// --- Settings ---

AudioClip* AudioSource::GetClip() const
{
    return m_Clip;
}

void AudioSource::SetClip(AudioClip* clip)
{
    if (m_Clip == PPtr<AudioClip>(clip))
        return;
    Stop(false);
    Set(m_Clip, PPtr<AudioClip>(clip));
}

void AudioSource::SetOutputAudioMixerGroup(PPtr<AudioMixerGroup> group)
{
    if (Set(m_OutputGroup, group))
        MarkEffectsChanged();
}

void AudioSource::SetLoop(bool loop)
{
    if (Set(m_Loop, loop) && m_MainChannel)
        m_MainChannel->SetLoop(loop);
}

void AudioSource::SetVolume(float volume)
{
    Set(m_Volume, std::clamp(volume, 0.0F, 1.0F));
}

void AudioSource::SetPitch(float pitch)
{
    const AudioClip* clip = m_Clip;
    const char* reason = nullptr;
    if (std::isinf(pitch))
        reason = "Attempt to set pitch to infinite value in AudioSource::SetPitch ignored!";
    else if (std::isnan(pitch))
        reason = "Attempt to set pitch to NaN value in AudioSource::SetPitch ignored!";
    else if (pitch < 0 && clip && !clip->CanPlayBackwards())
        reason =
            "Attempt to set pitch to a negative value in AudioSource::SetPitch ignored! This is only supported for "
            "AudioClips which are stored in an uncompressed format or will be decompressed at load time.";
    if (reason)
    {
        LogWarningObject(GetInstanceID(), "%s", reason);
        return;
    }
    Set(m_Pitch, pitch);
    ForEachOwnChannel(
        [&](SoundChannelInstance& channel)
        {
            channel.m_Pitch = pitch;
            channel.ApplyFrequency();
        });
}

void AudioSource::SetPriority(int32_t priority)
{
    Set(m_Priority, std::clamp(priority, 0, 256));
}

void AudioSource::SetStereoPan(float pan)
{
    Set(m_Pan2D, std::clamp(pan, -1.0F, 1.0F));
}

void AudioSource::SetDopplerLevel(float level)
{
    Set(m_DopplerLevel, std::clamp(level, 0.0F, 5.0F));
}

void AudioSource::SetMinDistance(float distance)
{
    Set(m_MinDistance, std::max(std::min(distance, m_MaxDistance), 0.0F));
}

void AudioSource::SetMaxDistance(float distance)
{
    Set(m_MaxDistance, std::max(distance, m_MinDistance));
}

void AudioSource::SetCustomCurve(CurveType type, const AnimationCurve& curve)
{
    if (SetDistanceCurve(m_Curves[type], curve))
        ReportObjectChanged(this);
}

float AudioSource::GetFirstValue(CurveType type) const
{
    return m_Curves[type].GetKeyCount() == 0 ? 0 : m_Curves[type].GetKey(0).value;
}

void AudioSource::SetConstantCurve(CurveType type, float value, float maximum)
{
    AnimationCurve constant;
    SetConstant(constant, std::clamp(value, 0.0F, maximum));
    SetCustomCurve(type, constant);
}

void AudioSource::SetRouting(bool& field, bool value)
{
    if (Set(field, value))
        MarkEffectsChanged();
}

void AudioSource::SetIgnoreListenerVolume(bool ignore)
{
    m_IgnoreListenerVolume = ignore;
    ConnectGroups();
}

void AudioSource::SetIgnoreListenerPause(bool ignore)
{
    const uint64_t before = m_PauseClock != 0 ? m_PauseClock : GetOwnClock();
    if (!Set(m_IgnoreListenerPause, ignore))
        return;
    const uint64_t now = GetOwnClock(); // depends on the setting
    MoveScheduledClocks(before, now);
    if (m_PauseClock != 0)
        m_PauseClock = std::max<uint64_t>(now, 1);
    UpdatePauseState();
}

void AudioSource::SetSpatializePostEffects(bool postEffects)
{
    SetRouting(m_SpatializePostEffects, postEffects);
}

// --- What is heard of it ---

void AudioSource::GetOutputData(float* samples, int32_t count, int32_t channel)
{
    if (!m_DryGroup || !CheckCall(m_DryGroup->GetWaveData(samples, count, channel),
                                  "m_dryGroup->getWaveData(samples, numSamples, channelOffset)"))
        std::fill_n(samples, count, 0.0F);
}

void AudioSource::GetSpectrumData(float* levels, int32_t count, int32_t channel, int32_t window)
{
    if (!m_DryGroup || !CheckCall(m_DryGroup->GetSpectrum(levels, count, channel, window),
                                  "m_dryGroup->getSpectrum(samples, numSamples, channelOffset, windowType)"))
        std::fill_n(levels, count, 0.0F);
}
