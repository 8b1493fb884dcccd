#include "Modules/Video/Playback/VideoMediaPlayback.h"

#include "Modules/Video/Playback/VideoDataProvider.h"
#include "Modules/Video/Playback/VideoOpenLanes.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <cmath>

static BootConfigParameter<bool> s_AllowHardwareAcceleration("video-allow-hw-acceleration", true);

VideoMediaPlayback::VideoMediaPlayback(const VideoLocation& location, uint32_t frameQueueSize)
    : m_Location(location)
    , m_FrameQueueSize(frameQueueSize)
    , m_Media(
          CreateVideoMedia(location.kind == kVideoMediaUnknown ? DetectVideoMediaKind(location.path) : location.kind))
    , m_SourceRate(m_Clock.GetSourceRate())
{
    if (!m_Media)
    {
        m_Status = kVideoCannotReadFile;
        m_IsClosed = true;
        return;
    }
    m_Media->SetHardwareAccelerationAllowed(s_AllowHardwareAcceleration.Get());
    m_OpenFence = VideoOpenLanes::Schedule([](void* self) { static_cast<VideoMediaPlayback*>(self)->Open(); }, this,
                                           m_Media->IsRemotePath(m_Location.path));
}

VideoMediaPlayback::~VideoMediaPlayback() = default;

// --- Opening and closing ---

static VideoError GetErrorOr(VideoError error, VideoError otherwise)
{
    return error != kVideoNoError ? error : otherwise;
}

void VideoMediaPlayback::Open()
{
    const VideoMediaRequest request{.planar = m_Location.textureOutput, .splitAlpha = m_Location.splitAlpha};
    if (m_Media->OpenRange(m_Location.path, m_Location.offset, m_Location.size, request))
        m_Output = CreateVideoMediaOutput(*m_Media, m_Location.textureOutput, m_FrameQueueSize);
    else
        m_OpenError = GetErrorOr(m_Media->GetError(), kVideoCannotReadFile);
    m_IsOpenDone.store(true, std::memory_order_release);
}

VideoError VideoMediaPlayback::FinishOpen()
{
    if (m_OpenError != kVideoNoError)
        return m_OpenError;
    if (!m_Media->FinishOpen())
        return GetErrorOr(m_Media->GetError(), kVideoCannotReadFile);
    if (!m_Output)
        return kVideoCannotReadFile;
    m_Output->Initialize();
    return m_Output->GetError();
}

void VideoMediaPlayback::CompleteOpen()
{
    m_Status = FinishOpen();
    if (m_Status != kVideoNoError)
    {
        m_Output.reset();
        m_Media.reset();
        return m_ErrorDelegate.Invoke(GetVideoErrorText(m_Status));
    }
    m_IsOpen = true;
    m_AudioOutputs.Open(*m_Media, float(m_Clock.GetRate() * m_SourceRate));
    m_AudioOutputs.SetConsumersEnabled(IsPlaying() && IsSoundReady());
    std::exchange(m_Prepared, {})();
}

void VideoMediaPlayback::WaitUntilRead()
{
    if (m_IsOpen || !m_Media || m_Media->IsRemotePath(m_Location.path))
        return;
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
        queue->WaitForFence(m_OpenFence);
}

void VideoMediaPlayback::Close()
{
    StopPlayback();
    SetExternalReference(nullptr); // it may go before the film does
    DetachScriptingObject();
    m_IsClosing = true;
    m_Seek.reset();
    m_Prepared = {};
    m_LoopPoint = {};
    m_Updated = {};
    InvalidateJobs();
    if (m_Media)
        m_Media->CancelPendingDecode(); // it may still be opening
    const auto close = [](void* self)
    {
        VideoMediaPlayback& playback = *static_cast<VideoMediaPlayback*>(self);
        WaitForFence(playback.m_Jobs.GetLast(), true);
        if (playback.m_Media)
            playback.m_Media->Close();
        playback.m_IsClosed.store(true, std::memory_order_release);
    };
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
        m_CloseFence = queue->ScheduleJob(close, this, m_OpenFence);
    else
        close(this);
}

void VideoMediaPlayback::WaitUntilClosed()
{
    if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
        queue->WaitForFence(m_CloseFence);
}

/// Tells the jobs that nobody wants what they are reading.
void VideoMediaPlayback::InvalidateJobs()
{
    m_Jobs.Invalidate();
    if (m_IsOpen)
        m_Media->CancelPendingDecode();
}

