#pragma once

#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/WebM/VP8Decoder.h"

#include <atomic>

class WebMBlockCursor;
class WebMVorbisTrack;

/// Films in WebM files: pictures in VP8, also with transparency, and sound in Vorbis.
///
/// The file need neither tell how long it is nor where its pictures lie.
class VP8VideoMedia final : public VideoMedia
{
public:
    VP8VideoMedia();
    ~VP8VideoMedia() override;

    const VideoMediaInfo& GetInfo() const override { return m_Info; }
    VideoMediaKind GetKind() const override { return kVideoMediaWebM; }
    int64_t GetFrameCount() const override { return m_FrameCount; }
    VideoError GetError() const override { return m_Error; }

    bool IsRemotePath(const core::string& path) const override;
    bool OpenRange(const core::string& path, uint64_t offset, uint64_t size, const VideoMediaRequest& request) override;
    void Close() override;

    bool ReadVideoFrame(Image& image, VideoFrameInfo& frame) override;
    bool ReadVideoFramePlanes(Image& y, Image& u, Image& v, VideoFrameInfo& frame) override;
    void SetAudioTrackEnabled(uint16_t track, bool enable) override;
    bool ReadAudioSamples(uint16_t track, size_t maxSampleCount, dynamic_array<float>& samples) override;
    bool SeekToTime(double seconds, double earlyStop) override;
    bool Rewind() override;
    void CancelPendingDecode() override { m_IsDownloadCancelled = true; }

private:
    struct Picture
    {
        const vpx_image_t* colors;
        const vpx_image_t* alpha; // or null
    };

    bool ReadFile(const core::string& path, uint64_t offset, uint64_t size, const VideoMediaRequest& request);
    void ReadSoundTracks(const core::string& path);
    void MeasureFrameRate();
    bool Decode(Picture& picture);
    bool ReadPicture(Picture& picture, VideoFrameInfo& frame);
    double GetFrameDuration() const { return 1.0 / m_Info.frameRate; }
    WebMVorbisTrack* FindSound(uint16_t track) const;

    VideoMediaInfo m_Info;
    std::atomic<int64_t> m_FrameCount{-1};
    std::atomic<VideoError> m_Error{kVideoNoError};
    std::atomic<bool> m_IsDownloadCancelled{false};
    bool m_HasDecoded = false;                 // a picture
    std::unique_ptr<WebMBlockCursor> m_Cursor; // null while it is closed
    VP8Decoder m_Decoder;
    VP8Decoder m_AlphaDecoder; // open when the film has transparency of its own
    double m_NextTime = 0;     // of the picture that is read next
};
