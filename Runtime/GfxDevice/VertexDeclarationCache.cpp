/*
 * Keeps the few latest layouts in order of use, so a linear search finds repeated ones at once;
 * only a miss asks the device.
 */
#include "Runtime/GfxDevice/VertexDeclarationCache.h"

#include "Runtime/GfxDevice/GfxDevice.h"

#include <algorithm>

VertexDeclaration* VertexDeclarationCache::Find(GfxDevice& device, const VertexChannelLayout& layout)
{
    uint32_t place = 0;
    while (place < m_Count && !(m_Entries[place].layout == layout))
        ++place;
    if (place == m_Count)
    {
        VertexDeclaration* declaration = device.GetVertexDeclarationForLayout(layout);
        m_Count = std::min(m_Count + 1, kSize);
        place = m_Count - 1; // replaces the one that nobody has asked for the longest
        m_Entries[place] = {layout, declaration};
    }
    // Brings the entry to the front and moves those before it back by one: A B C D with place 2
    // becomes C A B D.
    std::rotate(m_Entries, m_Entries + place, m_Entries + place + 1);
    return m_Entries[0].declaration;
}
