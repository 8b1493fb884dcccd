/*
 * Tests the two kinds of temporary memory, a stack and a linear allocator shared by threads, both
 * on top of reserved virtual memory. The stack tests follow exact addresses, to show where headers
 * go and when space returns. The tests of job memory cover its settings, the reuse of emptied
 * blocks, the age of allocations in frames, and threads that allocate at the same time.
 */
#include "Runtime/Allocator/TLSAllocator.h"
#include "Runtime/Allocator/ThreadsafeLinearAllocator.h"
#include "Tests/Support/CapturedLog.h"

#include <cstring>
#include <gmock/gmock.h>
#include <memory>
#include <thread>
#include <vector>

using testing::HasSubstr;

namespace
{
struct TemporaryMemoryTest : testing::Test
{
    // Belongs to the fixture, so it outlives the allocators that the test bodies build on it.
    std::unique_ptr<VirtualBlockAllocator> blocks = std::make_unique<VirtualBlockAllocator>();
};
} // namespace

TEST_F(TemporaryMemoryTest, AStackTakesBlocksBackInAnyOrder)
{
    const uint64_t page = blocks->RoundToPageSize(1);
    char* memory = static_cast<char*>(blocks->ReserveMemoryBlock(VirtualBlockAllocator::kRegionSize, 1));
    blocks->CommitMemory(memory, page);
    // One page is committed and the limit is two, so the stack has to commit the second itself
    // when it grows.
    StackAllocator stack("Stack", {memory, page, 2 * page}, *blocks);

    void* a = stack.Allocate(100, 16);
    void* b = stack.Allocate(50, 64);
    EXPECT_EQ(a, memory + 16);
    // The first block ends at 116, rounded up to 128. With 16 bytes for a header that makes 144,
    // and the next multiple of 64 is 192.
    EXPECT_EQ(b, memory + 128 + 64);
    void* c = stack.Allocate(1, 16);
    EXPECT_TRUE(stack.TryDeallocate(b));
    // Its place is still below c, but it is already marked as free, so a second free is refused.
    EXPECT_FALSE(stack.TryDeallocate(b));
    // Freeing the top block also uncovers b, freed earlier, so the top falls back to 128.
    EXPECT_TRUE(stack.TryDeallocate(c));
    void* d = stack.Allocate(10, 16);
    EXPECT_EQ(d, memory + 128 + 16); // b and c are gone, a is not

    // Only the block on top can grow where it is, and only so far.
    memset(d, 5, 10);
    EXPECT_EQ(stack.Reallocate(d, page + 10, 16), d);
    EXPECT_EQ(stack.Reallocate(d, 2 * page, 16), nullptr);
    EXPECT_EQ(stack.Allocate(page, 16), nullptr);
    // A size near the maximum must not wrap around when header and alignment are added.
    EXPECT_EQ(stack.Allocate(UINT64_MAX - 100000, 16), nullptr);
    // Not on top, so even one more byte means a move to above d.
    void* movedA = stack.Reallocate(a, 101, 16);
    EXPECT_GT(movedA, d);
    EXPECT_EQ(static_cast<char*>(d)[9], 5);
    // One for each of the three refused requests; the move of a does not count.
    EXPECT_EQ(stack.GetFigures().overflowCount, 3u);

    // The first address behind the stack's limit is not its own.
    EXPECT_FALSE(stack.TryDeallocate(memory + 2 * page));
    EXPECT_TRUE(stack.TryDeallocate(d));
    EXPECT_TRUE(stack.TryDeallocate(movedA));
    EXPECT_TRUE(stack.IsEmpty());
    EXPECT_EQ(stack.GetAllocatedMemorySize(), 0u);
    // The test reserved this memory, not the stack, so the test gives it back.
    blocks->ReleaseMemoryBlock(memory, VirtualBlockAllocator::kRegionSize);
}

TEST_F(TemporaryMemoryTest, JobMemoryReportsStrangeSettings)
{
    CapturedLog log;
    ThreadsafeLinearAllocator(100, 100, 4, true, "A", *blocks);
    // 200 MiB is both too large and no power of two. Each check reports the value as it was passed
    // in, while the result is the clamped one.
    ThreadsafeLinearAllocator(200 << 20, 1, 4, true, "B", *blocks);
    EXPECT_EQ(log.GetText(),
              "Allocator A: Blocksize 100 must be between a power of 2 value. Value will be rounded up to 128\n"
              "Allocator A: MaxBlockCount 100 must be between 2 and 64. Value will be clamped to 64\n"
              "Allocator B: Blocksize 209715200 must be between 32 and 134217728. Value will be clamped to 134217728\n"
              "Allocator B: Blocksize 209715200 must be between a power of 2 value. Value will be rounded up to "
              "134217728\n"
              "Allocator B: MaxBlockCount 1 must be between 2 and 64. Value will be clamped to 2\n");
}

