/*
 * Answers reads of a serialized file from the blocks that are in memory, without touching the
 * file. Copies may span several blocks, while a locked block is lent out directly. Both need the
 * blocks in ascending order without gaps.
 */
#include "Modules/ContentLoad/FileStreamReader.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

bool FileStreamReader::DirectRead(void* destination, uint64_t position, uint64_t size)
{
    auto* next = static_cast<uint8_t*>(destination);
    // With blocks of 64 bytes, reading 10 bytes at 60 takes 4 from the first and 6 from the
    // second.
    for (const ContentReadBlock* block : m_Blocks)
    {
        if (position < block->offset || position >= block->GetEnd())
            continue;
        const uint64_t count = std::min(size, block->GetEnd() - position);
        memcpy(next, block->data + (position - block->offset), count);
        next += count;
        position += count;
        size -= count;
    }
    // Whatever the blocks did not cover is zeroed, and the read counts as failed.
    memset(next, 0, size);
    return size == 0;
}

bool FileStreamReader::LockCacheBlock(uint64_t index, uint8_t*& start, uint8_t*& end)
{
    // Past the end of the file the result is an empty range with a valid address, and no error. In
    // a file of 100 bytes with blocks of 64, that begins at index 2.
    static uint8_t s_Nothing;
    start = end = &s_Nothing;
    if (index * m_BlockSize >= m_FileSize)
        return true;

    const uint64_t first = m_Blocks.empty() ? 0 : m_Blocks[0]->offset / m_BlockSize;
    if (index < first)
    {
        LogError("FileStreamReader cannot seek backwards. %s", m_Path.c_str());
        return false;
    }
    if (index - first >= m_Blocks.size())
    {
        LogError("FileStreamReader did not have block %d cached", int(index));
        return false;
    }
    start = m_Blocks[index - first]->data;
    end = start + m_Blocks[index - first]->size;
    return true;
}
