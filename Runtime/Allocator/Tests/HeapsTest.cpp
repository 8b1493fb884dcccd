/*
 * Drives the heaps and the registry of address space through their interfaces and compares the
 * results with worked-out sizes, counters and log texts. Each test runs in a HeapsTest fixture
 * with its own VirtualBlockAllocator, which is handed to the heaps that need address space. After
 * each test the fixture expects the count of low-level bytes to be back where it began, so a test
 * must free what it allocates.
 */
#include "Runtime/Allocator/DebugAllocator.h"
#include "Runtime/Allocator/DualThreadAllocator.h"
#include "Runtime/Allocator/LowLevelMemory.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Allocator/SystemAllocator.h"
#include "Tests/Support/CapturedLog.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <vector>

namespace
{
constexpr uint64_t kMiB = 1 << 20;

struct HeapsTest : testing::Test
{
    /// What the allocators took for themselves is back.
    ~HeapsTest() override
    {
        // Members are destroyed only after this body, so the block allocator must go by hand
        // before the count is compared.
        blocks.reset();
        EXPECT_EQ(GetLowLevelAllocatedBytes(), bytesBefore);
    }

    // Stands before blocks, as members are initialised in this order and the count must be taken
    // first.
    const uint64_t bytesBefore = GetLowLevelAllocatedBytes();
    std::unique_ptr<VirtualBlockAllocator> blocks = std::make_unique<VirtualBlockAllocator>();
};
} // namespace

TEST_F(HeapsTest, TheRegistryFindsTheBlockOfAnyAddress)
{
    constexpr uint64_t kSize = 200 * kMiB; // more regions than positions
    char* block = static_cast<char*>(blocks->ReserveMemoryBlock(kSize, 5));
    ASSERT_NE(block, nullptr);
    for (const uint64_t offset : {uint64_t(0), uint64_t(262143), 80 * kMiB, 64 * kMiB - 1, kSize - 1})
    {
        EXPECT_EQ(blocks->GetIdentifier(block + offset), 5u) << offset;
        EXPECT_EQ(blocks->GetMemoryBlockFromPointer(block + offset), block) << offset;
    }
    // Committing 5 bytes gives one whole page, and the result says how much it was.
    EXPECT_EQ(blocks->CommitMemory(block, 5), blocks->RoundToPageSize(1));
    *block = 1;

    blocks->ReleaseMemoryBlock(block, kSize);
    EXPECT_EQ(blocks->GetMemoryBlockFromPointer(block + 80 * kMiB), nullptr);
    EXPECT_EQ(blocks->GetRegistryWord(reinterpret_cast<void*>(~uint64_t(0))), 0u);
}

TEST_F(HeapsTest, AHeapGrowsByPoolsAndGivesThemBack)
{
    // The odd pool size is rounded up: further down, the one pool that is left has exactly kMiB.
    TlsfHeapAllocator heap(kMiB - 5, TlsfHeapAllocator::kAnyThread, *blocks, "Heap");
    // Half a pool or more gets memory of its own, down to the page.
    void* large = heap.Allocate(kMiB / 2, 4096);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(large) % 4096, 0u);
    EXPECT_EQ(heap.GetPtrSize(large), kMiB / 2);
    // With pages of 4096 bytes, 524288 + 4096 + 31 = 528415 rounds up to 130 pages, or 532480.
    EXPECT_EQ(heap.GetReservedMemorySize(), blocks->RoundToPageSize(kMiB / 2 + 4096 + 31));

    heap.Prepare(2 * kMiB); // counts once it is used
    EXPECT_LT(heap.GetReservedMemorySize(), kMiB);
    std::vector<void*> small;
    while (heap.GetReservedMemorySize() < 4 * kMiB)
        small.push_back(heap.Allocate(100000, 16));
    // Fills the old size, so that its last byte shows below whether the whole content was kept.
    memset(large, 1, kMiB / 2);
    large = heap.Reallocate(large, kMiB, 16);
    EXPECT_EQ(static_cast<char*>(large)[kMiB / 2 - 1], 1);
    heap.Deallocate(large);

    for (void* block : small)
        heap.Deallocate(block);
    EXPECT_EQ(heap.GetAllocatedMemorySize(), 0u);
    EXPECT_EQ(heap.GetReservedMemorySize(), kMiB); // the pool that was emptied last

    // In place as long as there is room behind the block.
    void* block = heap.Allocate(1000, 16);
    EXPECT_EQ(heap.Reallocate(block, 5000, 16), block);
    void* next = heap.Allocate(1000, 16);
    void* moved = heap.Reallocate(block, 50000, 16);
    EXPECT_NE(moved, block);
    heap.Deallocate(next);
    heap.Deallocate(moved);
    EXPECT_EQ(heap.GetAllocatedMemorySize(), 0u);
    heap.Prepare(2 * kMiB); // and goes with the heap if it never is
}

