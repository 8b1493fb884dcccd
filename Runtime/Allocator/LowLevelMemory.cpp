/*
 * Wraps the C library's allocation functions and keeps one count of the requested bytes. The count
 * is relaxed because it orders no other memory.
 */
#include "Runtime/Allocator/LowLevelMemory.h"

#include "Runtime/Logging/LogEntry.h"
#include "Stavlex/Memory.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

static std::atomic<uint64_t> s_AllocatedBytes;

void* LowLevelAllocate(uint64_t size, uint64_t alignment)
{
    void* block = nullptr;
    // posix_memalign wants a power of two that is a multiple of the pointer size; the minimum of
    // 16 covers smaller requests.
    if (posix_memalign(&block, std::max<uint64_t>(alignment, 16), size) != 0)
        return nullptr;
    s_AllocatedBytes.fetch_add(size, std::memory_order_relaxed);
    return block;
}

void* LowLevelCallocate(uint64_t count, uint64_t elementSize)
{
    uint64_t size;
    if (__builtin_mul_overflow(count, elementSize, &size))
    {
        LogError("Overflow in memory allocator.");
        return nullptr;
    }
    void* block = LowLevelAllocate(size);
    if (block)
        memset(block, 0, size);
    return block;
}

void* LowLevelReallocate(void* pointer, uint64_t newSize, uint64_t oldSize)
{
    // A size of zero could free the block and return null, which would look like a failure.
    void* block = realloc(pointer, std::max<uint64_t>(newSize, 1));
    // The unsigned difference wraps when shrinking: from 100 to 40 it still lowers the count by
    // 60.
    if (block)
        s_AllocatedBytes.fetch_add(newSize - oldSize, std::memory_order_relaxed);
    return block;
}

void LowLevelFree(void* pointer, uint64_t size)
{
    if (!pointer)
        return;
    free(pointer);
    s_AllocatedBytes.fetch_sub(size, std::memory_order_relaxed);
}

uint64_t GetSystemPageSize()
{
    Stavlex_PageSizeInfo info;
    Stavlex_Memory_GetPageSizeInfo(&info);
    return info.defaultPageSize;
}

uint64_t GetLowLevelAllocatedBytes()
{
    return s_AllocatedBytes.load(std::memory_order_relaxed);
}
