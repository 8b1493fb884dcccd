#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <limits>
#include <memory>
#include <span>
#include <vorbis/codec.h>

namespace webm
{
struct TrackEntry;
}

/// Decodes a sound of a WebM film, packet by packet, and keeps the samples until somebody takes them: those of all
/// channels side by side, in the engine's order. One thread at a time.
class WebMVorbisTrack
{
public:
    /// Makes a decoder. Returns null when the sound can't be played. `index` and `path` are for the log.
    static std::unique_ptr<WebMVorbisTrack> Create(const webm::TrackEntry& entry, int index, const core::string& path);
    WebMVorbisTrack(const WebMVorbisTrack&) = delete;
    ~WebMVorbisTrack();

    uint64_t GetNumber() const { return m_Number; } ///< in the file
    uint16_t GetChannelCount() const { return uint16_t(m_Info.channels); }
    uint32_t GetSampleRate() const { return uint32_t(m_Info.rate); }

    bool IsEnabled() const { return m_IsEnabled; }
    void SetEnabled(bool enable) { m_IsEnabled = enable; }

    /// Decodes a packet. The time, in seconds, is that of the packet's block. Returns false when the packet is damaged.
    bool Decode(std::span<uint8_t> packet, double time);
    /// Forgets all samples, because the next ones belong to another place of the film, which begins at that time.
    void Restart(double time);
    /// Sets the end of the film. What the sound has behind it is left out.
    void SetFilmEnd(double time) { m_FilmEnd = time; }
    /// Starts the film from the beginning. It ends at that time. The sound ends there, too, so that it stays in step.
    void BeginLoop(double filmEnd);
    /// Moves up to so many samples to the caller.
    void TakeSamples(size_t maxCount, dynamic_array<float>& samples);

private:
    explicit WebMVorbisTrack(uint64_t number);
    bool ReadHeaders(std::span<uint8_t> headers);
    void BeginAfterSeek(double time);

    static constexpr double kUnknownTime = -1;

    const uint64_t m_Number;
    bool m_IsEnabled = true;
    int64_t m_PacketCount = 0;
    std::span<const uint8_t> m_ChannelMap; ///< output channel i is the stream's channel m_ChannelMap[i]
    dynamic_array<float> m_Samples{kMemVideo};
    double m_EndTime = kUnknownTime;  // of the samples, in the film
    double m_SeekTime = kUnknownTime; // until there are samples again
    double m_FilmEnd = std::numeric_limits<double>::infinity();

    vorbis_info m_Info;
    vorbis_comment m_Comment;
    vorbis_dsp_state m_State = {};
    vorbis_block m_Block = {};
};