// --- The film ---

const VideoMediaInfo& VideoMediaPlayback::GetInfo() const
{
    static const VideoMediaInfo s_Unknown = {.frameRate = 30};
    return m_IsOpen ? m_Media->GetInfo() : s_Unknown;
}

uint64_t VideoMediaPlayback::GetFrameCount() const
{
    return m_IsOpen ? uint64_t(std::max<int64_t>(m_Media->GetFrameCount(), 0)) : 0;
}

double VideoMediaPlayback::GetLastFrameTime() const
{
    return double(std::max<int64_t>(m_LastFrameIndex, 0)) / GetFrameRate();
}

/// A film that leaves out no frames may be behind its clock.
double VideoMediaPlayback::GetPictureTime() const
{
    return m_SkipOnDrop ? GetTime() : GetLastFrameTime();
}

// --- Time ---

double VideoMediaPlayback::GetTime() const
{
    const double duration = GetDuration();
    if (duration <= 0)
        return 0;
    const double time = m_Clock.GetTime();
    return m_Loop ? WrapVideoTime(time, duration) : std::min(time, std::nextafter(duration, 0));
}

void VideoMediaPlayback::SetLoop(bool loop)
{
    const double time = GetTime();
    if (std::exchange(m_Loop, loop) == loop || !m_IsOpen)
        return;
    const double clockTime = m_Clock.GetTime();
    if (loop) // a film that has ended goes on from its end, however late it is by the clock
        return m_Clock.Shift(std::min(GetDuration() - clockTime, 0.0));
    if (m_Seek && !m_Seek->isNear)
        return m_Clock.Shift(time - clockTime); // the output restarts
    const double loops = m_Output->DropWrappedFrames(m_SkipOnDrop ? clockTime : 0);
    if (m_Seek)
        m_Seek->clockTime -= loops;
    const bool waitsForFrames = !m_SkipOnDrop && !IsSeeking();
    m_Clock.Shift((waitsForFrames ? GetLastFrameTime() : std::max(clockTime - loops, 0.0)) - clockTime);
    m_LastCheckTime = -1; // the film may end where only a loop ended before
}

void VideoMediaPlayback::SetPlaybackSpeed(float speed)
{
    constexpr float kFastest = 1000; // more would put the film at an endless time, from which it can't come back
    speed = std::isfinite(speed) ? std::min(speed, kFastest) : 0;
    m_Clock.SetRate(speed);
    m_AudioOutputs.SetSpeed(float(speed * m_SourceRate));
}

void VideoMediaPlayback::UpdateSourceRate()
{
    const double rate = m_Clock.GetSourceRate();
    if (std::exchange(m_SourceRate, rate) != rate)
        m_AudioOutputs.SetSpeed(float(m_Clock.GetRate() * rate));
}

void VideoMediaPlayback::SetSkipOnDrop(bool skip)
{
    if (skip && !IsPlaying())
        SetClockToLastFrame(); // while it plays, it catches up
    m_SkipOnDrop = skip;
}

/// A film that leaves out no frames may be far behind its clock, even by loops: it goes on from the frame on show.
void VideoMediaPlayback::SetClockToLastFrame()
{
    if (m_SkipOnDrop || IsSeeking() || m_TakesTimeFromOutput)
        return;
    const double time = m_Clock.GetTime(), shown = GetLastFrameTime(), duration = GetDuration();
    double next = time, loopTime = 0;
    m_Output->GetNextFrameTime(next);
    if (m_Loop && duration > 0)
        loopTime = duration * std::max(std::floor((next - shown + 0.5 / GetFrameRate()) / duration), 0.0);
    m_Clock.Shift(loopTime + shown - time);
}

void VideoMediaPlayback::Step()
{
    HoldSound();
    SetClockToLastFrame();
    GoToNextFrame();
}

void VideoMediaPlayback::GoToNextFrame()
{
    if (!m_IsOpen || int64_t(GetFrameCount()) <= m_Media->TimeToFrame(GetTime()) + 1)
        return;
    const double time = m_Clock.GetTime();
    const double next = time + 1 / GetFrameRate();
    m_Output->PrepareStep(time, next, *this);
    if (!m_IsSoundWaiting)
        m_AudioOutputs.DropSeconds(next - time);
    m_Clock.SetTime(next);
    m_TakesTimeFromOutput = true;
}

