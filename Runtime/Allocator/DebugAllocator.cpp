/*
 * Gives each block pages of its own and places it close to the last page, whose state depends on
 * the mode, so that an overrun soon reaches that page. A header records size, offset and page
 * count for the release, and an index under m_Mutex knows the blocks in use. The page calls for a
 * normal allocation or free run outside the lock.
 */
#include "Runtime/Allocator/DebugAllocator.h"

#include "Runtime/Allocator/LowLevelMemory.h"
#include "Stavlex/Memory.h"

DebugAllocator::DebugAllocator(const char* name, ProtectionMode mode)
    : AllocatorBase(name), m_PageSize(GetSystemPageSize()), m_Mode(mode)
{
}

void* DebugAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    // Room for the header, the block, the gap that the alignment leaves, and the last page.
    const uint64_t pageCount = (size + alignment + sizeof(Header) - 1 + 3 * m_PageSize - 1) / m_PageSize;
    // The header keeps the offset and the page count in 32 bits.
    if (alignment > UINT32_MAX || pageCount > UINT32_MAX)
        return nullptr;
    Stavlex_ErrorState error = {};
    const Stavlex_PageAllocation pages =
        Stavlex_Memory_AllocatePages(m_PageSize, pageCount, 1, kStavlex_PageState_ReadWrite, &error);
    if (!pages.address)
        return nullptr;

    char* const start = static_cast<char*>(pages.address);
    char* const end = start + (pageCount - 1) * m_PageSize;
    if (m_Mode != kUnprotected)
        Stavlex_Memory_SetPageState(
            end, m_PageSize, 1, m_Mode == kReadOnly ? kStavlex_PageState_Read : kStavlex_PageState_Discarded, &error);
    // With pages of 4096 bytes, 100 bytes aligned to 16 get three pages: `end` is at 8192, the
    // block would start at 8092, and rounding down puts it at 8080.
    void* block = reinterpret_cast<void*>(reinterpret_cast<uint64_t>(end - size) & ~(alignment - 1));
    GetHeader(block) = {size, uint32_t(static_cast<char*>(block) - start), uint32_t(pageCount)};

    Mutex::AutoLock lock(m_Mutex);
    if (!m_Index.Add(block))
    {
        Stavlex_Memory_ReleasePages(pages, &error);
        return nullptr;
    }
    AddAllocatedBytes(size);
    Add(m_ReservedBytes, pageCount * m_PageSize);
    return block;
}

void DebugAllocator::Deallocate(void* pointer)
{
    // A copy, since the header disappears with the pages.
    const Header header = GetHeader(pointer);
    const uint64_t mappingSize = header.pageCount * m_PageSize;
    {
        Mutex::AutoLock lock(m_Mutex);
        // Must precede the release: once the pages are gone, another thread may get the same
        // address, and this would remove its entry.
        m_Index.Remove(pointer);
        SubtractAllocatedBytes(header.size);
        Add(m_ReservedBytes, -mappingSize);
    }
    Stavlex_ErrorState error = {};
    Stavlex_Memory_ReleasePages({static_cast<char*>(pointer) - header.offset, m_PageSize, header.pageCount}, &error);
}

void* DebugAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    // Moves even when the block shrinks, so that the new one lies close to its last page again.
    return pointer ? MoveBlock(pointer, GetPtrSize(pointer), newSize, alignment) : Allocate(newSize, alignment);
}

bool DebugAllocator::Contains(const void* pointer) const
{
    // Asks the index, since a foreign pointer has no header to read.
    Mutex::AutoLock lock(m_Mutex);
    return m_Index.Contains(pointer);
}
