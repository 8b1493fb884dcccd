#include "Modules/Animation/Data/RuntimeAllocator.h"

#include "Runtime/Allocator/Allocate.h"

void* HeapRuntimeAllocator::Allocate(size_t size, size_t alignment)
{
    return AllocateWithLabel(size, alignment, m_Label);
}

void HeapRuntimeAllocator::Deallocate(void* block)
{
    FreeWithLabel(block, m_Label);
}

void* BlockLinearAllocator::Allocate(size_t size, size_t alignment)
{
    const uintptr_t place = (m_Cursor + alignment - 1) & ~(alignment - 1);
    if (place > m_End || size > m_End - place)
        return nullptr;
    m_Cursor = place + size;
    return reinterpret_cast<void*>(place);
}
