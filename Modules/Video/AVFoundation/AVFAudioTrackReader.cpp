/*
 * Cuts the blocks of sound that the media reader delivers into runs of samples that end at a
 * requested time. Read compares each block's time with its own position: older sound is skipped, a
 * gap becomes silence, and what lies within the tolerance is copied. It also notes how much was
 * missing, which BeginLoop puts as silence before the next round.
 */
#include "Modules/Video/AVFoundation/AVFAudioTrackReader.h"

#include <algorithm>

AVFAudioTrackReader::AVFAudioTrackReader(Host::MediaReader& reader, size_t track)
    : m_Reader(reader)
    , m_Track(track)
    , m_ChannelCount(reader.GetDescription().soundTracks[track].channelCount)
    , m_SampleRate(reader.GetDescription().soundTracks[track].sampleRate)
{
}

void AVFAudioTrackReader::Restart(double time)
{
    m_Position = int64_t(m_SampleRate * time);
    m_Sound.samples.clear();
    m_TakenCount = 0;
    m_MissingCount = 0;
    m_IsInTime = true;
}

void AVFAudioTrackReader::BeginLoop()
{
    // Saved first, because Restart clears it. With 480 samples missing at 48000 Hz, the position
    // becomes -480 and the silent block starts at -0.01 s, so the film's first sample falls on
    // position 0.
    const size_t silence = m_MissingCount;
    Restart(0);
    m_Position = -int64_t(silence);
    m_Sound.time = -double(silence) / m_SampleRate;
    m_Sound.samples.assign(silence * m_ChannelCount, 0.0F);
}

/// Returns false when there is no more, for now or for good.
bool AVFAudioTrackReader::FillSound()
{
    if (m_TakenCount < m_Sound.samples.size() / m_ChannelCount)
        return true;
    m_Sound.samples.clear();
    m_TakenCount = 0;
    return m_Reader.ReadSound(m_Track, m_Sound);
}

// The track needs at least one channel, since the room is divided by the channel count.
void AVFAudioTrackReader::Read(double endTime, size_t maxSampleCount, dynamic_array<float>& samples)
{
    constexpr double kMaxDelay = 5;     // in seconds. A track not read for so long goes on with the picture
    constexpr double kTolerance = 0.02; // times in films are rounded
    const auto end = int64_t(m_SampleRate * endTime);
    // After such a pause this read wants nothing, and later ones skip the sound that was passed
    // over.
    if (double(end - m_Position) > m_SampleRate * kMaxDelay)
        m_Position = end;
    const auto wanted = size_t(std::max<int64_t>(end - m_Position, 0));
    const size_t room = maxSampleCount / m_ChannelCount;
    const size_t count = std::min(wanted, room);

    samples.clear();
    samples.reserve(count * m_ChannelCount);
    size_t done = 0;
    while (done < count && FillSound())
    {
        const size_t left = m_Sound.samples.size() / m_ChannelCount - m_TakenCount;
        // Positive when the block's next sample lies after the position, negative when it lies
        // before.
        const double gap = m_SampleRate * m_Sound.time + double(m_TakenCount) - double(m_Position);
        size_t taken;
        if (gap < -m_SampleRate * kTolerance)
        {
            // Skipping leaves the position alone. If the whole block is too old, FillSound fetches
            // another.
            m_TakenCount += size_t(std::min(-gap, double(left)));
            continue;
        }
        if (gap > m_SampleRate * kTolerance)
        {
            // Only the position advances here; the block keeps its samples until the gap is
            // filled, perhaps by a later read.
            taken = size_t(std::min(gap, double(count - done)));
            samples.resize(samples.size() + taken * m_ChannelCount);
        }
        else
        {
            taken = std::min(left, count - done);
            const float* const first = m_Sound.samples.data() + m_TakenCount * m_ChannelCount;
            samples.insert(samples.end(), first, first + taken * m_ChannelCount);
            m_TakenCount += taken;
        }
        m_Position += int64_t(taken);
        done += taken;
    }
    m_MissingCount = count - done;
    // When the room limits the count, the reader is behind, even if nothing is missing.
    m_IsInTime = count < room && double(m_MissingCount) <= m_SampleRate * kTolerance;
}
