#pragma once

#include <memory>

extern "C"
{
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace Host
{
// clang-format off
#define LIBAV_FUNCTIONS(FUNCTION) \
    FUNCTION(av_buffer_pool_get) \
    FUNCTION(av_buffer_pool_init) \
    FUNCTION(av_buffer_pool_uninit) \
    FUNCTION(av_buffer_unref) \
    FUNCTION(av_color_primaries_name) \
    FUNCTION(av_dict_free) \
    FUNCTION(av_dict_get) \
    FUNCTION(av_dict_set) \
    FUNCTION(av_frame_alloc) \
    FUNCTION(av_frame_clone) \
    FUNCTION(av_frame_free) \
    FUNCTION(av_freep) \
    FUNCTION(av_log_set_level) \
    FUNCTION(av_malloc) \
    FUNCTION(av_packet_alloc) \
    FUNCTION(av_packet_free) \
    FUNCTION(av_pix_fmt_desc_get) \
    FUNCTION(av_read_frame) \
    FUNCTION(av_seek_frame) \
    FUNCTION(av_strerror) \
    FUNCTION(avcodec_alloc_context3) \
    FUNCTION(avcodec_find_decoder) \
    FUNCTION(avcodec_flush_buffers) \
    FUNCTION(avcodec_free_context) \
    FUNCTION(avcodec_open2) \
    FUNCTION(avcodec_parameters_to_context) \
    FUNCTION(avcodec_receive_frame) \
    FUNCTION(avcodec_send_packet) \
    FUNCTION(avformat_alloc_context) \
    FUNCTION(avformat_close_input) \
    FUNCTION(avformat_find_stream_info) \
    FUNCTION(avformat_free_context) \
    FUNCTION(avformat_open_input) \
    FUNCTION(avio_alloc_context) \
    FUNCTION(avio_context_free) \
    FUNCTION(sws_freeContext) \
    FUNCTION(sws_getCoefficients) \
    FUNCTION(sws_getContext) \
    FUNCTION(sws_scale) \
    FUNCTION(sws_setColorspaceDetails)
// clang-format on

/// The libraries that read films. Games are not linked with them: they are opened when the first film needs them, and
/// a machine may do without.
struct LibAV
{
    /// Returns null when they are missing, or of another version than the headers.
    static const LibAV* Get();

#define LIBAV_DECLARE(name) decltype(&::name) name;
    LIBAV_FUNCTIONS(LIBAV_DECLARE)
#undef LIBAV_DECLARE
};

/// Frees what the libraries have made, by the function for its kind.
template <auto LibAV::*Function>
struct LibAVDeleter
{
    template <class T>
    void operator()(T* object) const
    {
        (LibAV::Get()->*Function)(&object);
    }
};
using LibAVPacket = std::unique_ptr<AVPacket, LibAVDeleter<&LibAV::av_packet_free>>;
using LibAVFrame = std::unique_ptr<AVFrame, LibAVDeleter<&LibAV::av_frame_free>>;
using LibAVDecoder = std::unique_ptr<AVCodecContext, LibAVDeleter<&LibAV::avcodec_free_context>>;
using LibAVInput = std::unique_ptr<AVFormatContext, LibAVDeleter<&LibAV::avformat_close_input>>;
} // namespace Host
