/*
 * Serves reads from a list of equally sized blocks, of which the last may be partly filled. Direct
 * reads go through the shared block helper, which gets at the bytes by way of LockCacheBlock.
 * Nothing is copied or held for a lock, so unlocking has no work to do.
 */
#pragma once

#include "Runtime/Serialize/CacheReaderBase.h"

#include <algorithm>
#include <cstring>

/// Bytes in memory as a source, in blocks that may lie anywhere. The caller keeps them, and the list of them.
class MemoryBlockCacheReader final : public CacheReaderBase
{
public:
    MemoryBlockCacheReader(uint8_t* const* blocks, uint64_t length, uint64_t blockSize)
        : m_Blocks(blocks), m_Length(length), m_BlockSize(blockSize)
    {
    }

    bool DirectRead(void* destination, uint64_t position, uint64_t size) override
    {
        // The position is tested first, as the unsigned subtraction would wrap behind the end.
        const uint64_t available = position < m_Length ? std::min(size, m_Length - position) : 0;
        ReadFromCacheBlocks(*this, destination, position, available);
        // What the source can't supply becomes zero, so the destination is defined even when the
        // read fails.
        memset(static_cast<uint8_t*>(destination) + available, 0, size - available);
        return available == size;
    }
    bool LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end) override
    {
        const uint64_t position = block * m_BlockSize;
        const bool isThere = position < m_Length;
        start = isThere ? m_Blocks[block] : nullptr;
        // With 10 bytes in blocks of 4, block 2 ends after 2 bytes, and block 3 isn't there.
        end = isThere ? start + std::min(m_BlockSize, m_Length - position) : nullptr;
        return isThere;
    }
    void UnlockCacheBlock(uint64_t) override {}
    uint64_t GetCacheSize() const override { return m_BlockSize; }
    core::string GetPathName() const override { return "none"; }
    uint64_t GetFileLength() const override { return m_Length; }
    uint8_t* GetAddressOfMemory() override { return m_Blocks[0]; } ///< of the first block alone

private:
    uint8_t* const* m_Blocks;
    uint64_t m_Length;
    uint64_t m_BlockSize;
};
