/*
 * Turns Vorbis packets into interleaved samples and keeps track of the film time at which they
 * end. Create reads the three headers before anything can be decoded. Decode then adds to
 * m_Samples, and TakeSamples removes from the front. Restart and BeginLoop both make the end time
 * unknown, so that the next packet sets it anew, but Restart drops the samples kept, while
 * BeginLoop fits them to the film's end.
 */
#include "Modules/Video/WebM/WebMVorbisTrack.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>
#include <webm/dom_types.h>

namespace
{
constexpr long kMaxSampleRate = 768000; // its player makes room for a second
constexpr size_t kMaxSecondsKept = 30;  // of a track that nobody reads
// After a longer silence the players' queues have run dry, and need none.
constexpr double kLongestSilence = 0.5;

/// Vorbis has the centre between left and right, and the bass last.
std::span<const uint8_t> GetChannelMap(int channelCount)
{
    // With six channels, output channel 1 comes from the stream's channel 2, the right one, and
    // channel 3 from 5, the bass. An empty map leaves the stream's order as it is.
    static constexpr uint8_t kMaps[][8] = {
        {0}, {0, 1}, {}, {0, 1, 2, 3}, {0, 2, 1, 3, 4}, {0, 2, 1, 5, 3, 4}, {}, {0, 2, 1, 7, 5, 6, 3, 4}};
    const bool isKnown = channelCount <= 8 && channelCount != 3 && channelCount != 7;
    if (isKnown)
        return {kMaps[channelCount - 1], size_t(channelCount)};
    LogWarning("Non-standard Vorbis channel count: %d. Resulting audio channel order may be incorrect.", channelCount);
    return {};
}

/// The length of a packet that others follow: a sum of bytes, of which only the last is below 255.
bool TakeLength(std::span<uint8_t>& bytes, size_t& length)
{
    length = 0;
    while (!bytes.empty())
    {
        const uint8_t byte = bytes.front();
        bytes = bytes.subspan(1);
        length += byte;
        // 255 means that another byte follows: 255, 255, 10 make 520, and 255, 0 make 255.
        if (byte != 255)
            return true;
    }
    return false;
}
} // namespace

std::unique_ptr<WebMVorbisTrack> WebMVorbisTrack::Create(const webm::TrackEntry& entry, int index,
                                                         const core::string& path)
{
    const std::string& codec = entry.codec_id.value();
    if (!codec.starts_with("A_VORBIS"))
    {
        const bool hasPrefix = codec.size() > 2 && codec.starts_with("A_");
        LogWarning("Error: Unsupported codec '%s' found in audio track %i of %s", codec.c_str() + (hasPrefix ? 2 : 0),
                   index, path.c_str());
        return nullptr;
    }
    std::unique_ptr<WebMVorbisTrack> track(new WebMVorbisTrack(entry.track_number.value()));
    std::vector<uint8_t> headers = entry.codec_private.value();
    if (!track->ReadHeaders(headers))
        return nullptr;
    track->m_ChannelMap = GetChannelMap(track->m_Info.channels);
    return track;
}

WebMVorbisTrack::WebMVorbisTrack(uint64_t number) : m_Number(number)
{
    vorbis_info_init(&m_Info);
    vorbis_comment_init(&m_Comment);
}

WebMVorbisTrack::~WebMVorbisTrack()
{
    // The decoder's state refers to m_Info, which is therefore cleared last.
    vorbis_block_clear(&m_Block);
    vorbis_dsp_clear(&m_State);
    vorbis_comment_clear(&m_Comment);
    vorbis_info_clear(&m_Info);
}

bool WebMVorbisTrack::ReadHeaders(std::span<uint8_t> headers)
{
    constexpr uint8_t kPacketCountBelowThree = 2;
    if (headers.empty() || headers.front() != kPacketCountBelowThree)
        return false;
    headers = headers.subspan(1);
    size_t lengths[3];
    if (!TakeLength(headers, lengths[0]) || !TakeLength(headers, lengths[1]) ||
        headers.size() < lengths[0] + lengths[1])
        return false;
    // Only two lengths are written. With 4000 bytes behind them and lengths of 30 and 70, the
    // third packet has 3900.
    lengths[2] = headers.size() - lengths[0] - lengths[1];
    for (int i = 0; i < 3; ++i)
    {
        ogg_packet packet = {headers.data(), long(lengths[i]), i == 0, 0, 0, i};
        if (i == 0 && !vorbis_synthesis_idheader(&packet))
            return false;
        if (vorbis_synthesis_headerin(&m_Info, &m_Comment, &packet) != 0)
            return false;
        headers = headers.subspan(lengths[i]);
    }
    // The order counts: the block needs a state, and the state needs the headers.
    return m_Info.rate > 0 && m_Info.rate <= kMaxSampleRate && vorbis_synthesis_init(&m_State, &m_Info) == 0 &&
           vorbis_block_init(&m_State, &m_Block) == 0;
}

