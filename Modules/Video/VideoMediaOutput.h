#pragma once

#include "Modules/Audio/Providers/AudioSampleProvider.h"
#include "Modules/Video/VideoMediaInfo.h"

#include <memory>

class JobBatchDispatcher;
class Texture;
class VideoJobChain;
class VideoMedia;
class VideoPlayback;

/// A frame that an output has picked. Outputs derive from it.
struct VideoFrame
{
    double time = 0;
};

/// The providers of the audio tracks, one for each. Those of tracks that nobody hears are empty.
using VideoTrackProviders = dynamic_array<SharedObjectRef<AudioSampleProvider>>;

/// Decodes the frames of a film ahead of time, in jobs, and brings the one that is due into a texture. On the way it
/// hands the sound to the sample providers. Belongs to a playback, which calls it once a frame:
///
///     if (output->AcquireFrame(time, playback, frame) || frame)
///         output->UpdateTextures(time, texture, frame, playback, false, frameIndex);
///     if (output->GetQueuedJobCount() > 0)
///         output->ScheduleDecode(jobs, dispatcher, providers, loops);
///
/// Times go on past the end of a film that loops. Main thread only.
class VideoMediaOutput
{
public:
    virtual ~VideoMediaOutput() = default; ///< call it when no job of its film runs any more

    /// Does the work that needs the main thread, before all else.
    virtual void Initialize() = 0;
    VideoError GetError() const { return m_Error; }
    virtual bool HasAlpha() const = 0;

    // --- Decoding ---

    virtual int32_t GetQueuedJobCount() const = 0; ///< how many jobs there is room for
    /// Adds so many jobs, at least one. With `loops`, they may go on from the film's beginning.
    virtual void ScheduleDecode(VideoJobChain& jobs, JobBatchDispatcher& dispatcher, VideoTrackProviders providers,
                                bool loops) = 0;
    /// Adds a job that throws all frames away.
    virtual void FlushFrames(VideoJobChain& jobs, JobBatchDispatcher& dispatcher) = 0;

    // --- Showing ---

    virtual bool HasFrameReady() const = 0; ///< whether there are enough to begin
    virtual bool HasPendingWork() const { return HasFrameReady(); }
    virtual bool GetNextFrameTime(double& seconds) const = 0; ///< false without a frame

    /// Picks the frame to show. It may ask the playback to seek ahead when decoding can't keep up.
    virtual bool AcquireFrame(double time, VideoPlayback& playback, VideoFrame*& frame) = 0;
    /// With `holdOnly`, the texture keeps what it shows, if the film is about to be rewound. Returns false when nothing
    /// is shown.
    virtual bool UpdateTextures(double time, Texture* target, VideoFrame* frame, VideoPlayback& playback, bool holdOnly,
                                int64_t& frameIndex) = 0;
    /// Leaves out the frames between the two times.
    virtual void PrepareStep(double fromTime, double toTime, VideoPlayback& playback) {}

    // --- Looping ---

    /// Whether the jobs rewind the film by themselves.
    virtual bool HasWrappedFrames() const = 0;
    /// Called when the film was rewound. The frames that come next are later by so many seconds.
    virtual void BeginLoop(double seconds) = 0;
    /// Called when the film stops looping. Its times don't count loops from then on: returns by how much they are
    /// earlier. Frames that lie past the end are left out until it loops again. `time` is the clock's, or 0 when it
    /// waits for frames.
    virtual double DropWrappedFrames(double time) = 0;

protected:
    VideoError m_Error = kVideoNoError;
};

/// Makes an output. It shows the film's own frames, if it has some and the picture goes into a texture. Otherwise it
/// keeps up to `frameCount` pictures in memory. The film must be open. Any thread.
std::unique_ptr<VideoMediaOutput> CreateVideoMediaOutput(VideoMedia& media, bool textureOutput, uint32_t frameCount);
