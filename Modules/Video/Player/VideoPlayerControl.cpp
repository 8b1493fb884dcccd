#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Modules/Video/Player/VideoManager.h"
#include "Modules/Video/Player/VideoPlayer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_PrepareMarker("VideoPlayer.Prepare", kProfilerVideo);
static ProfilerMarker s_StopMarker("VideoPlayer.Stop", kProfilerVideo);
static ProfilerMarker s_UpdateMarker("VideoPlayer.Update", kProfilerVideo);
static ProfilerMarker s_InvokeScriptCallbacksMarker("VideoPlayer.InvokeScriptCallbacks", kProfilerVideo);

using Classes = VideoScriptingClasses;

// --- Preparing and stopping ---

void VideoPlayer::Prepare()
{
    const ProfilerMarker::AutoSample sample(s_PrepareMarker);
    if (!IsAddedToManager())
    {
        LogWarningObject(GetInstanceID(), "Cannot Prepare a disabled VideoPlayer");
        return;
    }
    if (m_Playback || !IsSourceValid())
        return;
    const VideoClip* clip = GetPlayedClip();
    VideoError error;
    m_Playback = VideoPlaybackMgr::GetGlobal().CreatePlayback(clip ? clip->GetLocation() : VideoLocation{.path = m_Url},
                                                              false, error);
    if (!m_Playback)
    {
        ReportError(error);
        return;
    }
    m_IsPrepared = false;
    m_PendingAction = kNoAction;
    if (clip)
        m_Playback->SetAdjustToLinearSpace(clip->GetSRGB());
    m_Playback->SetFrameDroppedCallback({&OnFrameDropped, this});
    m_Playback->SetLoopPointCallback({&OnLoopPointReached, this});
    m_Playback->SetSkipOnDrop(m_SkipOnDrop);
    ConfigureTimeUpdateMode();
    ApplyTimeReference();
    SetupAudioOutputs();
}

void VideoPlayer::Stop()
{
    const ProfilerMarker::AutoSample sample(s_StopMarker);
    m_WantsPlay[kScripts] = false;
    m_PendingAction = kNoAction;
    m_PendingSeek.reset();
    m_NeedsUpdate = false;
    m_IsPrepared = false;
    ReleaseTexture();
    if (VideoMediaPlayback* playback = std::exchange(m_Playback, nullptr))
        VideoPlaybackMgr::GetGlobal().Release(playback);
}

void VideoPlayer::ReportError(VideoError error)
{
    core::string message("VideoPlayer cannot play ");
    if (m_DataSource == kVideoFromURL)
        message += "url : " + m_Url;
    else if (const VideoClip* clip = GetPlayedClip())
        message += "clip : " + clip->GetOriginalPath();
    if (error != kVideoNoError)
        message += "\n\n" + GetVideoErrorText(error);
    const bool isQueued = std::ranges::any_of(m_Events,
                                              [&](const VideoPlayerEvent& event)
                                              {
                                                  const auto* text = std::get_if<core::string>(&event.argument);
                                                  return text && *text == message;
                                              });
    if (!isQueued) // setting the film and Play may both have tried
        Queue({&Classes::VideoPlayer_InvokeErrorReceivedCallback_Internal, message});
}

// --- Playing ---

/// Whether the frame that is due is the last one.
bool VideoPlayer::IsAtEnd() const
{
    if (m_Playback && m_Playback->IsSeeking())
        return false;
    const uint64_t count = GetFrameCount();
    return count > 0 && count - 1 <= uint64_t(GetFrameRate() * GetClockTime() + 0.5);
}

void VideoPlayer::Play(Requester requester)
{
    if (!IsAddedToManager())
    {
        LogWarningObject(GetInstanceID(), "Cannot Play a disabled VideoPlayer");
        return;
    }
    m_WantsPlay[requester] = true;
    if (requester == kScripts)
        Prepare();
    if (!m_WantsPlay[kScripts] || !m_WantsPlay[kEngine])
    {
        if (m_Playback && (requester == kScripts || m_Playback->IsPlayingOrPaused()))
            m_Playback->PausePlayback();
        return;
    }
    if (IsPlaying())
        return;
    if (!m_Looping && !m_PendingSeek && IsAtEnd())
        SetTime(0);
    m_PendingAction = kNoAction;
    if (!m_Playback)
        return;
    if (m_IsPrepared)
    {
        m_NeedsUpdate = true;
    }
    else if (m_WaitForFirstFrame)
    {
        m_PendingAction = kPlayWhenPrepared;
        return;
    }
    m_Playback->StartPlayback();
    Queue({&Classes::VideoPlayer_InvokeStartedCallback_Internal});
}

