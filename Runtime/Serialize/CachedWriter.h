/*
 * Copies values into the locked block of a sink as long as they fit, and leaves the rest to
 * UpdateWriteCache. InitWrite must come first and CompleteWriting last, as it unlocks the block
 * and tells the sink the final size.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

class CacheWriterBase;

/// Writes a sink as a stream.
class CachedWriter
{
public:
    void InitWrite(CacheWriterBase& sink);
    bool CompleteWriting();

    template <class T>
    [[gnu::always_inline]] void Write(const T& value)
    {
        if (m_CacheEnd - m_Position >= ptrdiff_t(sizeof(T)))
        {
            memcpy(m_Position, &value, sizeof(T));
            m_Position += sizeof(T);
        }
        else
        {
            UpdateWriteCache(&value, sizeof(T));
        }
    }
    void Write(const void* data, uint64_t size)
    {
        if (size <= uint64_t(m_CacheEnd - m_Position))
        {
            memcpy(m_Position, data, size);
            m_Position += size;
        }
        else
        {
            UpdateWriteCache(data, size);
        }
    }

    /// Writes zeros up to a multiple of 4.
    void Align();

    // Blocks before the present one count as full, because UpdateWriteCache leaves a block only
    // when it is filled.
    uint64_t GetPosition() const { return m_Block * m_BlockSize + (m_Position - m_CacheStart); }

private:
    void UpdateWriteCache(const void* data, uint64_t size);

    uint8_t* m_Position = nullptr;
    uint8_t* m_CacheStart = nullptr;
    uint8_t* m_CacheEnd = nullptr;
    uint64_t m_Block = 0;
    uint64_t m_BlockSize = 0;
    // Not owned: the sink must live until CompleteWriting returns.
    CacheWriterBase* m_Sink = nullptr;
};
