/*
 * Serves requests by moving m_Current through the newest block and reserves another when the rest
 * is too short. What remains of the older block stays unused until the destructor releases them
 * all.
 */
#include "Runtime/Allocator/VirtualLinearRegion.h"

#include "Runtime/Allocator/LowLevelMemory.h"

VirtualLinearRegion::~VirtualLinearRegion()
{
    for (uint64_t i = 0; i < m_BlockCount; ++i)
        m_BlockAllocator.ReleaseMemoryBlock(m_Blocks[i].start, m_Blocks[i].size);
    LowLevelFree(m_Blocks, m_BlockCount * sizeof(MemoryBlock));
}

bool VirtualLinearRegion::AddBlock(uint64_t size)
{
    const uint64_t bytes = m_BlockCount * sizeof(MemoryBlock);
    // The table grows before the reservation, so a reserved block has an entry by which the
    // destructor finds it.
    void* blocks = LowLevelReallocate(m_Blocks, bytes + sizeof(MemoryBlock), bytes);
    if (!blocks)
        return false;
    m_Blocks = static_cast<MemoryBlock*>(blocks);
    // On failure both pointers are null, which leaves no room, so the next request tries to
    // reserve again.
    m_Current = m_End = static_cast<char*>(m_BlockAllocator.ReserveMemoryBlock(size, m_Identifier));
    m_Blocks[m_BlockCount++] = {m_Current, m_Current ? size : 0};
    if (m_Current)
        m_End += size;
    return m_Current != nullptr;
}

void* VirtualLinearRegion::Allocate(uint64_t size)
{
    size = m_BlockAllocator.RoundToPageSize(size);
    Mutex::AutoLock lock(m_Mutex);
    if (size > uint64_t(m_End - m_Current) && !AddBlock(VirtualBlockAllocator::RoundToRegionSize(size)))
        return nullptr;
    m_Current += size;
    return m_Current - size;
}
