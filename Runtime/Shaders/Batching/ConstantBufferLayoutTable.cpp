/*
 * Divides a buffer into slots of two bytes and notes in each which property covers it, so a
 * different layout shows as a mismatch. Init must come first: without a size, AddProperty refuses
 * everything.
 */
#include "Runtime/Shaders/Batching/ConstantBufferLayoutTable.h"

#include <algorithm>

void ConstantBufferLayoutTable::Reset()
{
    m_Size = -1;
    m_Slots.clear_dealloc();
}

bool ConstantBufferLayoutTable::Init(int32_t size)
{
    if (size < 1)
        return false;
    if (m_Size == -1)
    {
        m_Size = size;
        m_Slots.resize(size_t(size / kSlotSize), Property());
    }
    return size == m_Size;
}

bool ConstantBufferLayoutTable::AddProperty(const Property& property)
{
    if (property.offset < 0 || property.size < 0 || property.offset > m_Size ||
        property.size > m_Size - property.offset)
        return false;
    // Offset 16 with 12 bytes covers slots 8 to 13. Free slots are claimed, and telling the same
    // property again passes.
    Property* const first = m_Slots.data() + property.offset / kSlotSize;
    return std::all_of(first, first + property.size / kSlotSize,
                       [&](Property& slot)
                       {
                           if (slot.name == FastPropertyName())
                               slot = property;
                           return slot == property;
                       });
}
