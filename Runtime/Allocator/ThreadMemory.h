#pragma once

#include "Runtime/Allocator/TLSAllocator.h"
#include "Runtime/Allocator/ThreadCache.h"

// Memory that the calling thread has ready. This quick way is tried before the MemoryManager is asked.

/// Returns null when the thread has no such block.
inline void* AllocateFromThread(uint64_t size, uint64_t alignment, MemLabelId label)
{
    if (alignment > 16)
        return nullptr;
    if (!label.IsTemporary())
    {
        ThreadCache* cache = ThreadCache::Get(label);
        return cache ? cache->Take(size) : nullptr;
    }
    StackAllocator* stack = label == kMemTempAlloc ? TLSAllocator::GetThreadAllocator() : nullptr;
    return stack ? stack->AllocateFromCommitted(size + (size == 0), 16) : nullptr;
}

/// Returns false for a block that this thread must not keep.
inline bool FreeToThread(void* pointer, MemLabelId label)
{
    if (!label.IsTemporary())
    {
        ThreadCache* cache = ThreadCache::Get(label);
        return cache && cache->Put(pointer);
    }
    StackAllocator* stack = label == kMemTempAlloc ? TLSAllocator::GetThreadAllocator() : nullptr;
    return stack && stack->TryDeallocateNewest(pointer);
}
