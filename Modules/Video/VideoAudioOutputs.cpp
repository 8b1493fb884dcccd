#include "Modules/Video/VideoAudioOutputs.h"

#include "Modules/Audio/Providers/AudioSampleProviderChannel.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Video/VideoMedia.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"

struct VideoAudioOutputs::Track
{
    PPtr<AudioSource> source;
    bool hasSource = false; // it may have been destroyed
    bool isEnabled = false;
    bool apiOnly = false;
    bool isActive = true; // somebody hears it
    SharedObjectRef<AudioSampleProvider> provider;
    std::unique_ptr<AudioSampleProviderChannel> channel;
};

VideoAudioOutputs::VideoAudioOutputs() = default;

VideoAudioOutputs::~VideoAudioOutputs()
{
    for (Track& track : m_Tracks)
        Disconnect(track);
}

const VideoAudioOutputs::Track* VideoAudioOutputs::Find(uint16_t track) const
{
    return track < m_Tracks.size() ? &m_Tracks[track] : nullptr;
}

void VideoAudioOutputs::SetTarget(uint16_t track, bool isEnabled, bool apiOnly, const AudioSource* source)
{
    for (size_t i = track + 1; i < m_Tracks.size(); ++i)
        Disconnect(m_Tracks[i]);
    m_Tracks.resize(track + 1);
    Track& target = m_Tracks[track];
    target.source = source;
    target.hasSource = source;
    target.isEnabled = isEnabled;
    target.apiOnly = apiOnly;
}

bool VideoAudioOutputs::IsTrackEnabled(uint16_t track) const
{
    const Track* found = Find(track);
    return found && found->isEnabled;
}

void VideoAudioOutputs::Open(VideoMedia& media, float speed)
{
    const dynamic_array<VideoAudioTrackInfo>& tracks = media.GetInfo().audioTracks;
    m_DirectSounds.resize(tracks.size());
    for (uint16_t i = 0; i < tracks.size(); ++i)
    {
        const bool isWanted = tracks[i].channelCount > 0 && tracks[i].sampleRate > 0 && IsTrackEnabled(i);
        media.SetAudioTrackEnabled(i, isWanted);
        if (!isWanted)
            continue;
        m_Tracks[i].provider =
            AudioSampleProvider::Acquire(AudioSampleProvider::Create(tracks[i].channelCount, tracks[i].sampleRate));
        Connect(m_Tracks[i]);
    }
    SetSpeed(speed);
}

void VideoAudioOutputs::Connect(Track& track)
{
    const uint32_t id = track.provider->GetID();
    if (!track.hasSource)
    {
        if (!track.apiOnly)
            track.channel = AudioSampleProviderChannel::Create(id, AudioSampleProviderChannel::kDirect);
    }
    else if (AudioSource* source = track.source)
    {
        if (source->IsPersistent())
            LogError("Invalid AudioSource for VideoPlayback. Use an instance of an AudioSource in the scene.");
        else
            track.channel = AudioSampleProviderChannel::Create(id, AudioSampleProviderChannel::kPositioned);
        if (track.channel)
            source->RegisterSampleProviderChannel(track.channel->GetChannel());
    }
    track.isActive = track.channel || track.apiOnly;
}

void VideoAudioOutputs::DropChannel(Track& track)
{
    AudioSource* source = track.source;
    if (source && track.channel)
        source->UnregisterSampleProviderChannel(track.channel->GetChannel());
    track.channel.reset();
}

void VideoAudioOutputs::Disconnect(Track& track)
{
    DropChannel(track);
    if (track.provider)
        AudioSampleProvider::Remove(track.provider->GetID());
}

void VideoAudioOutputs::Update(bool isPlaying)
{
    for (size_t i = 0; i < m_Tracks.size(); ++i)
        if (m_Tracks[i].channel && i < m_DirectSounds.size())
            UpdateTrack(m_Tracks[i], m_DirectSounds[i], isPlaying);
}

void VideoAudioOutputs::UpdateTrack(Track& track, const DirectSound& direct, bool isPlaying)
{
    if (!track.channel->GetChannel()) // the sound system has restarted
    {
        DropChannel(track);
        Connect(track);
        if (!track.channel)
            return;
    }
    const SoundChannel& channel = track.channel->GetChannel();
    track.isActive = channel && channel->IsPlaying();
    if (!track.hasSource)
    {
        track.channel->SetVolume(direct.isMuted ? 0 : direct.volume);
    }
    else
    {
        // While the source is off, the sound goes by unheard, and stays in step.
        const AudioSource* source = track.source;
        track.isActive = track.isActive && source;
        track.provider->SetConsumerEnabled(track.isActive && isPlaying);
    }
    if (track.isActive)
        return;
    track.provider->SetProducerEnabled(false);
    DropChannel(track);
}

uint32_t VideoAudioOutputs::GetSampleProviderID(uint16_t track) const
{
    const SharedObjectRef<AudioSampleProvider> provider = GetTrackProvider(track);
    return provider ? provider->GetID() : 0;
}

SharedObjectRef<AudioSampleProvider> VideoAudioOutputs::GetTrackProvider(uint16_t track) const
{
    const Track* found = Find(track);
    return found && found->isActive ? found->provider : SharedObjectRef<AudioSampleProvider>();
}

VideoTrackProviders VideoAudioOutputs::GetTrackProviders() const
{
    VideoTrackProviders providers;
    for (uint16_t i = 0; i < m_DirectSounds.size(); ++i)
        providers.push_back(GetTrackProvider(i));
    return providers;
}

void VideoAudioOutputs::SetConsumersEnabled(bool enable)
{
    for (Track& track : m_Tracks)
        if (track.provider)
            track.provider->SetConsumerEnabled(enable);
}

void VideoAudioOutputs::SetSpeed(float speed)
{
    for (Track& track : m_Tracks)
        if (track.provider && speed >= 0)
            track.provider->SetSpeed(speed);
}

void VideoAudioOutputs::DropAllQueuedFrames()
{
    for (Track& track : m_Tracks)
        if (track.provider)
            track.provider->DropAllQueuedFrames();
}

void VideoAudioOutputs::DropSeconds(double seconds)
{
    for (Track& track : m_Tracks)
        if (track.provider)
            track.provider->AddFramesToDrop(int32_t(track.provider->GetSampleRate() * seconds));
}

float VideoAudioOutputs::GetDirectVolume(uint16_t track) const
{
    return track < m_DirectSounds.size() ? m_DirectSounds[track].volume : 0;
}

void VideoAudioOutputs::SetDirectVolume(uint16_t track, float volume)
{
    if (track < m_DirectSounds.size())
        m_DirectSounds[track].volume = volume;
}

bool VideoAudioOutputs::GetDirectMute(uint16_t track) const
{
    return track < m_DirectSounds.size() && m_DirectSounds[track].isMuted;
}

void VideoAudioOutputs::SetDirectMute(uint16_t track, bool mute)
{
    if (track < m_DirectSounds.size())
        m_DirectSounds[track].isMuted = mute;
}
