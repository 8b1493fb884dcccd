#include "Modules/Video/Player/VideoClipPlayable.h"

#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Graphics/RenderTexture.h"

#include <algorithm>
#include <cmath>

ScriptingClassPtr VideoClipPlayable::GetScriptingType() const
{
    return GetVideoScriptingClasses().VideoClipPlayable;
}

void VideoClipPlayable::SetLooped(bool looped)
{
    m_Looped = looped;
    if (m_Playback)
        m_Playback->SetLoop(looped);
}

void VideoClipPlayable::OnDestroy()
{
    ReleasePlayback();
    TexturePlayable::OnDestroy();
}

// --- Time ---

void VideoClipPlayable::AdvanceTime(double delta)
{
    bool isPauseDue = false;
    if (!HasFlag(kHasSetTime))
    {
        if (m_PauseDelay > 0)
        {
            isPauseDue = delta >= m_PauseDelay;
            delta = std::min(delta, m_PauseDelay);
            m_PauseDelay -= delta;
        }
        const double waited = std::clamp(delta, 0.0, m_StartDelay);
        m_StartDelay -= waited;
        delta -= waited;
        m_Wish = m_StartDelay > 0 ? kOpen : kPlay;
        if (GetSpeed() != 0)
            m_Clock.Advance(delta / GetSpeed());
    }
    TexturePlayable::AdvanceTime(delta);
    if (!isPauseDue)
        return;
    m_Wish = kRelease;
    Pause();
}

void VideoClipPlayable::SetTime(double time)
{
    if (GetSpeed() != 0)
        m_Clock.time = time / GetSpeed();
    const VideoClip* clip = GetClip();
    if (m_Looped && clip && clip->GetLength() > 0)
        time = std::fmod(time, clip->GetLength());
    if (m_Playback && !m_Playback->IsPlaying())
        SeekTo(time);
    TexturePlayable::SetTime(time);
}

/// For a film that stands: a playing one follows its clock.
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

void VideoClipPlayable::ProcessFrame(int32_t, const PlayableFrameInfo&)
{
    FulfilWish();
    ShowFrame();
}

void VideoClipPlayable::ShowFrame()
{
    int64_t frame;
    if (GetOutputTexture() && IsPlaying())
        m_Playback->GetTexture(GetOutputTexture(), frame);
}

void VideoClipPlayable::FulfilWish()
{
    const Wish wish = std::exchange(m_Wish, kNoWish);
    if (wish == kRelease)
        ReleasePlayback();
    if ((wish == kOpen || wish == kPlay) && !m_Playback)
        CreatePlayback();
    if (wish == kPlay)
        SetRunning(GetPlayState() == kPlayStatePlaying);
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
    m_Playback->SetPlaybackSpeed(float(GetSpeed()));
    m_Playback->SetLoop(m_Looped);
    m_Playback->SetExternalReference(&m_Clock);
    m_Playback->GetPresentationClock().SetTime(GetTime());
}

void VideoClipPlayable::ReleasePlayback()
{
    ReleaseOutputTexture();
    if (VideoMediaPlayback* playback = std::exchange(m_Playback, nullptr))
        VideoPlaybackMgr::GetGlobal().Release(playback);
    m_Clock.isHeld = true;
    m_IsSeeking = false;
    m_NextSeek = -1;
}

void VideoClipPlayable::SetRunning(bool isRunning)
{
    m_Clock.isHeld = !isRunning;
    if (!m_Playback)
        return;
    m_Playback->SetPlaybackSpeed(float(GetSpeed()));
    if (isRunning)
        m_Playback->StartPlayback();
    else
        m_Playback->PausePlayback();
}
