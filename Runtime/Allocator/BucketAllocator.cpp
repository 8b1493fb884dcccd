/*
 * Hands out small elements in chains from lock-free lists, so that one pop or push moves many of
 * them. A request picks its bucket by size, pops a chain from the thread's own group or else from
 * another, and makes the bucket grow when all groups are empty. Growing takes the bucket's lock,
 * then m_Mutex to carve a subsection from the reserved range, which is committed block by block.
 * Freed elements find their bucket through the size word at the start of their subsection.
 */
#include "Runtime/Allocator/BucketAllocator.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Math/Rounding.h"

#include <bit>

BucketAllocator::BucketAllocator(const char* name, uint32_t granularity, uint32_t bucketCount, uint32_t blockSize,
                                 uint32_t blockCount, VirtualBlockAllocator& blockAllocator)
    : AllocatorBase(name)
    , m_BlockAllocator(blockAllocator)
    , m_GranularityShift(std::bit_width(std::clamp(granularity, 8u, 256u) - 1))
    , m_BucketCount(std::min(bucketCount, kLargestBucketCount))
    , m_LargestSize(uint64_t(m_BucketCount) << m_GranularityShift)
    , m_BlockSize(AlignUp(blockSize, kSubsectionSize))
    , m_UsableSize(m_BlockSize * std::min(blockCount, kLargestBlockCount))
    , m_Range{nullptr, VirtualBlockAllocator::RoundToRegionSize(m_UsableSize)}
{
    if (m_Range.size != 0)
        m_Range.start = static_cast<char*>(blockAllocator.ReserveMemoryBlock(m_Range.size, GetIdentifier()));
    // Without address space the range is empty: Contains is false for every pointer, and
    // TakeSubsection finds nothing left to commit.
    if (!m_Range.start)
        m_UsableSize = m_Range.size = 0;
}

BucketAllocator::~BucketAllocator()
{
    // Elements in use would vanish with the range, so it is released only when none are left.
    if (m_Range.start && GetAllocatedMemorySize() == 0)
        m_BlockAllocator.ReleaseMemoryBlock(m_Range.start, m_Range.size);
}

static int32_t GetLength(const FreeBlock* chain)
{
    int32_t length = 0;
    for (; chain; chain = chain->next)
        ++length;
    return length;
}

FreeBlock* BucketAllocator::PopChain(Bucket& bucket)
{
    const uint32_t group = GetThreadNumber();
    // Starts at the thread's own group and wraps around, so all eight are tried before the bucket
    // counts as empty.
    for (uint32_t i = 0; i < kThreadGroupCount; ++i)
        if (AtomicNode* chain = GetFreeChains(bucket, group + i).Pop())
            return static_cast<FreeBlock*>(chain);
    return nullptr;
}

FreeBlock* BucketAllocator::AllocateChain(uint64_t size)
{
    // The index is not checked, so callers must pass a size from 1 to m_LargestSize.
    const uint32_t index = GetBucketIndex(size);
    Bucket& bucket = m_Buckets[index];
    FreeBlock* first;
    for (;;)
    {
        // Read before the pop: if another thread grows the bucket after this, Grow sees a
        // different count and only asks for another try. Read after a failed pop, the count could
        // already include that growth, and the bucket would grow twice.
        const int32_t subsections = bucket.subsections.load();
        if ((first = PopChain(bucket)))
            break;
        if (Grow(index, subsections))
            continue;
        bucket.failedAllocations.fetch_add(1, std::memory_order_relaxed);
        return nullptr;
    }
    const int32_t length = GetLength(first);
    const int32_t used = bucket.used.fetch_add(length, std::memory_order_relaxed) + length;
    if (used > bucket.peakUsed.load(std::memory_order_relaxed)) // several threads may miss a few elements of the peak
        bucket.peakUsed.store(used, std::memory_order_relaxed);
    return first;
}

void BucketAllocator::DeallocateChain(uint64_t size, FreeBlock* first)
{
    Bucket& bucket = m_Buckets[GetBucketIndex(size)];
    // Counted before the push, because afterwards the chain may belong to another thread. That
    // thread could also add the elements to `used` a second time for a moment and so raise the
    // peak.
    bucket.used.fetch_sub(GetLength(first), std::memory_order_relaxed);
    GetFreeChains(bucket, GetThreadNumber()).Push(first);
}

void* BucketAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    if (size > m_LargestSize || alignment > kAlignment)
        return nullptr;
    // Takes a whole chain and returns all but its first element. The peak may therefore include
    // elements that were never handed out.
    FreeBlock* element = AllocateChain(size);
    if (element && element->next)
        DeallocateChain(size, element->next);
    return element;
}

