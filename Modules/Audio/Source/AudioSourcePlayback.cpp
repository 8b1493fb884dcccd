#include "Host/Sound/Channel.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Effects/AudioCustomFilter.h"
#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"

#include <algorithm>

// How a source plays: what it has begun waits for the audio manager's next update, which lets it sound.

// --- Start ---

void AudioSource::Play(double playTime)
{
    if (IsAudioDisabled())
        return;
    if (!IsAddedToManager())
    {
        LogWarningObject(GetInstanceID(), "Can not play a disabled audio source");
        return;
    }
    if (m_MainChannel && m_ScheduledNode.IsInList()) // not begun yet: only the time is new
    {
        m_PlayTime = playTime;
        m_IsPaused = false;
        return;
    }

    AudioClip* clip = m_Clip;
    if (clip && clip->GetAmbisonic() && m_Spatialize)
        LogWarningObject(GetInstanceID(),
                         "Playing an ambisonic audio clip on a spatialized audio source is not expected. "
                         "Spatialization, distance attenuation, and SetSpatializerFloat script calls may not work as "
                         "expected.");
    if (!SetupGroups())
        return;
    if (clip)
        clip->EnsureLoaded();
    const bool isInClip = m_MainChannel && (m_MainChannel->IsPlaying() || m_MainChannel->IsWaitingForSound());
    if (isInClip && m_MainChannel->m_IsPaused) // one that was paused at its very end begins anew
    {
        Connect(m_MainChannel);
        UnPause();
        return;
    }
    Stop(false);

    m_MainChannel = clip ? clip->CreateChannel(true) : PlayCustomFilter();
    if (!m_MainChannel)
        return;
    if (clip && clip->GetAmbisonic())
        SetupAmbisonicDecoder(*m_MainChannel.Get());
    Connect(m_MainChannel);
    m_IsPaused = false;
    const uint32_t length = clip ? clip->GetSampleCount() : 0;
    const bool isPastEnd = length > 0 && m_TimeSamples >= length && m_Pitch >= 0; // the time was set for a longer clip
    if (m_TimeSamples != 0 && !isPastEnd)
        m_MainChannel->SetPositionPCM(m_TimeSamples);
    m_PlayTime = playTime;
    GetAudioManager().ScheduleSource(m_ScheduledNode);
}

/// Plays a source without a clip: it sounds as the first script does that makes samples.
SoundChannel AudioSource::PlayCustomFilter()
{
    const GameObject& gameObject = GetGameObject();
    SoundKit::DSP* unit = nullptr;
    for (size_t i = 0; i < gameObject.GetComponentCount() && !unit; ++i)
    {
        Component& component = gameObject.GetComponentPtrAtIndex(i);
        if (component.Is<AudioFilter>())
        {
            LogWarningObject(GetInstanceID(),
                             "Only custom filters can be played. Please add a custom filter or an audioclip to the "
                             "audiosource (%s).",
                             gameObject.GetName());
            return {};
        }
        auto* script = dynamic_object_cast<MonoBehaviour>(&component);
        unit = script ? script->GetAudioFilterDSP(*this) : nullptr;
        if (unit)
            m_PlayedFilter = script->GetAudioFilter();
    }
    if (!unit)
        return {};

    m_IsChainDirty = true;
    m_FilterDSPs.clear();
    SoundKit::Channel* playing = nullptr;
    const SoundKit::Result result = GetAudioManager().GetFMODSystem()->PlayDSP(*unit, true, &playing);
    if (result == SoundKit::kOk)
    {
        playing->SetMode(SoundKit::k3D | SoundKit::kLoopNormal);
        const SoundChannel channel(*NewWithLabel<SoundChannelInstance>(kMemAudio, SoundHandle(), true));
        channel->SetFMODChannel(playing);
        return channel;
    }
    m_PlayedFilter = nullptr;
    if (result == SoundKit::kNoFreeChannel)
        LogWarningObject(GetInstanceID(), "Ran out of virtual channels. Sound will not be played.");
    else
        LogErrorObject(GetInstanceID(), "Sound could not be played. FMOD Error: %s", FMODErrorString(result));
    return {};
}

void AudioSource::ForgetPlayedFilter(const AudioCustomFilter& filter)
{
    if (m_PlayedFilter != &filter)
        return;
    m_PlayedFilter = nullptr;
    m_IsChainDirty = true;
}

