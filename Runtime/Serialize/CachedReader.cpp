/*
 * Moves a window over a source and keeps one block of it locked. The inline reads in the header
 * work on that block; whatever doesn't fit comes to UpdateReadCache or MoveTo, which check the
 * window and lock other blocks. The first failure sets a flag and empties the cached range, so
 * later reads come here too and get zeros. InitRead and End must be paired, because LockBlock
 * takes an equal block number to mean that the block is still locked.
 */
#include "Runtime/Serialize/CachedReader.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/CacheReaderBase.h"

#include <algorithm>

void CachedReader::InitRead(CacheReaderBase& source, uint64_t position, uint64_t size)
{
    m_Source = &source;
    m_BlockSize = source.GetCacheSize();
    m_WindowStart = position;
    const uint64_t length = source.GetFileLength();
    // Compares by subtraction, as position + size could overflow. With a length of 100, position
    // 90 and size 20 end the window at 100.
    m_WindowEnd = size < length && position < length - size ? position + size : length;
    m_OutOfBounds = false;
    constexpr uint64_t kAlwaysWithoutData = 4096, kWithoutDataPerByte = 16;
    m_EmptyElementsLeft = kAlwaysWithoutData + kWithoutDataPerByte * (m_WindowEnd - std::min(position, m_WindowEnd));

    LockBlock(position / m_BlockSize);
    m_Position = m_CacheStart + (CheckBounds(position, 0) ? position % m_BlockSize : 0);
}

uint64_t CachedReader::End()
{
    const uint64_t position = GetPosition();
    // Align moves the position without a test, so a step past the window is noticed here at the
    // latest.
    CheckBounds(position, 0);
    m_Source->UnlockCacheBlock(m_Block);
    m_Block = kNoBlock;
    return position;
}

void CachedReader::LockBlock(uint64_t block)
{
    if (block == m_Block)
        return;
    if (m_Block != kNoBlock)
        m_Source->UnlockCacheBlock(m_Block);
    m_Block = block;
    m_BlockStart = block * m_BlockSize;
    const bool isComplete = m_Source->LockCacheBlock(block, m_CacheStart, m_CacheEnd);
    m_Position = m_CacheStart; // it must not point into the last block's memory
    if (!isComplete)
        ReportOutOfBounds();

    // Hides the bytes behind the window from the inline reads: with blocks of 16 and a window that
    // ends at 20, block 1 shows only 4 bytes.
    const uint64_t inWindow = m_WindowEnd > m_BlockStart ? m_WindowEnd - m_BlockStart : 0;
    if (inWindow < uint64_t(m_CacheEnd - m_CacheStart))
        m_CacheEnd = m_CacheStart + inWindow;
}

void CachedReader::MoveTo(uint64_t position)
{
    if (!CheckBounds(position, 0))
        return;
    // The end of the source belongs to its last block, even when that is full: there is none behind it.
    uint64_t block = position / m_BlockSize;
    if (position > 0 && position % m_BlockSize == 0 && position == m_WindowEnd)
        --block;
    LockBlock(block);
    m_Position = m_CacheStart + (position - m_BlockStart);
}

void CachedReader::UpdateReadCache(void* destination, uint64_t size)
{
    uint64_t position = GetPosition();
    // The whole range is checked before anything is copied, so a read that crosses the window's
    // end gives only zeros, not a part of the data.
    if (!CheckBounds(position, size))
    {
        memset(destination, 0, size);
        return;
    }

    uint8_t* output = static_cast<uint8_t*>(destination);
    while (size > 0)
    {
        const uint64_t offset = position % m_BlockSize;
        uint64_t count;
        // With blocks of 16, 40 bytes at position 10 are read as 6 from block 0, 32 directly, and
        // 2 from block 3.
        if (offset == 0 && size >= m_BlockSize)
        {
            count = size - size % m_BlockSize; // whole blocks go straight to the destination
            if (!m_Source->DirectRead(output, position, count))
                ReportOutOfBounds();
        }
        else
        {
            LockBlock(position / m_BlockSize);
            const uint64_t available = uint64_t(m_CacheEnd - m_CacheStart);
            count = std::min(size, m_BlockSize - offset);
            // Nothing is available once a block could not be read in full, so the rest is filled
            // with zeros.
            const uint64_t copied = available > offset ? std::min(count, available - offset) : 0;
            memcpy(output, m_CacheStart + offset, copied);
            memset(output + copied, 0, count - copied);
        }
        output += count;
        position += count;
        size -= count;
    }
    SetPosition(position);
}

bool CachedReader::CheckCount(int64_t count, uint64_t smallestElement)
{
    const uint64_t position = GetPosition();
    const uint64_t left = position < m_WindowEnd ? m_WindowEnd - position : 0;
    const bool takesData = smallestElement != 0;
    // Dividing avoids the overflow that count * smallestElement could have: 100 bytes left allow
    // 12 elements of 8 bytes. Elements without data draw on a budget for the whole read, which is
    // 4096 + 16 * 100 = 5696 for a window of 100 bytes.
    if (count >= 0 && uint64_t(count) <= (takesData ? left / smallestElement : m_EmptyElementsLeft))
    {
        m_EmptyElementsLeft -= takesData ? 0 : count;
        return !m_OutOfBounds;
    }
    ReportOutOfBounds();
    return false;
}

bool CachedReader::CheckBounds(uint64_t position, uint64_t size)
{
    if (m_OutOfBounds)
        return false;
    if (position >= m_WindowStart && position <= m_WindowEnd && size <= m_WindowEnd - position)
        return true;
    ReportOutOfBounds();
    return false;
}

void CachedReader::ReportOutOfBounds()
{
    if (m_OutOfBounds)
        return;
    m_OutOfBounds = true;
    m_CacheEnd = m_CacheStart; // sends every further read through the slow path, which gives zeros
    LogError("The file '%s' is corrupted! Remove it and launch quarn again!\n[Position out of bounds!]",
             m_Source->GetPathName().c_str());
}
