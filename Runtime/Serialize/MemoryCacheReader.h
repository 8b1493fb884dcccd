/*
 * Serves reads straight from one stretch of memory, with a block size chosen so that the whole
 * stretch falls into block 0. Locking hands out the caller's own bytes, and unlocking does
 * nothing.
 */
#pragma once

#include "Runtime/Serialize/CacheReaderBase.h"

#include <algorithm>
#include <cstring>

/// Bytes in memory as a source: one block holds them all. The caller keeps them.
class MemoryCacheReader final : public CacheReaderBase
{
public:
    MemoryCacheReader(const void* data, uint64_t size, core::string_ref name = "MemoryStream")
        : m_Data(static_cast<uint8_t*>(const_cast<void*>(data))), m_Size(size), m_Name(name)
    {
    }

    bool DirectRead(void* destination, uint64_t position, uint64_t size) override
    {
        const uint64_t available = position < m_Size ? std::min(size, m_Size - position) : 0;
        // memcpy must not get a null pointer, even for no bytes, and an empty source may have one.
        if (available > 0)
            memcpy(destination, m_Data + position, available);
        memset(static_cast<uint8_t*>(destination) + available, 0, size - available);
        return available == size;
    }
    bool LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end) override
    {
        start = m_Data;
        end = m_Data + m_Size;
        return block == 0;
    }
    void UnlockCacheBlock(uint64_t) override {}
    // Rounds up to a multiple of 4 that is greater than the size: 5 gives 8, 8 gives 12, 0 gives
    // 4. So even the end position lies in block 0, and the block size is never 0.
    uint64_t GetCacheSize() const override { return (m_Size + 4) & ~uint64_t(3); }
    core::string GetPathName() const override { return m_Name; }
    uint64_t GetFileLength() const override { return m_Size; }
    uint8_t* GetAddressOfMemory() override { return m_Data; }

private:
    uint8_t* m_Data;
    uint64_t m_Size;
    core::string m_Name;
};