TEST_F(HeapsTest, AnAllocatorTooManyHasNoMemory)
{
    CapturedLog log;
    std::vector<uint32_t> identifiers;
    TlsfHeapAllocator some(kMiB, TlsfHeapAllocator::kAnyThread, *blocks, "Some");
    // RegisterAllocator returns 0 when no identifier is left, which ends the loop. The message is
    // expected twice: for that call and for tooMany.
    while (const uint32_t identifier = MemoryManager::RegisterAllocator(some))
        identifiers.push_back(identifier);
    TlsfHeapAllocator tooMany(kMiB, TlsfHeapAllocator::kAnyThread, *blocks, "TooMany");
    EXPECT_EQ(tooMany.Allocate(100, 16), nullptr);
    // Identifiers belong to the whole process, so the other tests need them back.
    for (const uint32_t identifier : identifiers)
        MemoryManager::UnregisterAllocator(identifier);
    const char* const message = "More than 2048 Allocators are registered. Reduce allocator count\n";
    EXPECT_EQ(log.GetText(), std::string(message) + message);
}

TEST_F(HeapsTest, BucketsRoundStrangeSettingsAndEndWhenTheyAreFull)
{
    struct Case
    {
        uint32_t granularity, bucketCount, blockSize, blockCount;
        uint64_t largestSize, elementSize; // the latter for 20 bytes
        size_t capacity;                   // for elements of that size
    };
    // In the first row 16 * 8 gives a largest size of 128, and 20 bytes round up to 32. Two blocks
    // of 32768 make four times 16384 bytes, each good for 16384 / 32 - 1 = 511 elements. The third
    // row expects a granularity of 48 to act as 64, the largest size to stop at 2048 instead of
    // 6400, and 16384 / 64 - 1 = 255 elements. Without blocks, the last row has sizes but no room.
    constexpr Case kCases[] = {
        {16, 8, 32768, 2, 128, 32, 4 * 511},
        {8, 8, 16384, 1, 64, 24, 511},
        {48, 100, 1, 1, 2048, 64, 255},
        {16, 8, 16384, 0, 128, 0, 0},
    };
    for (const Case& c : kCases)
    {
        SCOPED_TRACE(&c - kCases);
        BucketAllocator buckets("Buckets", c.granularity, c.bucketCount, c.blockSize, c.blockCount, *blocks);
        EXPECT_EQ(buckets.GetLargestSize(), c.largestSize);
        EXPECT_EQ(buckets.Allocate(c.largestSize + 1, 16), nullptr);
        // An alignment of 32 is refused even where the elements are 32 or 64 bytes long.
        EXPECT_EQ(buckets.Allocate(20, 32), nullptr);

        std::vector<void*> elements;
        while (void* element = buckets.Allocate(20, 16))
        {
            EXPECT_EQ(buckets.GetPtrSize(element), c.elementSize);
            // Each element is filled with its index modulo 256, so that neighbours that overlap
            // show up in the check of byte 19 below.
            memset(element, int(elements.size()), 20);
            elements.push_back(element);
        }
        EXPECT_EQ(elements.size(), c.capacity);
        for (size_t i = 0; i < elements.size(); ++i)
        {
            EXPECT_EQ(static_cast<unsigned char*>(elements[i])[19], i % 256);
            buckets.Deallocate(elements[i]);
        }
        EXPECT_EQ(buckets.GetAllocatedMemorySize(), 0u);
        if (!elements.empty())
        {
            void* element = buckets.Allocate(20, 16);
            EXPECT_EQ(element, elements.back());
            buckets.Deallocate(element);
        }
    }
}

