/*
 * Asks for size + alignment bytes and puts the block alignment bytes in, with a Header in the
 * space before it. For 100 bytes at 64 that makes 164 bytes, the block at 64 and its header at 48.
 * m_Index holds the address of each live block and decides whether a pointer is the allocator's
 * own.
 */
#include "Runtime/Allocator/SystemAllocator.h"

#include "Runtime/Allocator/LowLevelMemory.h"
#include "Runtime/Logging/LogEntry.h"

void* SystemAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    char* memory = static_cast<char*>(LowLevelAllocate(size + alignment, alignment));
    if (!memory)
        return nullptr;
    void* block = memory + alignment;
    GetHeader(block) = {size, alignment};

    Mutex::AutoLock lock(m_Mutex);
    // A block that is not in the index could not be freed here, so its memory goes back at once.
    if (!m_Index.Add(block))
    {
        LowLevelFree(memory, size + alignment);
        return nullptr;
    }
    AddAllocatedBytes(size);
    Add(m_ReservedBytes, size + alignment);
    return block;
}

void SystemAllocator::Deallocate(void* pointer)
{
    if (!pointer)
        return;
    {
        Mutex::AutoLock lock(m_Mutex);
        // A foreign pointer has no Header before it, so the index is asked first.
        if (m_Index.Contains(pointer))
        {
            const Header header = GetHeader(pointer);
            m_Index.Remove(pointer);
            SubtractAllocatedBytes(header.size);
            Add(m_ReservedBytes, -(header.size + header.alignment));
            LowLevelFree(static_cast<char*>(pointer) - header.alignment, header.size + header.alignment);
            return;
        }
    }
    LogError("Unregistering memory that was not allocated using this allocator.");
}

void* SystemAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    if (!pointer)
        return Allocate(newSize, alignment);
    if (!Contains(pointer))
    {
        LogError("Unregistering memory that was not allocated using this allocator.");
        return nullptr;
    }
    return MoveBlock(pointer, GetPtrSize(pointer), newSize, alignment);
}

bool SystemAllocator::Contains(const void* pointer) const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Index.Contains(pointer);
}