void VideoPlayer::Pause(Requester requester)
{
    if (!IsAddedToManager())
    {
        LogWarningObject(GetInstanceID(), "Cannot Pause a disabled VideoPlayer");
        return;
    }
    m_WantsPlay[requester] = false;
    if (requester == kScripts)
        Prepare();
    m_PendingAction = kNoAction; // of several requests the last one counts
    if (IsPaused())
        return;
    const bool isRunning = m_Playback && m_Playback->IsPlayingOrPaused();
    if (!m_Playback || (requester == kEngine && !isRunning))
        return;
    if (!m_IsPrepared)
        m_PendingAction = kPauseWhenPrepared;
    else if (!isRunning)
        m_NeedsUpdate = true;
    m_Playback->PausePlayback();
}

void VideoPlayer::StepForward()
{
    if (!m_Playback)
        return;
    if (m_Playback->IsPlaying())
        Pause();
    m_NeedsUpdate = m_IsPrepared;
    m_Playback->Step();
}

double VideoPlayer::GetTime() const
{
    return m_Playback ? double(std::max<int64_t>(m_Playback->GetLastFrameIndex(), 0)) / m_Playback->GetFrameRate() : 0;
}

double VideoPlayer::GetClockTime() const
{
    return m_Playback && m_SkipOnDrop ? m_Playback->GetTime() : GetTime();
}

void VideoPlayer::Seek(const PendingSeek& seek)
{
    if (!IsPrepared())
    {
        m_PendingSeek = seek;
        return;
    }
    m_PendingSeek.reset();
    const VideoCallback completed = {&OnSeekCompleted, this};
    if (seek.isTime)
        m_Playback->SeekToTime(seek.target, completed);
    else
        m_Playback->SeekToFrame(int64_t(seek.target), completed);
}

void VideoPlayer::SetTime(double seconds)
{
    Seek({seconds, true});
}

void VideoPlayer::SetFrame(int64_t frame)
{
    Seek({double(frame), false});
}

void VideoPlayer::SetLooping(bool loop)
{
    if (Set(m_Looping, loop) && m_Playback)
        m_Playback->SetLoop(loop);
}

void VideoPlayer::SetPlaybackSpeed(float speed)
{
    Set(m_PlaybackSpeed, std::max(0.0F, speed));
    if (m_Playback)
        m_Playback->SetPlaybackSpeed(m_PlaybackSpeed);
}

void VideoPlayer::SetSkipOnDrop(bool skip)
{
    Set(m_SkipOnDrop, skip);
    if (m_Playback)
        m_Playback->SetSkipOnDrop(skip);
}

// --- Clocks ---

void VideoPlayer::SetTimeUpdateMode(VideoTimeUpdateMode mode)
{
    if (Set(m_TimeUpdateMode, mode))
        ConfigureTimeUpdateMode();
}

void VideoPlayer::ConfigureTimeUpdateMode()
{
    if (!m_Playback)
        return;
    if (m_TimeUpdateMode < kVideoDSPTime || m_TimeUpdateMode > kVideoUnscaledGameTime)
        LogWarning("VideoPlayer::ConfigureTimeUpdateMode : timeUpdateMode value: %d is unknown.", m_TimeUpdateMode);
    else
        m_Playback->GetPresentationClock().SetSourceClock(GetVideoSourceClock(m_TimeUpdateMode));
}

void VideoPlayer::SetTimeReference(VideoTimeReference reference)
{
    m_TimeReference = reference;
    ApplyTimeReference();
}

const VideoExternalReference* VideoPlayer::GetReference()
{
    if (m_TimeReference == kVideoInternalTime)
        return &GetVideoManager().GetClock();
    return m_TimeReference == kVideoExternalTime ? &m_ExternalReference : nullptr;
}

void VideoPlayer::ApplyTimeReference()
{
    if (m_Playback)
        m_Playback->SetExternalReference(GetReference(), &OnClockResynced, this);
}

void VideoPlayer::SetExternalReferenceTime(double seconds)
{
    if (m_TimeReference == kVideoExternalTime)
        m_ExternalReference.time = std::isfinite(seconds) ? seconds : m_ExternalReference.time;
    else
        LogWarning("VideoPlayer::SetExternalReferenceTime : Only in kExternalTimeReference can the clock be set.");
}

// --- Once a frame ---

