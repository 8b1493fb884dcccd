#pragma once

#include "Modules/Video/VideoAudioOutputs.h"
#include "Modules/Video/VideoPresentationClock.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// Somebody who wants to hear of something.
struct VideoCallback
{
    void operator()() const
    {
        if (function)
            function(userData);
    }

    void (*function)(void* userData) = nullptr;
    void* userData = nullptr;
};

/// A film that plays: video players, playables and scripts hold one. Its manager makes it and takes it back:
///
///     VideoPlayback* playback = manager.CreatePlayback(...);
///     ...                                                     // IsPrepared: it has a size now
///     playback->StartPlayback();
///     if (playback->GetTexture(texture, frameIndex))
///         ...                                                 // once a frame
///     manager.Release(playback);
///
/// Main thread only.
class VideoPlayback
{
public:
    VideoPlayback() = default;
    VideoPlayback(const VideoPlayback&) = delete;

    // --- The film; empty until it is prepared ---

    virtual const VideoMediaInfo& GetInfo() const = 0;
    float GetFrameRate() const { return GetInfo().frameRate; }
    uint16_t GetAudioTrackCount() const { return uint16_t(GetInfo().audioTracks.size()); }
    virtual float GetDuration() const = 0;
    virtual uint64_t GetFrameCount() const = 0;
    virtual bool HasAlpha() const = 0;
    virtual VideoError GetStatus() const = 0; ///< why there won't be a film, or no more of it
    virtual bool IsPrepared() const = 0;      ///< it is open
    virtual bool IsReady() const = 0;         ///< and has frames to show

    // --- Playing ---

    void StartPlayback();
    void PausePlayback();
    void StopPlayback();
    bool IsPlaying() const { return m_Clock.IsPlaying(); }
    bool IsPlayingOrPaused() const { return m_Clock.IsPlayingOrPaused(); }
    void Step(); ///< one frame on

    virtual double GetTime() const = 0;
    /// The callback comes in a later frame; not at all when another seek takes its place.
    void SeekToTime(double seconds, VideoCallback completed = {});
    void SeekToFrame(int64_t frame, VideoCallback completed = {});
    void SeekToTimeManaged(double seconds, ScriptingObjectPtr delegate);
    void SeekToFrameManaged(int64_t frame, ScriptingObjectPtr delegate);
    /// For outputs: decoding can't keep up.
    virtual void SeekAhead(double seconds) = 0;

    float GetPlaybackSpeed() const { return float(m_Clock.GetRate()); }
    virtual void SetPlaybackSpeed(float speed) = 0;
    virtual bool GetLoop() const = 0;
    virtual void SetLoop(bool loop) = 0;
    /// Whether frames are left out when the film is late; else time waits for them.
    virtual bool GetSkipOnDrop() const = 0;
    virtual void SetSkipOnDrop(bool skip) = 0;

    VideoPresentationClock& GetPresentationClock() { return m_Clock; }
    const VideoPresentationClock& GetPresentationClock() const { return m_Clock; }
    void SetExternalReference(const VideoExternalReference* reference, void (*resynced)(void* userData, double time),
                              void* userData);
    /// Seeks when the film is too far from the reference.
    void SyncToExternalReference();

    // --- Pictures ---

    /// Brings the frame that is due into the texture. Without one, `shouldWait` tells whether the game should stand
    /// still until it is decoded: when every frame counts.
    bool GetTexture(Texture* target, int64_t& frameIndex, bool* shouldWait = nullptr);
    void SetFrameDroppedCallback(void (*dropped)(void* userData, uint64_t frameCount), void* userData);

    /// Whether colours are made linear.
    bool GetAdjustToLinearSpace() const { return m_AdjustToLinearSpace; }
    void SetAdjustToLinearSpace(bool adjust) { m_AdjustToLinearSpace = adjust; }

    // --- Sound ---

    VideoAudioOutputs& GetAudioOutputs() { return m_AudioOutputs; }
    SharedObjectRef<AudioSampleProvider> GetTrackProvider(uint16_t track) const
    {
        return m_AudioOutputs.GetTrackProvider(track);
    }

protected:
    virtual ~VideoPlayback() = default;

    virtual void SeekMediaToTime(double seconds, VideoCallback completed) = 0;
    virtual double FrameToTime(int64_t frame) const = 0;
    virtual void StepForward() = 0;
    virtual void OnStop() = 0;
    virtual bool GetTextureAtClockTime(Texture* target, int64_t& frameIndex) = 0;
    virtual bool GetTextureForNextFrame(Texture* target, int64_t& frameIndex) = 0;
    virtual bool HasFrameAfter(double time) const = 0;

    VideoPresentationClock m_Clock;
    VideoAudioOutputs m_AudioOutputs;
    int64_t m_LastFrameIndex = -1; // that was shown

private:
    bool m_AdjustToLinearSpace = true;
};
