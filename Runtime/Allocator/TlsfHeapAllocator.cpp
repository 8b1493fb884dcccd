/*
 * Serves allocations from TLSF pools that are reserved on demand, and gives address space of their
 * own to those that the pools do not take. Allocate tries the existing pools, then a new one, then
 * AllocateLarge; Free asks the page registry which kind a pointer is and undoes the matching path.
 * A pool's record lies at its end and a large block's at its start, so either is found from the
 * start of the reservation. Lists and counts change under the lock, while Prepare takes none and
 * hands its pool to AddPool through an atomic pointer.
 */
#include "Runtime/Allocator/TlsfHeapAllocator.h"

#include "Host/LargePages.h"
#include "Runtime/Allocator/LowLevelMemory.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Threads/ProcessorPause.h"

#include <bit>
#include <utility>

// The size is clamped first and rounded up after; both limits are powers of two, so the result
// stays between them. 20 MiB becomes 32 MiB, and 1000 becomes 131072.
TlsfHeapAllocator::TlsfHeapAllocator(uint64_t poolSize, Threads threads, VirtualBlockAllocator& blockAllocator,
                                     const char* name)
    : AllocatorBase(name)
    , m_BlockAllocator(blockAllocator)
    , m_PoolSize(std::bit_ceil(std::clamp(poolSize, kSmallestPool, kLargestPool)))
    , m_Threads(threads)
    , m_Control(tlsf_create(LowLevelAllocate(kTlsfControlSize)))
{
    // Until a caller names another owner, the heap stands for itself in the registry.
    SetOwner(*this);
}

TlsfHeapAllocator::~TlsfHeapAllocator()
{
    AutoLock lock(*this);
    for (Link* link = m_Pools.next; link != &m_Pools;)
    {
        Pool& pool = *static_cast<Pool*>(link);
        // Step on before the release, because the link lies inside the pool's own memory.
        link = link->next;
        if (pool.allocationCount == 0)
            ReleasePool(pool);
    }
    // A pool that was prepared but not yet taken is in no list, so the loop above has not seen it.
    if (char* unused = m_PreparedPool.exchange(nullptr))
        m_BlockAllocator.ReleaseMemoryBlock(unused, VirtualBlockAllocator::RoundToRegionSize(m_PoolSize));
    LowLevelFree(m_Control, kTlsfControlSize);
}

/// The lock is held for very short times, so it is worth a few tries before the thread goes to sleep.
TlsfHeapAllocator::AutoLock::AutoLock(TlsfHeapAllocator& heap)
    : m_Mutex(heap.m_Threads == kAnyThread ? &heap.m_Mutex : nullptr)
{
    constexpr int kTries = 100;
    if (!m_Mutex)
        return;
    for (int i = 0; i < kTries; ++i)
    {
        if (m_Mutex->TryLock())
            return;
        ProcessorPause();
    }
    m_Mutex->Lock();
}

void TlsfHeapAllocator::SetOwner(const AllocatorBase& owner)
{
    // The owner's identifier goes into the low bits and the heap's own above them. Contains
    // compares the heap's part alone, so its answer does not depend on the owner.
    m_RegistryWord = owner.GetIdentifier() | GetIdentifier() << kHeapShift;
}

// The lists are rings whose head points to itself when empty, so neither this nor Unlink has to
// test for null. The old first link must learn of the new one before list.next is overwritten.
void TlsfHeapAllocator::Insert(Link& list, Link& link)
{
    link.next = list.next;
    link.previous = &list;
    list.next->previous = &link;
    list.next = &link;
}

void TlsfHeapAllocator::Unlink(Link& link)
{
    link.next->previous = link.previous;
    link.previous->next = link.next;
}

