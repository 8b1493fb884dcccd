/*
 * Cuts pages into blocks of one size and links the free ones into a list that lives in the blocks
 * themselves. Allocate takes the head of the list and Deallocate puts a block back there, so the
 * block freed last is reused first. When the list is empty, AddPage feeds it by deallocating each
 * block of a new page.
 */
#include "Runtime/Core/MemoryPool.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
constexpr uint32_t kPageGranularity = 4096;
}

// A block has room for at least the link. Pages round up to a multiple of 4096: 5000 becomes 8192.
MemoryPool::MemoryPool(MemLabelId label, uint32_t blockSize, uint32_t pageSize, uint32_t alignment)
    : m_BlockSize(std::max<uint32_t>(blockSize, sizeof(FreeBlock)))
    , m_PageSize((std::max(pageSize, m_BlockSize) + kPageGranularity - 1) & ~(kPageGranularity - 1))
    , m_Alignment(alignment)
    , m_Pages(label)
{
}

MemoryPool::~MemoryPool()
{
    for (void* page : m_Pages)
        FreeWithLabel(page, m_Pages.get_label());
}

void* MemoryPool::Allocate(size_t size)
{
    if (size > m_BlockSize)
    {
        LogError("requested larger amount than block size! requested: %d, blocksize: %d", static_cast<int>(size),
                 static_cast<int>(m_BlockSize));
        return nullptr;
    }
    if (!m_FreeList)
        AddPage();
    // Still null when AddPage got no memory.
    FreeBlock* block = m_FreeList;
    if (block)
        m_FreeList = block->next;
    return block;
}

void MemoryPool::Deallocate(void* block)
{
    if (block)
        m_FreeList = new (block) FreeBlock{m_FreeList};
}

void MemoryPool::AddPage()
{
    char* page = static_cast<char*>(AllocateWithLabel(m_PageSize, m_Alignment, m_Pages.get_label()));
    if (!page)
    {
        LogError("out of memory!");
        return;
    }
    m_Pages.push_back(page);
    // From the last block to the first, so that they are handed out in the order of their addresses.
    for (uint32_t i = GetBlocksPerPage(); i-- > 0;)
        Deallocate(page + size_t(i) * m_BlockSize);
}
