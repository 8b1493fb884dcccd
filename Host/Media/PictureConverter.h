#pragma once

#include "Host/Media/LibAV.h"
#include "Host/Media/MediaReader.h"

#include <tuple>

namespace Host
{
/// Converts decoded frames to the layout that is asked for, and to the size of the film. Frames that have both already
/// are passed on without a copy.
class PictureConverter
{
public:
    PictureConverter(const MediaDescription& film);
    PictureConverter(const PictureConverter&) = delete;
    ~PictureConverter();

    void SetPixels(MediaPixels format);
    /// Returns null when there is no memory.
    std::shared_ptr<const MediaPicture> Convert(const AVFrame& frame, double time);

private:
    std::shared_ptr<MediaPicture> MakePicture();
    bool PrepareScaler(const AVFrame& frame);
    AVPixelFormat GetFormat() const;
    void ReleasePool();

    const int m_Width;
    const int m_Height;
    const bool m_HasAlpha;
    MediaPixels m_Pixels = MediaPixels::kRGBA;
    AVBufferPool* m_Pool = nullptr; // memory of pictures that nobody holds any more

    SwsContext* m_Scaler = nullptr;
    std::tuple<int, int, int, int, bool, MediaPixels> m_ScalerSource; // what it was made for
};
} // namespace Host
