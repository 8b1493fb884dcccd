#include "Host/Media/PictureConverter.h"

#include <algorithm>
#include <cstring>

namespace
{
using Host::LibAV;

constexpr int kAlignment = 64;       // of rows
constexpr size_t kSpareBytes = 1024; // the scaler writes whole registers

int Align(int size)
{
    return (size + kAlignment - 1) & -kAlignment;
}

/// Moves the rows together, so that no gaps are left between them.
void JoinRows(Host::MediaPicture::Plane& plane, int rowBytes, int rowCount)
{
    auto* const pixels = const_cast<uint8_t*>(plane.pixels); // nobody else has them yet
    if (rowBytes != plane.rowBytes)
        for (ptrdiff_t row = 1; row < rowCount; ++row)
            memmove(pixels + row * rowBytes, pixels + row * plane.rowBytes, size_t(rowBytes));
    plane.rowBytes = rowBytes;
}

/// The matrix of its colours. Those who don't tell have the usual one for their size.
int GetColorSpace(const AVFrame& frame)
{
    if (frame.colorspace != AVCOL_SPC_UNSPECIFIED && frame.colorspace != AVCOL_SPC_RGB)
        return frame.colorspace;
    const auto [shorter, longer] = std::minmax({frame.width, frame.height});
    return longer <= 720 && shorter <= 576 ? SWS_CS_ITU601 : SWS_CS_ITU709;
}
} // namespace

Host::PictureConverter::PictureConverter(const MediaDescription& film)
    : m_Width(film.width), m_Height(film.height), m_HasAlpha(film.hasAlpha)
{
}

Host::PictureConverter::~PictureConverter()
{
    ReleasePool();
    LibAV::Get()->sws_freeContext(m_Scaler);
}

void Host::PictureConverter::SetPixels(MediaPixels format)
{
    m_Pixels = format;
    ReleasePool(); // the next one is of another size
}

/// Pictures that are still held free it in the end.
void Host::PictureConverter::ReleasePool()
{
    LibAV::Get()->av_buffer_pool_uninit(&m_Pool);
}

AVPixelFormat Host::PictureConverter::GetFormat() const
{
    return m_Pixels == MediaPixels::kRGBA ? AV_PIX_FMT_RGBA : m_HasAlpha ? AV_PIX_FMT_YUVA420P : AV_PIX_FMT_YUV420P;
}

std::shared_ptr<Host::MediaPicture> Host::PictureConverter::MakePicture()
{
    const LibAV& av = *LibAV::Get();
    const bool isPlanar = m_Pixels != MediaPixels::kRGBA;
    const int colorHeight = (m_Height + 1) / 2;
    // Where a row has no room for a whole register, the scaler leaves its last pixels out.
    const int rowBytes[4] = {Align(isPlanar ? m_Width : m_Width * 4), isPlanar ? Align((m_Width + 1) / 2) : 0,
                             isPlanar ? Align((m_Width + 1) / 2) : 0, isPlanar && m_HasAlpha ? Align(m_Width) : 0};
    const int rows[4] = {m_Height, colorHeight, colorHeight, m_Height};
    size_t size = 0;
    for (int plane = 0; plane < 4; ++plane)
        size += size_t(rowBytes[plane]) * size_t(rows[plane]);
    if (!m_Pool)
        m_Pool = av.av_buffer_pool_init(size + kSpareBytes, nullptr);
    AVBufferRef* const buffer = m_Pool ? av.av_buffer_pool_get(m_Pool) : nullptr;
    if (!buffer)
        return nullptr;

    const auto picture = std::make_shared<MediaPicture>();
    const auto release = [buffer](const void*)
    {
        AVBufferRef* reference = buffer;
        LibAV::Get()->av_buffer_unref(&reference);
    };
    picture->memory = std::shared_ptr<const void>(buffer->data, release);
    const uint8_t* pixels = buffer->data;
    for (int plane = 0; plane < 4 && rowBytes[plane] > 0; ++plane)
    {
        picture->planes[plane] = {pixels, rowBytes[plane]};
        pixels += size_t(rowBytes[plane]) * size_t(rows[plane]);
    }
    return picture;
}

bool Host::PictureConverter::PrepareScaler(const AVFrame& frame)
{
    const LibAV& av = *LibAV::Get();
    const int colorSpace = GetColorSpace(frame);
    const bool isFullRange = frame.color_range == AVCOL_RANGE_JPEG;
    const auto source = std::make_tuple(frame.width, frame.height, frame.format, colorSpace, isFullRange, m_Pixels);
    if (m_Scaler && source == m_ScalerSource)
        return true;
    av.sws_freeContext(m_Scaler);
    m_ScalerSource = source;
    m_Scaler = av.sws_getContext(frame.width, frame.height, AVPixelFormat(frame.format), m_Width, m_Height, GetFormat(),
                                 SWS_BILINEAR, nullptr, nullptr, nullptr);
    constexpr int kOne = 1 << 16;
    const int* const matrix = av.sws_getCoefficients(colorSpace);
    if (m_Scaler)
        av.sws_setColorspaceDetails(m_Scaler, matrix, isFullRange, matrix, m_Pixels == MediaPixels::kRGBA, 0, kOne,
                                    kOne);
    return m_Scaler != nullptr;
}

std::shared_ptr<const Host::MediaPicture> Host::PictureConverter::Convert(const AVFrame& frame, double time)
{
    std::shared_ptr<MediaPicture> picture;
    if (m_Pixels != MediaPixels::kRGBA && frame.format == GetFormat() && frame.color_range != AVCOL_RANGE_JPEG &&
        frame.width == m_Width && frame.height == m_Height)
    {
        picture = std::make_shared<MediaPicture>();
        std::shared_ptr<AVFrame> copy = LibAVFrame(LibAV::Get()->av_frame_clone(&frame)); // of the reference
        if (!copy)
            return nullptr;
        for (int plane = 0; plane < 4; ++plane)
            picture->planes[plane] = {copy->data[plane], copy->linesize[plane]};
        picture->memory = std::move(copy);
    }
    else
    {
        picture = MakePicture();
        if (!picture || !PrepareScaler(frame))
            return nullptr;
        uint8_t* planes[4];
        int rowBytes[4];
        for (int plane = 0; plane < 4; ++plane)
        {
            planes[plane] = const_cast<uint8_t*>(picture->planes[plane].pixels); // nobody else has it yet
            rowBytes[plane] = picture->planes[plane].rowBytes;
        }
        LibAV::Get()->sws_scale(m_Scaler, frame.data, frame.linesize, 0, frame.height, planes, rowBytes);
        if (m_Pixels == MediaPixels::kRGBA)
            JoinRows(picture->planes[0], m_Width * 4, m_Height);
    }
    picture->time = time;
    picture->format = m_Pixels;
    picture->width = m_Width;
    picture->height = m_Height;
    return picture;
}