void VideoPlayer::ApplySettingsToPlayback()
{
    ApplyMaterialOverride();
    if (!m_Playback)
        return;
    m_Playback->SetPlaybackSpeed(m_PlaybackSpeed);
    m_Playback->SetLoop(m_Looping);
    m_Playback->SetSkipOnDrop(m_SkipOnDrop);
    ConfigureTimeUpdateMode();
    for (uint16_t i = 0; i < m_DirectAudioVolumes.size(); ++i)
    {
        m_Playback->GetAudioOutputs().SetDirectVolume(i, m_DirectAudioVolumes[i]);
        m_Playback->GetAudioOutputs().SetDirectMute(i, m_DirectAudioMutes[i]);
    }
}

void VideoPlayer::OnPrepared()
{
    m_IsPrepared = true;
    InitTexture();
    ApplySettingsToPlayback();
    if (m_PendingSeek)
        Seek(*m_PendingSeek);
    Queue({&Classes::VideoPlayer_InvokePrepareCompletedCallback_Internal});
}

void VideoPlayer::FetchFrame(bool& shouldWait)
{
    RenderTexture* output = m_Output;
    if (!output || !m_Playback->IsPlayingOrPaused())
        return;
    CheckMaterialOverride();
    const int64_t lastFrame = m_Playback->GetLastFrameIndex();
    int64_t frame = -1;
    if (!m_Playback->GetTexture(output, frame, &shouldWait))
        return;
    if (!std::exchange(m_HasShownFrame, true))
        ApplyMaterialOverride();
    if (frame != lastFrame && m_FrameReadyEventEnabled)
        Queue({&Classes::VideoPlayer_InvokeFrameReadyCallback_Internal, frame});
}

bool VideoPlayer::UpdatePlayback()
{
    const ProfilerMarker::AutoSample sample(s_UpdateMarker);
    m_NeedsUpdate = false;
    if (!m_Playback)
        return false;
    if (const VideoError error = m_Playback->GetStatus())
    {
        ReportError(error);
        Stop();
        return false;
    }

    bool shouldWait = false;
    if (!m_IsPrepared)
    {
        if (m_Playback->IsReady())
            OnPrepared();
    }
    else
    {
        const PendingAction action = std::exchange(m_PendingAction, kNoAction);
        if (action == kPauseWhenPrepared)
            Pause();
        else if (action == kPlayWhenPrepared)
            Play();
        FetchFrame(shouldWait);
    }
    m_Playback->Update();
    return shouldWait && IsPlaying();
}

// --- What scripts hear ---

void VideoPlayer::InvokeScriptCallbacks()
{
    const ProfilerMarker::AutoSample sample(s_InvokeScriptCallbacksMarker);
    const PPtr<VideoPlayer> self = this;
    const dynamic_array<VideoPlayerEvent> events = std::exchange(m_Events, {}); // new ones wait for the next update
    for (const VideoPlayerEvent& event : events)
    {
        VideoPlayer* player = self; // a script may have destroyed it
        if (!player)
            return;
        ScriptingInvocation invocation(GetVideoScriptingClasses().*event.method);
        invocation.AddObject(GetOrCreateScriptingWrapper(player));
        if (const auto* frame = std::get_if<int64_t>(&event.argument))
            invocation.AddInt64(*frame);
        else if (const auto* seconds = std::get_if<double>(&event.argument))
            invocation.AddDouble(*seconds);
        else if (const auto* text = std::get_if<core::string>(&event.argument))
            invocation.AddString(*text);
        invocation.Invoke();
    }
}

void VideoPlayer::OnFrameDropped(void* self)
{
    static_cast<VideoPlayer*>(self)->Queue({&Classes::VideoPlayer_InvokeFrameDroppedCallback_Internal});
}

void VideoPlayer::OnSeekCompleted(void* self)
{
    static_cast<VideoPlayer*>(self)->Queue({&Classes::VideoPlayer_InvokeSeekCompletedCallback_Internal});
}

void VideoPlayer::OnLoopPointReached(void* self)
{
    VideoPlayer& player = *static_cast<VideoPlayer*>(self);
    if (!player.m_Looping)
        player.Pause();
    player.Queue({&Classes::VideoPlayer_InvokeLoopPointReachedCallback_Internal});
}

void VideoPlayer::OnClockResynced(void* self, double seconds)
{
    static_cast<VideoPlayer*>(self)->Queue({&Classes::VideoPlayer_InvokeClockResyncOccurredCallback_Internal, seconds});
}
