#include "Host/Media/MediaReader.h"

#include "Host/Media/InterleaveSamples.h"
#include "Host/Media/LoaderStream.h"
#include "Host/Media/PictureConverter.h"

#include <algorithm>
#include <deque>
#include <limits>
#include <numeric>
#include <span>
#include <utility>

namespace
{
using namespace Host;

constexpr uint32_t kMaxSampleRate = 768000;
constexpr int kMaxSize = 16384; // of a picture's side
constexpr double kNever = std::numeric_limits<double>::infinity();
constexpr double kUnknownTime = -kNever; // before all others

/// Returns the name, or an empty text.
std::string GetColorPrimaries(AVColorPrimaries primaries)
{
    switch (primaries)
    {
    case AVCOL_PRI_BT709:
        return "ITU_R_709_2";
    case AVCOL_PRI_SMPTE170M:
        return "SMPTE_C";
    case AVCOL_PRI_BT2020:
        return "ITU_R_2020";
    case AVCOL_PRI_UNSPECIFIED:
        return {};
    default:
        const char* const name = LibAV::Get()->av_color_primaries_name(primaries);
        return name ? name : "";
    }
}

double ToDouble(AVRational value)
{
    return value.den != 0 ? double(value.num) / value.den : 0;
}

/// A stream of the film, with what was read of it while others were wanted.
struct Track
{
    explicit Track(AVStream* source = nullptr) : stream(source) {}

    bool OpenDecoder()
    {
        const LibAV& av = *LibAV::Get();
        const AVCodec* const codec = av.avcodec_find_decoder(stream->codecpar->codec_id);
        decoder.reset(codec ? av.avcodec_alloc_context3(codec) : nullptr);
        if (!decoder || av.avcodec_parameters_to_context(decoder.get(), stream->codecpar) < 0)
            return false;
        decoder->pkt_timebase = stream->time_base;
        decoder->thread_count = 1; // others decode other films
        return av.avcodec_open2(decoder.get(), codec, nullptr) >= 0;
    }
    void Restart()
    {
        packets.clear();
        if (decoder)
            LibAV::Get()->avcodec_flush_buffers(decoder.get());
    }

    AVStream* stream;
    LibAVDecoder decoder; // null when it can't be played
    std::deque<LibAVPacket> packets;
    bool isWanted = true;
    double soundEnd = 0; // of what was read last
};

class LibAVReader final : public MediaReader
{
public:
    bool Open(std::unique_ptr<MediaLoader> loader);
    bool Open(const std::string& address, const std::atomic<bool>& isCancelled);

    const MediaDescription& GetDescription() const override { return m_Description; }
    const MediaError& GetError() const override { return m_Error; }
    void SetPixels(MediaPixels format) override { m_Converter->SetPixels(format); }
    std::shared_ptr<const MediaPicture> ReadPicture() override;
    void SetSoundWanted(size_t track, bool isWanted) override;
    bool ReadSound(size_t track, MediaSound& sound) override;
    bool Seek(double seconds) override;

private:
    bool Open(AVFormatContext* input, const char* address, AVDictionary* options);
    bool FindStreams();
    void Describe();
    void SetError(int code);
    double GetTime(const Track& track, int64_t stamp) const;
    bool ReadPacket();
    bool DecodePicture();
    void TimePicture();
    bool FindPicture(double seconds, double& firstTime);

    std::unique_ptr<LoaderStream> m_Stream; // null for an address; outlives the input
    LibAVInput m_Input;
    Track m_Pictures;
    std::vector<Track> m_Sounds;
    MediaDescription m_Description;
    MediaError m_Error;
    std::unique_ptr<PictureConverter> m_Converter;

