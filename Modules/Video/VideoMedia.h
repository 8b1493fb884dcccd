#pragma once

#include "Modules/Video/TimingAverage.h"
#include "Modules/Video/VideoMediaInfo.h"

#include <memory>

class Image;
class NativeVideoFrames;

/// The wishes of those who open a film.
struct VideoMediaRequest
{
    bool planar = false;     ///< pictures will be read as planes, or shown by the media itself
    bool splitAlpha = false; ///< the right half of each picture is the transparency of the left one
};

struct VideoFrameInfo
{
    int64_t index = 0;
    double time = 0; ///< seconds since the film's beginning
};

/// Reads one film: a file, a stretch of one, or an address in the network.
///
///     std::unique_ptr<VideoMedia> media = CreateVideoMedia(kVideoMediaWebM);
///     if (media->OpenRange(path, 0, 0, request) && media->FinishOpen())
///         while (media->ReadVideoFrame(picture, frame))
///             ...
///
/// It may be opened on any thread. Then one thread at a time reads and seeks; meanwhile the main thread asks for what
/// stands in the first section. Pictures lie with their lowest row first.
class VideoMedia
{
public:
    VideoMedia() = default;
    VideoMedia(const VideoMedia&) = delete;
    virtual ~VideoMedia() = default;

    // --- What it is; while it is open ---

    virtual const VideoMediaInfo& GetInfo() const = 0;
    virtual VideoMediaKind GetKind() const = 0;
    virtual int64_t GetFrameCount() const = 0; ///< may be corrected at the film's end
    virtual double GetDuration() const;        ///< in seconds
    virtual VideoError GetError() const { return kVideoNoError; }
    int64_t TimeToFrame(double seconds) const; ///< the nearest one
    double FrameToTime(int64_t frame) const;

    /// The film's frames in the form of the platform, when it can show them by itself. Null for most films.
    virtual NativeVideoFrames* GetNativeFrames() { return nullptr; }

    // --- Opening and closing ---

    /// Whether opening takes as long as a download.
    virtual bool IsRemotePath(const core::string& path) const { return false; }
    virtual void SetHardwareAccelerationAllowed(bool isAllowed) {}

    /// Opens `size` bytes from `offset` on; 0 stands for all up to the end. Returns false when the film can't be
    /// played: GetError may tell why.
    virtual bool OpenRange(const core::string& path, uint64_t offset, uint64_t size,
                           const VideoMediaRequest& request) = 0;
    virtual bool FinishOpen() { return true; } ///< does the rest, on the main thread
    /// Closes the film. It may be opened again.
    virtual void Close() = 0;

    // --- Reading ---

    /// Reads the next picture, and the sound up to it. Returns false at the end, where `frame` still gets the last
    /// index and time, and when the picture is damaged, which is left out then.
    virtual bool ReadVideoFrame(Image& image, VideoFrameInfo& frame) = 0;
    /// Reads the picture without converting it to colours. Transparency lies to the right of the luma.
    virtual bool ReadVideoFramePlanes(Image& y, Image& u, Image& v, VideoFrameInfo& frame) { return false; }

    /// Sets whether a track is decoded. Tracks are on at first.
    virtual void SetAudioTrackEnabled(uint16_t track, bool enable) {}
    /// Takes up to so many samples of what has been read, channels side by side. Samples that nobody takes are kept for
    /// some seconds. Returns false when there is no such track.
    virtual bool ReadAudioSamples(uint16_t track, size_t maxSampleCount, dynamic_array<float>& samples)
    {
        return false;
    }

    /// Goes to a time, whose picture comes next, or one that comes up to `earlyStop` seconds before it. Returns false
    /// when the film has no such time.
    virtual bool SeekToTime(double seconds, double earlyStop) = 0;
    /// Goes back to the first picture.
    virtual bool Rewind() = 0;
    /// Called on the main thread when frames that are read now won't be seen, so that the reading thread may stop
    /// early.
    virtual void CancelPendingDecode() {}

    // The times that a picture and a seek take
    TimingAverage m_DecodeTime{0.9F};
    TimingAverage m_SeekTime{0.9F};
};

/// Makes a reader. Returns null when there is none for films of that kind.
std::unique_ptr<VideoMedia> CreateVideoMedia(VideoMediaKind kind);

/// Makes a reader for a kind besides WebM. Modules register one when the game starts.
using VideoMediaFactory = std::unique_ptr<VideoMedia> (*)();
void SetVideoMediaFactory(VideoMediaKind kind, VideoMediaFactory factory);
