#include "Modules/Video/VideoPlayback.h"

#include "Modules/Video/VideoScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <cmath>

static constexpr double kResyncGain = 0.5;

double WrapVideoTime(double time, double duration)
{
    const double wrapped = std::fmod(time, duration);
    return wrapped < duration - kVideoTimeTolerance ? wrapped : 0;
}

VideoCallback VideoDelegate::Set(ScriptingObjectPtr delegate)
{
    m_Delegate.ReleaseAndClear();
    if (!delegate)
        return {};
    m_Delegate.AcquireStrong(delegate);
    return {&Invoke, this};
}

void VideoDelegate::Invoke(void* self)
{
    ScriptingInvocation(static_cast<VideoDelegate*>(self)->m_Delegate.Resolve(), "Invoke").Invoke();
}

void VideoDelegate::Invoke(const core::string& text)
{
    const ScriptingObjectPtr delegate = m_Delegate.Resolve();
    if (!delegate)
        return;
    ScriptingInvocation invocation(delegate, "Invoke");
    invocation.AddString(text);
    invocation.Invoke();
}

// --- For scripts ---

ScriptingObjectPtr VideoPlayback::CreateScriptingObject()
{
    const ScriptingObjectPtr object = scripting_object_new(GetVideoScriptingClasses().VideoPlayback);
    GetScriptingObjectData<VideoPlayback*>(object) = this;
    m_ScriptingObject.AcquireWeak(object);
    return object;
}

void VideoPlayback::DetachScriptingObject()
{
    if (!m_ScriptingObject.HasHandle())
        return;
    if (const ScriptingObjectPtr object = m_ScriptingObject.Resolve())
        GetScriptingObjectData<VideoPlayback*>(object) = nullptr;
    m_ScriptingObject.ReleaseAndClear();
}

// --- Playing ---

const VideoAudioTrackInfo& VideoPlayback::GetAudioTrackInfo(uint16_t track) const
{
    static const VideoAudioTrackInfo s_None;
    return track < GetAudioTrackCount() ? GetInfo().audioTracks[track] : s_None;
}

void VideoPlayback::StartPlayback()
{
    if (IsPlaying())
        return;
    m_AudioOutputs.SetConsumersEnabled(IsSoundReady());
    m_Clock.Start();
}

void VideoPlayback::PausePlayback()
{
    m_AudioOutputs.SetConsumersEnabled(false);
    m_Clock.Pause();
}

void VideoPlayback::StopPlayback()
{
    m_AudioOutputs.SetConsumersEnabled(false);
    m_Clock.Stop();
    m_IsLastFrameKnown = false;
    OnStop();
}

void VideoPlayback::SeekToTime(double seconds, VideoCallback completed)
{
    m_Clock.m_IsSeeking = true;
    m_Clock.m_IsResyncing = false; // this seek takes its place
    m_IsLastFrameKnown = false;
    m_SeekCompleted = completed;
    SeekMedia(std::isfinite(seconds) ? seconds : 0, {&OnSeekCompleted, this});
}

void VideoPlayback::SeekToFrame(int64_t frame, VideoCallback completed)
{
    if (IsPrepared())
        SeekToTime(double(frame) / GetFrameRate(), completed);
}

void VideoPlayback::OnSeekCompleted(void* self)
{
    VideoPlayback& playback = *static_cast<VideoPlayback*>(self);
    playback.m_Clock.m_IsSeeking = false;
    std::exchange(playback.m_SeekCompleted, {})();
}

// --- Following a reference ---

void VideoPlayback::SetExternalReference(const VideoExternalReference* reference,
                                         void (*resynced)(void* userData, double time), void* userData)
{
    m_Clock.SetExternalReference(reference);
    m_Resynced = resynced;
    m_ResyncedUserData = userData;
}

/// How far the reference is ahead, the shorter way round when the film loops.
double VideoPlayback::MeasureDrift() const
{
    const double duration = GetDuration();
    const double reference = m_Clock.GetReferenceTime();
    if (!GetLoop())
        return std::min(reference, duration) - GetTime();
    const double drift = std::fmod(reference, duration) - GetTime();
    return drift - duration * std::round(drift / duration);
}

void VideoPlayback::SyncToExternalReference()
{
    const bool isBusy = m_Clock.m_IsSeeking || m_Clock.m_IsResyncing;
    const double duration = GetDuration();
    if (!m_Clock.HasReference() || isBusy || !IsPlaying() || GetPlaybackSpeed() == 0 || duration <= 0)
        return;

    const double frame = 1 / GetFrameRate();
    const double drift = std::clamp(MeasureDrift(), -20 * frame, 20 * frame);
    if (std::abs(drift) <= 5 * frame)
    {
        m_ResyncGain = kResyncGain;
        return;
    }
    if (drift < 0)
        m_ResyncGain = kResyncGain;
    double target = m_Clock.GetReferenceTime() + std::abs(drift) * m_ResyncGain;
    target = GetLoop() ? std::fmod(target, duration) : std::min(target, duration);
    if (drift > 0)
        m_ResyncGain *= 1.5; // the last jump was too short
    m_Clock.m_IsResyncing = true;
    SeekMedia(std::max(target, 0.0), {&OnResynced, this});
}

void VideoPlayback::OnResynced(void* self)
{
    VideoPlayback& playback = *static_cast<VideoPlayback*>(self);
    playback.m_Clock.m_IsResyncing = false;
    if (playback.m_Resynced)
        playback.m_Resynced(playback.m_ResyncedUserData, playback.GetTime());
}

// --- Pictures ---

bool VideoPlayback::GetAdjustToLinearSpace() const
{
    return m_AdjustToLinearSpace && GetActiveColorSpace() == kLinearColorSpace;
}

bool VideoPlayback::GetTexture(Texture* target, int64_t& frameIndex, bool* shouldWait)
{
    int64_t index = -1;
    if (!(GetSkipOnDrop() ? GetTextureAtClockTime(target, index) : GetTextureForNextFrame(target, index)))
    {
        const int64_t last = int64_t(GetFrameCount()) - 1;
        const bool hasBegunAnew = GetLoop() && GetTime() * GetFrameRate() < double(last) - 0.5;
        const bool isLastShown = m_IsLastFrameKnown && m_LastFrameIndex == last && !hasBegunAnew;
        if (shouldWait && m_Clock.IsSourceClockStepping() && GetStatus() == kVideoNoError)
            *shouldWait = m_Clock.m_IsSeeking || (!HasFrameAfter(m_Clock.GetTime()) && !isLastShown);
        return false;
    }
    frameIndex = index;
    if (m_Clock.m_IsSeeking)
        return true;
    const bool hasDropped = CountDroppedFrames(index) > 0;
    m_LastFrameIndex = index;
    m_IsLastFrameKnown = index != -1;
    if (hasDropped)
        m_FrameDropped();
    return true;
}

uint64_t VideoPlayback::CountDroppedFrames(int64_t newIndex) const
{
    if (!m_IsLastFrameKnown || !IsPlaying() || m_Clock.IsSourceClockStepping() || newIndex == m_LastFrameIndex)
        return 0;
    const int64_t skipped = newIndex - m_LastFrameIndex - 1;
    return uint64_t(newIndex > m_LastFrameIndex ? skipped : int64_t(GetFrameCount()) + skipped);
}
