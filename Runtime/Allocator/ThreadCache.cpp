/*
 * Keeps freed blocks in bins by size for each thread, with one cache per registered allocator.
 * Refill fetches a chain of blocks, returns the first and stores the rest; Empty hands a bin back
 * as a chain. Allocators have to be added before a thread makes its caches, because its table is
 * filled only once.
 */
#include "Runtime/Allocator/ThreadCache.h"

#include "Runtime/Allocator/DualThreadAllocator.h"
#include "Runtime/Allocator/LowLevelMemory.h"

#include <utility>

thread_local constinit char* ThreadCache::s_ThisThread = nullptr;
constinit uint16_t ThreadCache::s_OffsetOfLabel[kMemLabelCount] = {};

constinit ThreadCache::Source ThreadCache::s_Sources[kSourceLimit] = {};
constinit uint32_t ThreadCache::s_SourceCount = 0;

uint32_t ThreadCache::AddAllocator(DualThreadAllocator& allocator, std::atomic<uint64_t>* takenBytes)
{
    // Numbers start at 1, so 0 can say that there is no place left.
    if (s_SourceCount == kSourceLimit)
        return 0;
    s_Sources[s_SourceCount] = {&allocator, takenBytes};
    return ++s_SourceCount;
}

void ThreadCache::MakeForThisThread(const VirtualBlockAllocator& blockAllocator)
{
    constexpr uint64_t kBytesPerBin = 16384, kFewestBlocks = 4;
    ThreadCache* caches = static_cast<ThreadCache*>(LowLevelCallocate(1 + kSourceLimit, sizeof(ThreadCache)));
    // Without memory the thread simply has no caches, and s_ThisThread stays null.
    if (!caches)
        return;
    for (uint32_t i = 0; i <= kSourceLimit; ++i)
    {
        ThreadCache& cache = caches[i];
        cache.m_BlockAllocator = &blockAllocator;
        cache.m_HeapWord = UINT32_MAX;
        // Cache 0 and the unused places have no allocator and no room, so Refill returns null for
        // them.
        if (i == 0 || i > s_SourceCount)
            continue;
        cache.m_Source = s_Sources[i - 1];
        cache.m_BucketRange = cache.m_Source.allocator->GetBucketAllocator().GetRange();
        cache.m_HeapWord = cache.m_Source.allocator->GetHeapOfThisThread().GetRegistryWord();
        // A bin for 64 bytes would get room for 256 blocks; one for 8192 would get 2, raised to 4.
        for (uint32_t bin = 1; bin < kBinCount; ++bin)
            cache.m_Bins[bin].room = std::max(kBytesPerBin / GetBinSize(bin), kFewestBlocks);
    }
    // The offset of the last cache has to fit into the uint16_t entries of s_OffsetOfLabel.
    static_assert(kSourceLimit * sizeof(ThreadCache) <= UINT16_MAX);
    s_ThisThread = reinterpret_cast<char*>(caches);

    // The key's destructor runs after those of thread_local objects, which still free memory.
    static const pthread_key_t s_ThreadEnd = []
    {
        pthread_key_t key;
        pthread_key_create(&key, &EndThread);
        return key;
    }();
    // The destructor runs only for threads whose value is not null, so each thread has to set its
    // own.
    pthread_setspecific(s_ThreadEnd, caches);
}

void ThreadCache::EndThread(void* caches)
{
    // Needs s_ThisThread, which is therefore cleared only afterwards, but before the memory it
    // points to is freed.
    EmptyForThisThread();
    s_ThisThread = nullptr;
    LowLevelFree(caches, (1 + kSourceLimit) * sizeof(ThreadCache));
}

void ThreadCache::EmptyForThisThread()
{
    ThreadCache* const caches = reinterpret_cast<ThreadCache*>(s_ThisThread);
    if (!caches)
        return;
    for (uint32_t i = 1; i <= s_SourceCount; ++i)
        for (Bin& bin : caches[i].m_Bins)
            caches[i].Empty(bin);
}

uint64_t ThreadCache::CountBytes(const FreeBlock* blocks) const
{
    uint64_t bytes = 0;
    for (; blocks; blocks = blocks->next)
        bytes += GetSizeOfOwn(blocks);
    return bytes;
}

void* ThreadCache::Refill(uint64_t size)
{
    if (!m_Source.allocator || size > kLargestSize)
        return nullptr;
    // Blocks are binned by their real size, which can exceed the bin's size for the request, so
    // the bin for the rounded size is tried before the allocator.
    size = m_Source.allocator->GetBucketAllocator().RoundToElementSize(GetBinSize(GetBinFor(size)));
    if (void* block = Take(size))
        return block;
    FreeBlock* blocks = m_Source.allocator->AllocateChain(size);
    if (!blocks)
        return nullptr;
    // Counts the whole chain, including the block returned, and so must come before the links are
    // cut.
    if (m_Source.takenBytes)
        m_Source.takenBytes->fetch_add(CountBytes(blocks), std::memory_order_relaxed);
    // Steps on to the next block first, because storing a block overwrites its link.
    for (FreeBlock* block = blocks->next; block;)
        PutWithCare(std::exchange(block, block->next));
    return blocks;
}

bool ThreadCache::PutWithCare(void* pointer)
{
    const uint64_t size = GetSizeOfOwn(pointer);
    // False leaves the block with the caller, who must free it elsewhere.
    if (!IsCachedSize(size))
        return false;
    Bin& bin = m_Bins[GetBinOf(size)];
    // The mark is only a hint, since an owner's data can look the same; finding the block in the
    // bin is the proof. True then keeps the caller from freeing it once more.
    if (IsMarked(pointer))
    {
        for (const FreeBlock* block = bin.first; block; block = block->next)
            if (block == pointer)
            {
                m_Source.allocator->WarnOfWrongDeallocation();
                return true;
            }
        static_cast<FreeBlock*>(pointer)->SetNext(nullptr); // not in the bin: the owner's data looked like the mark
    }
    if (bin.room == 0)
        Empty(bin);
    return Put(pointer);
}

void ThreadCache::Empty(Bin& bin)
{
    for (FreeBlock* block = bin.first; block; block = block->next)
    {
        block->SetNext(nullptr);
        ++bin.room;
    }
    // Sizes are looked up from the blocks, so they are counted before the chain is given away.
    if (m_Source.takenBytes)
        m_Source.takenBytes->fetch_sub(CountBytes(bin.first), std::memory_order_relaxed);
    if (bin.first)
        m_Source.allocator->DeallocateChain(std::exchange(bin.first, nullptr));
}
