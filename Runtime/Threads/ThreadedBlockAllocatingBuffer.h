#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/SimpleLock.h"
#include "Runtime/Threads/ThreadedStreamBuffer.h"

/// A stream whose writer never waits: instead of a ring it fills one block after another, which come from the owner.
///
///     ThreadedBlockAllocatingBuffer commands(kMemGfxThread);
///     commands.Create(4096, &AllocateBlock, &FreeBlock);
///     commands.SetReadOnly(false);
///
/// It may be read while it is written, or afterwards.
class ThreadedBlockAllocatingBuffer final : public ThreadedStreamBuffer
{
public:
    using AllocateBlockFunction = void* (*)(uint32_t size);
    using FreeBlockFunction = void (*)(void* block, uint32_t size);

    explicit ThreadedBlockAllocatingBuffer(MemLabelId label);
    ~ThreadedBlockAllocatingBuffer() override { Reset(); }

    void Create(uint32_t minimumBlockSize, AllocateBlockFunction allocateBlock, FreeBlockFunction freeBlock);

    /// Frees all blocks and starts over. Neither side may be at work.
    void Reset();

    /// Writing to a read-only buffer, as it is at first, is an error.
    void SetReadOnly(bool readOnly);

private:
    struct Block
    {
        uint8_t* data;
        uint32_t size;
    };

    Range HandleReadOverflow(Range range) override;
    Range HandleWriteOverflow(Range range) override;
    static void MoveTo(View& view, const Block& block);

    SimpleLock m_BlocksLock;
    dynamic_array<Block> m_Blocks; // in writing order
    std::atomic<uint32_t> m_BlockCount{0};
    uint32_t m_NextBlock = 0; // to read
    uint32_t m_MinimumBlockSize = 0;
    bool m_IsReadOnly = true;
    AllocateBlockFunction m_AllocateBlock = nullptr;
    FreeBlockFunction m_FreeBlock = nullptr;
};
