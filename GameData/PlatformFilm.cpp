/*
 * Turns the description of a film into the bytes of a finished container, in memory, with FFmpeg
 * loaded at run time. A container context comes first; one encoder for the pictures and one per
 * sound then add their streams to it, and only after that is the header written. Sounds are
 * encoded before pictures, each encoder is flushed, and the trailer ends the container. FFmpeg is
 * called through one shared table of function pointers; without the library the result is an empty
 * string.
 */
#include "GameData/Film.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <dlfcn.h>
#include <memory>
#include <stdexcept>

extern "C"
{
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

namespace GameData
{
namespace
{
// clang-format off
#define FUNCTIONS(FUNCTION) \
    FUNCTION(av_channel_layout_default) \
    FUNCTION(av_dict_free) \
    FUNCTION(av_dict_set) \
    FUNCTION(av_frame_alloc) \
    FUNCTION(av_frame_free) \
    FUNCTION(av_frame_get_buffer) \
    FUNCTION(av_free) \
    FUNCTION(av_interleaved_write_frame) \
    FUNCTION(av_log_set_level) \
    FUNCTION(av_packet_alloc) \
    FUNCTION(av_packet_free) \
    FUNCTION(av_packet_rescale_ts) \
    FUNCTION(av_write_trailer) \
    FUNCTION(avcodec_alloc_context3) \
    FUNCTION(avcodec_find_encoder_by_name) \
    FUNCTION(avcodec_free_context) \
    FUNCTION(avcodec_open2) \
    FUNCTION(avcodec_parameters_from_context) \
    FUNCTION(avcodec_receive_packet) \
    FUNCTION(avcodec_send_frame) \
    FUNCTION(avformat_alloc_output_context2) \
    FUNCTION(avformat_free_context) \
    FUNCTION(avformat_new_stream) \
    FUNCTION(avformat_write_header) \
    FUNCTION(avio_close_dyn_buf) \
    FUNCTION(avio_open_dyn_buf)
// clang-format on

/// Opened when they are needed: games do without them, and so do their tests.
struct Library
{
    Library()
    {
        // The headers' major version is part of the name, so that the structs filled here have the
        // layout that the loaded library expects.
        void* const library = dlopen("libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR), RTLD_NOW);
        isLoaded = library != nullptr;
        if (!isLoaded)
            return;
// The handle also finds symbols of the libraries that libavformat depends on, so the av_ and
// avcodec_ functions need no dlopen() of their own.
#define LOAD(name) name = reinterpret_cast<decltype(name)>(dlsym(library, #name));
        FUNCTIONS(LOAD)
#undef LOAD
        av_log_set_level(AV_LOG_QUIET);
    }

#define DECLARE(name) decltype(&::name) name;
    FUNCTIONS(DECLARE)
#undef DECLARE
    bool isLoaded;
};

const Library& GetLibrary()
{
    // Loading is tried once, at the first call. A failure is kept as well, so isLoaded must be
    // looked at before a pointer is used.
    static const Library s_Library;
    return s_Library;
}

void Check(bool isDone, const char* what)
{
    if (!isDone)
        throw std::runtime_error(std::string("cannot make films: ") + what);
}

// One stream of a container with the codec that feeds it. It owns the codec context, while the
// stream belongs to the container. Construct it before avformat_write_header(), and call Encode()
// and Finish() after that.
class Encoder
{
public:
    /// `set` tells the encoder what it gets.
    template <class Set>
    Encoder(AVFormatContext* container, const char* codecName, const Set& set)
        : m_Container(container), m_Stream(av.avformat_new_stream(container, nullptr))
    {
        const AVCodec* const codec = av.avcodec_find_encoder_by_name(codecName);
        Check(codec, codecName);
        m_Codec = av.avcodec_alloc_context3(codec);
        set(*m_Codec);
        // Must be set before avcodec_open2(): such containers keep the codec's setup data in their
        // own header, and the encoder has to produce it separately.
        if (container->oformat->flags & AVFMT_GLOBALHEADER)
            m_Codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
        Check(av.avcodec_open2(m_Codec, codec, nullptr) >= 0, codecName);
        av.avcodec_parameters_from_context(m_Stream->codecpar, m_Codec);
        // This is only a wish: avformat_write_header() may choose another time base, which is why
        // Write() rescales each packet.
        m_Stream->time_base = m_Codec->time_base;
    }
    Encoder(const Encoder&) = delete;
    ~Encoder() { av.avcodec_free_context(&m_Codec); }

    AVStream& GetStream() { return *m_Stream; }
    int GetFrameSize() const { return m_Codec->frame_size; }

    /// `fill` makes the frame's contents.
    template <class Fill>
    void Encode(int64_t time, const Fill& fill)
    {
        AVFrame* frame = av.av_frame_alloc();
        frame->pts = time;
        frame->format = m_Codec->codec_type == AVMEDIA_TYPE_VIDEO ? int(m_Codec->pix_fmt) : int(m_Codec->sample_fmt);
        frame->width = m_Codec->width;
        frame->height = m_Codec->height;
        frame->ch_layout = m_Codec->ch_layout;
        frame->sample_rate = m_Codec->sample_rate;
        frame->nb_samples = m_Codec->frame_size;
        Check(av.av_frame_get_buffer(frame, 0) >= 0, "memory");
        fill(*frame);
        Write(frame);
        av.av_frame_free(&frame);
    }
    // A null frame says that no more input follows, and makes the encoder hand out packets it
    // still holds, such as those delayed by B-frames. Nothing can be encoded afterwards.
    void Finish() { Write(nullptr); }

private:
    void Write(const AVFrame* frame)
    {
        Check(av.avcodec_send_frame(m_Codec, frame) >= 0, "encoding");
        AVPacket* packet = av.av_packet_alloc();
        // A frame may yield no packet or several. A negative result ends the loop, as when the
        // encoder wants more input or is drained.
        while (av.avcodec_receive_packet(m_Codec, packet) >= 0)
        {
            packet->stream_index = m_Stream->index;
            // A picture lasts one unit of the codec's time base, so this has to come before the
            // rescaling.
            if (m_Codec->codec_type == AVMEDIA_TYPE_VIDEO)
                packet->duration = 1;
            av.av_packet_rescale_ts(packet, m_Codec->time_base, m_Stream->time_base);
            Check(av.av_interleaved_write_frame(m_Container, packet) >= 0, "writing");
        }
        av.av_packet_free(&packet);
    }

    // Declared before m_Stream, whose initializer in the constructor already calls through it.
    const Library& av = GetLibrary();
    AVFormatContext* const m_Container;
    AVStream* const m_Stream;
    AVCodecContext* m_Codec;
};

/// Half of what is transparent lies above.
uint8_t GetAlpha(int y, int height)
{
    return y < height / 2 ? 255 : 128;
}

void PaintPlanes(const FilmDescription& film, int number, AVFrame& frame)
{
    for (int y = 0; y < frame.height; ++y)
        for (int x = 0; x < frame.width; ++x)
        {
            const bool isAlpha = x >= film.width;
            const bool isWhite = IsFilmNumberWhite(number, double(x) / film.width, double(y) / film.height);
            // Brightness in video range runs from 16 to 235, so alpha is squeezed into it: 255
            // becomes 16 + 219 = 235, and 128 becomes 16 + 109 = 125, as the division rounds down.
            frame.data[0][y * frame.linesize[0] + x] = isAlpha   ? uint8_t(16 + GetAlpha(y, film.height) * 219 / 255)
                                                       : isWhite ? 235
                                                                 : 81;
        }
    // The color planes have half the resolution, rounded up, so x * 2 is the column in the
    // picture. 128 means no color, which keeps the alpha half gray.
    for (int plane = 1; plane < 3; ++plane)
        for (int y = 0; y < (frame.height + 1) / 2; ++y)
            for (int x = 0; x < (frame.width + 1) / 2; ++x)
                frame.data[plane][y * frame.linesize[plane] + x] = x * 2 >= film.width ? 128 : plane == 1 ? 90 : 150;
}

void PaintColors(const FilmDescription& film, int number, AVFrame& frame)
{
    for (int y = 0; y < frame.height; ++y)
        for (int x = 0; x < frame.width; ++x)
        {
            const bool isWhite = IsFilmNumberWhite(number, double(x) / film.width, double(y) / film.height);
            const uint8_t color[] = {GetAlpha(y, film.height), uint8_t(isWhite ? 255 : 110),
                                     uint8_t(isWhite ? 255 : 72), uint8_t(isWhite ? 255 : 0)};
            std::memcpy(frame.data[0] + y * frame.linesize[0] + x * 4, color, 4);
        }
}

void EncodeSound(Encoder& encoder, const FilmSound& sound)
{
    const auto channels = size_t(sound.channels);
    const auto size = size_t(encoder.GetFrameSize());
    // Counts samples per channel. As the time base is 1 / frequency, begin serves as the timestamp
    // too.
    const size_t count = sound.samples.size() / channels;
    for (size_t begin = 0; begin < count; begin += size)
        encoder.Encode(int64_t(begin),
                       [&](AVFrame& frame)
                       {
                           // Spreads interleaved samples over one plane per channel: with 2
                           // channels, i = 5 goes to plane 1, place 2. Silence fills up the last
                           // frame, since each frame is given the full size.
                           for (size_t i = 0; i < size * channels; ++i)
                           {
                               const size_t place = begin * channels + i;
                               reinterpret_cast<float*>(frame.extended_data[i % channels])[i / channels] =
                                   place < sound.samples.size() ? sound.samples[place] : 0;
                           }
                       });
    encoder.Finish();
}
} // namespace

std::string PlatformFilm(const FilmDescription& film, const char* container, const char* codec)
{
    const Library& av = GetLibrary();
    if (!av.isLoaded)
        return {};
    AVFormatContext* output = nullptr;
    Check(av.avformat_alloc_output_context2(&output, nullptr, container, nullptr) >= 0, container);
    av.avio_open_dyn_buf(&output->pb);

    const bool hasOwnAlpha = std::strcmp(codec, "qtrle") == 0;
    // The factor 1001 makes NTSC rates exact: 29.97 gives 29999.97, rounded to 30000, thus
    // 1001/30000 s. A rate of 25 gives 1001/25025, which is 1/25 s.
    const AVRational frameTime = {1001, int(std::lround(film.frameRate * 1001))};
    Encoder pictures(output, codec,
                     [&](AVCodecContext& settings)
                     {
                         // "qtrle" stores alpha in its pixels. For other codecs a film with alpha
                         // becomes twice as wide, and PaintPlanes() puts the alpha into the right
                         // half.
                         settings.width = film.width * (film.hasAlpha && !hasOwnAlpha ? 2 : 1);
                         settings.height = film.height;
                         settings.time_base = frameTime;
                         settings.framerate = {frameTime.den, frameTime.num};
                         settings.pix_fmt = hasOwnAlpha ? AV_PIX_FMT_ARGB : AV_PIX_FMT_YUV420P;
                         settings.gop_size = film.keyFrameDistance;
                         settings.max_b_frames = hasOwnAlpha ? 0 : 2;
                         settings.bit_rate = 4000000;
                         settings.thread_count = 1;
                         settings.color_primaries = AVCOL_PRI_SMPTE170M;
                         settings.color_trc = AVCOL_TRC_SMPTE170M;
                         settings.colorspace = AVCOL_SPC_SMPTE170M;
                         settings.color_range = AVCOL_RANGE_MPEG;
                     });
    std::vector<std::unique_ptr<Encoder>> sounds;
    for (const FilmSound& sound : film.sounds)
    {
        const auto set = [&](AVCodecContext& settings)
        {
            settings.sample_rate = sound.frequency;
            settings.sample_fmt = AV_SAMPLE_FMT_FLTP;
            settings.time_base = {1, sound.frequency};
            settings.bit_rate = 192000;
            av.av_channel_layout_default(&settings.ch_layout, sound.channels);
        };
        sounds.push_back(std::make_unique<Encoder>(output, std::strcmp(container, "mpeg") == 0 ? "ac3" : "aac", set));
        av.av_dict_set(&sounds.back()->GetStream().metadata, "language", sound.language.c_str(), 0);
    }

    AVDictionary* options = nullptr;
    // Makes a fragmented movie: the index at the start is empty, and a new fragment with its own
    // index begins at key frames.
    if (film.isRecording)
        av.av_dict_set(&options, "movflags", "frag_keyframe+empty_moov", 0);
    Check(av.avformat_write_header(output, &options) >= 0, container);
    av.av_dict_free(&options);
    // Whole sounds may go before the first picture because av_interleaved_write_frame() queues
    // packets and orders them by time across the streams.
    for (size_t i = 0; i < film.sounds.size(); ++i)
        EncodeSound(*sounds[i], film.sounds[i]);
    for (int i = 0; i < film.frameCount; ++i)
        pictures.Encode(i, [&](AVFrame& frame)
                        { hasOwnAlpha ? PaintColors(film, i, frame) : PaintPlanes(film, i, frame); });
    pictures.Finish();
    av.av_write_trailer(output);

    uint8_t* bytes = nullptr;
    // Closing hands the buffer over to this function, which copies it and must release it with
    // av_free().
    const int size = av.avio_close_dyn_buf(output->pb, &bytes);
    std::string result(reinterpret_cast<const char*>(bytes), size_t(size));
    av.av_free(bytes);
    // This frees the streams as well. The encoders live until the function returns, but their
    // destructor touches only the codec context.
    av.avformat_free_context(output);
    return result;
}

} // namespace GameData