void VideoMediaPlayback::OnStop()
{
    m_LastCheckTime = -1;
    if (m_IsOpen)
        BeginSeek({.time = 0, .clockTime = 0});
    else
        InvalidateJobs();
}

// --- Seeking ---

/// Whether the frame is the one on show or the next one, and still there: then a seek need not read anything.
/// `loopTime` is the clock's time at which the present loop began.
bool VideoMediaPlayback::IsFrameNear(int64_t frame, double loopTime) const
{
    // The next frame that is ready may belong to a later loop.
    double next = 0;
    const bool isNextReady = m_Output->GetNextFrameTime(next);
    if (isNextReady && next > loopTime + m_Media->FrameToTime(frame + 2) + kVideoTimeTolerance)
        return false;
    // Or to an earlier one: a film that left out no frames may be far behind its clock.
    if (isNextReady && next + kVideoToleratedFrames / GetFrameRate() < loopTime + m_Media->FrameToTime(frame))
        return false;
    // The frame was never shown, since decoding couldn't keep up, and those that are ready lie behind it.
    if (frame != m_LastFrameIndex && HasFrameAfter(loopTime + m_Media->FrameToTime(frame)))
        return false;
    const int64_t present = m_Media->TimeToFrame(GetTime());
    // The film is behind its clock, and none of its frames tells where it is.
    if (!isNextReady && m_LastFrameIndex != present && m_LastFrameIndex != frame)
        return false;
    // If frames may not be left out, those before it have to be shown first.
    const double coming = isNextReady ? next - loopTime : m_Media->FrameToTime(present);
    if (!m_SkipOnDrop && coming + kVideoTimeTolerance < m_Media->FrameToTime(frame) &&
        m_Media->TimeToFrame(coming) != m_LastFrameIndex)
        return false;
    const int64_t last = int64_t(GetFrameCount()) - 1;
    // The film's last frame is not kept once it was shown.
    if (frame == last && frame == m_LastFrameIndex && !isNextReady)
        return false;
    // When a film loops, its clock is at the beginning at once, but nobody may have read the first frames yet.
    const bool hasBegunAnew = m_Loop && present == 0 && m_LastFrameIndex == last;
    return !hasBegunAnew && (frame == present || frame == present + 1);
}

void VideoMediaPlayback::SeekMedia(double seconds, VideoCallback completed)
{
    if (!m_Media)
        return;
    const double duration = GetDuration();
    const double loopTime = duration > 0 ? duration * std::trunc(m_Clock.GetTime() / duration) : 0;
    const int64_t frame = m_IsOpen ? m_Media->TimeToFrame(seconds) : 0;
    if (m_IsOpen && !m_Seek && IsFrameNear(frame, loopTime))
    {
        const bool isSeeking = m_Clock.m_IsSeeking; // GoToNextFrame would end that, before the seek is completed
        const bool isPresent = frame == m_Media->TimeToFrame(GetTime());
        const bool isShown = isPresent && frame == m_LastFrameIndex && !m_TakesTimeFromOutput;
        if (!isPresent)
            GoToNextFrame();
        m_Clock.m_IsSeeking = isSeeking && !isShown;
        m_Seek = Seek{.time = seconds,
                      .clockTime = loopTime + seconds,
                      .completed = completed,
                      .isNear = true,
                      .isShown = isShown,
                      .isScheduled = true};
        return;
    }
    BeginSeek({.time = seconds, .clockTime = seconds, .completed = completed});
}

void VideoMediaPlayback::SeekAhead(double seconds)
{
    if (m_Seek)
        return;
    m_Clock.m_IsSeeking = true;
    BeginSeek({.time = seconds, .isCatchUp = true});
}

void VideoMediaPlayback::BeginSeek(const Seek& seek)
{
    HoldSound();
    m_SoundStart.reset();
    InvalidateJobs();
    m_Seek = seek;
}

/// Call it before the clock is set. The sound stays where it is until StartSound has brought both together.
void VideoMediaPlayback::HoldSound()
{
    if (m_IsSoundWaiting)
        return;
    m_AudioOutputs.SetConsumersEnabled(false);
    m_IsSoundWaiting = true;
    m_SoundStart = m_Clock.GetTime();
}

