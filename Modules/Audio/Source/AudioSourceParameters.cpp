#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/DSP.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Effects/AudioLowPassFilter.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

// What a source sounds like from where the listener is: worked out once in each update, and handed to every channel.

static ProfilerMarker s_Update("AudioSource.Update", kProfilerAudio);

constexpr int32_t kNoReverb = -10000;

void AudioSource::ValidateAndApply()
{
    ConnectGroups();
    SetDopplerLevel(m_DopplerLevel);
    SetPriority(m_Priority);
    SetMinDistance(m_MinDistance);
    SetMaxDistance(m_MaxDistance);
    SetStereoPan(m_Pan2D);
    SetVolume(m_Volume);
    SetPitch(m_Pitch);
    if (m_MainChannel)
        m_MainChannel->SetLoop(m_Loop);
    SetSpatialize(m_Spatialize);
    if (!m_PlayingNode.IsInList())
        AppearHere();
    UpdateParameters();
}

// --- Once in each update ---

/// The mix in millibels, as reverbs want it.
static int32_t GetReverbRoom(float mix)
{
    return mix <= 0 ? kNoReverb : mix <= 1 ? int32_t(std::log10(mix) * 2000) : int32_t((mix - 1) * 10000);
}

/// How the sound changes as its source and the listener come nearer to each other or part.
static float GetDopplerPitch(const Vector3f& relativeVelocity, const Vector3f& offset, float level)
{
    constexpr float kSpeedOfSound = 340;
    const float distance = Magnitude(offset);
    const float speed = distance > 0 ? Dot(relativeVelocity, offset) / distance : 0;
    return std::max((kSpeedOfSound - GetAudioManager().GetDopplerFactor() * level * speed) / kSpeedOfSound, 0.000001F);
}

/// Measures the velocity from one update to the next. In between, settings and new sounds may ask for the parameters
/// any number of times.
void AudioSource::UpdateVelocity()
{
    const GameObject& gameObject = GetGameObject();
    MeasureVelocity(gameObject.GetTransform()->GetPosition());
    const PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    if (!physics || !physics->GetRigidbodyVelocity(gameObject, m_Parameters.velocity))
        m_Parameters.velocity = GetMeasuredVelocity();
}

/// Begins where the object is. It has come from nowhere, so that only a rigid body may give it a velocity.
void AudioSource::AppearHere()
{
    AppearAt(GetTransform().GetPosition());
    UpdateVelocity();
}

void AudioSource::UpdateParameters()
{
    Parameters& p = m_Parameters;
    // Between updates, both may have gone on. What begins now is heard from where the listener is, who still counts as
    // standing where it was.
    const AudioListener* listener = GetAudioManager().GetListener();
    p.position = GetTransform().GetPosition();
    if (listener)
        p.position -= listener->GetWaySinceUpdate();
    const Vector3f offset = listener ? p.position - listener->GetPosition() : Vector3f::kZero;
    const Vector3f relativeVelocity = listener ? p.velocity - listener->GetVelocity() : Vector3f::kZero;
    p.distance = Magnitude(offset);
    const auto evaluate = [&](CurveType type, float maximum)
    {
        const float value =
            m_MaxDistance > 0 ? m_Curves[type].Evaluate(p.distance / m_MaxDistance) : GetFirstValue(type);
        return std::clamp(value, 0.0F, maximum);
    };
    p.spatialBlend = evaluate(kSpatialBlendCurve, 1);
    p.spread = evaluate(kSpreadCurve, 1) * 360;
    p.stereoPan = std::clamp(m_Pan2D, -1.0F, 1.0F);
    p.reverbZoneMix = m_BypassReverbZones ? 0 : evaluate(kReverbZoneMixCurve, kMaxReverbZoneMix);
    p.reverbRoom = GetReverbRoom(p.reverbZoneMix);

    p.dopplerPitch = 1;
    if (m_DopplerLevel > 0 && p.spatialBlend > 0)
        p.dopplerPitch =
            GetDopplerPitch(relativeVelocity, offset, p.dopplerLevel) * p.spatialBlend + (1 - p.spatialBlend);
    p.dopplerLevel = m_DopplerLevel;

    p.distanceGain = GetDistanceGain();
    if (m_Spatializer)
        p.distanceGain = AskForDistanceGain(*m_Spatializer, p.distance, p.distanceGain);
    ComputeVolume();
}

float AudioSource::GetDistanceGain() const
{
    const float distance = m_Parameters.distance;
    const float range = m_MaxDistance - m_MinDistance;
    float gain = 1;
    if (m_RolloffMode == kLogarithmicRolloff)
    {
        const float beyond = std::max(distance - m_MinDistance, 0.0F) * GetAudioManager().GetRolloffScale();
        gain = m_MinDistance / std::max(std::min(distance, m_MinDistance) + beyond, 0.000001F);
    }
    else if (m_RolloffMode == kLinearRolloff && range > 0)
    {
        gain = (m_MaxDistance - distance) / range;
    }
    else if (m_RolloffMode == kCustomRolloff && m_MaxDistance > 0)
    {
        gain = m_Curves[kRolloffCurve].Evaluate(distance / m_MaxDistance);
    }
    return std::clamp(gain, 0.0F, 1.0F);
}

