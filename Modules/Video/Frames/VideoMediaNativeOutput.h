#pragma once

#include "Modules/Video/Frames/VideoDecodingOutput.h"

class NativeVideoFrames;

/// Shows films that keep their frames in buffers of the platform.
class VideoMediaNativeOutput final : public VideoDecodingOutput
{
public:
    VideoMediaNativeOutput(VideoMedia& media, NativeVideoFrames& frames) : VideoDecodingOutput(media), m_Frames(frames)
    {
    }

    void Initialize() override;
    bool HasAlpha() const override;
    int32_t GetQueuedJobCount() const override;

    bool HasFrameReady() const override;
    bool GetNextFrameTime(double& seconds) const override;
    bool AcquireFrame(double time, VideoPlayback& playback, VideoFrame*& frame) override;
    bool UpdateTextures(double time, Texture* target, VideoFrame* frame, VideoPlayback& playback, bool holdOnly,
                        int64_t& frameIndex) override;

    bool HasWrappedFrames() const override { return false; }
    void BeginLoop(double seconds) override { m_LoopOffset += seconds; }
    double DropWrappedFrames(double time) override;

private:
    void DecodeNextFrame(const Batch& batch) override;
    void DropAllFrames() override;

    NativeVideoFrames& m_Frames;
    VideoFrame m_Frame;                  // the film's oldest
    std::atomic<double> m_LoopOffset{0}; // what loops have added to the times of the film
    double m_ShownLoopOffset = 0;        // the same when the frame on show came
};