/// Sizes go up to one of 32 steps between two powers of two, so that a freed block finds takers.
uint64_t TlsfHeapAllocator::RoundToSizeClass(uint64_t size)
{
    // For 1100, the shift gives 34, which has 6 bits, so the step is 32 and the result 1120. Below
    // 64 the step is 1 and the size stays as it is.
    constexpr int kStepBits = 5;
    const int octave = std::bit_width(size >> kStepBits);
    const uint64_t step = octave == 0 ? 1 : uint64_t(1) << (octave - 1);
    return AlignUp(size, step);
}

TlsfHeapAllocator::Pool& TlsfHeapAllocator::GetPool(const void* pointer) const
{
    // The record fills the pool's last 32 bytes: in a pool of 16 MiB it begins at offset 16777184.
    // The pointer must come from a pool, not from a large block.
    char* start = static_cast<char*>(m_BlockAllocator.GetMemoryBlockFromPointer(pointer));
    return *reinterpret_cast<Pool*>(start + m_PoolSize - sizeof(Pool));
}

TlsfHeapAllocator::LargeBlock& TlsfHeapAllocator::GetLargeBlock(const void* pointer) const
{
    return *static_cast<LargeBlock*>(m_BlockAllocator.GetMemoryBlockFromPointer(pointer));
}

void* TlsfHeapAllocator::Allocate(uint64_t size, uint64_t alignment)
{
    // Both roundings go to powers of two, so the result is still a multiple of the alignment: 1100
    // bytes aligned to 16 become 1104, then 1120. Near the top of the range the sum wraps to a
    // small number, which the next test catches.
    const uint64_t rounded = RoundToSizeClass(AlignUp(size, alignment));
    if (rounded < size)
    {
        LogError("Size overflow in allocator.");
        return nullptr;
    }
    AutoLock lock(*this);
    void* block = AllocateFromPools(rounded, alignment);
    // From half a pool on, a request adds no pool, though the first try may have found room for it
    // in an existing one.
    if (!block && rounded < m_PoolSize / 2 && alignment < m_PoolSize / 2 && AddPool())
        block = AllocateFromPools(rounded, alignment);
    return block ? block : AllocateLarge(size, alignment);
}

FreeBlock* TlsfHeapAllocator::AllocateChain(uint64_t size, uint32_t count)
{
    // Allocate locks again below, so the mutex must let the thread that holds it lock it once
    // more.
    AutoLock lock(*this);
    FreeBlock* first = nullptr;
    for (uint32_t i = 0; i < count; ++i)
    {
        void* block = Allocate(size, 16);
        // When memory runs out, the caller gets a shorter chain, or null if not even one block was
        // found.
        if (!block)
            break;
        first = FreeBlock::At(block, first);
    }
    return first;
}

void* TlsfHeapAllocator::AllocateFromPools(uint64_t size, uint64_t alignment)
{
    void* block = tlsf_memalign(m_Control, alignment, size);
    if (!block)
        return nullptr;
    ++GetPool(block).allocationCount;
    // Counts the bytes the block really has, not those asked for, because Free subtracts the same
    // figure.
    AddAllocatedBytes(tlsf_block_size(block));
    return block;
}

/// Returns null when the machine has no more memory.
char* TlsfHeapAllocator::ReservePool()
{
    const uint64_t reserved = VirtualBlockAllocator::RoundToRegionSize(m_PoolSize);
    char* start = static_cast<char*>(m_BlockAllocator.ReserveMemoryBlock(reserved, m_RegistryWord));
    // CommitMemory returns 0 on failure. The address space is then given back, so the caller sees
    // either a committed pool or null.
    if (!start || m_BlockAllocator.CommitMemory(start, m_PoolSize) != 0)
        return start;
    m_BlockAllocator.ReleaseMemoryBlock(start, reserved);
    return nullptr;
}

