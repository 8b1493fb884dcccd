#pragma once

#include "Runtime/Allocator/VirtualBlockAllocator.h"
#include "Runtime/Threads/Mutex.h"

/// Hands out stretches of reserved address space, one behind the other, for an allocator that never gives any back. Any
/// thread may call it.
class VirtualLinearRegion
{
public:
    VirtualLinearRegion(VirtualBlockAllocator& blockAllocator, uint32_t identifier)
        : m_BlockAllocator(blockAllocator), m_Identifier(identifier)
    {
    }
    VirtualLinearRegion(const VirtualLinearRegion&) = delete;
    VirtualLinearRegion& operator=(const VirtualLinearRegion&) = delete;
    ~VirtualLinearRegion();

    /// Gives whole pages, which are not committed yet. Returns null when there is no address space.
    void* Allocate(uint64_t size);

    VirtualBlockAllocator& GetBlockAllocator() const { return m_BlockAllocator; }

private:
    struct MemoryBlock
    {
        char* start;
        uint64_t size;
    };

    bool AddBlock(uint64_t size);

    VirtualBlockAllocator& m_BlockAllocator;
    uint32_t m_Identifier;
    Mutex m_Mutex;
    MemoryBlock* m_Blocks = nullptr; // low-level memory; the last one is the current one
    uint64_t m_BlockCount = 0;
    char* m_Current = nullptr;
    char* m_End = nullptr;
};
