#pragma once

#include "Runtime/Allocator/AllocatorBase.h"
#include "Runtime/Allocator/FreeBlock.h"
#include "Runtime/Allocator/VirtualBlockAllocator.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/AtomicStack.h"
#include "Runtime/Threads/Mutex.h"

/// Serves small blocks: one bucket of free elements for each size. Buckets grow by subsections of 16 KiB, which carry
/// their element size in front, so that the elements need no headers. Memory never goes back to the system.
class BucketAllocator final : public AllocatorBase
{
public:
    static constexpr uint32_t kAlignment = 16;

    /// There are `bucketCount` element sizes, at most 32: the multiples of the granularity, a power of two from 8 to
    /// 256. The memory comes in up to 256 blocks of `blockSize`.
    BucketAllocator(const char* name, uint32_t granularity, uint32_t bucketCount, uint32_t blockSize,
                    uint32_t blockCount, VirtualBlockAllocator& blockAllocator);
    /// Leaves elements that are in use where they are.
    ~BucketAllocator() override;

    uint64_t GetLargestSize() const { return m_LargestSize; }
    /// The size of the elements that serve a request. A size that is too large for them stays as it is.
    uint64_t RoundToElementSize(uint64_t size) const
    {
        return size > m_LargestSize ? size : GetBucketSize(GetBucketIndex(size));
    }

    /// Also returns null for requests that are too large, or aligned to more than 16.
    void* Allocate(uint64_t size, uint64_t alignment) override;
    void* Reallocate(void* pointer, uint64_t newSize, uint64_t alignment) override;
    void Deallocate(void* pointer) override
    {
        DeallocateChain(GetElementSize(pointer), FreeBlock::At(pointer, nullptr));
    }

    /// Takes several elements for the price of one. Returns null when the bucket is empty and can't grow.
    FreeBlock* AllocateChain(uint64_t size);
    /// Frees a chain of elements, all of one size. They come back from AllocateChain together.
    void DeallocateChain(uint64_t size, FreeBlock* first);
    /// How many elements make a good chain.
    static uint32_t GetChainLength(uint64_t size) { return std::max(uint32_t(1024 / size), 4u); }
    bool Contains(const void* pointer) const override { return m_Range.Contains(pointer); }
    uint64_t GetPtrSize(const void* pointer) const override { return Contains(pointer) ? GetElementSize(pointer) : 0; }

    /// The size that stands at the beginning of the element's subsection. It never changes.
    static uint32_t GetElementSize(const void* element) { return uint32_t(*GetSizeWord(element)); }
    static uint64_t* GetSizeWord(const void* element)
    {
        return reinterpret_cast<uint64_t*>(reinterpret_cast<uint64_t>(element) & ~(kSubsectionSize - 1));
    }

    /// The address space of all elements.
    struct Range
    {
        char* start;
        uint64_t size;

        bool Contains(const void* pointer) const { return uint64_t(static_cast<const char*>(pointer) - start) < size; }
    };
    const Range& GetRange() const { return m_Range; }

    uint64_t GetAllocatedMemorySize() const override;
    uint64_t GetPeakAllocatedMemorySize() const override;
    void PrintStatistics(int indent) override;

private:
    static constexpr uint32_t kLargestBucketCount = 32;
    static constexpr uint32_t kLargestBlockCount = 256;
    static constexpr uint32_t kThreadGroupCount = 8;
    static constexpr uint64_t kSubsectionSize = 16384;
    static constexpr uint64_t kSubsectionHeader = 16;

    struct alignas(64) Bucket
    {
        /// A thread prefers what its group freed, since that may still lie in its processor's cache.
        struct alignas(64) Group
        {
            AtomicStack freeChains;
        };
        Group groups[kThreadGroupCount];
        std::atomic<int32_t> used{0};
        std::atomic<int32_t> peakUsed{0};
        std::atomic<int32_t> subsections{0};
        std::atomic<int32_t> failedAllocations{0};
        Mutex growing;
    };

    uint32_t GetBucketIndex(uint64_t size) const { return uint32_t((size - 1) >> m_GranularityShift); }
    uint32_t GetBucketSize(uint32_t index) const { return (index + 1) << m_GranularityShift; }
    uint64_t GetStride(uint32_t index) const { return RoundUp(GetBucketSize(index), 16); }

    static AtomicStack& GetFreeChains(Bucket& bucket, uint32_t group)
    {
        return bucket.groups[group % kThreadGroupCount].freeChains;
    }
    static FreeBlock* PopChain(Bucket& bucket);
    bool Grow(uint32_t index, int32_t knownSubsections);
    char* TakeSubsection();

    VirtualBlockAllocator& m_BlockAllocator;
    uint32_t m_GranularityShift;
    uint32_t m_BucketCount;
    uint64_t m_LargestSize;
    uint64_t m_BlockSize;
    uint64_t m_UsableSize; // all blocks
    Range m_Range;         // empty when there is no address space
    std::atomic<bool> m_IsExhausted{false};

    Mutex m_Mutex; // guards the next two
    uint64_t m_CommittedBytes = 0;
    uint64_t m_CarvedBytes = 0;

    Bucket m_Buckets[kLargestBucketCount];
};
