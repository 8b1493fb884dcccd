#include "Runtime/Core/DynamicArray.h"

#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cstring>

namespace
{
/// Counts come out of files: one that overflows must not end in a small buffer.
size_t BytesOf(size_t count, size_t elementSize)
{
    size_t bytes;
    if (__builtin_mul_overflow(count, elementSize, &bytes))
        throw std::bad_alloc();
    return bytes;
}
} // namespace

void DynamicArrayBase::DynamicArrayReserve(size_t count, bool exact, size_t elementSize, size_t alignment)
{
    const size_t capacity = m_CapacityWord / 2;
    DynamicArrayReallocate(exact ? count : std::max(count, 2 * capacity), elementSize, alignment);
}

void DynamicArrayBase::DynamicArrayGrow(size_t elementSize, size_t alignment)
{
    const size_t capacity = m_CapacityWord / 2;
    DynamicArrayReallocate(capacity ? 2 * capacity : 1, elementSize, alignment);
}

void DynamicArrayBase::DynamicArrayReallocate(size_t capacity, size_t elementSize, size_t alignment)
{
    if (OwnsMemory())
    {
        void* buffer = ReallocateWithLabel(m_Data, BytesOf(capacity, elementSize), alignment, m_Label);
        if (!buffer && capacity != 0)
            throw std::bad_alloc();
        m_Data = buffer;
    }
    else
    {
        void* buffer = AllocateElements(capacity, elementSize, alignment, m_Label);
        if (m_Size != 0)
            memcpy(buffer, m_Data, m_Size * elementSize);
        m_Data = buffer;
    }
    m_CapacityWord = capacity * 2;
}

void* DynamicArrayBase::AllocateElements(size_t count, size_t elementSize, size_t alignment, MemLabelId label)
{
    if (count == 0)
        return nullptr;
    void* buffer = AllocateWithLabel(BytesOf(count, elementSize), alignment, label);
    if (!buffer)
        throw std::bad_alloc();
    return buffer;
}

void DynamicArrayBase::FreeBuffer()
{
    if (m_Data && OwnsMemory())
        FreeWithLabel(m_Data, m_Label);
}

bool DynamicArrayBase::BufferSuits(MemLabelId label) const
{
    return m_Label == label || MemLabelsShareAllocator(m_Data, m_Label, label);
}
