#pragma once

#include "Modules/Video/VideoMediaOutput.h"

#include <atomic>

/// The base of all outputs that decode: a job decodes a frame after the other, and brings the sound up to it to the
/// sample providers.
class VideoDecodingOutput : public VideoMediaOutput
{
public:
    void ScheduleDecode(VideoJobChain& jobs, JobBatchDispatcher& dispatcher, VideoTrackProviders providers,
                        bool loops) final;
    void FlushFrames(VideoJobChain& jobs, JobBatchDispatcher& dispatcher) final;

protected:
    /// A batch of jobs that were scheduled together.
    struct Batch
    {
        bool IsWanted() const;

        VideoDecodingOutput* output;
        const VideoJobChain* jobs;
        uint32_t generation;
        VideoTrackProviders providers;
        bool loops;
        std::atomic<int32_t> jobsLeft;
    };

    explicit VideoDecodingOutput(VideoMedia& media) : m_Media(media) {}

    // Called on job threads, one at a time. The frame may no longer be wanted by then.
    virtual void DecodeNextFrame(const Batch& batch) = 0;
    virtual void DropAllFrames() = 0;
    void QueueAudio(const Batch& batch);

    int32_t GetPendingJobs() const { return m_PendingJobs; }

    // These times decide whether decoding can keep up. They are seconds of the film, so that they grow with its speed.

    /// The time that so many frames take. For films that are recorded, it is most of one frame.
    static double GetWindow(VideoPlayback& playback, double frameCount);
    /// Brings a time into the film: it begins again if it loops, and otherwise stops at its end.
    static double WrapTime(const VideoPlayback& playback, double time);
    /// Has the playback seek to the place that it will have reached when the seek is done.
    void SeekAhead(VideoPlayback& playback, double time, double leadFrames) const;

    VideoMedia& m_Media;

private:
    std::atomic<int32_t> m_PendingJobs{0};
    dynamic_array<float> m_Samples{kMemVideo}; // of one track, on their way
};
