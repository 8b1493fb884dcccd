#pragma once

#include "Modules/Video/VideoAudioOutputs.h"
#include "Modules/Video/VideoPresentationClock.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

/// The difference in seconds up to which times count as the same.
constexpr double kVideoTimeTolerance = 0.00005;
/// How many frames a film may be late before it skips some.
constexpr double kVideoToleratedFrames = 5;

/// Finds the place of a time in a film that loops. A time that is hardly before the end counts as the beginning.
double WrapVideoTime(double time, double duration);

/// A function to call, with its user data.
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

/// Calls a delegate of a script, which it keeps.
class VideoDelegate
{
public:
    VideoDelegate() = default;
    VideoDelegate(const VideoDelegate&) = delete;
    ~VideoDelegate() { m_Delegate.Release(); }

    /// Sets the delegate that is called from now on. Null calls nobody.
    VideoCallback Set(ScriptingObjectPtr delegate);
    /// Calls the callback with a text. Nothing happens when none has been set.
    void Invoke(const core::string& text);

private:
    static void Invoke(void* self);

    ScriptingGCHandle m_Delegate;
};

/// A film that plays: video players, playables and scripts hold one. Its manager makes it and takes it back:
///
///     VideoPlayback* playback = manager.CreatePlayback(location, false, error);
///     ...                                                     // until it is ready
///     playback->StartPlayback();
///     if (playback->GetTexture(texture, frameIndex))
///         ...                                                 // once a frame
///     manager.Release(playback);
///
/// Callbacks come while it is updated, and may call anything, also release it. Main thread only.
class VideoPlayback
{
public:
    VideoPlayback() = default;
    VideoPlayback(const VideoPlayback&) = delete;

    // --- The film ---

    /// Describes the film. There is no size, duration and sound until it is prepared.
    virtual const VideoMediaInfo& GetInfo() const = 0;
    float GetFrameRate() const { return GetInfo().frameRate; }
    uint16_t GetAudioTrackCount() const { return uint16_t(GetInfo().audioTracks.size()); }
    const VideoAudioTrackInfo& GetAudioTrackInfo(uint16_t track) const; ///< empty when there is no such track
    virtual double GetDuration() const = 0;
    virtual uint64_t GetFrameCount() const = 0;
    virtual bool HasAlpha() const = 0;
    virtual VideoError GetStatus() const = 0; ///< why it can't be played
    virtual bool IsPrepared() const = 0;      ///< whether the film is open
    virtual bool IsReady() const = 0;         ///< whether it has frames to show, too

    // --- Playing ---

    void StartPlayback();
    void PausePlayback();
    void StopPlayback(); ///< goes back to the beginning, too
    bool IsPlaying() const { return m_Clock.IsPlaying(); }
    bool IsPlayingOrPaused() const { return m_Clock.IsPlayingOrPaused(); }
    virtual void Step() = 0; ///< goes on to the next frame, if there is one

    /// The time in seconds since the film's beginning, even when it loops.
    virtual double GetTime() const = 0;
    /// Seeks to a time. `completed` is called in a later update, but never when another seek has taken this one's
    /// place.
    void SeekToTime(double seconds, VideoCallback completed = {});
    void SeekToFrame(int64_t frame, VideoCallback completed = {}); ///< once it is prepared
    /// Outputs call this when decoding can't keep up.
    virtual void SeekAhead(double seconds) = 0;
    /// Whether a seek is under way, so that the film's time doesn't tell yet where it goes on.
    bool IsSeeking() const { return m_Clock.m_IsSeeking || (!GetSkipOnDrop() && !m_IsLastFrameKnown); }
    VideoDelegate m_SeekDelegate; ///< for seeks of scripts

    float GetPlaybackSpeed() const { return float(m_Clock.GetRate()); }
    virtual void SetPlaybackSpeed(float speed) = 0;
    virtual bool GetLoop() const = 0;
    virtual void SetLoop(bool loop) = 0;
    /// Whether frames are left out when they come late. Otherwise the film takes longer.
    virtual bool GetSkipOnDrop() const = 0;
    virtual void SetSkipOnDrop(bool skip) = 0;

    VideoPresentationClock& GetPresentationClock() { return m_Clock; }
    /// Makes the film follow a reference, which must live until the film ends or gets another one. `resynced` is called
    /// with the new time whenever the film has to jump.
    void SetExternalReference(const VideoExternalReference* reference,
                              void (*resynced)(void* userData, double time) = nullptr, void* userData = nullptr);
    /// Makes the film jump when it is too far from its reference.
    void SyncToExternalReference();

    // --- Pictures ---

    /// Brings the frame that is due into the texture. When there is none, `shouldWait` tells whether the game should
    /// wait until it is decoded, since every frame is recorded.
    bool GetTexture(Texture* target, int64_t& frameIndex, bool* shouldWait = nullptr);
    int64_t GetLastFrameIndex() const { return m_LastFrameIndex; } ///< -1 before the first
    /// Sets what is called whenever frames have been left out.
    void SetFrameDroppedCallback(VideoCallback dropped) { m_FrameDropped = dropped; }

    /// Whether the film's colours are sRGB: in a game with linear ones they are converted.
    bool GetAdjustToLinearSpace() const;
    void SetAdjustToLinearSpace(bool adjust) { m_AdjustToLinearSpace = adjust; }

    /// Makes an object for a film that scripts hold, once. The object stands for nothing when the film has been
    /// released.
    ScriptingObjectPtr CreateScriptingObject();

    // --- Sound ---

    VideoAudioOutputs& GetAudioOutputs() { return m_AudioOutputs; }
    SharedObjectRef<AudioSampleProvider> GetTrackProvider(uint16_t track) const
    {
        return m_AudioOutputs.GetTrackProvider(track);
    }

protected:
    virtual ~VideoPlayback() = default;

    virtual void SeekMedia(double seconds, VideoCallback completed) = 0;
    virtual void OnStop() = 0;
    virtual bool IsSoundReady() const = 0; ///< false from a seek on until the picture is there, too
    virtual bool GetTextureAtClockTime(Texture* target, int64_t& frameIndex) = 0;
    virtual bool GetTextureForNextFrame(Texture* target, int64_t& frameIndex) = 0;
    virtual bool HasFrameAfter(double time) const = 0;
    void DetachScriptingObject();

    VideoPresentationClock m_Clock;
    VideoAudioOutputs m_AudioOutputs;
    int64_t m_LastFrameIndex = -1; // that was shown

private:
    static void OnSeekCompleted(void* self);
    static void OnResynced(void* self);
    double MeasureDrift() const;
    uint64_t CountDroppedFrames(int64_t newIndex) const;

    bool m_AdjustToLinearSpace = true;
    bool m_IsLastFrameKnown = false; // since the start or a seek
    VideoCallback m_FrameDropped;
    VideoCallback m_SeekCompleted;

    double m_ResyncGain = 0.5; // of the drift: how far beyond the reference the film jumps
    void (*m_Resynced)(void* userData, double time) = nullptr;
    void* m_ResyncedUserData = nullptr;

    ScriptingGCHandle m_ScriptingObject;
};
