/*
 * Serves a request from the shared bucket allocator if it can, and otherwise from the heap that
 * belongs to the calling thread. A free follows the same path back: bucket element, block of the
 * thread heap, block of the main heap. When another thread frees the last kind, the block is
 * pushed on m_DeferredFrees and the heap stays untouched. The main thread drains that stack when
 * it next needs heap memory, at frame maintenance and at its cleanup; until then such blocks still
 * count as allocated.
 */
#include "Runtime/Allocator/DualThreadAllocator.h"

#include "Runtime/Logging/Console.h"

#include <utility>

DualThreadAllocator::DualThreadAllocator(const char* name, BucketAllocator& bucketAllocator,
                                         TlsfHeapAllocator& mainHeap, TlsfHeapAllocator& threadHeap,
                                         VirtualBlockAllocator& blockAllocator)
    : AllocatorBase(name)
    , m_BucketAllocator(bucketAllocator)
    , m_MainHeap(mainHeap)
    , m_ThreadHeap(threadHeap)
    , m_BlockAllocator(blockAllocator)
{
    // Contains and TryDeallocate look for this allocator's identifier at an address, so memory of
    // both heaps has to be found under it and not under the heaps themselves.
    m_MainHeap.SetOwner(*this);
    m_ThreadHeap.SetOwner(*this);
}

DualThreadAllocator::~DualThreadAllocator()
{
    // The waiting blocks lie in the main heap, which must still exist here. No thread is checked,
    // so others must be done with the allocator.
    ProcessDeferredFrees();
}

void* DualThreadAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    if (void* element = m_BucketAllocator.Allocate(size, alignment))
        return element;
    if (CurrentThread::IsMainThread() && !m_DeferredFrees.IsEmpty())
        ProcessDeferredFrees();
    return GetHeapOfThisThread().Allocate(size, alignment);
}

FreeBlock* DualThreadAllocator::AllocateChain(uint64_t size)
{
    if (size <= m_BucketAllocator.GetLargestSize())
        if (FreeBlock* elements = m_BucketAllocator.AllocateChain(size))
            return elements;
    if (CurrentThread::IsMainThread())
    {
        if (!m_DeferredFrees.IsEmpty())
            ProcessDeferredFrees();
        return m_MainHeap.AllocateChain(size, 1);
    }
    // Other threads take several blocks under one lock: 2048 / 48 gives 42 blocks of 48 bytes, and
    // a size above 2048 still gives one.
    constexpr uint64_t kBytesPerLock = 2048;
    return m_ThreadHeap.AllocateChain(size, uint32_t(std::max<uint64_t>(kBytesPerLock / size, 1)));
}

void DualThreadAllocator::DeallocateChain(FreeBlock* first)
{
    // Small sizes may have both kinds: elements of the bucket allocator, and heap blocks from times when it had none
    // left.
    FreeBlock* blocks = nullptr;
    FreeBlock* elements = nullptr;
    uint32_t elementCount = 0;
    while (first)
    {
        FreeBlock* const block = std::exchange(first, first->next);
        if (!m_BucketAllocator.Contains(block))
        {
            blocks = FreeBlock::At(block, blocks);
            continue;
        }
        elements = FreeBlock::At(block, elements);
        const uint64_t size = m_BucketAllocator.GetElementSize(block);
        // Elements go back in chains of the bucket allocator's length, and the chain's last
        // element takes the rest along: with a length of 4, ten elements return as 4, 4 and 2.
        if (!first || ++elementCount % BucketAllocator::GetChainLength(size) == 0)
            m_BucketAllocator.DeallocateChain(size, std::exchange(elements, nullptr));
    }
    if (elements)
        m_BucketAllocator.DeallocateChain(m_BucketAllocator.GetElementSize(elements), elements);
    // Nothing checks which heap these blocks are from, so callers may bring only blocks of the
    // calling thread's own heap.
    if (blocks)
        GetHeapOfThisThread().DeallocateChain(blocks);
}

