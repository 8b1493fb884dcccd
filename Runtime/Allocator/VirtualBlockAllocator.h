#pragma once

#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/ReadWriteLock.h"

/// Gives address space to the allocators, in blocks of whole regions of 256 KiB. For each region it records who
/// reserved it: the page registry, which finds the owner of any address in two loads.
///
///     char* block = static_cast<char*>(blocks.ReserveMemoryBlock(size, identifier));
///     blocks.CommitMemory(block, used);
///     ...
///     blocks.DecommitMemory(block, used);
///     blocks.ReleaseMemoryBlock(block, size);
///
/// Any thread may call it.
class VirtualBlockAllocator
{
public:
    static constexpr uint64_t kRegionSize = 262144;

    // A registry word: the identifier of the owning allocator (0: not reserved), a value that this allocator keeps
    // there for its own use, and the position of the region in its block. The last position stands for all that follow.
    static constexpr uint32_t kIdentifierBits = 11;
    static constexpr uint32_t kIdentifierMask = (1 << kIdentifierBits) - 1;
    static constexpr uint32_t kOwnerMask = (1 << 24) - 1;
    static constexpr uint32_t kLastPosition = 255;

    VirtualBlockAllocator();
    VirtualBlockAllocator(const VirtualBlockAllocator&) = delete;
    VirtualBlockAllocator& operator=(const VirtualBlockAllocator&) = delete;
    ~VirtualBlockAllocator();

    static constexpr uint64_t RoundToRegionSize(uint64_t size) { return AlignUp(size, kRegionSize); }
    uint64_t RoundToPageSize(uint64_t size) const { return AlignUp(size, m_PageSize); }

    /// The block begins with a region; null when there is none, or for an owner without an identifier. `size` is a
    /// multiple of the region size. The memory must be committed before use.
    void* ReserveMemoryBlock(uint64_t size, uint32_t owner);
    void ReleaseMemoryBlock(void* block, uint64_t size);

    /// Returns how many bytes became usable: whole pages, or 0.
    uint64_t CommitMemory(void* memory, uint64_t size);
    uint64_t DecommitMemory(void* memory, uint64_t size);

    /// The start of the reserved block that holds the address, or null.
    void* GetMemoryBlockFromPointer(const void* pointer) const;

    /// Returns 0 for an address that nobody ever reserved.
    uint32_t GetRegistryWord(const void* pointer) const
    {
        const std::atomic<uint32_t>* word = FindWord(reinterpret_cast<uint64_t>(pointer));
        return word ? word->load(std::memory_order_relaxed) : 0;
    }
    uint32_t GetIdentifier(const void* pointer) const { return GetRegistryWord(pointer) & kIdentifierMask; }

    /// While this is held for writing, no block comes or goes.
    ReadWriteLock& GetLock() { return m_Lock; }

private:
    static constexpr int kRegionBits = 18;
    static constexpr int kChunkBits = 15;
    static constexpr int kAddressBits = 48;
    using Chunk = std::atomic<uint32_t>[1 << kChunkBits];

    std::atomic<uint32_t>* FindWord(uint64_t address) const
    {
        if (address >> kAddressBits)
            return nullptr;
        Chunk* chunk = m_Chunks[address >> (kRegionBits + kChunkBits)].load(std::memory_order_acquire);
        return chunk ? &(*chunk)[(address >> kRegionBits) % (1 << kChunkBits)] : nullptr;
    }
    bool EnsureChunks(uint64_t address, uint64_t size);
    bool SetState(void* memory, uint64_t size, uint32_t pageState);

    const uint64_t m_PageSize;
    ReadWriteLock m_Lock;
    std::atomic<Chunk*> m_Chunks[1 << (kAddressBits - kRegionBits - kChunkBits)] = {};
};
