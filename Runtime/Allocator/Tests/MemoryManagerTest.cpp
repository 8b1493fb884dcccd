/*
 * Exercises the global memory manager together with the caches of threads. The helpers ask the
 * thread's cache first and turn to the manager when it declines, so the tests pass through both
 * layers. They cover the choice of an allocator by label, blocks that change threads, temporary
 * memory that overflows or changes its size, and the reports for wrong frees and impossible
 * requests. The manager is shared by the tests, so a block that one leaves behind can upset the
 * byte counts of another.
 */
#include "Runtime/Allocator/MemoryManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/ThreadMemory.h"
#include "Runtime/Threads/Thread.h"
#include "Tests/Support/CapturedLog.h"

#include <cstring>
#include <gmock/gmock.h>
#include <random>
#include <thread>
#include <vector>

using testing::HasSubstr;
using testing::StartsWith;

namespace
{
// As AllocateWithLabel and FreeWithLabel, which use the C library when a sanitizer watches.

void* Allocate(uint64_t size, uint64_t alignment, MemLabelId label)
{
    // Null from the thread's side is no failure yet, it only means that the manager has to serve
    // the request.
    void* block = AllocateFromThread(size, alignment, label);
    return block ? block : GetMemoryManager().Allocate(size, alignment, label, 0, __FILE__, __LINE__);
}

void Free(void* block, MemLabelId label)
{
    // False means that the thread did not take the block, so it is given back here exactly once.
    if (!FreeToThread(block, label))
        GetMemoryManager().Deallocate(block, label);
}

/// From before main, and so from before the set-up.
void* const s_EarlyBlock = GetMemoryManager().Allocate(100, 16, kMemTexture, 0, __FILE__, __LINE__);
} // namespace

TEST(MemoryManager, SendsLabelsToTheirAllocators)
{
    MemoryManager& manager = GetMemoryManager();
    // The allocator that serves a label and its thread label are checked apart, because they can
    // differ: kMemTexture is served by ALLOC_GFX, but its thread label is kMemGfxThread.
    const auto expect = [&](MemLabelId label, const char* allocator, MemLabelId threadLabel)
    {
        EXPECT_STREQ(manager.GetAllocator(label).GetName(), allocator) << GetMemLabelName(label);
        EXPECT_EQ(manager.GetCorrespondingThreadLabel(label), threadLabel) << GetMemLabelName(label);
    };
    expect(kMemTempAlloc, "ALLOC_TEMP_TLS", kMemTempJobAlloc);
    expect(kMemTempJobAlloc, "ALLOC_TEMP_JOB_4_FRAMES (JobTemp)", kMemTempJobAlloc);
    expect(kMemTempJob1Frame, "ALLOC_TEMP_JOB_1_FRAME", kMemTempJob1Frame);
    expect(kMemTempJobAsync, "ALLOC_TEMP_JOB_ASYNC (Background)", kMemTempJobAsync);
    expect(kMemDynamicArray, "ALLOC_DEFAULT", kMemThread);
    expect(kMemNewDelete, "ALLOC_DEFAULT", kMemThread);
    expect(kMemThread, "ALLOC_DEFAULT_THREAD", kMemThread);
    expect(kMemTexture, "ALLOC_GFX", kMemGfxThread);
    expect(kMemGfxThread, "ALLOC_GFX_THREAD", kMemGfxThread);
    expect(kMemFile, "ALLOC_CACHEOBJECTS", kMemFile);
    expect(kMemTypeTree, "ALLOC_TYPETREE", kMemTypeTree);
    expect(kMemBootstrap, "ALLOC_FALLBACK", kMemThread);
    // A label made from a bare number falls back to the default allocator, yet keeps itself as its
    // thread label, unlike kMemDynamicArray.
    expect({300}, "ALLOC_DEFAULT", {300});

    // The block was asked for with kMemTexture but belongs to the bootstrap allocator, so its
    // owner has to be found by address and not by label.
    AllocatorBase* bootstrap = manager.GetAllocatorContainingPtr(s_EarlyBlock);
    EXPECT_EQ(bootstrap, &manager.GetAllocator(kMemBootstrap));
    const uint64_t bytes = bootstrap->GetAllocatedMemorySize();
    Free(s_EarlyBlock, kMemTexture);
    // The allocator may count more than the 100 bytes requested, so the drop only has to be at
    // least that large.
    EXPECT_LE(bootstrap->GetAllocatedMemorySize(), bytes - 100);
}