/// A spatializer in front of the filters gets the sound as loud as it is at the listener. One behind them gets it loud
/// enough for the filters, and makes it quieter itself, or in the connection that leads into it.
void AudioSource::ComputeVolume()
{
    m_Parameters.volume = m_Volume;
    float audibility = 1;
    if (m_Spatializer)
    {
        const float gain = 1 + (m_Parameters.distanceGain - 1) * m_Parameters.spatialBlend;
        const AudioEffectDefinition* effect = GetAudioEffectDefinition(*m_Spatializer);
        const bool seesToDistance = effect && effect->flags & kEffectAppliesDistanceAttenuation;
        const bool isBehindFilters = m_SpatializePostEffects && !m_BypassEffects;
        if (seesToDistance || isBehindFilters)
            audibility = gain;
        else
            m_Parameters.volume *= gain;
        SetSpatializerMix(seesToDistance || !isBehindFilters ? 1 : gain);
    }
    if (m_DryGroup)
        m_DryGroup->GetDSPHead()->SetRelativeAudibility(audibility);
}

// --- For each channel ---

/// Returns whether the channel is too unimportant to be mixed.
bool AudioSource::ApplyToChannel(SoundChannelInstance& channel)
{
    const Parameters& p = m_Parameters;
    const bool hasDecoder = channel.GetPluginDSP() != nullptr;
    const bool isPlacedByPlugin = m_Spatializer || hasDecoder;
    channel.m_PanLevel = isPlacedByPlugin ? 0 : p.spatialBlend;
    channel.ApplyPanLevel();
    if (!isPlacedByPlugin)
        channel.Set3DSpread(p.spread);
    channel.m_Pan = isPlacedByPlugin ? 0 : p.stereoPan;
    channel.ApplyPan();

    channel.m_DistanceGain = 1;
    channel.m_Volume = p.volume;
    if (hasDecoder && m_AmbisonicDecoder)
    {
        const float gain = AskForDistanceGain(*channel.GetPluginDSP(), p.distance, p.distanceGain);
        channel.m_AmbisonicAttenuation = 1 + (gain - 1) * p.spatialBlend;
        channel.m_Volume *= channel.m_AmbisonicAttenuation;
    }
    else if (!m_Spatializer)
    {
        const float blend = std::clamp(channel.m_PanLevel + channel.m_PlayablePanLevel, 0.0F, 1.0F);
        channel.m_DistanceGain = 1 - blend + p.distanceGain * blend;
    }
    channel.ApplyVolume();

    channel.Set3DAttributes(&p.position, &p.velocity);
    channel.Set3DMinMaxDistance(m_MinDistance, m_MaxDistance);
    channel.SetReverbRoom(m_Spatializer || m_AmbisonicDecoder ? kNoReverb : p.reverbRoom);
    channel.m_DopplerPitch = p.dopplerPitch;
    channel.ApplyFrequency();
    channel.SetMute(m_Mute);
    channel.SetPriority(m_Priority);
    if (m_Spatializer)
        channel.m_Flags |= SoundChannelInstance::kSpatialized;
    else
        channel.m_Flags &= ~SoundChannelInstance::kSpatialized;
    return channel.IsVirtual() && !channel.IsWaitingForSound();
}

// --- Updates ---

void AudioSource::Update()
{
    ProfilerMarker::AutoSample sample(s_Update);
    erase_if(m_OneShots, [](const OneShot& oneShot) { return !oneShot.channel; });
    if (m_IsWaitingForListener && GetAudioManager().GetListener())
    {
        const bool isPaused = m_IsPaused; // a script may have paused it meanwhile
        m_IsWaitingForListener = false;
        Play();
        SetPaused(isPaused);
    }
    if (!IsPlaying() && m_PlayableChannels.empty())
    {
        AppearHere();
        StopIfIdle();
    }
    else
    {
        UpdateChannels();
    }
}

void AudioSource::FixedUpdate()
{
    if (IsUpdatedIn(kFixedUpdate))
        UpdateVelocity();
}

void AudioSource::UpdateChannels()
{
    if (!IsAddedToManager() || IsIdle())
        return;
    m_LastSoundTime = GetAudioManager().GetDSPTime();
    if (IsUpdatedIn(kFrameUpdate))
        UpdateVelocity();
    UpdateParameters();
    bool isAnyHeard = false;
    const auto apply = [&](SoundChannelInstance& channel) { isAnyHeard |= !ApplyToChannel(channel); };
    ForEachOwnChannel(apply);
    for (dynamic_array<SoundChannel>* channels : {&m_ProviderChannels, &m_PlayableChannels})
        for (const SoundChannel& channel : *channels)
            if (channel)
                apply(*channel.Get());
    m_PlayableChannels.clear();
    if (const bool asleep = !isAnyHeard && GetAudioManager().VirtualizesEffects(); asleep != m_AreEffectsAsleep)
        SetEffectsAsleep(asleep);
    CopyPluginData();
    ApplyLowPassCurve();
}

void AudioSource::ApplyLowPassCurve()
{
    if (AudioLowPassFilter* filter = GetGameObject().GetComponent<AudioLowPassFilter>())
        filter->ApplyCutoff(*this, m_MaxDistance > 0 ? m_Parameters.distance / m_MaxDistance : 0);
}