TEST_F(HeapsTest, EachSideHasItsHeap)
{
    BucketAllocator buckets("Buckets", 16, 8, 16384, 1, *blocks);
    TlsfHeapAllocator mainHeap(kMiB, TlsfHeapAllocator::kOneThread, *blocks, "Main");
    TlsfHeapAllocator threadHeap(kMiB, TlsfHeapAllocator::kAnyThread, *blocks, "Thread");
    DualThreadAllocator both("Both", buckets, mainHeap, threadHeap, *blocks);

    void* small = both.Allocate(24, 16);
    EXPECT_TRUE(buckets.Contains(small));
    // The buckets refuse this alignment, so the heap of the main side serves it.
    void* fromMain = both.Allocate(24, 32);
    EXPECT_TRUE(mainHeap.Contains(fromMain) && both.Contains(fromMain));
    void* grownFromMain = both.Allocate(1000, 16);
    memset(grownFromMain, 7, 1000);
    void* fromThread = nullptr;
    std::thread(
        [&]
        {
            fromThread = both.Allocate(1000, 16);
            EXPECT_TRUE(threadHeap.Contains(fromThread));
            // The block lies in the main heap, which is not for this thread, so even growing it
            // means a move to the thread heap.
            grownFromMain = both.Reallocate(grownFromMain, 3000, 16);
            EXPECT_TRUE(threadHeap.Contains(grownFromMain));
            EXPECT_EQ(static_cast<char*>(grownFromMain)[999], 7);
            EXPECT_TRUE(both.TryDeallocate(fromMain));
        })
        .join();
    EXPECT_GT(mainHeap.GetAllocatedMemorySize(), 1000u); // until the main thread looks after it
    both.FrameMaintenance(false);
    EXPECT_EQ(mainHeap.GetAllocatedMemorySize(), 0u);

    int foreign;
    EXPECT_FALSE(both.TryDeallocate(&foreign));
    for (void* block : {small, fromThread, grownFromMain})
        EXPECT_TRUE(both.TryDeallocate(block));
    EXPECT_EQ(both.GetAllocatedMemorySize() + buckets.GetAllocatedMemorySize(), 0u);
}

TEST_F(HeapsTest, TheSystemAllocatorKnowsItsBlocks)
{
    SystemAllocator allocator("System");
    char* block = static_cast<char*>(allocator.Allocate(100, 64));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
    EXPECT_EQ(allocator.GetPtrSize(block), 100u);
    EXPECT_TRUE(allocator.Contains(block));
    // Only the start of a block is in the index.
    EXPECT_FALSE(allocator.Contains(block + 16));
    memset(block, 3, 100);
    block = static_cast<char*>(allocator.Reallocate(block, 100000, 4096));
    EXPECT_EQ(block[99], 3);
    allocator.Deallocate(block);
    EXPECT_EQ(allocator.GetAllocatedMemorySize() + allocator.GetReservedMemorySize(), 0u);

    CapturedLog log;
    // block is stale now, but just its address is looked up; nothing behind it is read.
    allocator.Deallocate(block);
    EXPECT_EQ(allocator.Reallocate(block, 5, 16), nullptr);
    EXPECT_EQ(log.GetText(), "Unregistering memory that was not allocated using this allocator.\n"
                             "Unregistering memory that was not allocated using this allocator.\n");
    EXPECT_EQ(allocator.GetAllocatedMemorySize(), 0u);
}

TEST_F(HeapsTest, TheDebugAllocatorStopsWhoWritesTooFar)
{
    DebugAllocator allocator("Debug", DebugAllocator::kNoAccess);
    // 112 is a multiple of 16, so the block can be aligned and still end right where access is
    // denied.
    char* block = static_cast<char*>(allocator.Allocate(112, 16));
    block[0] = block[111] = 1;
    // The write runs in a child process, so the block is still usable here afterwards. volatile
    // keeps the compiler from dropping the write.
    EXPECT_DEATH(static_cast<volatile char*>(block)[112] = 1, "");
    block = static_cast<char*>(allocator.Reallocate(block, 1 << 20, 65536));
    EXPECT_EQ(block[111], 1);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 65536, 0u);
    allocator.Deallocate(block);
    EXPECT_FALSE(allocator.Contains(block));
    EXPECT_EQ(allocator.GetReservedMemorySize(), 0u);
}