TEST(MemoryManager, KeepsBlocksOfAllThreadsApartInARandomRun)
{
    // Sits at the start of the memory it describes; the bytes behind it are filled with the mark.
    // Whichever thread takes the block can therefore check and free it without further data.
    struct Block
    {
        uint32_t size;
        MemLabelId label;
        unsigned char mark;
    };
    constexpr MemLabelId kLabels[] = {kMemTexture, kMemTypeTree, kMemGfxThread};
    // A slot owns the block in it. Taking and putting by exchange gives a block to one thread at a
    // time, and lets it be freed by a thread that did not allocate it.
    std::atomic<Block*> shared[200] = {};
    const auto run = [&](unsigned seed)
    {
        std::mt19937 random(seed);
        for (int step = 0; step < 10000; ++step)
        {
            Block* block = shared[random() % std::size(shared)].exchange(nullptr);
            const uint32_t size = sizeof(Block) + random() % (random() % 50 ? 1500 : 100000);
            if (block)
            {
                const unsigned char* bytes = reinterpret_cast<unsigned char*>(block);
                for (uint32_t i = sizeof(Block); i < block->size; ++i)
                    ASSERT_EQ(bytes[i], block->mark);
                // Three out of four blocks found are freed; the others are resized and go back
                // into a slot.
                if (random() % 4)
                {
                    Free(block, block->label);
                    continue;
                }
                // Only the shorter length survives a resize: from 1000 to 400 bytes, the first 400
                // are compared.
                const uint32_t kept = std::min(size, block->size);
                // Read beforehand, since the old block may be gone after Reallocate.
                const unsigned char mark = block->mark;
                block = static_cast<Block*>(
                    GetMemoryManager().Reallocate(block, size, 16, block->label, 0, __FILE__, __LINE__));
                for (uint32_t i = sizeof(Block); i < kept; ++i)
                    ASSERT_EQ(reinterpret_cast<unsigned char*>(block)[i], mark);
                // The header was carried over with the old size in it.
                block->size = size;
            }
            else
            {
                const MemLabelId label = kLabels[random() % std::size(kLabels)];
                const uint64_t alignment = random() % 4 ? 8 : 256;
                block = static_cast<Block*>(Allocate(size, alignment, label));
                EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
                *block = {size, label, (unsigned char)(step)};
            }
            // Starts behind the header, which must survive, and comes before the exchange, after
            // which another thread may already own the block.
            memset(block + 1, block->mark, size - sizeof(Block));
            // A block that was already in the slot comes back here and is freed, so none gets
            // lost.
            if (Block* old = shared[random() % std::size(shared)].exchange(block))
                Free(old, old->label);
        }
        ThreadCache::EmptyForThisThread();
    };
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed < 4; ++seed)
        threads.emplace_back(run, seed);
    // This thread takes part as a fourth one, so blocks also pass between it and the started
    // threads.
    run(0);
    for (std::thread& thread : threads)
        thread.join();
    for (std::atomic<Block*>& block : shared)
        if (block)
            Free(block, block.load()->label);
    // The counts are compared with zero only after the cache is emptied and maintenance has run.
    ThreadCache::EmptyForThisThread();
    GetMemoryManager().FrameMaintenance(false);
    for (const MemLabelId label : kLabels)
        EXPECT_EQ(GetMemoryManager().GetAllocator(label).GetAllocatedMemorySize(), 0u) << GetMemLabelName(label);
}

TEST(MemoryManager, TemporaryMemoryOverflowsIntoOtherAllocators)
{
    MemoryManager& manager = GetMemoryManager();
    // 9 MiB is too much for the thread's temporary memory, and twice that, 18 MiB, for the job
    // memory as well. The sizes thus go one step further down the fallbacks each time.
    constexpr uint64_t kTooMuch = 9 << 20;
    const auto getOwner = [&](uint64_t size)
    {
        void* block = manager.Allocate(size, 16, kMemTempAlloc, 0, __FILE__, __LINE__);
        // The owner is looked up while the block is still allocated. The block is then freed with
        // the temporary label, whichever allocator it came from.
        const std::string owner = manager.GetAllocatorContainingPtr(block)->GetName();
        manager.Deallocate(block, kMemTempAlloc);
        return owner;
    };
    EXPECT_EQ(getOwner(100), "ALLOC_TEMP_TLS");
    EXPECT_EQ(getOwner(kTooMuch), "ALLOC_TEMP_JOB_4_FRAMES (JobTemp)");
    EXPECT_EQ(getOwner(2 * kTooMuch), "ALLOC_DEFAULT");

    std::string owners[2];
    std::thread([&] { owners[0] = getOwner(100); }).join(); // no engine thread, so without temporary memory
    Thread thread;
    // Run takes a plain function and one pointer, so the lambda and the place for its result
    // travel as a pair. The pair is on this stack and must last until WaitForExit returns.
    std::pair call(getOwner, &owners[1]);
    thread.Run(
        [](void* userData) -> void*
        {
            auto& [function, owner] = *static_cast<decltype(call)*>(userData);
            *owner = function(100);
            return nullptr;
        },
        &call);
    thread.WaitForExit();
    EXPECT_EQ(owners[0], "ALLOC_TEMP_JOB_ASYNC (Background)");
    EXPECT_EQ(owners[1], "ALLOC_TEMP_TLS");
}

