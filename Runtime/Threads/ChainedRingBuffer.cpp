/*
 * Passes bytes through a chain of rings, with the writer at the last and the reader at the first.
 * The writer asks for a span, fills it and commits it, and the reader does the same from its side.
 * A commit applies to the ring that the latest call for a span settled on, so the two belong
 * together. When a ring is full the writer appends another, and the reader deletes the old one
 * once it is drained.
 */
#include "Runtime/Threads/ChainedRingBuffer.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>

uint8_t* ChainedRingBuffer::Ring::GetWriteSpan(size_t& size)
{
    const uint64_t position = writePosition.load(std::memory_order_relaxed);
    const size_t offset = position % storage.size();
    // In a ring of 8 with 6 read and 10 written, 6 + 8 - 10 = 4 bytes are free. They start at
    // offset 2, so all 4 fit before the end.
    const size_t free = readPosition.load(std::memory_order_acquire) + storage.size() - position;
    size = std::min({size, free, storage.size() - offset});
    return storage.data() + offset;
}

const uint8_t* ChainedRingBuffer::Ring::GetReadSpan(size_t& size)
{
    const uint64_t position = readPosition.load(std::memory_order_relaxed);
    const size_t offset = position % storage.size();
    const size_t unread = writePosition.load(std::memory_order_acquire) - position;
    // With the same numbers 4 bytes are unread, but from offset 6 only 2 lie before the end. The
    // next call gets the others from the start.
    size = std::min({size, unread, storage.size() - offset});
    return storage.data() + offset;
}

ChainedRingBuffer::ChainedRingBuffer(size_t capacity, size_t limit, MemLabelId label)
    : m_ReadRing(NewWithLabel<Ring>(label, capacity, label))
    , m_WriteRing(m_ReadRing)
    , m_Limit(limit)
    , m_TotalCapacity(capacity)
    , m_Label(label)
{
}

ChainedRingBuffer::~ChainedRingBuffer()
{
    // Both threads must be done by now, as unread rings are deleted too.
    while (Ring* ring = m_ReadRing)
    {
        m_ReadRing = ring->next.load(std::memory_order_acquire);
        DeleteWithLabel(ring, m_Label);
    }
}

uint8_t* ChainedRingBuffer::GetWritePtr(size_t& size)
{
    const size_t wanted = size;
    uint8_t* const span = m_WriteRing->GetWriteSpan(size);
    if (wanted == 0 || size > 0 || GetTotalCapacity() >= m_Limit)
        return span;

    // The limit caps the new ring, not the sum: a first ring of 64 with a limit of 100 is followed
    // by one of 100, which makes 164.
    const size_t capacity = std::min(m_Limit, m_WriteRing->storage.size() * 2);
    Ring* const ring = NewWithLabel<Ring>(m_Label, capacity, m_Label);
    m_TotalCapacity.fetch_add(capacity, std::memory_order_relaxed);
    m_WriteRing->next.store(ring, std::memory_order_release);
    m_WriteRing = ring;
    size = wanted;
    return ring->GetWriteSpan(size);
}

void ChainedRingBuffer::CommitWrite(size_t size)
{
    // Release order lets the reader see the bytes before it sees the new position.
    m_WriteRing->writePosition.fetch_add(size, std::memory_order_release);
}

const uint8_t* ChainedRingBuffer::GetReadPtr(size_t& size)
{
    const size_t wanted = size;
    while (true)
    {
        size = wanted;
        const uint8_t* span = m_ReadRing->GetReadSpan(size);
        Ring* const next = wanted > 0 && size == 0 ? m_ReadRing->next.load(std::memory_order_acquire) : nullptr;
        if (!next)
            return span;

        // Only now is it certain that nothing more comes into this ring. Something may have come just before.
        size = wanted;
        span = m_ReadRing->GetReadSpan(size);
        if (size > 0)
            return span;
        m_TotalCapacity.fetch_sub(m_ReadRing->storage.size(), std::memory_order_relaxed);
        // The writer left this ring when it set the successor, so the reader is the last to use
        // it.
        DeleteWithLabel(m_ReadRing, m_Label);
        m_ReadRing = next;
    }
}

void ChainedRingBuffer::CommitRead(size_t size)
{
    // From here on the writer may overwrite these bytes, so the reader must be finished with them.
    m_ReadRing->readPosition.fetch_add(size, std::memory_order_release);
}
