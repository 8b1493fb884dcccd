/*
 * Hands out handles, each a record with the version it had at that time. Records come in blocks of
 * 128 that live as long as the allocator, so an old handle can still be compared. Release raises
 * the version, and copies made before no longer match.
 */
#include "Modules/DSPGraph/DSPHandle.h"

#include "Runtime/Allocator/Allocate.h"

struct DSPHandleAllocator::Block : AtomicNode
{
    DSPHandleRecord records[128];
};

DSPHandleAllocator::DSPHandleAllocator(MemLabelId label) : m_Label(label)
{
    m_FreeRecords.Push(&AllocateBlock()->records[0]);
}

DSPHandleAllocator::~DSPHandleAllocator()
{
    while (AtomicNode* block = m_Blocks.Pop())
        DeleteWithLabel(static_cast<Block*>(block), m_Label);
}

/// The first record is the caller's.
DSPHandleAllocator::Block* DSPHandleAllocator::AllocateBlock()
{
    Block* block = NewWithLabel<Block>(m_Label);
    m_Blocks.Push(block);
    for (DSPHandleRecord& record : block->records)
        if (&record != block->records)
            m_FreeRecords.Push(&record);
    return block;
}

DSPHandle DSPHandleAllocator::Allocate(uint32_t index)
{
    auto* record = static_cast<DSPHandleRecord*>(m_FreeRecords.Pop());
    // The new block's first record is not in the free list, so no other thread can take it.
    if (!record)
        record = &AllocateBlock()->records[0];
    record->index.store(index, std::memory_order_relaxed);
    return {record, record->version.load(std::memory_order_relaxed)};
}

void DSPHandleAllocator::Release(const DSPHandle& handle)
{
    handle.record->index.store(DSPHandleRecord::kNoIndex, std::memory_order_relaxed);
    handle.record->version.fetch_add(1, std::memory_order_relaxed);
    // Last, since another thread may take the record from here on.
    m_FreeRecords.Push(handle.record);
}