bool DualThreadAllocator::TryDeallocate(void* pointer)
{
    if (m_BucketAllocator.TryDeallocate(pointer))
        return true;
    if (m_BlockAllocator.GetIdentifier(pointer) != GetIdentifier())
        return false;
    if (m_ThreadHeap.Contains(pointer))
        m_ThreadHeap.Deallocate(pointer);
    else if (CurrentThread::IsMainThread())
        m_MainHeap.Deallocate(pointer);
    else
        DeferFree(pointer);
    return true;
}

/// The second word of a block that waits leads to the allocator: freeing the block again is noticed.
void DualThreadAllocator::DeferFree(void* pointer)
{
    FreeBlock* const mark = reinterpret_cast<FreeBlock*>(this);
    if (static_cast<const FreeBlock*>(pointer)->next == mark)
        WarnOfWrongDeallocation();
    else
        m_DeferredFrees.Push(FreeBlock::At(pointer, mark));
}

void DualThreadAllocator::ProcessDeferredFrees()
{
    int32_t count = 0;
    for (AtomicNode* block = m_DeferredFrees.PopAll(); block; ++count)
    {
        // The link lies in the block, so it is read before the heap takes the block back. The mark
        // is cleared because the memory's next user may never write that word, and DeferFree would
        // then mistake a first free for a second.
        AtomicNode* next = block->GetNext();
        static_cast<FreeBlock*>(block)->next = nullptr;
        m_MainHeap.Deallocate(block);
        block = next;
    }
    m_PeakDeferredCount = std::max(m_PeakDeferredCount, count);
}

void* DualThreadAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    if (!pointer)
        return Allocate(newSize, alignment);
    if (newSize == 0)
    {
        Deallocate(pointer);
        return nullptr;
    }
    const uint64_t size = GetPtrSize(pointer);
    if (m_BucketAllocator.Contains(pointer))
    {
        if (newSize <= size && alignment <= BucketAllocator::kAlignment)
            return pointer;
    }
    else if (TlsfHeapAllocator& heap = GetHeapOfThisThread(); heap.Contains(pointer))
    {
        return heap.Reallocate(pointer, newSize, alignment);
    }
    // Reached by bucket elements that must grow or need more alignment, and by blocks of the other
    // thread kind's heap, which this thread must not resize.
    return MoveBlock(pointer, size, newSize, alignment);
}

uint64_t DualThreadAllocator::GetPtrSize(const void* pointer) const
{
    // Both heaps have the same block format.
    return m_BucketAllocator.Contains(pointer) ? m_BucketAllocator.GetPtrSize(pointer) : m_MainHeap.GetPtrSize(pointer);
}

uint64_t DualThreadAllocator::GetAllocatedMemorySize() const
{
    return m_MainHeap.GetAllocatedMemorySize() + m_ThreadHeap.GetAllocatedMemorySize();
}

uint64_t DualThreadAllocator::GetReservedMemorySize() const
{
    return m_MainHeap.GetReservedMemorySize() + m_ThreadHeap.GetReservedMemorySize();
}

// The two peaks may lie at different times: 10 MB in one heap and later 6 MB in the other give 16
// MB, though both together never held so much.
uint64_t DualThreadAllocator::GetPeakAllocatedMemorySize() const
{
    return m_MainHeap.GetPeakAllocatedMemorySize() + m_ThreadHeap.GetPeakAllocatedMemorySize();
}

void DualThreadAllocator::ThreadCleanup()
{
    if (CurrentThread::IsMainThread())
        ProcessDeferredFrees();
}

void DualThreadAllocator::FrameMaintenance(bool isFinal)
{
    if (CurrentThread::IsMainThread())
        ProcessDeferredFrees();
    m_MainHeap.FrameMaintenance(isFinal);
    m_ThreadHeap.FrameMaintenance(isFinal);
}

void DualThreadAllocator::PrintStatistics(int indent)
{
    PrintfConsole("%*s[%s] Dual Thread Allocator\n", IndentWidth(indent), "", GetName());
    PrintfConsole("%*s  Peak main deferred allocation count %i\n", IndentWidth(indent), "", m_PeakDeferredCount);
    m_BucketAllocator.PrintStatistics(indent + 1);
    m_MainHeap.PrintStatistics(indent + 1);
    m_ThreadHeap.PrintStatistics(indent + 1);
}
