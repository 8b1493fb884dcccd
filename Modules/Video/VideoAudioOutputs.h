#pragma once

#include "Modules/Video/VideoMediaOutput.h"

class AudioSampleProviderChannel;
class AudioSource;

/// Where the sound of a film goes. Each track that somebody wants has a sample provider, which the film's jobs fill,
/// and which is played by an audio source, or as it is, or read by a script. Belongs to a playback. Main thread only.
class VideoAudioOutputs
{
public:
    VideoAudioOutputs();
    ~VideoAudioOutputs();

    /// Before the film is open. Tracks behind this one lose their targets. Without a source the sound is played as it
    /// is, or with `apiOnly` left to scripts.
    void SetTarget(uint16_t track, bool isEnabled, bool apiOnly, const AudioSource* source);
    bool IsTrackEnabled(uint16_t track) const;
    uint32_t GetSampleProviderID(uint16_t track) const; ///< 0 when nobody plays or reads it

    /// The film is open. Returns whether the track is to be decoded.
    bool SetupTrack(uint16_t track, const VideoAudioTrackInfo& info, bool isPlaying);
    void Update(bool isPlaying); ///< once a frame

    SharedObjectRef<AudioSampleProvider> GetTrackProvider(uint16_t track) const;
    VideoTrackProviders GetTrackProviders(uint16_t trackCount) const;
    void SetConsumersEnabled(bool enable);
    void SetSpeed(float speed);
    void DropAllQueuedFrames();

    // Of tracks that are played as they are.
    float GetDirectVolume(uint16_t track) const;
    void SetDirectVolume(uint16_t track, float volume);
    bool GetDirectMute(uint16_t track) const;
    void SetDirectMute(uint16_t track, bool mute);

private:
    struct Track;

    const Track* Find(uint16_t track) const;

    dynamic_array<Track> m_Tracks;
};
