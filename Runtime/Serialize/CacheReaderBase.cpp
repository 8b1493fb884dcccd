/*
 * Holds the block-by-block copy that works with any source, and the defaults for sources and sinks
 * that are not one piece of memory: these log an error and return null.
 */
#include "Runtime/Serialize/CacheReaderBase.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

uint8_t* CacheReaderBase::GetAddressOfMemory()
{
    LogError("GetAddressOfMemory called on CacheReaderBase which does not support it");
    return nullptr;
}

void ReadFromCacheBlocks(CacheReaderBase& source, void* destination, uint64_t position, uint64_t size)
{
    const uint64_t blockSize = source.GetCacheSize(), length = source.GetFileLength();
    uint8_t* output = static_cast<uint8_t*>(destination);
    // Cuts the request at the end of the source: 10 bytes at position 95 of 100 become 5. Testing
    // the position first keeps the subtraction from wrapping.
    for (uint64_t left = position < length ? std::min(size, length - position) : 0; left > 0;)
    {
        const uint64_t block = position / blockSize;
        uint8_t *start, *end;
        source.LockCacheBlock(block, start, end);
        const uint64_t offset = position % blockSize;
        // With blocks of 16, 10 bytes at position 30 are 2 from block 1, then 8 from block 2.
        const uint64_t count = std::min(left, blockSize - offset);
        memcpy(output, start + offset, count);
        source.UnlockCacheBlock(block);
        output += count;
        position += count;
        left -= count;
    }
}

uint8_t* CacheWriterBase::GetAddressOfMemory()
{
    LogError("GetAddressOfMemory called on CacheWriterBase which does not support it");
    return nullptr;
}
