#include "Modules/Video/Player/VideoClipPlayable.h"

#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Player/TimeManager.h"

#include <cmath>

ScriptingClassPtr VideoClipPlayable::GetScriptingType() const
{
    return GetVideoScriptingClasses().VideoClipPlayable;
}

void VideoClipPlayable::SetClip(PPtr<VideoClip> clip)
{
    if (m_Clip != clip)
        ReleasePlayback();
    m_Clip = clip;
    m_ClipReference = AssetReference(clip.GetInstanceID());
}

void VideoClipPlayable::SetLooped(bool looped)
{
    const double before = m_Playback ? GetFilmTime() : 0;
    m_Looped = looped;
    if (!m_Playback)
        return;
    m_Playback->SetLoop(looped);
    if (m_Playback->IsPrepared() && GetFrameAt(GetFilmTime()) != GetFrameAt(before))
        Seek(); // beyond its end, it is elsewhere now, and was read no further
}

// --- Time ---

void VideoClipPlayable::AdvanceTime(double delta)
{
    m_LastAdvance = GetTimeManager().GetFrameCount();
    const bool isPauseDue = !HasFlag(kHasSetTime) && m_Delays.Advance(delta);
    TexturePlayable::AdvanceTime(delta);
    if (!isPauseDue)
        return;
    Pause();
    ReleasePlayback();
}

void VideoClipPlayable::SetTime(double time)
{
    const VideoClip* clip = GetClip();
    if (m_Looped && clip && clip->GetLength() > 0)
        time = std::fmod(time, clip->GetLength());
    TexturePlayable::SetTime(time);
}

// --- Where the film is ---

namespace
{
/// Films follow their playable alone: by themselves they stand.
class PlayableClock final : public VideoSourceClock
{
    double GetTime() const override { return 0; }
    bool IsStepping() const override { return GetVideoSourceClock(kVideoGameTime).IsStepping(); }
};
} // namespace

/// The time at which the film should be.
double VideoClipPlayable::GetFilmTime() const
{
    const double time = GetTime(), duration = m_Playback->GetDuration();
    if (duration <= 0)
        return 0;
    if (m_Looped)
        return time - duration * std::floor(time / duration);
    return std::max(std::min(time, duration - 1 / m_Playback->GetFrameRate()), 0.0); // it ends with its last frame
}

/// How far it is behind, the shorter way round when it loops.
double VideoClipPlayable::MeasureLag() const
{
    const double lag = GetFilmTime() - m_Playback->GetTime(), duration = m_Playback->GetDuration();
    return m_Looped && duration > 0 ? lag - duration * std::round(lag / duration) : lag;
}

int64_t VideoClipPlayable::GetFrameAt(double time) const
{
    constexpr double kTolerance = 0.1; // of a frame that is nearly due
    return int64_t(time * m_Playback->GetFrameRate() + kTolerance);
}

void VideoClipPlayable::Seek()
{
    m_IsSeeking = true;
    m_Playback->SeekToTime(double(GetFrameAt(GetFilmTime())) / m_Playback->GetFrameRate(), {&OnSeekDone, this});
}

void VideoClipPlayable::OnSeekDone(void* self)
{
    auto& playable = *static_cast<VideoClipPlayable*>(self);
    playable.m_IsSeeking = false;
    playable.m_HasSought = true;
}

/// Once a frame. While the playable stands, nobody else looks whether it has been moved, and whether its picture is
/// decoded by now.
void VideoClipPlayable::OnUpdated(void* self)
{
    auto& playable = *static_cast<VideoClipPlayable*>(self);
    VideoPlayback& playback = *playable.m_Playback;
    const bool isRunning = GetTimeManager().GetFrameCount() - playable.m_LastAdvance <= 1;
    if (isRunning || playable.m_IsSeeking || playable.m_Delays.start > 0)
        return;
    playback.PausePlayback();
    const int64_t wanted = playable.GetFrameAt(playable.GetFilmTime()), shown = playable.m_ShownFrame;
    if (wanted == shown)
        return;
    if (wanted != playable.GetFrameAt(playback.GetTime()) || !playable.ShowFrame())
        playable.Seek();
    else if (playable.m_ShownFrame != shown)
        playable.GetGraph()->RequestDeferredEvaluation();
}

// --- The film ---

void VideoClipPlayable::ProcessFrame(int32_t, const PlayableFrameInfo& frame)
{
    if (!m_Playback)
        CreatePlayback();
    if (!m_Playback || m_Delays.start > 0)
        return;
    m_Playback->SetPlaybackSpeed(std::max(frame.effectiveSpeed, 0.0F));
    if (!m_Playback->IsPrepared() && !(UpdateIfRecorded() && m_Playback->IsPrepared()))
    {
        if (m_Playback)
            m_Playback->StartPlayback();
        return;
    }
    if (!m_IsSeeking)
        Follow();
    if (m_IsSeeking && UpdateIfRecorded() && !m_IsSeeking)
        Follow();
    if (!ShowFrame() && UpdateIfRecorded())
        ShowFrame();
}

/// A recording of the game, frame by frame, gets each picture, also the first one and those after a jump. Returns false
/// as well when a script that heard of another film has taken this one away.
bool VideoClipPlayable::UpdateIfRecorded()
{
    if (!m_Playback || !m_Playback->GetPresentationClock().IsSourceClockStepping())
        return false;
    VideoPlaybackMgr::GetGlobal().Update();
    return m_Playback != nullptr;
}

/// Lets the film follow to where the playable is now.
void VideoClipPlayable::Follow()
{
    constexpr double kLongestStep = 0.5; // in seconds: beyond, it is quicker to seek
    const bool hasSought = std::exchange(m_HasSought, false);
    const double lag = MeasureLag();
    if (lag > -kVideoTimeTolerance && (lag < kLongestStep || hasSought))
    {
        m_Playback->StartPlayback();
        m_Playback->GetPresentationClock().Shift(lag);
        return;
    }
    m_Playback->PausePlayback();
    if (GetFrameAt(GetFilmTime()) != GetFrameAt(m_Playback->GetTime()))
        Seek();
}

/// Shows the next frame. Returns whether there was one.
bool VideoClipPlayable::ShowFrame()
{
    return GetOutputTexture() && IsPlaying() && m_Playback->GetTexture(GetOutputTexture(), m_ShownFrame);
}

void VideoClipPlayable::CreatePlayback()
{
    const VideoClip* clip = GetClip();
    if (!clip)
        return;
    VideoError error;
    m_Playback = VideoPlaybackMgr::GetGlobal().CreatePlayback(clip->GetLocation(), true, error);
    if (!m_Playback)
        return;
    GetOrCreateOutputTexture(int32_t(clip->GetWidth()), int32_t(clip->GetHeight()));
    m_Playback->SetAdjustToLinearSpace(clip->GetSRGB());
    m_Playback->SetLoop(m_Looped);
    static constexpr PlayableClock kClock;
    m_Playback->GetPresentationClock().SetSourceClock(kClock);
    m_Playback->SetUpdatedCallback({&OnUpdated, this});
}

void VideoClipPlayable::ReleasePlayback()
{
    ReleaseOutputTexture();
    if (VideoMediaPlayback* playback = std::exchange(m_Playback, nullptr))
        VideoPlaybackMgr::GetGlobal().Release(playback);
    m_IsSeeking = false;
    m_HasSought = false;
    m_ShownFrame = -1;
}

void VideoClipPlayable::OnDestroy()
{
    ReleasePlayback();
    TexturePlayable::OnDestroy();
}