void AudioSource::PlayOneShot(AudioClip& clip, float volumeScale)
{
    if (IsAudioDisabled())
        return;
    if (!IsAddedToManager())
    {
        LogWarningObject(GetInstanceID(), "Can not play a disabled audio source");
        return;
    }
    if (clip.GetAmbisonic() && m_Spatialize)
        LogWarningObject(GetInstanceID(),
                         "Playing an ambisonic audio clip on a spatialized audio source is not expected. "
                         "Spatialization, distance attenuation, and SetSpatializerFloat script calls will not work as "
                         "expected.");
    if (!SetupGroups())
        return;
    clip.EnsureLoaded();
    const SoundChannel channel = clip.CreateChannel(true);
    if (!channel)
        return;
    channel->m_Flags |= SoundChannelInstance::kOneShot;
    channel->m_OneShotVolumeScale = volumeScale;
    channel->SetLoop(false);
    if (clip.GetAmbisonic())
        SetupAmbisonicDecoder(*channel.Get());
    m_OneShots.push_back({channel, clip.GetInstanceID()});
    Connect(channel);
    GetAudioManager().AddPlayingSource(m_PlayingNode);
    UnPause();
}

/// Groups must be there. The channel gets everything that holds now.
void AudioSource::Connect(const SoundChannel& channel)
{
    ValidateAndApply();
    channel->SetChannelGroup(m_DryGroup);
    if (!ApplyToChannel(*channel.Get()) && m_AreEffectsAsleep)
        SetEffectsAsleep(false);
    CopyPluginData();
    m_LastSoundTime = GetAudioManager().GetDSPTime();
}

void AudioSource::StartScheduled()
{
    AudioManager& manager = GetAudioManager();
    m_ScheduledNode.Unlink();
    manager.AddPlayingSource(m_PlayingNode);
    if (m_PlayTime > 0)
        SetScheduledStartTime(m_PlayTime);
    else if (m_PlayTime < 0)
        SetScheduledClock(SoundChannelInstance::kDSPClockStart,
                          GetOwnClock() + uint64_t(-m_PlayTime * manager.GetOutputSampleRate() + 0.5));
    UpdatePauseState();
}

// --- End ---

void AudioSource::Stop(bool stopOneShots)
{
    m_IsWaitingForListener = false;
    m_ScheduledClocks[0] = m_ScheduledClocks[1] = 0;
    m_PauseClock = 0;
    if (m_MainChannel)
        m_MainChannel->Stop();
    m_MainChannel.Reset();
    if (stopOneShots)
    {
        for (const OneShot& oneShot : m_OneShots)
            if (oneShot.channel)
                oneShot.channel->Stop();
        m_OneShots.clear();
    }
    if (m_PlayedFilter)
        ForgetPlayedFilter(*m_PlayedFilter);
    StopIfIdle();
}

bool AudioSource::IsIdle() const
{
    return !m_IsWaitingForListener && !m_MainChannel && m_OneShots.empty() && m_PlayableChannels.empty() &&
           m_ProviderChannels.empty();
}

/// Stops a source that has nothing to play. Once the last echo is over, it needs neither updates nor effects.
void AudioSource::StopIfIdle()
{
    m_FilterDSPs.clear(); // the next change puts all of them in their place
    if (!IsIdle())
        return;
    m_ScheduledNode.Unlink();
    AudioManager& manager = GetAudioManager();
    if (m_WetGroup && manager.VirtualizesEffects())
    {
        if (!m_AreEffectsAsleep && manager.GetDSPTime() < m_LastSoundTime + GetTailLength())
        {
            if (!m_PlayingNode.IsInList())
                manager.AddPlayingSource(m_PlayingNode);
            KeepMixerAwake();
            return;
        }
        SetEffectsAsleep(true);
    }
    m_PlayingNode.Unlink();
}

bool AudioSource::IsPlaying() const
{
    if (m_PlayableOutputCount > 0 || !m_ProviderChannels.empty())
        return true;
    if (!m_IsPaused && (m_ScheduledNode.IsInList() || !m_OneShots.empty()))
        return true;
    if (!m_MainChannel)
        return m_IsWaitingForListener && !m_IsPaused;
    return !m_MainChannel->m_IsPaused && (m_MainChannel->IsPlaying() || m_MainChannel->IsWaitingForSound());
}

bool AudioSource::IsVirtual() const
{
    size_t count = 0, heard = 0;
    ForEachOwnChannel(
        [&](const SoundChannelInstance& channel)
        {
            ++count;
            heard += !channel.IsVirtual();
        });
    return count > 0 && heard == 0;
}

void AudioSource::CollectOneShotClips(dynamic_array<int32_t>& instanceIDs) const
{
    for (const OneShot& oneShot : m_OneShots)
        instanceIDs.push_back(oneShot.clip);
}

// --- Pauses, and times at which something is to happen ---

void AudioSource::SetPaused(bool paused)
{
    m_IsPaused = paused;
    UpdatePauseState();
}