/// After a seek, the sound begins with the first frame that is read.
void VideoMediaPlayback::FindSoundStart()
{
    double time = 0;
    if (m_IsSoundWaiting && !m_Seek && !m_SoundStart && m_Output->GetNextFrameTime(time))
        m_SoundStart = time;
}

void VideoMediaPlayback::StartSound()
{
    FindSoundStart();
    if (!m_SoundStart || m_Seek || IsSeeking())
        return;
    double late = GetPictureTime() - *m_SoundStart;
    if (m_Loop && GetDuration() > 0)
        late -= GetDuration() * std::round(late / GetDuration());
    if (late < -kVideoTimeTolerance)
        return;
    m_AudioOutputs.DropSeconds(std::max(late, 0.0));
    m_IsSoundWaiting = false;
    m_SoundStart.reset();
    m_AudioOutputs.SetConsumersEnabled(IsPlaying());
}

/// A job that calls the film, unless that has become pointless.
struct VideoMediaPlayback::ReadJob
{
    static void Schedule(VideoJobChain& jobs, JobBatchDispatcher& dispatcher, const ReadJob& job)
    {
        jobs.Add(dispatcher, &Run, NewWithLabel<ReadJob>(kMemVideo, job));
    }

    static void Run(void* userData)
    {
        ReadJob* job = static_cast<ReadJob*>(userData);
        if (job->generation == job->jobs->GetGeneration())
            job->read(*job);
        DeleteWithLabel(job, kMemVideo);
    }

    const VideoJobChain* jobs;
    uint32_t generation;
    VideoMedia* media;
    void (*read)(const ReadJob& job);
    double time = 0;
    double earlyStop = 0;
};

void VideoMediaPlayback::ScheduleSeek(JobBatchDispatcher& dispatcher)
{
    m_Output->FlushFrames(m_Jobs, dispatcher);
    m_AudioOutputs.DropAllQueuedFrames();
    m_IsRewindWanted = false; // the seek leads elsewhere
    const double last = m_Media->FrameToTime(int64_t(GetFrameCount()) - 1);
    m_Seek->time = std::max(0.0, std::min(last, m_Seek->time)); // in this order, NaN becomes the last frame's time
    m_Seek->clockTime = std::max(0.0, std::min(last, m_Seek->clockTime));
    ReadJob::Schedule(m_Jobs, dispatcher,
                      {.jobs = &m_Jobs,
                       .generation = m_Jobs.GetGeneration(),
                       .media = m_Media.get(),
                       .read =
                           [](const ReadJob& job)
                       {
                           const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
                           job.media->SeekToTime(job.time, job.earlyStop);
                           job.media->m_SeekTime.AddSample(Stavlex_Timer_GetHighPrecisionTimerTicks() - start);
                       },
                       .time = m_Seek->time,
                       .earlyStop = m_Seek->isCatchUp ? m_Clock.GetRate() : 0});
    m_Seek->fence = m_Jobs.GetLast();
    m_Seek->isScheduled = true;
}

void VideoMediaPlayback::CompleteSeek()
{
    const Seek seek = *m_Seek;
    m_Seek.reset();
    if (seek.isCatchUp)
    {
        m_Clock.m_IsSeeking = false;
        m_Clock.Shift(GetTime() - m_Clock.GetTime()); // the output restarts with the first loop
    }
    else if (!seek.isShown)
    {
        m_LastCheckTime = -1;
        m_TakesTimeFromOutput = true;
        if (m_SkipOnDrop) // else the clock doesn't tell where the sound is
            HoldSound();
        m_Clock.SetTime(seek.clockTime);
    }
    seek.completed();
}

// --- Once a frame ---

bool VideoMediaPlayback::NeedsDecodeWork() const
{
    if (!m_IsOpen)
        return false;
    const bool canRewind = m_IsRewindWanted && IsFenceDone(m_RewindFence);
    return (m_Seek && !m_Seek->isScheduled) || canRewind || m_Output->GetQueuedJobCount() > 0;
}