void TlsfHeapAllocator::Prepare(uint64_t bytes)
{
    if (bytes < m_PoolSize / 4) // a frame has time for that
        return;
    Host::HandOutPages(m_NewestPool.load(), m_PoolSize);
    const uint64_t allocated = GetAllocatedMemorySize(); // first: both may grow meanwhile
    // With the two reads the other way round, allocations in between could exceed the older
    // reserved figure; the unsigned difference would wrap to a huge one, and no pool would be
    // prepared.
    if (GetReservedMemorySize() - allocated >= bytes || m_PreparedPool.load())
        return;
    char* start = ReservePool();
    if (!start)
        return;
    Host::PreferLargePages(start, m_PoolSize);
    Host::HandOutPages(start, m_PoolSize);
    if (char* unused = m_PreparedPool.exchange(start)) // another thread has prepared one, too
        m_BlockAllocator.ReleaseMemoryBlock(unused, VirtualBlockAllocator::RoundToRegionSize(m_PoolSize));
}

bool TlsfHeapAllocator::AddPool()
{
    // The exchange takes the pool in one step, so a Prepare on another thread cannot release it as
    // unused. Only from here on does it count as reserved.
    char* start = m_PreparedPool.exchange(nullptr);
    if (!start)
        start = ReservePool();
    if (!start)
        return false;
    if (m_PoolCount > 0) // small games fit into the first, and use little of it
        Host::PreferLargePages(start, m_PoolSize);
    m_NewestPool = start;
    Add(m_ReservedBytes, m_PoolSize);
    m_PeakPoolCount = std::max(m_PeakPoolCount, ++m_PoolCount);
    Pool& pool = *reinterpret_cast<Pool*>(start + m_PoolSize - sizeof(Pool));
    pool.allocationCount = 0;
    pool.start = start;
    Insert(m_Pools, pool);
    // TLSF gets the pool without its last 32 bytes, or blocks would overwrite the record there.
    tlsf_add_pool(m_Control, start, m_PoolSize - sizeof(Pool));
    return true;
}

void TlsfHeapAllocator::ReleasePool(Pool& pool)
{
    // The links and the start are read from the pool's own memory, so giving that back has to come
    // last. The pool must have no live blocks, as tlsf_remove_pool demands.
    Unlink(pool);
    tlsf_remove_pool(m_Control, pool.start);
    Add(m_ReservedBytes, -m_PoolSize);
    --m_PoolCount;
    m_BlockAllocator.ReleaseMemoryBlock(pool.start, VirtualBlockAllocator::RoundToRegionSize(m_PoolSize));
}

void* TlsfHeapAllocator::AllocateLarge(uint64_t size, uint64_t alignment)
{
    // Leaves room for the header and the worst case of alignment. 1000000 bytes aligned to 64 need
    // 1000095 before rounding to pages; from a start aligned to 64, the user's bytes begin at
    // offset 64 and end at 1000064.
    const uint64_t total = m_BlockAllocator.RoundToPageSize(size + alignment + sizeof(LargeBlock) - 1);
    const uint64_t reserved = VirtualBlockAllocator::RoundToRegionSize(total);
    // The flag in the registry word is how IsLarge later tells this block from one in a pool.
    void* start = m_BlockAllocator.ReserveMemoryBlock(reserved, m_RegistryWord | kIsLarge);
    if (!start)
        return nullptr;
    if (m_BlockAllocator.CommitMemory(start, total) == 0)
    {
        m_BlockAllocator.ReleaseMemoryBlock(start, reserved);
        return nullptr;
    }
    Host::PreferLargePages(start, total);
    LargeBlock& block = *static_cast<LargeBlock*>(start);
    block.committedBytes = total;
    block.size = size;
    Insert(m_LargeBlocks, block);
    m_LargeBytes += total;
    m_PeakLargeBytes = std::max(m_PeakLargeBytes, m_LargeBytes);
    Add(m_ReservedBytes, total);
    AddAllocatedBytes(size);
    const uint64_t user = reinterpret_cast<uint64_t>(&block + 1);
    return reinterpret_cast<void*>(AlignUp(user, alignment));
}

