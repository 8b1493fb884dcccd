/*
 * Schedules decoding as batches of jobs on a chain and passes the sound that goes with the
 * pictures to the sample providers. A batch remembers the chain's generation; once that has moved
 * on, its remaining jobs only count themselves off. Derived outputs supply the decoding itself and
 * use the time helpers here to judge whether they keep up and where to seek if they do not.
 */
#include "Modules/Video/Frames/VideoDecodingOutput.h"

#include "Modules/Video/VideoJobChain.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/VideoPlayback.h"

#include <algorithm>
#include <cmath>
#include <limits>

bool VideoDecodingOutput::Batch::IsWanted() const
{
    return jobs->GetGeneration() == generation;
}

void VideoDecodingOutput::ScheduleDecode(VideoJobChain& jobs, JobBatchDispatcher& dispatcher,
                                         VideoTrackProviders providers, bool loops)
{
    const int32_t count = std::max(GetQueuedJobCount(), 1);
    // Counted before the jobs are added, as one may run and count itself off at once.
    // GetQueuedJobCount relies on this number to avoid asking twice for the same frame.
    m_PendingJobs += count;
    auto* const batch =
        NewWithLabel<Batch>(kMemVideo, this, &jobs, jobs.GetGeneration(), std::move(providers), loops, count);
    const auto run = [](void* userData)
    {
        auto* const batch = static_cast<Batch*>(userData);
        if (batch->IsWanted())
            batch->output->DecodeNextFrame(*batch);
        // Unwanted jobs count down as well, or the output would believe for good that work is
        // under way. The job that brings jobsLeft to 0 frees the batch, so no job may touch it
        // after its own countdown.
        --batch->output->m_PendingJobs;
        if (--batch->jobsLeft == 0)
            DeleteWithLabel(batch, kMemVideo);
    };
    for (int32_t i = 0; i < count; ++i)
        jobs.Add(dispatcher, run, batch);
}

void VideoDecodingOutput::FlushFrames(VideoJobChain& jobs, JobBatchDispatcher& dispatcher)
{
    // Dropping goes through the same chain as decoding, so it does not cut into a DecodeNextFrame.
    jobs.Add(
        dispatcher, [](void* userData) { static_cast<VideoDecodingOutput*>(userData)->DropAllFrames(); }, this);
}

void VideoDecodingOutput::QueueAudio(const Batch& batch)
{
    const auto& tracks = m_Media.GetInfo().audioTracks;
    const size_t count = std::min(batch.providers.size(), tracks.size());
    for (size_t track = 0; track < count && batch.IsWanted(); ++track)
    {
        AudioSampleProvider* const provider = batch.providers[track].Get();
        const size_t channels = tracks[track].channelCount;
        // Skipping tracks without channels also keeps the division below from dividing by zero.
        if (!provider || channels == 0 || provider->GetChannelCount() != channels)
            continue;
        // What there is no room for waits in the film.
        const uint32_t room = provider->GetFreeSampleFrameCount();
        // Room is counted in sample frames, the buffer in single samples: 1000 free frames of
        // stereo ask for 2000 samples.
        if (room > 0 && m_Media.ReadAudioSamples(uint16_t(track), room * channels, m_Samples) && !m_Samples.empty())
            provider->QueueSampleFrames(m_Samples.data(), uint32_t(m_Samples.size() / channels));
    }
}

double VideoDecodingOutput::GetWindow(VideoPlayback& playback, double frameCount)
{
    constexpr double kUsualFrameRate = 30;
    if (playback.GetPresentationClock().IsSourceClockStepping())
        return playback.GetFrameRate() > 0 ? 0.9 / playback.GetFrameRate() : 0;
    const double speed = playback.GetPlaybackSpeed();
    // Slow films count as speed 1, and the sign follows the direction: 5 frames at speed 2 give 2
    // * 5 / 30 = 0.33 s, at speed -0.5 they give -0.17 s.
    return speed == 0 ? 0 : std::copysign(std::max(std::abs(speed), 1.0), speed) * frameCount / kUsualFrameRate;
}

double VideoDecodingOutput::WrapTime(const VideoPlayback& playback, double time)
{
    const double duration = playback.GetDuration();
    if (duration <= 0)
        return 0;
    return playback.GetLoop() ? WrapVideoTime(time, duration)
                              : std::min(time, duration - std::numeric_limits<double>::epsilon());
}

void VideoDecodingOutput::SeekAhead(VideoPlayback& playback, double time, double leadFrames) const
{
    // The lead can pass the end, hence the second wrap: in a looping film of 10 s, 9.8 + 0.3 for
    // the seek + 0.2 of window arrives at 0.3.
    const double arrival = WrapTime(playback, time) + m_Media.m_SeekTime.Get() + GetWindow(playback, leadFrames);
    playback.SeekAhead(WrapTime(playback, arrival));
}
