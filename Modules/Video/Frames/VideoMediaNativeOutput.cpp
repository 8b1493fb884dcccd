#include "Modules/Video/Frames/VideoMediaNativeOutput.h"

#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/NativeVideoFrames.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/VideoPlayback.h"
#include "Stavlex/Timer.h"

#include <algorithm>

void VideoMediaNativeOutput::Initialize()
{
    if (!VideoShadersAvailable())
        m_Error = kVideoResourceNotAvailable;
}

bool VideoMediaNativeOutput::HasAlpha() const
{
    return m_Frames.HasSplitAlpha();
}

int32_t VideoMediaNativeOutput::GetQueuedJobCount() const
{
    constexpr int32_t kMaxJobCount = 8;
    return std::max(kMaxJobCount - GetPendingJobs(), 0);
}

void VideoMediaNativeOutput::DecodeNextFrame(const Batch& batch)
{
    if (!m_Frames.CanDecodeNativeFrame())
        return;
    const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
    m_Frames.DecodeNativeFrame(batch.loops);
    QueueAudio(batch);
    m_Media.m_DecodeTime.AddSample(Stavlex_Timer_GetHighPrecisionTimerTicks() - start);
}

void VideoMediaNativeOutput::DropAllFrames()
{
    m_Frames.FlushNativeFrames();
    m_LoopOffset = 0;
}

bool VideoMediaNativeOutput::HasFrameReady() const
{
    return m_Frames.IsNativeFrameReady();
}

bool VideoMediaNativeOutput::GetNextFrameTime(double& seconds) const
{
    if (!m_Frames.PeekNativeFrameTime(seconds))
        return false;
    seconds += m_LoopOffset;
    return true;
}

bool VideoMediaNativeOutput::AcquireFrame(double time, VideoPlayback& playback, VideoFrame*& frame)
{
    constexpr double kLeadFrames = 20;
    if (time + kVideoTimeTolerance < m_LoopOffset)
        return false; // the last frame is still to be seen, while the next loop's are here already
    const double filmTime = WrapTime(playback, time);
    double frameTime;
    if (!m_Frames.FindDueNativeFrame(filmTime + kVideoTimeTolerance, frameTime))
        return false;
    m_Frame.time = frameTime;
    if (playback.GetPresentationClock().IsSourceClockStepping())
    {
        frame = nullptr;
        return true;
    }
    if (playback.GetSkipOnDrop() && playback.IsPlaying() &&
        filmTime > frameTime + GetWindow(playback, kVideoToleratedFrames))
    {
        SeekAhead(playback, time, kLeadFrames);
        return false;
    }
    frame = &m_Frame;
    return true;
}

bool VideoMediaNativeOutput::UpdateTextures(double time, Texture* target, VideoFrame* frame, VideoPlayback& playback,
                                            bool holdOnly, int64_t& frameIndex)
{
    if (holdOnly || !m_Frames.PresentNativeFrame(target, playback.GetAdjustToLinearSpace(),
                                                 WrapTime(playback, frame ? frame->time : time), frameIndex))
        return false;
    m_ShownLoopOffset = m_LoopOffset;
    return true;
}

double VideoMediaNativeOutput::DropWrappedFrames(double time)
{
    // A loop begins when the clock has come to it, or else as soon as the last frame is on show.
    const double present = time > 0 ? m_LoopOffset.load() : std::min(m_ShownLoopOffset, m_LoopOffset.load());
    m_LoopOffset -= present;
    m_ShownLoopOffset = 0;
    return present;
}