TEST(MemoryManager, ResizesTemporaryMemoryOnceItIsEmpty)
{
    constexpr uint64_t kUsual = 4 << 20;
    MemoryManager& manager = GetMemoryManager();
    void* block = manager.Allocate(100, 16, kMemTempAlloc, 0, __FILE__, __LINE__);
    // The size is rounded up: 8388603 bytes become 8388608, which is 2 * kUsual.
    EXPECT_TRUE(manager.SetTempAllocatorRequestedSize(2 * kUsual - 5));
    // With a block still allocated, maintenance must leave the old size in place.
    manager.FrameMaintenance(false);
    EXPECT_EQ(manager.GetTempAllocatorSize(), kUsual);
    manager.Deallocate(block, kMemTempAlloc);
    manager.FrameMaintenance(false);
    EXPECT_EQ(manager.GetTempAllocatorSize(), 2 * kUsual);
    // Zero asks for the usual size again. Nothing is allocated now, so the change shows without
    // another round of maintenance.
    EXPECT_TRUE(manager.SetTempAllocatorRequestedSize(0));
    EXPECT_EQ(manager.GetTempAllocatorSize(), kUsual);
}

TEST(MemoryManager, ReportsBlocksThatAreFreedTwice)
{
    // Keeps a live kMemTexture block around until the wrong frees are done.
    void* const keepsThePool = Allocate(40000, 16, kMemTexture);
    CapturedLog log;
    for (const uint64_t size : {20, 1000, 100000})
    {
        SCOPED_TRACE(size);
        void* block = Allocate(size, 16, kMemTexture);
        Free(block, kMemTexture);
        Free(block, kMemTexture);
        // Had the second free stored the block again, both requests would get the same address.
        void* const others[] = {Allocate(size, 16, kMemTexture), Allocate(size, 16, kMemTexture)};
        EXPECT_NE(others[0], others[1]);
        for (void* other : others)
            Free(other, kMemTexture);
    }
    void* block = Allocate(5000, 16, kMemTexture);
    Free(block, kMemTexture);
    // With the cache emptied in between, the second free finds nothing in a bin, and the allocator
    // below has to notice it.
    ThreadCache::EmptyForThisThread();
    Free(block, kMemTexture);
    void* ofMainThread = Allocate(6000, 16, kMemTexture);
    std::thread(
        [&]
        {
            Free(ofMainThread, kMemTexture);
            Free(ofMainThread, kMemTexture);
        })
        .join();
    GetMemoryManager().FrameMaintenance(false);
    Free(keepsThePool, kMemTexture);

    const std::string warning = "Calling Deallocate on pointer, that can not be deallocated by allocator ALLOC_GFX";
    // The lines follow the order of the frees: 20 and 1000 bytes, then 100000 and the 5000 from
    // the emptied cache, which name the main heap, and last the block freed on the other thread.
    EXPECT_EQ(log.GetText(),
              warning + "\n" + warning + "\n" + warning + "_MAIN\n" + warning + "_MAIN\n" + warning + "\n");
}

TEST(MemoryManager, ReportsWhatItCannotServe)
{
    CapturedLog log;
    MemoryManager& manager = GetMemoryManager();
    EXPECT_EQ(AllocateWithLabel(UINT64_MAX - 60000, 16, kMemDefault), nullptr);
    // The product of 2^33 and 2^33 is 2^66, which would wrap to 0 in 64 bits and look like a tiny
    // request.
    EXPECT_EQ(CallocateWithLabel(uint64_t(1) << 33, uint64_t(1) << 33, 16, kMemDefault), nullptr);
    EXPECT_EQ(log.TakeText(), "Overflow in memory allocator.\nOverflow in memory allocator.\n");

    // 2^50 bytes, the 1125899906842624 of the message: no overflow, but more than the system
    // gives.
    constexpr uint64_t kTooMuch = uint64_t(1) << 50;
    EXPECT_EQ(manager.Allocate(kTooMuch, 16, kMemTexture, kMemoryFailureExpected, "File.cpp", 7), nullptr);
    EXPECT_EQ(log.GetText(), "");
    // Asks for an alignment of 8, while the report names the 16 it was raised to.
    EXPECT_EQ(manager.Allocate(kTooMuch, 8, kMemTexture, 0, "File.cpp", 7), nullptr);
    EXPECT_THAT(log.GetText(), StartsWith("Could not allocate memory: System out of memory!\n"
                                          "Trying to allocate: 1125899906842624B with 16 alignment. MemoryLabel: "
                                          "Texture\n"
                                          "Allocation happened at: Line:7 in File.cpp\n"
                                          "Memory overview\n\n["));
    EXPECT_THAT(log.GetText(), HasSubstr("\n[ ALLOC_GFX ] used: "));
}
