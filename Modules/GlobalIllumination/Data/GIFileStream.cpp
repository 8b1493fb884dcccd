/*
 * Buffers the reads and writes of one file through a single page that serves both directions. Read
 * and Write first try the page at the current position, then flush and move it, and go straight to
 * the file when the request still doesn't fit. The page may hold bytes newer than the file's, so
 * it is flushed before it is replaced. A failure clears IsOk for good.
 */
#include "Modules/GlobalIllumination/Data/GIFileStream.h"

#include "Runtime/Files/File.h"

#include <algorithm>
#include <cstring>
#include <limits>

static constexpr uint64_t kMostAtOnce = 0x20000000;

bool GIFileStream::Fail()
{
    m_IsOk = false;
    return false;
}

// Refuses products and end positions that overflow 64 bits, so that the callers can add size and
// position without wrapping.
static bool GetTotal(uint64_t elementSize, uint64_t count, uint64_t position, uint64_t& total)
{
    return !__builtin_mul_overflow(elementSize, count, &total) &&
           total <= std::numeric_limits<uint64_t>::max() - position;
}

bool GIFileStream::IsInPage(uint64_t size) const
{
    return m_Position >= m_PageStart && m_Position + size <= m_PageStart + m_PageLength;
}

bool GIFileStream::Seek(uint64_t position)
{
    m_Position = position;
    return true;
}

uint64_t GIFileStream::GetLeft()
{
    // Bytes that wait in the page count too: with a file of 100 bytes and 50 more in a page that
    // starts at 100, the size is 150.
    const uint64_t size = std::max(m_File.GetSize(), m_IsWritten ? m_PageStart + m_PageLength : 0);
    return size > m_Position ? size - m_Position : 0;
}

// --- Reading ---

bool GIFileStream::ReadPage()
{
    m_PageStart = m_Position / kPageSize * kPageSize;
    return m_File.ReadAt(m_PageStart, kPageSize, m_Page, m_PageLength) || Fail();
}

bool GIFileStream::ReadFromFile(void* destination, uint64_t size)
{
    auto* next = static_cast<std::byte*>(destination);
    for (uint64_t bytesRead = 0; size > 0; size -= bytesRead, next += bytesRead, m_Position += bytesRead)
    {
        m_File.ReadAt(m_Position, std::min(size, kMostAtOnce), next, bytesRead);
        // A short read just continues with the rest; only one that gets nothing ends the loop as a
        // failure.
        if (bytesRead == 0)
            return Fail();
    }
    m_IsEnd = true;
    return true;
}

uint64_t GIFileStream::Read(void* destination, uint64_t elementSize, uint64_t count)
{
    uint64_t total = 0;
    if (!GetTotal(elementSize, count, m_Position, total))
        return Fail();
    if (total == 0)
        return 0;
    if (!IsInPage(total))
    {
        if (!Flush())
            return 0;
        // Pages for reading start at multiples of 4096. 10 bytes at 4090 would cross into the next
        // page, so they are read directly.
        if (m_Position % kPageSize + total <= kPageSize && !ReadPage())
            return 0;
    }
    if (!IsInPage(total))
        return ReadFromFile(destination, total) ? count : 0;
    std::memcpy(destination, m_Page + (m_Position - m_PageStart), total);
    m_Position += total;
    return count;
}

// --- Writing ---

bool GIFileStream::Flush()
{
    if (!m_IsWritten)
        return true;
    uint64_t bytesWritten = 0;
    // Cleared first, so that a failed write isn't repeated by the next call or the destructor.
    m_IsWritten = false;
    if (!m_File.WriteAt(m_PageStart, m_PageLength, m_Page, bytesWritten) || bytesWritten < m_PageLength)
        return Fail();
    return true;
}

bool GIFileStream::WriteToFile(const void* source, uint64_t size)
{
    const auto* next = static_cast<const std::byte*>(source);
    for (uint64_t bytesWritten = 0; size > 0; size -= bytesWritten, next += bytesWritten, m_Position += bytesWritten)
    {
        m_File.WriteAt(m_Position, std::min(size, kMostAtOnce), next, bytesWritten);
        if (bytesWritten == 0)
            return Fail();
    }
    return true;
}

uint64_t GIFileStream::Write(const void* source, uint64_t elementSize, uint64_t count)
{
    uint64_t total = 0;
    if (!GetTotal(elementSize, count, m_Position, total))
        return Fail();
    if (total == 0)
        return 0;
    const auto fitsPage = [&]
    {
        // The position may touch the end of the valid bytes but not lie beyond it, or the page
        // would get a gap that nobody filled.
        return m_Position >= m_PageStart && m_Position <= m_PageStart + m_PageLength &&
               m_Position + total <= m_PageStart + kPageSize;
    };
    if (!fitsPage())
    {
        if (!Flush())
            return 0;
        // A page for writing may start anywhere. Emptying it also leaves no stale copy behind when
        // WriteToFile bypasses it.
        m_PageStart = m_Position;
        m_PageLength = 0;
    }
    if (!fitsPage())
        return WriteToFile(source, total) ? count : 0;
    std::memcpy(m_Page + (m_Position - m_PageStart), source, total);
    m_Position += total;
    m_PageLength = std::max(m_PageLength, m_Position - m_PageStart);
    m_IsWritten = true;
    return count;
}
