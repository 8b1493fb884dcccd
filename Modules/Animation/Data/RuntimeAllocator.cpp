/*
 * Serves records from the engine's heap, or by advancing a cursor through a borrowed block.
 */
#include "Modules/Animation/Data/RuntimeAllocator.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Rounding.h"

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
    const uintptr_t place = AlignUp(m_Cursor, alignment);
    // `place + size` could overflow, a difference cannot. A refusal leaves the cursor unmoved, so
    // smaller requests may still fit.
    if (place > m_End || size > m_End - place)
        return nullptr;
    m_Cursor = place + size;
    return reinterpret_cast<void*>(place);
}
