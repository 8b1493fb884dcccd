#pragma once

#include "Runtime/Math/Rounding.h"

#include <atomic>
#include <cstdint>

/// Messages of any length from several threads to one, without a lock:
///
///     if (const MessageRingBuffer::Message message = buffer.Reserve(sizeof(event)))
///         buffer.Commit(message, &event);
///     ...
///     while (const uint32_t length = buffer.PeekLength())
///         buffer.Read(storage);                    // has room for `length` bytes
///
/// They arrive in the order of their reservation. Each takes 4 bytes more than its length, rounded up to 4.
class MessageRingBuffer
{
public:
    /// Room for a message.
    struct Message
    {
        explicit operator bool() const { return isReserved; }

        uint32_t position = 0;
        uint32_t length = 0;
        bool isReserved = false;
    };

    MessageRingBuffer() = default;
    MessageRingBuffer(const MessageRingBuffer&) = delete;
    ~MessageRingBuffer() { Destroy(); }

    /// The size is a power of two.
    void Initialize(uint32_t size);
    void Destroy();

    /// False when there is no room. Each reservation must be committed, or the ones after it wait for ever.
    Message Reserve(uint32_t length);

    /// Fills the message in, then waits for those reserved before it.
    void Commit(const Message& message, const void* source);

    /// The length of the next message, for the reader; 0 when there is none.
    uint32_t PeekLength() const;

    /// Takes the next message. Returns false when there is none.
    bool Read(void* destination);

private:
    static constexpr uint32_t kLengthSize = sizeof(uint32_t);

    static uint32_t GetSpace(uint32_t length) { return kLengthSize + RoundUp(length, 4); }
    uint32_t& GetLength(uint32_t position) const;

    uint8_t* m_Buffer = nullptr;
    uint32_t m_Size = 0;

    // Positions wrap around; a place in the ring is their remainder. All are multiples of 4.
    alignas(64) std::atomic<uint32_t> m_ReadPosition{0};
    alignas(64) std::atomic<uint32_t> m_CommitPosition{0}; // up to here messages are complete
    std::atomic<uint32_t> m_ReservePosition{0};
};
