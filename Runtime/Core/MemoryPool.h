#pragma once

#include "Runtime/Core/DynamicArray.h"

/// Hands out blocks of one size, quickly, and keeps their memory until it is destroyed:
///
///     MemoryPool pool(kMemManager, sizeof(Event), 4096, 16);
///     Event* event = new (pool.AllocateBlock()) Event;
///
/// One thread at a time.
class MemoryPool
{
public:
    /// Blocks follow one another from the start of a page, which alone is aligned.
    MemoryPool(MemLabelId label, uint32_t blockSize, uint32_t pageSize, uint32_t alignment);
    ~MemoryPool();
    MemoryPool(const MemoryPool&) = delete;
    MemoryPool& operator=(const MemoryPool&) = delete;

    /// Returns null, with an error in the log, when the size exceeds the blocks' or no memory is left.
    void* Allocate(size_t size);
    void* AllocateBlock() { return Allocate(m_BlockSize); }
    void Deallocate(void* block);

    uint32_t GetBlockSize() const { return m_BlockSize; }
    uint32_t GetBlocksPerPage() const { return m_PageSize / m_BlockSize; }
    size_t GetPageCount() const { return m_Pages.size(); }

private:
    struct FreeBlock
    {
        FreeBlock* next;
    };

    void AddPage();

    uint32_t m_BlockSize;
    uint32_t m_PageSize;
    uint32_t m_Alignment;
    FreeBlock* m_FreeList = nullptr;
    dynamic_array<void*> m_Pages;
};
