#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Serialize/SwapBytes.h"

#include <cstring>

/// Takes values out of stored bytes, one after another, in either byte order. What would reach past the end gives
/// zeros, and marks the input as failed: read on, and ask at the end.
class StoredInput
{
public:
    StoredInput(const uint8_t* begin, const uint8_t* end, bool swapBytes)
        : m_Begin(begin), m_Cursor(begin), m_End(end), m_SwapBytes(swapBytes)
    {
    }

    template <class T>
    T Read()
    {
        T value = {};
        if (const uint8_t* bytes = ReadBytes(sizeof(T)))
            memcpy(&value, bytes, sizeof(T));
        return m_SwapBytes ? SwapBytes(value) : value;
    }

    /// Gives the bytes as they are stored. Returns null when there are not so many.
    const uint8_t* ReadBytes(uint64_t size)
    {
        const uint8_t* bytes = m_Cursor;
        if (!Has(size))
            return nullptr;
        m_Cursor += size;
        return bytes;
    }

    /// Ends at its NUL, which is skipped.
    core::string_ref ReadString()
    {
        const void* terminator = memchr(m_Cursor, 0, m_End - m_Cursor);
        if (!terminator)
        {
            m_HasFailed = true;
            return "";
        }
        const char* text = reinterpret_cast<const char*>(m_Cursor);
        m_Cursor = static_cast<const uint8_t*>(terminator) + 1;
        return text;
    }

    /// How many elements follow. Gives 0, and fails, when there cannot be so many of at least that size.
    uint32_t ReadCount(uint64_t smallestElement)
    {
        const int32_t count = Read<int32_t>();
        if (count >= 0 && Has(count * smallestElement))
            return count;
        m_HasFailed = true;
        return 0;
    }

    /// Moves on to a multiple of 4 from the start.
    void Align() { ReadBytes(-(m_Cursor - m_Begin) & 3); }

    bool Has(uint64_t size)
    {
        if (size > uint64_t(m_End - m_Cursor))
            m_HasFailed = true;
        return !m_HasFailed;
    }

    bool IsSwappingBytes() const { return m_SwapBytes; }
    bool HasFailed() const { return m_HasFailed; }
    bool IsComplete() const { return !m_HasFailed && m_Cursor == m_End; }

private:
    const uint8_t* m_Begin;
    const uint8_t* m_Cursor;
    const uint8_t* m_End;
    bool m_SwapBytes;
    bool m_HasFailed = false;
};