void VideoMediaPlayback::ScheduleDecodeWork(JobBatchDispatcher& dispatcher)
{
    const bool beginsAnew = m_Seek && !m_Seek->isScheduled;
    if (beginsAnew)
        ScheduleSeek(dispatcher);
    if (m_IsRewindWanted && IsFenceDone(m_RewindFence))
    {
        m_IsRewindWanted = false;
        ReadJob::Schedule(m_Jobs, dispatcher,
                          {.jobs = &m_Jobs,
                           .generation = m_Jobs.GetGeneration(),
                           .media = m_Media.get(),
                           .read = [](const ReadJob& job) { job.media->Rewind(); }});
        m_RewindFence = m_Jobs.GetLast();
    }
    if (beginsAnew || m_Output->GetQueuedJobCount() > 0)
        m_Output->ScheduleDecode(m_Jobs, dispatcher, m_AudioOutputs.GetTrackProviders(),
                                 m_Loop && m_Clock.GetRate() != 0);
}

void VideoMediaPlayback::Update()
{
    if (m_IsClosing)
        return;
    if (!m_IsOpen && m_Media && m_IsOpenDone.load(std::memory_order_acquire))
        CompleteOpen();
    if (!m_IsOpen || m_IsClosing)
        return;
    m_AudioOutputs.Update(IsPlaying() && IsSoundReady());
    if (m_Status == kVideoNoError)
        m_Status = m_Media->GetError();
    UpdateSourceRate();
    if (m_Seek && m_Seek->isScheduled && IsFenceDone(m_Seek->fence))
        CompleteSeek();
    StartSound();
    m_Updated();
    if (m_IsClosing || m_Seek || !TakeEnd())
        return;
    if (!m_Loop)
    {
        PausePlayback();
    }
    else if (!m_Output->HasWrappedFrames())
    {
        m_Output->BeginLoop(GetDuration());
        m_IsRewindWanted = true;
    }
    m_LoopPoint();
}

/// Whether the film has come to its end, or started over, since the last call.
bool VideoMediaPlayback::TakeEnd()
{
    if (IsSeeking() || (!m_SkipOnDrop && m_LastFrameIndex < 0))
        return false; // the film is about to jump, or has not shown anything yet
    const double frameRate = GetFrameRate();
    const double time = GetPictureTime();
    double end = GetDuration() - 0.0001;
    if (!m_SkipOnDrop) // some films have fewer frames than their duration promises
        end = double(std::min(m_Media->TimeToFrame(end), m_Media->GetFrameCount()) - 1) / frameRate;
    if (m_LastEndTime != -1 && std::abs(end - m_LastEndTime) > 0.000001)
        m_LastCheckTime -= 0.00001; // a new end can be reached again
    m_LastEndTime = end;

    const double lastTime = std::exchange(m_LastCheckTime, time);
    const bool isReached = time >= end && time != lastTime;
    if (!m_Loop)
        return isReached;
    const bool beginsByItself = m_SkipOnDrop || m_Output->HasWrappedFrames();
    return beginsByItself ? lastTime > time : isReached;
}

// --- Pictures ---

bool VideoMediaPlayback::FetchFrame(double time, Texture* target, int64_t& frameIndex)
{
    if (!m_IsOpen || (m_Seek && !m_Seek->isShown && (!m_Seek->isCatchUp || m_Seek->isScheduled)))
        return false;
    FindSoundStart();
    VideoFrame* frame = nullptr;
    const bool isRewinding = m_IsRewindWanted || !IsFenceDone(m_RewindFence);
    if ((!m_Output->AcquireFrame(time, *this, frame) && !frame) ||
        !m_Output->UpdateTextures(time, target, frame, *this, isRewinding, frameIndex))
        return false;
    m_TakesTimeFromOutput = false;
    return true;
}

bool VideoMediaPlayback::GetTextureAtClockTime(Texture* target, int64_t& frameIndex)
{
    return FetchFrame(m_Clock.GetTime(), target, frameIndex);
}

bool VideoMediaPlayback::GetTextureForNextFrame(Texture* target, int64_t& frameIndex)
{
    double time = 0;
    if (!m_IsOpen || (m_Seek && !m_Seek->isShown) || !m_Output->GetNextFrameTime(time))
        return false;
    if (IsPlaying())
        time = std::min(time, m_Clock.GetTime());
    else if (!m_TakesTimeFromOutput)
        time = GetLastFrameTime();
    return FetchFrame(time, target, frameIndex);
}

bool VideoMediaPlayback::HasFrameAfter(double time) const
{
    double next = 0;
    return m_IsOpen && m_Output->GetNextFrameTime(next) && next > time + kVideoTimeTolerance;
}
