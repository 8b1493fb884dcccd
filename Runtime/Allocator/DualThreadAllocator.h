#pragma once

#include "Runtime/Allocator/BucketAllocator.h"
#include "Runtime/Allocator/TlsfHeapAllocator.h"
#include "Runtime/Threads/CurrentThread.h"

/// A heap for the main thread, which needs no lock, and one for all other threads, behind one allocator. Small blocks
/// come from a bucket allocator, which several of these share.
///
/// No other thread ever touches the main thread's heap: the blocks that others free there wait for the main thread.
class DualThreadAllocator final : public AllocatorBase
{
public:
    DualThreadAllocator(const char* name, BucketAllocator& bucketAllocator, TlsfHeapAllocator& mainHeap,
                        TlsfHeapAllocator& threadHeap, VirtualBlockAllocator& blockAllocator);
    ~DualThreadAllocator() override;

    void* Allocate(uint64_t size, uint64_t alignment) override;
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    void Deallocate(void* pointer) override { TryDeallocate(pointer); }
    bool TryDeallocate(void* pointer) override;
    bool Contains(const void* pointer) const override
    {
        return m_BucketAllocator.Contains(pointer) || m_BlockAllocator.GetIdentifier(pointer) == GetIdentifier();
    }
    uint64_t GetPtrSize(const void* pointer) const override;

    // Thread caches take blocks for the calling thread here, aligned to 16, and bring them back.
    FreeBlock* AllocateChain(uint64_t size);
    void DeallocateChain(FreeBlock* first);

    const BucketAllocator& GetBucketAllocator() const { return m_BucketAllocator; }
    TlsfHeapAllocator& GetHeapOfThisThread() const { return CurrentThread::IsMainThread() ? m_MainHeap : m_ThreadHeap; }

    // The memory of both heaps; the bucket allocator counts its own.
    uint64_t GetAllocatedMemorySize() const override;
    uint64_t GetReservedMemorySize() const override;
    uint64_t GetPeakAllocatedMemorySize() const override;

    void ThreadCleanup() override;
    void FrameMaintenance(bool isFinal) override;
    void PrintStatistics(int indent) override;

private:
    void DeferFree(void* pointer);
    void ProcessDeferredFrees();

    BucketAllocator& m_BucketAllocator;
    TlsfHeapAllocator& m_MainHeap;
    TlsfHeapAllocator& m_ThreadHeap;
    VirtualBlockAllocator& m_BlockAllocator;

    /// Blocks of the main heap that other threads have freed, linked through their memory.
    AtomicStack m_DeferredFrees;
    int32_t m_PeakDeferredCount = 0;
};