TEST_F(TemporaryMemoryTest, JobMemoryIsUsedAgainOnceABlockIsEmpty)
{
    ThreadsafeLinearAllocator allocator(4096, 2, 1, true, "Jobs", *blocks);
    EXPECT_EQ(allocator.Allocate(8 * 4096, 16), nullptr); // with its header, too large
    void* inFirst = allocator.Allocate(4000, 16);
    // With its header this needs four times 4096 bytes, so the two blocks reserve five times 4096
    // in all.
    void* inSecond = allocator.Allocate(15000, 64);
    EXPECT_EQ(allocator.GetReservedMemorySize(), 5 * 4096u);
    EXPECT_EQ(allocator.GetPtrSize(inSecond), 15000u);
    EXPECT_EQ(allocator.Allocate(4000, 16), nullptr); // both blocks are in use
    allocator.Deallocate(inFirst);
    // The emptied block starts again at its beginning, hence the same address and no further
    // reservation.
    EXPECT_EQ(allocator.Allocate(4000, 16), inFirst);
    EXPECT_EQ(allocator.GetReservedMemorySize(), 5 * 4096u);
    allocator.Deallocate(inFirst);
    allocator.Deallocate(inSecond);
    EXPECT_EQ(allocator.GetAllocatedMemorySize(), 0u);
    // Refused although both blocks are empty, because of the alignment of 1 MiB.
    EXPECT_EQ(allocator.Allocate(100, 1 << 20), nullptr);
}

TEST_F(TemporaryMemoryTest, JobMemoryReportsWhatIsFreedLateOrTwice)
{
    CapturedLog log;
    ThreadsafeLinearAllocator allocator(4096, 8, 1, true, "Jobs", *blocks);
    void* inTime = allocator.Allocate(10, 16);
    void* late = allocator.Allocate(10, 16);
    allocator.FrameMaintenance(false);
    // One frame old, which is still within the permitted lifetime of 1.
    allocator.Deallocate(inTime);
    EXPECT_EQ(log.GetText(), "");
    allocator.Deallocate(inTime);
    EXPECT_EQ(log.TakeText(), "Invalid memory pointer was detected in ThreadsafeLinearAllocator::Deallocate!\n");
    allocator.FrameMaintenance(false);
    allocator.Deallocate(late);
    EXPECT_EQ(log.TakeText(), "Internal: deleting an allocation that is older than its permitted lifetime of 1 frames "
                              "(age = 2)\n");

    // A block that is left behind with something in it is reported once.
    void* leak = allocator.Allocate(10, 16);
    // Using 4000 of a block's 4096 bytes makes the allocator move on and leave the block with the
    // leak behind.
    allocator.Deallocate(allocator.Allocate(4000, 16));
    for (int frame = 0; frame < 20; ++frame)
        allocator.FrameMaintenance(false);
    EXPECT_THAT(log.GetText(), HasSubstr("more than the maximum lifespan of 1 frames old"));
    // The first and the last occurrence are the same, so 20 frames gave a single report.
    EXPECT_EQ(log.GetText().find("maximum lifespan"), log.GetText().rfind("maximum lifespan"));
    log.TakeText();
    // With true, what remains is reported again, even though its block was already reported.
    allocator.FrameMaintenance(true);
    EXPECT_THAT(log.GetText(), HasSubstr("Internal: There are remaining Allocations on the JobTempAlloc."));
    allocator.Deallocate(leak);
}

TEST_F(TemporaryMemoryTest, JobMemoryComesOutEvenAmongManyThreads)
{
    for (const uint32_t blockCount : {4, 64}) // with one cursor for all threads, and with several
    {
        SCOPED_TRACE(blockCount);
        ThreadsafeLinearAllocator allocator(1024, blockCount, 4, false, "Jobs", *blocks);
        std::vector<std::thread> threads;
        for (int t = 0; t < 4; ++t)
            threads.emplace_back(
                [&, t]
                {
                    void* held[16] = {};
                    for (int i = 0; i < 20000; ++i)
                    {
                        // 7 and 16 have no common factor, so 16 steps visit each slot once and a
                        // block is held for 16 steps.
                        void*& block = held[i * 7 % 16];
                        if (block)
                        {
                            // Another number here would mean that two threads were given the same
                            // memory. The smallest size, 4, just holds the int.
                            EXPECT_EQ(*static_cast<int*>(block), t);
                            allocator.Deallocate(block);
                        }
                        block = allocator.Allocate(4 + i % 200, 16);
                        // Null is allowed: the blocks can all be in use, and the slot then stays
                        // empty for a while.
                        if (block)
                            *static_cast<int*>(block) = t;
                    }
                    for (void* block : held)
                        allocator.Deallocate(block);
                });
        for (std::thread& thread : threads)
            thread.join();
        EXPECT_EQ(allocator.GetAllocatedMemorySize(), 0u);
        std::vector<void*> all; // every block but the current ones is free again
        // A block of 1024 bytes holds only one of these, so the count tells how many blocks were
        // available.
        while (void* block = allocator.Allocate(1000, 16))
            all.push_back(block);
        // Up to six blocks may be missing, so of 64 at least 58 must come. Adding on the left
        // avoids an unsigned subtraction that would wrap for 4 blocks.
        EXPECT_GE(all.size() + 6, blockCount);
        for (void* block : all)
            allocator.Deallocate(block);
    }
}
