#pragma once

#include "Modules/Video/AVFoundation/AVFAudioTrackReader.h"
#include "Modules/Video/AVFoundation/AVFDecodedFrameQueue.h"
#include "Modules/Video/VideoMedia.h"

#include <atomic>
#include <vector>

/// Films that the machine's own kit reads: MP4, MOV, MPEG and DV, from files and from the network.
///
/// Unless the game forbids it, their frames go straight to the graphics device, through a queue of their own.
class AVFoundationVideoMedia final : public VideoMedia
{
public:
    AVFoundationVideoMedia() = default;
    ~AVFoundationVideoMedia() override;

    const VideoMediaInfo& GetInfo() const override { return m_Info; }
    VideoMediaKind GetKind() const override { return kVideoMediaPlatform; }
    int64_t GetFrameCount() const override { return m_FrameCount; }
    double GetDuration() const override { return m_Duration; }
    VideoError GetError() const override { return m_Error; }
    NativeVideoFrames* GetNativeFrames() override { return m_FrameQueue.get(); }

    void SetHardwareAccelerationAllowed(bool isAllowed) override { m_IsHardwareAllowed = isAllowed; }
    bool OpenRange(const core::string& path, uint64_t offset, uint64_t size, const VideoMediaRequest& request) override;
    void Close() override;

    bool ReadVideoFrame(Image& image, VideoFrameInfo& frame) override;
    bool ReadVideoFramePlanes(Image& y, Image& u, Image& v, VideoFrameInfo& frame) override;
    void SetAudioTrackEnabled(uint16_t track, bool enable) override;
    bool ReadAudioSamples(uint16_t track, size_t maxSampleCount, dynamic_array<float>& samples) override;
    bool SeekToTime(double seconds, double earlyStop) override;
    bool Rewind() override;
    /// Reads the beginning again while the last pictures are still to be seen. Returns false while their sound isn't
    /// read, and when there is none.
    bool BeginAhead();
    /// Makes reading fail until the next seek.
    void CancelPendingDecode() override { m_IsCancelled = true; }

    /// Reads the next picture in the kit's own form. Returns null at the film's end, where `frame` still gets the last
    /// index and the time at which it ends, and when there is an error.
    std::shared_ptr<const Host::MediaPicture> ReadPicture(VideoFrameInfo& frame);

private:
    VideoError OpenForRead(const core::string& location, uint64_t offset, uint64_t size,
                           const VideoMediaRequest& request);
    bool OpenReader(uint64_t offset, uint64_t size);
    bool StartReading(double seconds);
    bool SeekReader(double seconds);
    void Describe(const VideoMediaRequest& request);
    VideoColorStandard FindColorStandard() const;
    void MeasureFrameRate();
    void OnReadingEnded();
    void ReportError(const char* context, const Host::MediaError& error) const;
    double GetSoundEnd() const;

    VideoMediaInfo m_Info;
    core::string m_Path{kMemVideo}; // or an address
    std::atomic<bool> m_IsCancelled{false};
    std::unique_ptr<Host::MediaReader> m_Reader; // null while it is closed
    std::vector<AVFAudioTrackReader> m_AudioTracks;
    double m_Duration = 0;
    std::atomic<int64_t> m_FrameCount{0};
    std::atomic<VideoError> m_Error{kVideoNoError};

    // These concern the last picture that was read, or since then the place that was sought.
    int64_t m_FrameIndex = -1;
    double m_FrameTime = 0;
    bool m_IsRead = false;

    bool m_IsHardwareAllowed = false;
    std::unique_ptr<AVFDecodedFrameQueue> m_FrameQueue; // null unless the device gets the frames
};
