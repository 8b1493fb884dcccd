/*
 * Takes memory at m_End and gives it back at m_First, so a block freed early waits for the older
 * ones. The size in each header leads Free to the next block.
 */
#include "Runtime/Allocator/RingAllocator.h"

#include "Runtime/Allocator/Allocate.h"

RingAllocator::RingAllocator(uint64_t capacity, MemLabelId label)
    : m_Memory(static_cast<char*>(AllocateWithLabel(capacity, alignof(Block), label, kMemoryFailureExpected)))
    , m_Capacity(m_Memory ? capacity : 0)
    , m_Label(label)
{
}

RingAllocator::~RingAllocator()
{
    FreeWithLabel(m_Memory, m_Label);
}

void* RingAllocator::Allocate(uint64_t size)
{
    size = CapacityFor(size);
    // The tail is skipped only if the block fits before m_First. With 64 bytes left and m_First at
    // 128, Allocate(100) needs 16 + 112 = 128 and goes to offset 0.
    if (!m_IsWrapped && size > m_Capacity - m_End && size <= m_First)
    {
        m_IsWrapped = true;
        m_WrappedAt = m_End;
        m_End = 0;
    }
    if (size > (m_IsWrapped ? m_First : m_Capacity) - m_End)
        return nullptr;

    Block* block = At(m_End);
    *block = {size, false};
    m_End += size;
    ++m_BlockCount;
    return block + 1;
}

void RingAllocator::Free(void* pointer)
{
    (static_cast<Block*>(pointer) - 1)->isFree = true;
    while (m_BlockCount > 0 && At(m_First)->isFree)
    {
        m_First += At(m_First)->size;
        --m_BlockCount;
        if (m_IsWrapped && m_First == m_WrappedAt)
        {
            m_IsWrapped = false;
            m_First = 0;
        }
    }
    if (m_BlockCount == 0)
        m_First = m_End = 0;
}