void TlsfHeapAllocator::FreeLarge(LargeBlock& block)
{
    // Copied because the header goes away with the memory. Rounding it again gives the size that
    // AllocateLarge reserved.
    const uint64_t total = block.committedBytes;
    SubtractAllocatedBytes(block.size);
    Add(m_ReservedBytes, -total);
    m_LargeBytes -= total;
    Unlink(block);
    m_BlockAllocator.ReleaseMemoryBlock(&block, VirtualBlockAllocator::RoundToRegionSize(total));
}

void TlsfHeapAllocator::Deallocate(void* pointer)
{
    {
        AutoLock lock(*this);
        // IsLarge has to be asked first, as a large block has no TLSF size word. If its data
        // directly follows the header, the word before it is LargeBlock::size, and an odd size
        // would look like a free block.
        if (IsLarge(pointer) || !tlsf_is_free(pointer))
            return Free(pointer);
    }
    WarnOfWrongDeallocation();
}

void TlsfHeapAllocator::DeallocateChain(FreeBlock* first)
{
    AutoLock lock(*this);
    // The next pointer is read before Free gives the block away. Unlike Deallocate, this does not
    // look for blocks that are free already.
    while (first)
        Free(std::exchange(first, first->next));
}

void TlsfHeapAllocator::Free(void* pointer)
{
    if (IsLarge(pointer))
    {
        FreeLarge(GetLargeBlock(pointer));
        return;
    }
    Pool& pool = GetPool(pointer);
    // The size word has to be read before tlsf_free, which may merge the block with its
    // neighbours.
    SubtractAllocatedBytes(tlsf_block_size(pointer));
    tlsf_free(m_Control, pointer);
    // One empty pool is kept. If A empties, it stays; if B empties next, A is released, provided
    // it is still empty, and B takes its place. If A is in use again, it is only forgotten here
    // and returns to this test when it next empties.
    if (--pool.allocationCount > 0 || &pool == m_LastEmptyPool)
        return;
    if (m_LastEmptyPool && m_LastEmptyPool->allocationCount == 0)
        ReleasePool(*m_LastEmptyPool);
    m_LastEmptyPool = &pool;
}

void* TlsfHeapAllocator::Reallocate(void* pointer, uint64_t newSize, uint64_t alignment)
{
    if (!pointer)
        return Allocate(newSize, alignment);
    if (newSize == 0)
    {
        Deallocate(pointer);
        return nullptr;
    }

    AutoLock lock(*this);
    // Read before the resize, which may change the size word it comes from.
    const uint64_t oldSize = GetPtrSize(pointer);
    if (!IsLarge(pointer) && tlsf_resize(m_Control, pointer, alignment, AlignUp(newSize, alignment)))
    {
        AddAllocatedBytes(tlsf_block_size(pointer) - oldSize);
        return pointer;
    }
    // Large blocks come here even when they shrink, since only pool blocks are resized in place.
    return MoveBlock(pointer, oldSize, newSize, alignment);
}

// A large block reports the size asked for, a pool block its real size, which may be more.
uint64_t TlsfHeapAllocator::GetPtrSize(const void* pointer) const
{
    return IsLarge(pointer) ? GetLargeBlock(pointer).size : tlsf_block_size(pointer);
}

void TlsfHeapAllocator::PrintStatistics(int indent)
{
    AllocatorBase::PrintStatistics(indent);
    const int width = IndentWidth(indent);
    PrintfConsole("%*s  Requested Block Size %s\n", width, "", core::FormatBytes(m_PoolSize).c_str());
    PrintfConsole("%*s  Peak Block count %zu\n", width, "", m_PeakPoolCount);
    PrintfConsole("%*s  Peak Allocated memory %s\n", width, "",
                  core::FormatBytes(GetPeakAllocatedMemorySize()).c_str());
    PrintfConsole("%*s  Peak Large allocation bytes %s\n", width, "", core::FormatBytes(m_PeakLargeBytes).c_str());
}
