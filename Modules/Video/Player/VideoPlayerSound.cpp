#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Video/Player/VideoPlayer.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

void VideoPlayer::ResizeAudioTrackArrays(uint16_t count)
{
    count = std::min(count, kMostAudioTracks);
    m_ControlledAudioTrackCount = count;
    m_EnabledAudioTracks.resize(count, true);
    m_TargetAudioSources.resize(count);
    m_DirectAudioVolumes.resize(count, 1);
    m_DirectAudioMutes.resize(count, false);
}

/// Tells a new film where its tracks go.
void VideoPlayer::SetupAudioOutputs()
{
    if (m_AudioOutputMode == kVideoAudioNone)
        return;
    const bool isAvailable = !IsAudioDisabled();
    bool isAnyEnabled = false;
    for (uint16_t i = 0; i < m_ControlledAudioTrackCount; ++i)
    {
        const AudioSource* source = isAvailable && m_AudioOutputMode == kVideoAudioSource
                                        ? static_cast<AudioSource*>(m_TargetAudioSources[i])
                                        : nullptr;
        const bool isHeard = m_AudioOutputMode == kVideoAudioSource
                                 ? source != nullptr
                                 : isAvailable || m_AudioOutputMode == kVideoAudioAPIOnly;
        m_Playback->GetAudioOutputs().SetTarget(i, isHeard && m_EnabledAudioTracks[i],
                                                m_AudioOutputMode == kVideoAudioAPIOnly, source);
        isAnyEnabled |= m_EnabledAudioTracks[i];
    }
    if (m_AudioOutputMode == kVideoAudioDirect && isAnyEnabled && !isAvailable)
        LogWarning("Direct audio output mode not yet supported for this VideoPlayer backend. Use the AudioSource "
                   "output mode instead.");
}

// --- The settings of tracks ---

void VideoPlayer::SetControlledAudioTrackCount(uint16_t count)
{
    count = std::min(count, kMostAudioTracks);
    if (m_DataSource == kVideoFromClip || count == m_ControlledAudioTrackCount)
        return;
    ResizeAudioTrackArrays(count);
    ReportObjectChanged(this);
}

bool VideoPlayer::IsAudioTrackEnabled(uint16_t track) const
{
    return track < m_EnabledAudioTracks.size() && m_EnabledAudioTracks[track];
}

void VideoPlayer::EnableAudioTrack(uint16_t track, bool enable)
{
    if (track < m_EnabledAudioTracks.size())
        Set(m_EnabledAudioTracks[track], enable);
}

PPtr<AudioSource> VideoPlayer::GetTargetAudioSource(uint16_t track) const
{
    return track < m_TargetAudioSources.size() ? m_TargetAudioSources[track] : PPtr<AudioSource>();
}

void VideoPlayer::SetTargetAudioSource(uint16_t track, AudioSource* source)
{
    const PPtr<AudioSource> wanted = source;
    if (track < m_TargetAudioSources.size() && m_TargetAudioSources[track] == wanted)
        return;
    if (source && source->IsPersistent())
    {
        LogWarning("Invalid AudioSource for VideoPlayer. Use an instance of an AudioSource in the scene.");
        return;
    }
    if (track >= m_TargetAudioSources.size())
        m_TargetAudioSources.resize(track + 1);
    if (source)
        std::ranges::replace(m_TargetAudioSources, wanted, PPtr<AudioSource>());
    m_TargetAudioSources[track] = wanted;
    ReportObjectChanged(this);
}

float VideoPlayer::GetDirectAudioVolume(uint16_t track) const
{
    if (GetOpenFilm())
        return m_Playback->GetAudioOutputs().GetDirectVolume(track);
    return track < m_DirectAudioVolumes.size() ? m_DirectAudioVolumes[track] : 0;
}

void VideoPlayer::SetDirectAudioVolume(uint16_t track, float volume)
{
    if (track >= m_DirectAudioVolumes.size())
        return;
    Set(m_DirectAudioVolumes[track], volume);
    if (m_Playback)
        m_Playback->GetAudioOutputs().SetDirectVolume(track, volume);
}

bool VideoPlayer::GetDirectAudioMute(uint16_t track) const
{
    if (GetOpenFilm())
        return m_Playback->GetAudioOutputs().GetDirectMute(track);
    return track < m_DirectAudioMutes.size() && m_DirectAudioMutes[track];
}

void VideoPlayer::SetDirectAudioMute(uint16_t track, bool mute)
{
    if (track >= m_DirectAudioMutes.size())
        return;
    Set(m_DirectAudioMutes[track], mute);
    if (m_Playback)
        m_Playback->GetAudioOutputs().SetDirectMute(track, mute);
}

uint32_t VideoPlayer::GetAudioSampleProviderId(uint16_t track) const
{
    return m_Playback ? m_Playback->GetAudioOutputs().GetSampleProviderID(track) : 0;
}

// --- The film's tracks ---

uint16_t VideoPlayer::GetAudioTrackCount() const
{
    const VideoClip* clip = GetPlayedClip();
    if (m_Playback && m_Playback->GetAudioTrackCount() > 0)
        return m_Playback->GetAudioTrackCount();
    return clip ? clip->GetAudioTrackCount() : 0;
}

core::string VideoPlayer::GetAudioLanguageCode(uint16_t track) const
{
    const VideoClip* clip = GetPlayedClip();
    const core::string language = m_Playback ? m_Playback->GetAudioTrackInfo(track).language : core::string();
    return language.empty() && clip ? clip->GetAudioLanguage(track) : language;
}

uint16_t VideoPlayer::GetAudioChannelCount(uint16_t track) const
{
    const VideoClip* clip = GetPlayedClip();
    const uint16_t count = m_Playback ? m_Playback->GetAudioTrackInfo(track).channelCount : 0;
    return count == 0 && clip ? clip->GetAudioChannelCount(track) : count;
}

uint32_t VideoPlayer::GetAudioSampleRate(uint16_t track) const
{
    const VideoClip* clip = GetPlayedClip();
    const uint32_t rate = m_Playback ? m_Playback->GetAudioTrackInfo(track).sampleRate : 0;
    return rate == 0 && clip ? clip->GetAudioSampleRate(track) : rate;
}
