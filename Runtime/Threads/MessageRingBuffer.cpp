/*
 * Carries messages from several writers to one reader through three positions that count on past
 * the end of the ring. Writers move the reserve position by compare-and-swap, fill their room side
 * by side and publish it in order through the commit position. The reader goes no further than
 * that, and gives room back by moving the read position.
 */
#include "Runtime/Threads/MessageRingBuffer.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Threads/SpinWait.h"

#include <algorithm>
#include <cstring>

void MessageRingBuffer::Initialize(uint32_t size)
{
    Destroy();
    m_Buffer = static_cast<uint8_t*>(AllocateWithLabel(size, 16, kMemThread));
    m_Size = size;
    m_ReadPosition = m_CommitPosition = m_ReservePosition = 0;
}

void MessageRingBuffer::Destroy()
{
    FreeWithLabel(m_Buffer, kMemThread);
    m_Buffer = nullptr;
    m_Size = 0;
}

uint32_t& MessageRingBuffer::GetLength(uint32_t position) const
{
    return *reinterpret_cast<uint32_t*>(m_Buffer + position % m_Size);
}

MessageRingBuffer::Message MessageRingBuffer::Reserve(uint32_t length)
{
    // Stops huge lengths before they are rounded up: 0xFFFFFFFF would wrap to 0 and seem to fit.
    if (length >= m_Size)
        return Message();
    const uint32_t space = GetSpace(length);
    uint32_t position;
    do
    {
        const uint32_t read = m_ReadPosition.load(); // first, so that it is not beyond the other
        position = m_ReservePosition.load();
        // In a ring of 64, 56 bytes plus 4 for the length fit; 57 take 64 and are refused.
        if (position - read + space >= m_Size)
            return Message();
    } while (!m_ReservePosition.compare_exchange_weak(position, position + space));
    GetLength(position) = length;
    return {position, length, true};
}

void MessageRingBuffer::Commit(const Message& message, const void* source)
{
    const uint32_t start = (message.position + kLengthSize) % m_Size;
    // A message may go on at the start: at position 52 of 64, 12 bytes split into 8 and 4.
    const uint32_t beforeEnd = std::min(message.length, m_Size - start);
    memcpy(m_Buffer + start, source, beforeEnd);
    memcpy(m_Buffer, static_cast<const uint8_t*>(source) + beforeEnd, message.length - beforeEnd);

    // One position stands for all messages before it, so an earlier one that is still being copied
    // must be finished first.
    for (SpinWait spin; m_CommitPosition.load() != message.position;)
        spin.Wait();
    m_CommitPosition.store(message.position + GetSpace(message.length));
}

uint32_t MessageRingBuffer::PeekLength() const
{
    const uint32_t position = m_ReadPosition.load(std::memory_order_relaxed);
    return position == m_CommitPosition.load() ? 0 : GetLength(position);
}

bool MessageRingBuffer::Read(void* destination)
{
    const uint32_t position = m_ReadPosition.load(std::memory_order_relaxed);
    if (position == m_CommitPosition.load())
        return false;
    const uint32_t length = GetLength(position);
    const uint32_t start = (position + kLengthSize) % m_Size;
    const uint32_t beforeEnd = std::min(length, m_Size - start);
    memcpy(destination, m_Buffer + start, beforeEnd);
    memcpy(static_cast<uint8_t*>(destination) + beforeEnd, m_Buffer, length - beforeEnd);
    // Only after the copy, since writers may fill the room from here on.
    m_ReadPosition.store(position + GetSpace(length));
    return true;
}
