#pragma once

#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Allocator/FreeBlock.h"
#include "Runtime/Allocator/Tlsf.h"
#include "Runtime/Allocator/VirtualBlockAllocator.h"
#include "Runtime/Threads/Mutex.h"

/// The general-purpose heap. It carves blocks out of pools of a fixed size, which come and go as they are needed; what
/// is too big for a pool gets address space of its own.
///
///     TlsfHeapAllocator heap(16 * 1024 * 1024, TlsfHeapAllocator::kAnyThread, blockAllocator, "ALLOC_FALLBACK");
class TlsfHeapAllocator final : public AllocatorBase
{
public:
    enum Threads : bool
    {
        kOneThread, ///< no lock is taken
        kAnyThread,
    };

    static constexpr uint64_t kSmallestPool = 131072;
    static constexpr uint64_t kLargestPool = 268435456;

    /// The pool size becomes a power of two within the limits.
    TlsfHeapAllocator(uint64_t poolSize, Threads threads, VirtualBlockAllocator& blockAllocator, const char* name);
    /// Leaves pools and large blocks with live allocations where they are.
    ~TlsfHeapAllocator() override;

    /// Names the allocator that this heap works for, so that the page registry can say so. Call it before first use.
    void SetOwner(const AllocatorBase& owner);
    /// The word under which the registry lists the heap's pools.
    uint32_t GetRegistryWord() const { return m_RegistryWord; }

    void* Allocate(uint64_t size, uint64_t alignment) override;
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    /// Warns of a block that is free already.
    void Deallocate(void* pointer) override;
    bool Contains(const void* pointer) const override
    {
        return (m_BlockAllocator.GetRegistryWord(pointer) & kHeapMask) == GetIdentifier() << kHeapShift;
    }
    uint64_t GetPtrSize(const void* pointer) const override;

    /// Takes up to `count` blocks, aligned to 16, for the price of one lock.
    FreeBlock* AllocateChain(uint64_t size, uint32_t count);
    void DeallocateChain(FreeBlock* first);

    /// Tells that so many bytes more will soon be asked for. The machine hands them out now, as far as they fit into
    /// the newest pool and the next one. Any thread may call it, also for a heap of one thread.
    void Prepare(uint64_t bytes);

    void PrintStatistics(int indent) override;

private:
    static constexpr uint32_t kHeapShift = VirtualBlockAllocator::kIdentifierBits;
    static constexpr uint32_t kHeapMask = VirtualBlockAllocator::kIdentifierMask << kHeapShift;
    static constexpr uint32_t kIsLarge = 1 << 22;

    bool IsLarge(const void* pointer) const { return (m_BlockAllocator.GetRegistryWord(pointer) & kIsLarge) != 0; }

    struct Link
    {
        Link* next;
        Link* previous;
    };
    /// Lies at the end of a pool.
    struct Pool : Link
    {
        uint64_t allocationCount;
        char* start;
    };
    /// Lies at the start of a large block.
    struct LargeBlock : Link
    {
        uint64_t committedBytes;
        uint64_t size;
    };
    static_assert(sizeof(Pool) == 32 && sizeof(LargeBlock) == 32);

    /// Does nothing for a heap of one thread.
    class AutoLock
    {
    public:
        explicit AutoLock(TlsfHeapAllocator& heap);
        AutoLock(const AutoLock&) = delete;
        ~AutoLock()
        {
            if (m_Mutex)
                m_Mutex->Unlock();
        }

    private:
        Mutex* m_Mutex;
    };

    static uint64_t RoundToSizeClass(uint64_t size);
    static void Insert(Link& list, Link& link);
    static void Unlink(Link& link);

    Pool& GetPool(const void* pointer) const;
    LargeBlock& GetLargeBlock(const void* pointer) const;
    void* AllocateFromPools(uint64_t size, uint64_t alignment);
    void* AllocateLarge(uint64_t size, uint64_t alignment);
    void Free(void* pointer);
    void FreeLarge(LargeBlock& block);
    char* ReservePool();
    bool AddPool();
    void ReleasePool(Pool& pool);

    VirtualBlockAllocator& m_BlockAllocator;
    const uint64_t m_PoolSize;
    const Threads m_Threads;
    uint32_t m_RegistryWord;
    Mutex m_Mutex;
    tlsf_control* m_Control;
    Link m_Pools{&m_Pools, &m_Pools};
    Link m_LargeBlocks{&m_LargeBlocks, &m_LargeBlocks};
    std::atomic<char*> m_NewestPool{nullptr};   // which may be gone
    std::atomic<char*> m_PreparedPool{nullptr}; // the next pool, if it exists already
    Pool* m_LastEmptyPool = nullptr; // kept, so that a pool that empties and fills every frame does not come and go
    uint64_t m_PoolCount = 0;
    uint64_t m_PeakPoolCount = 0;
    uint64_t m_LargeBytes = 0;
    uint64_t m_PeakLargeBytes = 0;
};