/// The next subsection, or null when all blocks are used up.
char* BucketAllocator::TakeSubsection()
{
    Mutex::AutoLock lock(m_Mutex);
    // Both counters are multiples of the subsection size, so they meet exactly when the committed
    // blocks are used up. A block of 64 KiB yields four subsections before the next commit.
    if (m_CarvedBytes == m_CommittedBytes)
    {
        if (m_CommittedBytes == m_UsableSize ||
            m_BlockAllocator.CommitMemory(m_Range.start + m_CommittedBytes, m_BlockSize) == 0)
            return nullptr;
        m_CommittedBytes += m_BlockSize;
        Add(m_ReservedBytes, m_BlockSize);
    }
    m_CarvedBytes += kSubsectionSize;
    return m_Range.start + m_CarvedBytes - kSubsectionSize;
}

/// Fills an empty bucket, unless another thread just did.
bool BucketAllocator::Grow(uint32_t index, int32_t knownSubsections)
{
    if (m_IsExhausted.load(std::memory_order_relaxed))
        return false;
    Bucket& bucket = m_Buckets[index];
    Mutex::AutoLock lock(bucket.growing);
    // The count changed while this thread waited for the lock, so there are new elements to try
    // for.
    if (bucket.subsections != knownSubsections)
        return true;
    char* subsection = TakeSubsection();
    if (!subsection)
    {
        // Stays set, and for all buckets: from now on they live on the elements they have, and new
        // requests no longer queue for the locks.
        m_IsExhausted = true;
        return false;
    }
    *GetSizeWord(subsection) = GetBucketSize(index);
    const uint64_t stride = GetStride(index);
    const uint32_t chainLength = GetChainLength(stride);
    // Elements of 48 bytes: 16368 / 48 gives 341 of them, in 16 chains of 21 and a last one of 5.
    uint64_t count = (kSubsectionSize - kSubsectionHeader) / stride;
    while (count > 0)
    {
        FreeBlock* first = nullptr;
        // Counts down, so that each chain runs from lower to higher addresses.
        for (uint32_t i = 0; i < chainLength && count > 0; ++i)
            first = FreeBlock::At(subsection + kSubsectionHeader + --count * stride, first);
        GetFreeChains(bucket, GetThreadNumber()).Push(first);
    }
    // Raised only after the pushes. Otherwise a thread could read the new count, still find the
    // bucket empty, and then grow it once more.
    ++bucket.subsections;
    return true;
}

void* BucketAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    if (!pointer)
        return Allocate(newSize, alignment);
    if (newSize == 0)
    {
        Deallocate(pointer);
        return nullptr;
    }
    const uint64_t size = GetElementSize(pointer);
    // An element keeps its place as long as the request fits, also when it shrinks. The requested
    // size is not recorded, so a move copies up to the whole element.
    if (newSize <= size && alignment <= kAlignment)
        return pointer;
    return MoveBlock(pointer, size, newSize, alignment);
}

uint64_t BucketAllocator::GetAllocatedMemorySize() const
{
    // Counts whole elements, not requested bytes: a request of 33 bytes in a bucket of 48 adds 48.
    uint64_t bytes = 0;
    for (uint32_t i = 0; i < m_BucketCount; ++i)
        bytes += uint64_t(m_Buckets[i].used.load(std::memory_order_relaxed)) * GetBucketSize(i);
    return bytes;
}

uint64_t BucketAllocator::GetPeakAllocatedMemorySize() const
{
    // Adds up the buckets' own peaks, which may lie at different times, so the sum can exceed what
    // was ever in use at once.
    uint64_t bytes = 0;
    for (uint32_t i = 0; i < m_BucketCount; ++i)
        bytes += uint64_t(m_Buckets[i].peakUsed.load(std::memory_order_relaxed)) * GetBucketSize(i);
    return bytes;
}

void BucketAllocator::PrintStatistics(int indent)
{
    AllocatorBase::PrintStatistics(indent);
    const int width = IndentWidth(indent);
    PrintfConsole("%*s  Large Block size %s\n", width, "", core::FormatBytes(m_BlockSize).c_str());
    // The block size is 0 if the constructor was given 0; the maximum avoids dividing by it.
    PrintfConsole("%*s  Used Block count %zu\n", width, "", m_CommittedBytes / std::max(m_BlockSize, kSubsectionSize));
    PrintfConsole("%*s  Peak Allocated bytes %s\n", width, "", core::FormatBytes(GetPeakAllocatedMemorySize()).c_str());

    const auto hasFailed = [](const Bucket& bucket) { return bucket.failedAllocations > 0; };
    if (std::none_of(std::begin(m_Buckets), std::end(m_Buckets), hasFailed))
        return;
    PrintfConsole("%*s  Failed Allocations. Bucket layout:\n", width, "");
    for (uint32_t i = 0; i < m_BucketCount; ++i)
    {
        const Bucket& bucket = m_Buckets[i];
        PrintfConsole("%*s    %iB: %i Subsections = %i buckets. Failed count: %i\n", width, "", GetBucketSize(i),
                      bucket.subsections.load(), int(bucket.subsections * kSubsectionSize / GetStride(i)),
                      bucket.failedAllocations.load());
    }
}
