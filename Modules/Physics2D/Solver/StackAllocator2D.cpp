#include "Modules/Physics2D/Solver/StackAllocator2D.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

void* StackAllocator2D::Allocate(size_t size)
{
    size = RoundUp(size, 16);
    Entry& entry = m_Entries[m_EntryCount++];
    entry.size = size;
    entry.isFromHeap = size > kSize - m_Index;
    if (entry.isFromHeap)
    {
        entry.memory = AllocateWithLabel(size, 16, kMemTempAlloc);
    }
    else
    {
        entry.memory = m_Data + m_Index;
        m_Index += size;
    }
    m_Allocation += size;
    m_MaximumAllocation = std::max(m_MaximumAllocation, m_Allocation);
    return entry.memory;
}

void StackAllocator2D::Free()
{
    const Entry& entry = m_Entries[--m_EntryCount];
    if (entry.isFromHeap)
        FreeWithLabel(entry.memory, kMemTempAlloc);
    else
        m_Index -= entry.size;
    m_Allocation -= entry.size;
}
