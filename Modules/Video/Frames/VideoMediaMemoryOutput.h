#pragma once

#include "Modules/Video/Frames/VideoDecodingOutput.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Threads/Mutex.h"

class Texture2D;

/// A picture in memory. Its buffers are used again and again.
struct VideoMediaMemoryFrame : VideoFrame
{
    /// Makes room for a picture. With `planar` there are planes of luma and colour; with `alpha`, too, they are twice
    /// as wide. Without `planar` there are colours.
    VideoMediaMemoryFrame(const VideoMediaInfo& info, bool planar, bool alpha);
    bool IsValid() const
    {
        return image.IsValidImage() && (!isPlanar || (planeU.IsValidImage() && planeV.IsValidImage()));
    }
    double GetShownTime() const { return time + loopOffset; } ///< `time` is the film's

    enum State
    {
        kFree,
        kDecoding,
        kReady,
        kShown ///< the device may still read it
    };
    std::atomic<State> state{kFree};
    int64_t index = 0;
    double loopOffset = 0; ///< a double: it grows for hours
    uint64_t order = 0;    ///< in which they were decoded

    const bool isPlanar;
    Image image;
    Image planeU, planeV;
};

/// Keeps some pictures ahead in memory, and uploads the one that is due. Textures that are drawn into get their colours
/// on the graphics device; others get them as the film's reader makes them.
class VideoMediaMemoryOutput final : public VideoDecodingOutput
{
public:
    VideoMediaMemoryOutput(VideoMedia& media, bool textureOutput, uint32_t maxFrameCount);
    ~VideoMediaMemoryOutput() override;

    void Initialize() override;
    bool HasAlpha() const override { return m_HasAlpha; }
    int32_t GetQueuedJobCount() const override;

    bool HasFrameReady() const override;
    bool GetNextFrameTime(double& seconds) const override;
    bool AcquireFrame(double time, VideoPlayback& playback, VideoFrame*& frame) override;
    bool UpdateTextures(double time, Texture* target, VideoFrame* frame, VideoPlayback& playback, bool holdOnly,
                        int64_t& frameIndex) override;
    void PrepareStep(double fromTime, double toTime, VideoPlayback& playback) override;

    bool HasWrappedFrames() const override { return true; }
    void BeginLoop(double seconds) override;
    double DropWrappedFrames(double time) override;

    /// The number of frames by which decoding should be ahead. The slower it is, the more it needs.
    double GetDecodeLeadFrames() const;

private:
    using Frame = VideoMediaMemoryFrame;
    using FramePool = dynamic_array<std::unique_ptr<Frame>>;

    struct Selection
    {
        Frame* frame = nullptr; ///< the last one before the time; null when all come later
        // The first of all frames that are ready. Null when there are none.
        const Frame* first = nullptr;
        const Frame* last = nullptr;
    };

    void DecodeNextFrame(const Batch& batch) override;
    void DropAllFrames() override;

    int32_t CountReadyFrames() const;
    Selection Select(double time, bool loops = true) const; ///< without loops, what lies past the end doesn't count
    void DropFramesUpTo(const Frame& frame);
    void KeepFrame(Frame& frame); ///< that was shown, unless all were dropped meanwhile
    Frame* ClaimFrame(bool loops);
    double GetTolerance() const; ///< a frame that is due this much later is shown already
    bool Upload(const Frame& frame, Texture* target, bool toLinear, uint32_t flags);

    const bool m_IsPlanar;
    const bool m_HasAlpha;
    double m_LeadMultiplier = 1; // grows with each seek that came too late
    PPtr<Texture2D> m_PlaneTextures[3];

    mutable Mutex m_Mutex; // guards the states of the frames, and all below
    FramePool m_Frames{kMemVideo};
    uint64_t m_NextOrder = 0;
    uint64_t m_FirstOrder = 0;    // since all were dropped
    double m_LoopOffset = 0;      // what loops have added to the times of the film
    double m_ShownLoopOffset = 0; // the same when the frame on show was decoded
};
