#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstdint>

/// The samples that a stream has played lately, in the pieces in which they came: changing the speed repeats some of
/// them.
///
///     ring.Push(std::move(samples));
///     ring.ReadWithCrossfade(output, 2 * count, count, 0); // as many as one likes, from before the newest ones
class ChunkRing
{
public:
    using Chunk = dynamic_array<float>;

    explicit ChunkRing(uint16_t channels) : m_Channels(channels) {}

    size_t GetTotal() const { return m_Total; } ///< in samples
    void Clear();
    void Push(Chunk chunk);
    /// Removes the oldest chunk. Returns one without samples when there is none. Its memory may serve for the next one.
    Chunk PopOldest();
    size_t PeekOldestSize() const { return m_Chunks.empty() ? 0 : m_Chunks[0].size(); }

    /// Copies `count` samples, the first of which lies `distance` before the end. The first `crossfade` ones take over
    /// little by little from what is in the output.
    void ReadWithCrossfade(float* output, size_t distance, size_t count, size_t crossfade) const;

private:
    uint16_t m_Channels;
    size_t m_Total = 0;
    dynamic_array<Chunk> m_Chunks{kMemAudio}; // the oldest one first
};