/// Delays and pauses are measured by it. It stands still with the listener, unless the source plays on.
uint64_t AudioSource::GetOwnClock() const
{
    const AudioManager& manager = GetAudioManager();
    return manager.GetDSPClock() - (m_IgnoreListenerPause ? 0 : manager.GetPausedFrames());
}

/// Follows a pause. Everything that is scheduled is put off by as long as it lasted.
void AudioSource::UpdatePauseState()
{
    const AudioManager& manager = GetAudioManager();
    const bool isPaused =
        m_IsPaused || manager.GetApplicationPause() || (manager.GetListenerPause() && !m_IgnoreListenerPause);
    const uint64_t now = GetOwnClock();
    if (isPaused && m_PauseClock == 0)
        m_PauseClock = std::max<uint64_t>(now, 1);
    if (!isPaused && m_PauseClock != 0)
    {
        MoveScheduledClocks(std::exchange(m_PauseClock, 0), now);
        // Paused sources aren't updated. What has changed meanwhile is heard at once.
        UpdateParameters();
        ForEachOwnChannel([this](SoundChannelInstance& channel) { ApplyToChannel(channel); });
    }
    const bool isMainWaiting = m_ScheduledNode.IsInList(); // it is scheduled to begin later
    ForEachOwnChannel(
        [&](SoundChannelInstance& channel)
        {
            channel.m_IsPaused = isPaused || (isMainWaiting && &channel == m_MainChannel.Get());
            channel.ApplyPaused();
        });
}

/// Moves the clocks of scheduled changes, so that those still to come are as far off now as before. All others are
/// over.
void AudioSource::MoveScheduledClocks(uint64_t before, uint64_t now)
{
    for (const auto type : {SoundChannelInstance::kDSPClockStart, SoundChannelInstance::kDSPClockEnd})
    {
        uint64_t& clock = m_ScheduledClocks[type - SoundChannelInstance::kDSPClockStart];
        if (clock > before)
            SetScheduledClock(type, now + (clock - before));
        else
            clock = 0;
    }
}

void AudioSource::SetScheduledTime(SoundChannelInstance::DelayType type, double time)
{
    SetScheduledClock(type, GetAudioManager().DSPTimeToClock(time));
}

void AudioSource::SetScheduledClock(SoundChannelInstance::DelayType type, uint64_t clock)
{
    if (!m_MainChannel)
        return;
    if (type == SoundChannelInstance::kDSPClockStart)
        m_PlayTime = 0; // this time takes the place of the one that Play got
    m_ScheduledClocks[type - SoundChannelInstance::kDSPClockStart] = clock;
    m_MainChannel->SetDelay(type, clock);
}

// --- Position ---

float AudioSource::GetTime() const
{
    const AudioClip* clip = m_Clip;
    const int32_t frequency = clip && m_MainChannel ? clip->GetFrequency() : 0;
    return frequency == 0 ? 0 : float(double(m_MainChannel->GetPositionPCM()) / frequency);
}

void AudioSource::SetTime(float seconds)
{
    const AudioClip* clip = m_Clip;
    if (clip)
        SetTimeSamples(uint32_t(std::max(double(seconds) * clip->GetFrequency(), 0.0)));
    else
        m_TimeSamples = 0;
}

uint32_t AudioSource::GetTimeSamples() const
{
    return m_MainChannel ? m_MainChannel->GetPositionPCM() : m_TimeSamples;
}

void AudioSource::SetTimeSamples(uint32_t frame)
{
    m_TimeSamples = frame;
    if (m_MainChannel)
        m_MainChannel->SetPositionPCM(frame);
}

// --- Others who play through it ---

void AudioSource::RegisterSampleProviderChannel(const SoundChannel& channel)
{
    if (!channel)
        return;
    m_ProviderChannels.push_back(channel);
    if (!IsAddedToManager())
        return channel->SetMute(true); // until the source is switched on
    if (!SetupGroups())
        return;
    Connect(channel);
    GetAudioManager().AddPlayingSource(m_PlayingNode);
}

void AudioSource::UnregisterSampleProviderChannel(const SoundChannel& channel)
{
    erase_if(m_ProviderChannels, [&](const SoundChannel& other) { return !other || other == channel; });
    StopIfIdle();
}

void AudioSource::AddPlayableChannel(const SoundChannel& channel)
{
    if (!m_PlayingNode.IsInList())
    {
        if (!SetupGroups())
            return;
        ValidateAndApply();
        GetAudioManager().AddPlayingSource(m_PlayingNode);
    }
    if (channel && !contains(m_PlayableChannels, channel))
        m_PlayableChannels.push_back(channel);
}
