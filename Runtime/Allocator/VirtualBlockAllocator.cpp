/*
 * Reserves, commits and releases address space through the Stavlex memory calls and keeps the page
 * registry in step with it. A reservation first makes sure that the registry chunks exist, then
 * writes one word for each region; a release clears these words and only then gives the pages
 * back. The pointer lookup follows the positions in the words back to the start of the block.
 * Methods that change pages hold m_Lock for reading, so they run side by side and wait only for a
 * writer.
 */
#include "Runtime/Allocator/VirtualBlockAllocator.h"

#include "Runtime/Allocator/LowLevelMemory.h"
#include "Stavlex/Memory.h"

#include <algorithm>

VirtualBlockAllocator::VirtualBlockAllocator() : m_PageSize(GetSystemPageSize()) {}

VirtualBlockAllocator::~VirtualBlockAllocator()
{
    for (const std::atomic<Chunk*>& chunk : m_Chunks)
        LowLevelFree(chunk.load(), sizeof(Chunk));
}

/// Makes the part of the registry that tells of these addresses.
bool VirtualBlockAllocator::EnsureChunks(uint64_t address, uint64_t size)
{
    // A chunk has words for 2^15 regions of 2^18 bytes, which is 8 GiB, so a block that crosses
    // such a border needs two chunks or more.
    constexpr int kShift = kRegionBits + kChunkBits;
    for (uint64_t i = address >> kShift; i <= (address + size - 1) >> kShift; ++i)
    {
        if (m_Chunks[i].load(std::memory_order_acquire))
            continue;
        void* memory = LowLevelCallocate(1, sizeof(Chunk));
        if (!memory)
            return false;
        Chunk* none = nullptr;
        // Several threads may get here for the same chunk, as they share the read lock. One
        // exchange wins; the others free their own memory and use the winner's chunk.
        if (!m_Chunks[i].compare_exchange_strong(none, static_cast<Chunk*>(memory)))
            LowLevelFree(memory, sizeof(Chunk));
    }
    return true;
}

void* VirtualBlockAllocator::ReserveMemoryBlock(uint64_t size, uint32_t owner)
{
    if ((owner & kIdentifierMask) == 0)
        return nullptr;
    ReadWriteLock::AutoReadLock lock(m_Lock);
    Stavlex_ErrorState error = {};
    const Stavlex_PageAllocation pages = Stavlex_Memory_AllocatePages(
        m_PageSize, size / m_PageSize, kRegionSize / m_PageSize, kStavlex_PageState_Discarded, &error);
    const uint64_t address = reinterpret_cast<uint64_t>(pages.address);
    if (!pages.address)
        return nullptr;
    // The chunks must exist before the loop below, which uses the result of FindWord without a
    // null check.
    if ((address + size) >> kAddressBits || !EnsureChunks(address, size))
    {
        Stavlex_Memory_ReleasePages(pages, &error);
        return nullptr;
    }
    // The position goes above the 24 owner bits: region 3 of owner 5 gets 0x03000005. From region
    // 255 on, the position stays 255.
    for (uint64_t i = 0; i < size / kRegionSize; ++i)
        FindWord(address + i * kRegionSize)
            ->store((owner & kOwnerMask) | uint32_t(std::min<uint64_t>(i, kLastPosition)) << 24,
                    std::memory_order_relaxed);
    return pages.address;
}

void VirtualBlockAllocator::ReleaseMemoryBlock(void* block, uint64_t size)
{
    ReadWriteLock::AutoReadLock lock(m_Lock);
    // Cleared while the block is still reserved. Once the pages are released, another thread may
    // get the same addresses, and its new words would be wiped.
    for (uint64_t i = 0; i < size / kRegionSize; ++i)
        FindWord(reinterpret_cast<uint64_t>(block) + i * kRegionSize)->store(0, std::memory_order_relaxed);
    Stavlex_ErrorState error = {};
    Stavlex_Memory_ReleasePages({block, m_PageSize, size / m_PageSize}, &error);
}

bool VirtualBlockAllocator::SetState(void* memory, uint64_t size, uint32_t pageState)
{
    ReadWriteLock::AutoReadLock lock(m_Lock);
    Stavlex_ErrorState error = {};
    Stavlex_Memory_SetPageState(memory, m_PageSize, size / m_PageSize, pageState, &error);
    return !error;
}

uint64_t VirtualBlockAllocator::CommitMemory(void* memory, uint64_t size)
{
    size = RoundToPageSize(size);
    return SetState(memory, size, kStavlex_PageState_ReadWrite) ? size : 0;
}

uint64_t VirtualBlockAllocator::DecommitMemory(void* memory, uint64_t size)
{
    size = RoundToPageSize(size);
    SetState(memory, size, kStavlex_PageState_Discarded);
    return size;
}

void* VirtualBlockAllocator::GetMemoryBlockFromPointer(const void* pointer) const
{
    uint64_t address = reinterpret_cast<uint64_t>(pointer) & ~(kRegionSize - 1);
    for (;;)
    {
        const uint32_t word = GetRegistryWord(reinterpret_cast<void*>(address));
        if ((word & kIdentifierMask) == 0)
            return nullptr;
        const uint32_t position = word >> 24;
        // A position of 255 may fall short of the start, so the walk goes on from there: region
        // 600 leads to 345, then to 90, whose own position leads to 0.
        address -= position * kRegionSize;
        if (position < kLastPosition)
            return reinterpret_cast<void*>(address);
    }
}
