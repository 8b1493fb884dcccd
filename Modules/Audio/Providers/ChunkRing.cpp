/*
 * Keeps a queue of sample chunks and a running total, so that a stretch counted back from the
 * newest sample can be copied out across chunk borders.
 */
#include "Modules/Audio/Providers/ChunkRing.h"

#include "Modules/Audio/Providers/SampleFader.h"

#include <algorithm>

void ChunkRing::Clear()
{
    m_Chunks.clear();
    m_Total = 0;
}

void ChunkRing::Push(Chunk chunk)
{
    m_Total += chunk.size();
    m_Chunks.push_back(std::move(chunk));
}

ChunkRing::Chunk ChunkRing::PopOldest()
{
    if (m_Chunks.empty())
        return Chunk(kMemAudio);
    Chunk oldest = std::move(m_Chunks[0]);
    m_Chunks.erase(m_Chunks.begin());
    m_Total -= oldest.size();
    return oldest;
}

void ChunkRing::ReadWithCrossfade(float* output, size_t distance, size_t count, size_t crossfade) const
{
    // The distance must not exceed the total, or this wraps around. With chunks of 100 and 50
    // samples, a distance and count of 80 begin at 70: 30 samples come from the first chunk, 50
    // from the second.
    size_t begin = m_Total - distance; // in the next chunk
    size_t done = 0;
    for (const Chunk& chunk : m_Chunks)
    {
        if (begin >= chunk.size())
        {
            begin -= chunk.size();
            continue;
        }
        const float* samples = chunk.data() + begin;
        const size_t taken = std::min(chunk.size() - begin, count - done);
        // What is left of the fade, which may run on over several chunks. The inner min keeps the
        // difference from wrapping once the fade is over.
        const size_t fading = std::min(taken, crossfade - std::min(crossfade, done));
        SampleFader::Crossfade(output + done, samples, done / m_Channels, fading / m_Channels, crossfade / m_Channels,
                               m_Channels);
        std::copy_n(samples + fading, taken - fading, output + done + fading);
        done += taken;
        begin = 0;
    }
}
