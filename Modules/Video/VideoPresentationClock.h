#pragma once

#include <cstdint>

/// The times that can drive a film. Scripts know the numbers.
enum VideoTimeUpdateMode : int32_t
{
    kVideoDSPTime = 0,         ///< the sound's time
    kVideoGameTime = 1,        ///< scaled
    kVideoUnscaledGameTime = 2 ///< the default
};

/// A time that passes, whatever films do.
class VideoSourceClock
{
public:
    virtual double GetTime() const = 0;
    virtual double GetRate() const { return 1; }      ///< its seconds in one of real time
    virtual bool IsStepping() const { return false; } ///< goes on by a fixed step each frame: somebody records them

protected:
    constexpr VideoSourceClock() = default;
    ~VideoSourceClock() = default;
};

const VideoSourceClock& GetVideoSourceClock(VideoTimeUpdateMode mode);

/// A time that the game keeps by itself, for films to follow. The film's own clock goes on; now and then the film jumps
/// to where this one is.
struct VideoExternalReference
{
    void Advance(double seconds) { time += isHeld ? 0 : seconds; }

    double time = 0;
    bool isHeld = false;
};

/// The time of a film: which picture is due. Goes on from where it is at a change of speed or source. At speed 0 it
/// stands.
///
///     clock.Start();
///     clock.SetRate(2);
///     ...
///     clock.GetTime();   // twice the seconds since
///
/// Times are those of a film that goes on for ever: loops are not taken off. Main thread only.
class VideoPresentationClock
{
public:
    VideoPresentationClock();

    void Start();
    void Pause();
    void Stop(); ///< back to 0
    bool IsPlaying() const { return m_State == kPlaying; }
    bool IsPlayingOrPaused() const { return m_State != kStopped; }

    double GetTime() const;
    void SetTime(double time);  ///< ends a seek
    void Shift(double seconds); ///< the reference time, too
    double GetRate() const { return m_Rate; }
    void SetRate(double rate);

    void SetSourceClock(const VideoSourceClock& source);
    double GetSourceRate() const { return m_Source->GetRate(); }
    bool IsSourceClockStepping() const { return m_Source->IsStepping(); }

    /// Sets a reference, which outlives the clock, or is taken back.
    void SetExternalReference(const VideoExternalReference* reference);
    bool HasReference() const { return m_Reference; }
    double GetReferenceTime() const; ///< where the film would be if it had followed the reference

    bool m_IsSeeking = false;
    bool m_IsResyncing = false; ///< seeking, to be where the reference is: the reference time stays

private:
    enum State
    {
        kStopped,
        kPaused,
        kPlaying
    };

    /// Takes both times as they are, to go on from there.
    void Settle();

    State m_State = kStopped;
    double m_Rate = 1;
    const VideoSourceClock* m_Source;
    const VideoExternalReference* m_Reference = nullptr;

    // The film's time and the reading of its source when it was last settled; the same by the reference.
    double m_Time = 0;
    double m_SourceTime = 0;
    double m_FollowedTime = 0;
    double m_ReferenceTime = 0;
};