bool WebMVorbisTrack::Decode(std::span<uint8_t> packet, double time)
{
    // Block times matter only at a start or after a seek. In between, the end time grows with the
    // samples.
    if (m_EndTime == kUnknownTime)
        m_EndTime = time;
    ogg_packet oggPacket = {packet.data(), long(packet.size()), 0, 0, -1, ++m_PacketCount};
    if (vorbis_synthesis(&m_Block, &oggPacket) != 0 || vorbis_synthesis_blockin(&m_State, &m_Block) != 0)
        return false;
    float** channels;
    const int decodedCount = vorbis_synthesis_pcmout(&m_State, &channels);
    if (decodedCount > 0 && m_SeekTime != kUnknownTime)
        BeginAfterSeek(time);
    // Cuts at the film's end: with 0.01 seconds left at 48000 Hz, 480 frames of 1024 stay. While
    // no end is set, the infinite result is clamped to all that were decoded.
    const int frameCount =
        int(std::clamp(std::round((m_FilmEnd - m_EndTime) * GetSampleRate()), 0.0, double(decodedCount)));
    if (frameCount > 0)
    {
        const size_t channelCount = GetChannelCount();
        // For stereo at 48000 Hz this is 2880000 samples. Beyond that the newest 1440000 stay, a
        // multiple of the channel count, so that channels don't change places.
        const size_t maxKept = kMaxSecondsKept * GetSampleRate() * channelCount;
        if (m_Samples.size() > maxKept) // half of them at once, so that few are moved
            m_Samples.erase(m_Samples.begin(), m_Samples.end() - maxKept / 2 / channelCount * channelCount);

        const size_t begin = m_Samples.size();
        m_Samples.reserve(begin + channelCount * size_t(frameCount), false);
        m_Samples.resize_uninitialized(begin + channelCount * size_t(frameCount));
        for (size_t channel = 0; channel < channelCount; ++channel)
        {
            const float* const samples = channels[m_ChannelMap.empty() ? channel : m_ChannelMap[channel]];
            float* out = m_Samples.data() + begin + channel;
            for (int i = 0; i < frameCount; ++i, out += channelCount)
                *out = samples[i];
        }
        m_EndTime += double(frameCount) / GetSampleRate();
    }
    // Frames behind the film's end are used up, too, or they would come again with the next
    // packet.
    return vorbis_synthesis_read(&m_State, decodedCount) == 0;
}

void WebMVorbisTrack::Restart(double time)
{
    vorbis_synthesis_restart(&m_State);
    m_Samples.clear();
    m_EndTime = kUnknownTime;
    m_SeekTime = time;
}

/// The first packet behind a picture begins later, and gives no samples yet: silence stands for what is missing.
void WebMVorbisTrack::BeginAfterSeek(double time)
{
    // A seek to 10 whose first samples come at 10.02 gets 960 frames of silence at 48000 Hz.
    const double missing = time - std::exchange(m_SeekTime, kUnknownTime);
    if (missing > 0 && missing < kLongestSilence)
        m_Samples.resize(size_t(std::llround(missing * GetSampleRate())) * GetChannelCount());
    // Replaces the time of an earlier packet that gave no samples.
    m_EndTime = time;
}

void WebMVorbisTrack::BeginLoop(double filmEnd)
{
    if (m_EndTime != kUnknownTime)
    {
        // Below 0 when the sound runs past the film, and then samples are cut off. A sound that
        // ends 0.1 seconds early gets 4800 more frames at 48000 Hz.
        const double missing = std::min(filmEnd - m_EndTime, kLongestSilence) * GetSampleRate();
        const int64_t size = int64_t(m_Samples.size()) + std::llround(missing) * GetChannelCount();
        // More may have to go than are left, if some were taken already.
        m_Samples.resize(size_t(std::max<int64_t>(size, 0)));
    }
    vorbis_synthesis_restart(&m_State);
    m_EndTime = m_SeekTime = kUnknownTime;
}

void WebMVorbisTrack::TakeSamples(size_t maxCount, dynamic_array<float>& samples)
{
    // Swapping hands over all samples without copying them.
    if (maxCount >= m_Samples.size())
    {
        samples.clear();
        samples.swap(m_Samples);
        return;
    }
    samples.assign(m_Samples.begin(), m_Samples.begin() + maxCount);
    m_Samples.erase(m_Samples.begin(), m_Samples.begin() + maxCount);
}