    LibAVFrame m_Picture, m_Sound; // as they were decoded last
    double m_PictureTime = 0;
    double m_PictureEnd = 0;
    bool m_IsPictureFound = false; // by a seek: it is the next
    bool m_IsAtEnd = false;
    double m_StartTime = 0; // of the first picture, as the file counts
};

// --- Opening ---

void LibAVReader::SetError(int code)
{
    char text[AV_ERROR_MAX_STRING_SIZE] = "";
    LibAV::Get()->av_strerror(code, text, sizeof text);
    m_Error = {code, text};
}

bool LibAVReader::Open(std::unique_ptr<MediaLoader> loader)
{
    m_Stream = std::make_unique<LoaderStream>(std::move(loader));
    AVFormatContext* const input = m_Stream->GetContext() ? LibAV::Get()->avformat_alloc_context() : nullptr;
    if (!input)
        return false;
    input->pb = m_Stream->GetContext();
    input->io_open = [](AVFormatContext*, AVIOContext**, const char*, int, AVDictionary**) { return AVERROR(EPERM); };
    return Open(input, nullptr, nullptr);
}

bool LibAVReader::Open(const std::string& address, const std::atomic<bool>& isCancelled)
{
    constexpr const char* kMicrosecondsToWait = "15000000";
    const LibAV& av = *LibAV::Get();
    AVFormatContext* const input = av.avformat_alloc_context();
    if (!input)
        return false;
    input->interrupt_callback = {[](void* isCancelled)
                                 { return int(static_cast<const std::atomic<bool>*>(isCancelled)->load()); },
                                 const_cast<std::atomic<bool>*>(&isCancelled)};
    AVDictionary* options = nullptr;
    av.av_dict_set(&options, "protocol_whitelist", "http,https,httpproxy,tls,tcp", 0);
    av.av_dict_set(&options, "tls_verify", "1", 0);
    av.av_dict_set(&options, "rw_timeout", kMicrosecondsToWait, 0);
    return Open(input, address.c_str(), options);
}

bool LibAVReader::Open(AVFormatContext* input, const char* address, AVDictionary* options)
{
    const LibAV& av = *LibAV::Get();
    // Other formats may be lists of further files.
    av.av_dict_set(&options, "format_whitelist", "mov,mpeg,dv", 0);
    const int result = av.avformat_open_input(&input, address, nullptr, &options); // frees the input when it fails
    av.av_dict_free(&options);
    if (result < 0)
    {
        SetError(result);
        return false;
    }
    m_Input.reset(input);
    m_Picture.reset(av.av_frame_alloc());
    m_Sound.reset(av.av_frame_alloc());
    if (!m_Picture || !m_Sound || !FindStreams())
        return false;
    Describe();
    m_Converter = std::make_unique<PictureConverter>(m_Description);
    return true;
}

bool LibAVReader::FindStreams()
{
    const LibAV& av = *LibAV::Get();
    if (const int result = av.avformat_find_stream_info(m_Input.get(), nullptr); result < 0)
    {
        SetError(result);
        return false;
    }
    for (AVStream* const stream : std::span(m_Input->streams, m_Input->nb_streams))
    {
        const AVCodecParameters& codec = *stream->codecpar;
        const bool isStill = stream->disposition & AV_DISPOSITION_ATTACHED_PIC;
        if (codec.codec_type == AVMEDIA_TYPE_VIDEO && !isStill && !m_Pictures.stream)
        {
            const bool isSizeSound =
                codec.width > 0 && codec.height > 0 && codec.width <= kMaxSize && codec.height <= kMaxSize;
            m_Pictures.stream = stream;
            if (!isSizeSound || !m_Pictures.OpenDecoder())
                return false;
        }
        else if (codec.codec_type == AVMEDIA_TYPE_AUDIO)
        {
            Track& track = m_Sounds.emplace_back(stream);
            const bool isSound = codec.sample_rate > 0 && uint32_t(codec.sample_rate) <= kMaxSampleRate &&
                                 codec.ch_layout.nb_channels > 0 && codec.ch_layout.nb_channels <= UINT16_MAX;
            if (!isSound || !track.OpenDecoder())
            {
                track.decoder.reset();
                stream->discard = AVDISCARD_ALL;
            }
        }
        else
        {
            stream->discard = AVDISCARD_ALL;
        }
    }
    return m_Pictures.stream != nullptr;
}

void LibAVReader::Describe()
{
    const LibAV& av = *LibAV::Get();
    const AVStream& stream = *m_Pictures.stream;
    const AVCodecParameters& codec = *stream.codecpar;
    m_Description.width = codec.width;
    m_Description.height = codec.height;
    const AVRational aspect =
        stream.sample_aspect_ratio.num > 0 ? stream.sample_aspect_ratio : codec.sample_aspect_ratio;
    if (aspect.num > 0 && aspect.den > 0)
    {
        const int divisor = std::gcd(aspect.num, aspect.den);
        m_Description.pixelAspectNumerator = uint32_t(aspect.num / divisor);
        m_Description.pixelAspectDenominator = uint32_t(aspect.den / divisor);
    }
    m_Description.frameRate = ToDouble(stream.avg_frame_rate.num > 0 ? stream.avg_frame_rate : stream.r_frame_rate);
    m_Description.duration = stream.duration > 0 ? double(stream.duration) * ToDouble(stream.time_base)
                                                 : std::max(double(m_Input->duration) / AV_TIME_BASE, 0.0);
    const AVPixFmtDescriptor* const format = av.av_pix_fmt_desc_get(AVPixelFormat(codec.format));
    m_Description.hasAlpha = format && format->flags & AV_PIX_FMT_FLAG_ALPHA;
    m_Description.colorPrimaries = GetColorPrimaries(codec.color_primaries);
    m_StartTime = stream.start_time != AV_NOPTS_VALUE ? double(stream.start_time) * ToDouble(stream.time_base) : 0;

    for (const Track& track : m_Sounds)
    {
        MediaSoundTrack& sound = m_Description.soundTracks.emplace_back();
        if (!track.decoder)
            continue;
        sound.channelCount = uint16_t(track.stream->codecpar->ch_layout.nb_channels);
        sound.sampleRate = uint32_t(track.stream->codecpar->sample_rate);
        if (const AVDictionaryEntry* const language = av.av_dict_get(track.stream->metadata, "language", nullptr, 0))
            sound.language = language->value;
    }
}

// --- Reading ---

double LibAVReader::GetTime(const Track& track, int64_t stamp) const
{
    return double(stamp) * ToDouble(track.stream->time_base) - m_StartTime;
}

/// Reads the next packet of the film, whichever track it belongs to.
bool LibAVReader::ReadPacket()
{
    constexpr size_t kMaxKeptPackets = 512; // of a sound that nobody reads: some seconds
    if (m_IsAtEnd)
        return false;
    const LibAV& av = *LibAV::Get();
    LibAVPacket packet(av.av_packet_alloc());
    const int result = packet ? av.av_read_frame(m_Input.get(), packet.get()) : AVERROR(ENOMEM);
    if (result < 0)
    {
        m_IsAtEnd = true;
        const int streamError = m_Input->pb->error;
        if (result != AVERROR_EOF || streamError < 0)
            SetError(result != AVERROR_EOF ? result : streamError);
        return false;
    }
    if (packet->stream_index == m_Pictures.stream->index)
    {
        m_Pictures.packets.push_back(std::move(packet));
        return true;
    }
    for (Track& track : m_Sounds)
        if (packet->stream_index == track.stream->index && track.decoder && track.isWanted)
        {
            track.packets.push_back(std::move(packet));
            if (track.packets.size() > kMaxKeptPackets)
                track.packets.pop_front();
            break;
        }
    return true;
}

/// Gives the decoder the next packet. Behind the last, it learns that there are no more.
static void Feed(Track& track)
{
    LibAVPacket packet;
    if (!track.packets.empty())
    {
        packet = std::move(track.packets.front());
        track.packets.pop_front();
    }
    LibAV::Get()->avcodec_send_packet(track.decoder.get(), packet.get()); // it leaves out damaged ones
}

bool LibAVReader::DecodePicture()
{
    const LibAV& av = *LibAV::Get();
    for (;;)
    {
        const int result = av.avcodec_receive_frame(m_Pictures.decoder.get(), m_Picture.get());
        if (result >= 0)
            TimePicture();
        if (result >= 0 || result == AVERROR_EOF)
            return result >= 0;
        while (m_Pictures.packets.empty() && ReadPacket())
        {
        }
        Feed(m_Pictures);
    }
}

/// Not all pictures tell their time, or how long they are seen.
void LibAVReader::TimePicture()
{
    const int64_t stamp = m_Picture->best_effort_timestamp;
    m_PictureTime = stamp != AV_NOPTS_VALUE ? GetTime(m_Pictures, stamp) : m_PictureEnd;
    const double duration = double(m_Picture->pkt_duration) * ToDouble(m_Pictures.stream->time_base);
    const double usualDuration = m_Description.frameRate > 0 ? 1 / m_Description.frameRate : 0;
    m_PictureEnd = m_PictureTime + (duration > 0 ? duration : usualDuration);
}

std::shared_ptr<const MediaPicture> LibAVReader::ReadPicture()
{
    if (!std::exchange(m_IsPictureFound, false) && !DecodePicture())
        return nullptr;
    auto picture = m_Converter->Convert(*m_Picture, m_PictureTime);
    if (!picture)
        SetError(AVERROR(ENOMEM));
    return picture;
}

void LibAVReader::SetSoundWanted(size_t index, bool isWanted)
{
    Track& track = m_Sounds[index];
    if (!track.decoder || std::exchange(track.isWanted, isWanted) == isWanted)
        return;
    track.Restart();
    track.stream->discard = isWanted ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
}

bool LibAVReader::ReadSound(size_t index, MediaSound& sound)
{
    const LibAV& av = *LibAV::Get();
    Track& track = m_Sounds[index];
    if (!track.decoder || !track.isWanted)
        return false;
    const MediaSoundTrack& description = m_Description.soundTracks[index];
    const auto maxPicturesAhead = size_t(std::clamp(m_Description.frameRate * 2, 16.0, 256.0));
    for (;;)
    {
        const int result = av.avcodec_receive_frame(track.decoder.get(), m_Sound.get());
        if (result == AVERROR_EOF)
            return false;
        const bool isAsDescribed = result >= 0 && m_Sound->ch_layout.nb_channels == description.channelCount &&
                                   uint32_t(m_Sound->sample_rate) == description.sampleRate;
        if (isAsDescribed && InterleaveSamples(*m_Sound, sound.samples))
        {
            const int64_t stamp = m_Sound->best_effort_timestamp;
            sound.time = stamp != AV_NOPTS_VALUE ? GetTime(track, stamp) : track.soundEnd;
            track.soundEnd = sound.time + double(m_Sound->nb_samples) / description.sampleRate;
            return true;
        }
        if (result >= 0)
            continue;
        while (track.packets.empty() && m_Pictures.packets.size() < maxPicturesAhead && ReadPacket())
        {
        }
        if (track.packets.empty() && !m_IsAtEnd)
            return false;
        Feed(track);
    }
}

// --- Seeking ---

/// Decodes up to the picture that is seen at that time. Returns false when the film ends before. Also tells when the
/// first came.
bool LibAVReader::FindPicture(double seconds, double& firstTime)
{
    firstTime = kNever;
    while (DecodePicture())
    {
        if (m_PictureTime != kUnknownTime)
            firstTime = std::min(firstTime, m_PictureTime);
        if (m_PictureEnd - (m_PictureEnd - m_PictureTime) / 10 > seconds) // times are rounded
            return true;
    }
    return false;
}

bool LibAVReader::Seek(double seconds)
{
    const LibAV& av = *LibAV::Get();
    // The place that a film's index tells may begin later than wanted, and not all have one.
    for (double distance = 0;; distance = distance * 2 + 1)
    {
        const double from = seconds - distance;
        const auto stamp = int64_t((from + m_StartTime) / ToDouble(m_Pictures.stream->time_base));
        if (const int result = av.av_seek_frame(m_Input.get(), m_Pictures.stream->index, stamp, AVSEEK_FLAG_BACKWARD);
            result < 0)
        {
            SetError(result);
            return false;
        }
        m_IsAtEnd = false;
        m_Input->pb->error = 0;
        m_PictureEnd = from <= 0 ? 0 : kUnknownTime;
        m_Pictures.Restart();
        for (Track& track : m_Sounds)
        {
            track.Restart();
            track.soundEnd = m_PictureEnd;
        }
        m_Error = {};
        double firstTime;
        m_IsPictureFound = FindPicture(seconds, firstTime);
        if (!m_IsPictureFound && m_Error.code != 0)
            return false;
        if (firstTime <= seconds + 0.001 || from < 0)
            return true;
    }
}
} // namespace

bool Host::MediaReader::IsAvailable()
{
    return LibAV::Get() != nullptr;
}

/// The source is what LibAVReader::Open takes.
template <class... Source>
static std::unique_ptr<Host::MediaReader> OpenReader(Host::MediaError& error, Source&&... source)
{
    if (!Host::MediaReader::IsAvailable())
    {
        error = {ENOENT, "This machine lacks the libraries that read such films: libavformat and libswscale"};
        return nullptr;
    }
    auto reader = std::make_unique<LibAVReader>();
    if (reader->Open(std::forward<Source>(source)...))
        return reader;
    error = reader->GetError();
    return nullptr;
}

std::unique_ptr<Host::MediaReader> Host::MediaReader::Open(std::unique_ptr<MediaLoader> loader, MediaError& error)
{
    return OpenReader(error, std::move(loader));
}

std::unique_ptr<Host::MediaReader>
Host::MediaReader::OpenAddress(const std::string& address, const std::atomic<bool>& isCancelled, MediaError& error)
{
    return OpenReader(error, address, isCancelled);
}
