/*
 * Links the free indices through the entries themselves, so neither call has to search.
 */
#include "Runtime/Core/GenerationalIndexList.h"

uint32_t GenerationalIndexList::Allocate()
{
    if (m_FreeHead == m_Entries.size())
        m_Entries.push_back((m_FreeHead + 1) & kIndexMask);
    const uint32_t index = m_FreeHead;
    uint32_t& entry = m_Entries[index];
    m_FreeHead = entry & kIndexMask;
    // The generation wraps from 255 to 0 without touching the index bits.
    entry = ((entry & ~kIndexMask) + (1u << 24)) | index;
    return index;
}

void GenerationalIndexList::Free(uint32_t index)
{
    m_Entries[index] = (m_Entries[index] & ~kIndexMask) | m_FreeHead;
    m_FreeHead = index;
}
