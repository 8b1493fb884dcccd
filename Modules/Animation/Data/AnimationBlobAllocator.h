#pragma once

#include "Modules/Animation/Data/RuntimeAllocator.h"

#include <algorithm>

/// Holds the records of one asset in a few large blocks, and frees all of them at once. Null when there is no more
/// memory.
class AnimationBlobAllocator final : public RuntimeAllocator
{
public:
    /// Blocks hold at least `blockSize` bytes.
    AnimationBlobAllocator(size_t blockSize, MemLabelId label) : m_BlockSize(blockSize), m_Label(label) {}
    AnimationBlobAllocator(const AnimationBlobAllocator&) = delete;
    ~AnimationBlobAllocator() { Reset(); }

    void* Allocate(size_t size, size_t alignment) override;
    void Deallocate(void*) override {}

    void Reset();
    /// Makes room for everything that follows in one block, up to this size.
    void Reserve(size_t size);

private:
    struct Block;

    bool AddBlock(size_t size);

    Block* m_Blocks = nullptr; // the one being filled first
    uintptr_t m_Cursor = 0;
    uintptr_t m_End = 0;
    size_t m_BlockSize;
    MemLabelId m_Label;
};

/// Reserves memory for a tree that is read next, and whose size is stored beside it. A size that the stored data could
/// never fill is ignored.
template <class TransferFunction>
void ReserveForStoredTree(AnimationBlobAllocator& allocator, uint64_t size, TransferFunction& transfer)
{
    uint64_t limit = 1 << 20;
    if constexpr (TransferFunction::kIsReading)
    {
        const uint64_t position = transfer.GetReader().GetPosition(), end = transfer.GetReader().GetWindowEnd();
        limit = std::max(limit, position < end ? 8 * (end - position) : 0);
    }
    allocator.Reserve(std::min(size, limit));
}
