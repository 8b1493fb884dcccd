#pragma once

#include "Runtime/Math/Rounding.h"

#include <cstddef>
#include <cstdint>
#include <cstring>

class CacheReaderBase;

/// Reads a window of a source as a stream. What lies in the present block costs a test and a copy.
///
///     reader.InitRead(source, position, size);
///     reader.Read(value);
///     const uint64_t endPosition = reader.End();
///
/// It never trusts the data: a read outside the window or the source is reported once; from then on every read gives
/// zeros. It never allocates.
class CachedReader
{
public:
    void InitRead(CacheReaderBase& source, uint64_t position, uint64_t size);

    /// Closes the read and returns the position reached.
    uint64_t End();

    template <class T>
    [[gnu::always_inline]] void Read(T& value)
    {
        if (m_CacheEnd - m_Position >= ptrdiff_t(sizeof(T)))
        {
            memcpy(&value, m_Position, sizeof(T));
            m_Position += sizeof(T);
        }
        else
        {
            UpdateReadCache(&value, sizeof(T));
        }
    }
    void Read(void* destination, uint64_t size)
    {
        if (!ReadWithinBlock(destination, size))
            UpdateReadCache(destination, size);
    }
    /// Returns false, and reads nothing, when not all of it lies in the present block.
    bool ReadWithinBlock(void* destination, uint64_t size)
    {
        if (size > uint64_t(m_CacheEnd - m_Position) || m_Position > m_CacheEnd)
            return false;
        memcpy(destination, m_Position, size);
        m_Position += size;
        return true;
    }

    void Skip(uint64_t size) { SetPosition(GetPosition() + size); }
    void Align() { m_Position = m_CacheStart + RoundUp(m_Position - m_CacheStart, 4); }

    /// Positions count from the start of the source, not of the window.
    uint64_t GetPosition() const { return m_BlockStart + (m_Position - m_CacheStart); }
    void SetPosition(uint64_t position)
    {
        const uint64_t offset = position - m_BlockStart;
        if (offset < uint64_t(m_CacheEnd - m_CacheStart) && position >= m_WindowStart)
            m_Position = m_CacheStart + offset;
        else
            MoveTo(position);
    }

    /// Whether so many elements of at least so many bytes can still follow. If not, the count is a lie: the read ends
    /// as one past the end does. Ask before making room for them. Elements that take no bytes are counted together:
    /// there can be a few for each byte of the window.
    bool CheckCount(int64_t count, uint64_t smallestElement);

    uint64_t GetWindowEnd() const { return m_WindowEnd; }
    bool IsOutOfBounds() const { return m_OutOfBounds; }

private:
    void MoveTo(uint64_t position);
    void UpdateReadCache(void* destination, uint64_t size);
    void LockBlock(uint64_t block);
    bool CheckBounds(uint64_t position, uint64_t size);
    void ReportOutOfBounds();

    static constexpr uint64_t kNoBlock = ~uint64_t(0);

    uint8_t* m_Position = nullptr; // may stand behind the end after Align
    uint8_t* m_CacheStart = nullptr;
    uint8_t* m_CacheEnd = nullptr; // of the block, or of the window within it
    CacheReaderBase* m_Source = nullptr;
    uint64_t m_Block = kNoBlock;
    uint64_t m_BlockStart = 0; // its position in the source
    uint64_t m_BlockSize = 0;
    uint64_t m_WindowStart = 0;
    uint64_t m_WindowEnd = 0;         // never behind the end of the source
    uint64_t m_EmptyElementsLeft = 0; // elements without stored data that arrays may still have: they take memory, too
    bool m_OutOfBounds = false;
};
