#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <atomic>

/// Bytes from one thread to another, first in, first out, without a lock. It grows without moving what it holds: when
/// a ring is full, a new one of twice the size takes what follows.
///
///     size_t size = length;                          size_t size = wanted;
///     uint8_t* space = buffer.GetWritePtr(size);     const uint8_t* bytes = buffer.GetReadPtr(size);
///     memcpy(space, data, size);                     Use(bytes, size);
///     buffer.CommitWrite(size);                      buffer.CommitRead(size);
///
/// One thread writes, one reads. Records of a fixed size stay in one piece if the capacity is a multiple of it.
class ChainedRingBuffer
{
public:
    /// The capacity is that of the first ring, above 0. No ring is added once all together have reached the limit.
    ChainedRingBuffer(size_t capacity, size_t limit, MemLabelId label);
    ChainedRingBuffer(const ChainedRingBuffer&) = delete;
    ~ChainedRingBuffer();

    /// Lowers the size to what can be written in one piece; to 0 at the limit, until the reader has made room.
    uint8_t* GetWritePtr(size_t& size);
    void CommitWrite(size_t size);

    /// Lowers the size to what can be read in one piece; to 0 when there is nothing.
    const uint8_t* GetReadPtr(size_t& size);
    void CommitRead(size_t size);

    size_t GetTotalCapacity() const { return m_TotalCapacity.load(std::memory_order_relaxed); }

private:
    // Positions only grow: the byte at one lies at its remainder by the capacity. Each is on a line of its own, since
    // one thread writes it while the other reads it.
    struct alignas(64) Ring
    {
        Ring(size_t capacity, MemLabelId label) : storage(label) { storage.resize_uninitialized(capacity); }

        uint8_t* GetWriteSpan(size_t& size);
        const uint8_t* GetReadSpan(size_t& size);

        std::atomic<uint64_t> readPosition{0};
        alignas(64) std::atomic<uint64_t> writePosition{0};
        alignas(64) dynamic_array<uint8_t> storage;
        std::atomic<Ring*> next{nullptr}; // the writer never comes back to a ring that has a successor
    };

    Ring* m_ReadRing;  // the reader's, like all rings before the writer's
    Ring* m_WriteRing; // the writer's
    const size_t m_Limit;
    std::atomic<size_t> m_TotalCapacity;
    const MemLabelId m_Label;
};
