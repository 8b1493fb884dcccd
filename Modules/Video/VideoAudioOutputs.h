#pragma once

#include "Modules/Video/VideoMediaOutput.h"

class AudioSource;
class VideoMedia;

/// The outputs for the sound of a film. Each track that somebody wants has a sample provider, which the film's jobs
/// fill. An audio source plays it, or the loudspeakers as it is, or a script reads it. Belongs to a playback. Main
/// thread only.
class VideoAudioOutputs
{
public:
    VideoAudioOutputs();
    ~VideoAudioOutputs();

    /// Sets where a track goes, before the film is open. Tracks behind this one lose their targets. Without a source
    /// the track is played as it is, or with `apiOnly` left to scripts.
    void SetTarget(uint16_t track, bool isEnabled, bool apiOnly, const AudioSource* source);
    bool IsTrackEnabled(uint16_t track) const;

    /// Called for a film that has just been opened. Makes it decode the tracks that are wanted, and no others.
    void Open(VideoMedia& media, float speed);
    void Update(bool isPlaying); ///< called once a frame

    uint32_t GetSampleProviderID(uint16_t track) const; ///< 0 when nobody plays or reads it
    SharedObjectRef<AudioSampleProvider> GetTrackProvider(uint16_t track) const;
    VideoTrackProviders GetTrackProviders() const;

    // These concern all tracks.
    void SetConsumersEnabled(bool enable);
    void SetSpeed(float speed); ///< below 0 nothing changes
    void DropAllQueuedFrames();
    void DropSeconds(double seconds); ///< of the film

    // These concern tracks that are played as they are. Where there is no track, nothing happens.
    float GetDirectVolume(uint16_t track) const;
    void SetDirectVolume(uint16_t track, float volume);
    bool GetDirectMute(uint16_t track) const;
    void SetDirectMute(uint16_t track, bool mute);

private:
    struct Track;
    struct DirectSound
    {
        float volume = 1;
        bool isMuted = false;
    };

    const Track* Find(uint16_t track) const;
    static void Connect(Track& track); ///< with the player of what its provider gets
    static void DropChannel(Track& track);
    static void Disconnect(Track& track);
    void UpdateTrack(Track& track, const DirectSound& direct, bool isPlaying);

    dynamic_array<Track> m_Tracks;
    dynamic_array<DirectSound> m_DirectSounds; // of all that the film has
};
