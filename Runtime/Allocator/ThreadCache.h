#pragma once

#include "Runtime/Allocator/BucketAllocator.h"
#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Allocator/Tlsf.h"

#include <bit>

class DualThreadAllocator;

/// Blocks that a thread has freed, and keeps for its next allocations of about the same size: most calls then need
/// neither a lock nor an atomic operation. For the allocator behind it, these blocks are still in use.
///
/// A thread has a cache for each DualThreadAllocator that labels lead to. It gives a size's blocks back when there are
/// too many, and everything when it ends.
class ThreadCache
{
public:
    static constexpr uint64_t kSmallestSize = 16;
    static constexpr uint64_t kLargestSize = 32768;

    /// The calling thread's cache for a label. Null in a thread that has none yet, see MakeForThisThread.
    static ThreadCache* Get(MemLabelId label)
    {
        char* caches = s_ThisThread;
        return caches ? reinterpret_cast<ThreadCache*>(caches + s_OffsetOfLabel[label.identifier]) : nullptr;
    }

    /// The block is aligned to 16. Null when the cache has none for this size.
    void* Take(uint64_t size)
    {
        if (size > kLargestSize)
            return nullptr;
        Bin& bin = m_Bins[GetBinFor(size)];
        FreeBlock* block = bin.first;
        if (!block)
            return nullptr;
        bin.first = block->next;
        ++bin.room;
        block->SetNext(nullptr);
        return block;
    }

    /// Returns false for a block that the thread must not keep: a large one, one that belongs to other threads or
    /// allocators, one too many, or one that seems to be here already.
    bool Put(void* pointer)
    {
        const uint64_t size = GetSizeOfOwn(pointer);
        if (!IsCachedSize(size) || IsMarked(pointer)) [[unlikely]]
            return false;
        Bin& bin = m_Bins[GetBinOf(size)];
        if (bin.room == 0) [[unlikely]]
            return false;
        bin.first = FreeBlock::At(pointer, bin.first);
        bin.first->SetNext(GetMark());
        --bin.room;
        return true;
    }

    /// Gets several blocks for a size of which the cache has none, and returns one. Returns null when the size is not
    /// cached, or there is no memory.
    void* Refill(uint64_t size);

    /// Does the same as Put in the cases that take longer. When there are too many of the block's size, the others go
    /// back first. Warns of a block that is here already.
    bool PutWithCare(void* pointer);

    // --- For the memory manager ---

    /// Threads may cache the allocator's blocks from now on. Returns the number that stands for these caches, or 0 when
    /// there are too many. The allocator stays for ever. `takenBytes` counts what the caches have taken from it.
    static uint32_t AddAllocator(DualThreadAllocator& allocator, std::atomic<uint64_t>* takenBytes = nullptr);

    /// Sets where a label's blocks are cached; 0 stands for nowhere.
    static void SetIndexOfLabel(MemLabelId label, uint32_t index)
    {
        s_OffsetOfLabel[label.identifier] = uint16_t(index * sizeof(ThreadCache));
    }

    static void MakeForThisThread(const VirtualBlockAllocator& blockAllocator);
    static void EmptyForThisThread();

private:
    // One bin for each size class of the heaps: 16 bytes apart up to 1024, then 32 in each octave.
    static constexpr int kLinearBits = 10;
    static constexpr uint32_t kLinearBinCount = 1 << (kLinearBits - 4);
    static constexpr uint32_t kBinCount = kLinearBinCount + 5 * 32 + 1;
    static constexpr uint32_t kSourceLimit = 5;

    /// Where the blocks of a cache come from.
    struct Source
    {
        DualThreadAllocator* allocator;
        std::atomic<uint64_t>* takenBytes; // may be null
    };

    struct Bin
    {
        FreeBlock* first;
        uint64_t room; // how many more may come
    };

    /// The bin whose blocks all have at least this size.
    static uint32_t GetBinFor(uint64_t size)
    {
        if (size <= 1 << kLinearBits)
            return uint32_t(size + 15) / 16;
        return GetOctaveBin(size - 1) + 1;
    }
    /// The bin to which a block of this size belongs.
    static uint32_t GetBinOf(uint64_t size)
    {
        return size <= 1 << kLinearBits ? uint32_t(size) / 16 : GetOctaveBin(size);
    }
    static uint32_t GetOctaveBin(uint64_t size)
    {
        const uint32_t octave = std::bit_width(size) - 1 - kLinearBits;
        return kLinearBinCount + 32 * octave + uint32_t(size >> (5 + octave)) - 32;
    }

    static uint64_t GetBinSize(uint32_t bin)
    {
        if (bin <= kLinearBinCount)
            return bin * 16;
        const uint32_t step = bin - kLinearBinCount;
        return uint64_t(32 + step % 32) << (5 + step / 32);
    }

    static bool IsCachedSize(uint64_t size)
    {
        return size >= kSmallestSize && size <= kLargestSize && (size & kTlsfIsFree) == 0;
    }

    // The first word of a cached block leads to the cache, so that freeing the block again is noticed.

    AtomicNode* GetMark() { return reinterpret_cast<AtomicNode*>(this); }
    bool IsMarked(const void* pointer) { return static_cast<const FreeBlock*>(pointer)->GetNext() == GetMark(); }

    /// Returns 0 for a block that is not for this cache; kTlsfIsFree is set for one that the heap has back. The size
    /// lies at the start of an element's subsection, or directly before a heap's block. Nobody could predict a branch
    /// between the two, so there is none.
    uint64_t GetSizeOfOwn(const void* pointer) const
    {
        const uint64_t fromHeap = m_BucketRange.Contains(pointer) ? 0 : ~uint64_t(0); // a mask
        const uint32_t owner = m_BlockAllocator->GetRegistryWord(pointer) & VirtualBlockAllocator::kOwnerMask;
        if (((owner ^ m_HeapWord) & fromHeap) != 0) [[unlikely]]
            return 0;
        const char* const ofElement = reinterpret_cast<const char*>(BucketAllocator::GetSizeWord(pointer));
        const char* const ofBlock = reinterpret_cast<const char*>(tlsf_size_word(pointer));
        const char* const word = ofElement + (uint64_t(ofBlock - ofElement) & fromHeap);
        return reinterpret_cast<const std::atomic<uint64_t>*>(word)->load(std::memory_order_relaxed) &
               ~kTlsfIsPreviousFree;
    }
    uint64_t CountBytes(const FreeBlock* blocks) const;
    void Empty(Bin& bin);
    static void EndThread(void* caches);

    static thread_local constinit char* s_ThisThread; // an array of caches, whose first never has a block
    static uint16_t s_OffsetOfLabel[kMemLabelCount];  // the byte offset of the label's cache in that array
    static Source s_Sources[kSourceLimit];            // caches of source i have index i + 1
    static uint32_t s_SourceCount;

    BucketAllocator::Range m_BucketRange;
    const VirtualBlockAllocator* m_BlockAllocator;
    uint32_t m_HeapWord; // what the registry says of blocks from the heap that the thread uses
    Source m_Source;
    Bin m_Bins[kBinCount];
};
