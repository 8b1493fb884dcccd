#include "Modules/Video/Player/VideoClipPlayable.h"

#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Graphics/RenderTexture.h"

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
    m_Looped = looped;
    if (m_Playback)
        m_Playback->SetLoop(looped);
}

// --- Time ---

void VideoClipPlayable::AdvanceTime(double delta)
{
    const bool isPauseDue = !HasFlag(kHasSetTime) && m_Delays.Advance(delta);
    TexturePlayable::AdvanceTime(delta);
    if (!isPauseDue)
        return;
    Pause();
    ReleasePlayback();
}

void VideoClipPlayable::OnPlayStateChanged(PlayState state)
{
    if (m_Playback && state == kPlayStatePaused)
        m_Playback->PausePlayback();
}

void VideoClipPlayable::OnPlayerPaused(bool isPaused)
{
    if (!IsPlaying())
        return;
    if (isPaused)
        m_Playback->PausePlayback();
    else if (GetPlayState() == kPlayStatePlaying)
        m_Playback->StartPlayback();
}

void VideoClipPlayable::SetTime(double time)
{
    const VideoClip* clip = GetClip();
    if (m_Looped && clip && clip->GetLength() > 0)
        time = std::fmod(time, clip->GetLength());
    if (m_Playback && !m_Playback->IsPlaying())
        SeekTo(time);
    TexturePlayable::SetTime(time);
}

/// For a film that stands.
void VideoClipPlayable::SeekTo(double time)
{
    const float frameRate = m_Playback->GetFrameRate();
    if (int64_t(m_Playback->GetTime() * frameRate) == int64_t(time * frameRate))
        return;
    if (m_IsSeeking)
    {
        m_NextSeek = time;
        return;
    }
    m_IsSeeking = true;
    m_Playback->SeekToTime(time, {&OnSeekDone, this});
}

void VideoClipPlayable::OnSeekDone(void* self)
{
    VideoClipPlayable& playable = *static_cast<VideoClipPlayable*>(self);
    playable.ShowFrame();
    playable.GetGraph()->RequestDeferredEvaluation();
    playable.m_IsSeeking = false;
    if (const double next = std::exchange(playable.m_NextSeek, -1); next != -1)
        playable.SeekTo(next);
}

// --- The film ---

void VideoClipPlayable::ProcessFrame(int32_t, const PlayableFrameInfo& frame)
{
    if (!m_Playback)
        CreatePlayback();
    if (!m_Playback || m_Delays.start > 0)
        return;
    VideoPresentationClock& clock = m_Playback->GetPresentationClock();
    // Else slow motion would have the film hurry ahead and jump back.
    clock.SetSourceClock(
        GetVideoSourceClock(GetGraph()->GetTimeUpdateMode() == kGameTime ? kVideoGameTime : kVideoUnscaledGameTime));
    if (!m_Playback->IsPlayingOrPaused())
        clock.SetTime(GetTime());
    clock.SetReferenceTime(GetTime());
    m_Playback->SetPlaybackSpeed(frame.effectiveSpeed);
    m_Playback->StartPlayback();
    ShowFrame();
}

void VideoClipPlayable::ShowFrame()
{
    int64_t frame;
    if (GetOutputTexture() && IsPlaying())
        m_Playback->GetTexture(GetOutputTexture(), frame);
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
}

void VideoClipPlayable::ReleasePlayback()
{
    ReleaseOutputTexture();
    if (VideoMediaPlayback* playback = std::exchange(m_Playback, nullptr))
        VideoPlaybackMgr::GetGlobal().Release(playback);
    m_IsSeeking = false;
    m_NextSeek = -1;
}

void VideoClipPlayable::OnDestroy()
{
    ReleasePlayback();
    TexturePlayable::OnDestroy();
}
