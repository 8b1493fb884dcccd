/*
 * Tests the heap behind the scripting runtime's allocations. A long random run of allocating,
 * resizing and freeing checks contents, alignment and the memory given back, and sizes too large
 * to serve must be refused. The second test fetches the callbacks meant for the runtime and calls
 * them before and after they are uninstalled, in a child process that reports through its exit
 * code.
 */
#include "Runtime/Mono/ScriptingHeap.h"

#include "Runtime/Mono/TrenoxFunctions.h"
#include "Tests/Support/CapturedLog.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <unistd.h>
#include <vector>

TEST(ScriptingHeap, KeepsBlocksApart)
{
    struct Block
    {
        uint8_t* memory;
        size_t size;
        uint8_t mark;
    };
    ScriptingHeap heap;
    // The fixed seed gives the same sequence in every run.
    std::mt19937 random(9);
    // A quarter of the sizes go up to 19999 and the others stay below 600. Zero is possible.
    const auto randomSize = [&] { return random() % 4 == 0 ? random() % 20000 : random() % 600; };
    std::vector<Block> blocks;
    for (int i = 0; i < 20000; ++i)
    {
        // Powers of two from 1 to 8192.
        const size_t alignment = size_t(1) << random() % 14;
        // Below 300 blocks one is added in every round, which also keeps the list from being empty
        // when a block is picked.
        if (blocks.size() < 300 || random() % 2)
        {
            const size_t size = randomSize();
            blocks.push_back({static_cast<uint8_t*>(heap.Allocate(size, alignment)), size, uint8_t(i)});
        }
        Block& block = blocks[random() % blocks.size()];
        // Fills the whole block, so that Reallocate has known bytes to carry over.
        memset(block.memory, block.mark, block.size);
        if (random() % 2)
        {
            // The added 1 avoids size 0, for which Reallocate returns null.
            const size_t size = randomSize() + 1;
            block.memory = static_cast<uint8_t*>(heap.Reallocate(block.memory, size, alignment));
            // Only the shorter length survives: going from 500 to 200 bytes, 200 are compared.
            for (size_t place = 0; place < std::min(size, block.size); ++place)
                ASSERT_EQ(block.memory[place], block.mark);
            ASSERT_EQ(uintptr_t(block.memory) % alignment, 0u);
            block.size = size;
        }
        else
        {
            heap.Free(block.memory);
            // The last block fills the gap, which also works when the freed block is the last one.
            block = blocks.back();
            blocks.pop_back();
        }
    }
    EXPECT_GT(heap.GetReservedMemory(), 50000u);
    for (const Block& block : blocks)
        heap.Free(block.memory);
    EXPECT_LE(heap.GetReservedMemory(), 16384u) << "pools without blocks are given back";

    // What the runtime never frees goes with the heap.
    heap.Allocate(100, 16);
    // Rounded up to 16, this size would wrap around to 0.
    EXPECT_EQ(heap.Allocate(~size_t(0) - 8, 16), nullptr);
    void* block = heap.Allocate(5000, 16);
    // A refused Reallocate must leave the block valid, as the next line uses it again.
    EXPECT_EQ(heap.Reallocate(block, ~size_t(0) - 8, 16), nullptr);
    EXPECT_EQ(heap.Reallocate(block, 0, 16), nullptr);
}

namespace
{
TrenoxMemoryCallbacks s_Callbacks;

/// In a process of its own: in this one the runtime may be running.
[[noreturn]] void CallTooLate()
{
    // Stands in for the runtime's function and copies the callbacks, so they can be called
    // directly. The lambda may capture nothing to fit the function pointer, hence the static.
    trenox_set_memory_callbacks = [](TrenoxMemoryCallbacks* callbacks) { s_Callbacks = *callbacks; };
    InstallScriptingMemoryCallbacks();
    // 8 times 600 is 4800 bytes, so 4799 is the last one.
    auto* zeroed = static_cast<char*>(s_Callbacks.allocateZeroed(8, 600));
    const bool isZeroed = zeroed[0] == 0 && zeroed[4799] == 0;
    // This product does not fit into size_t and must be refused.
    const bool isRefused = !s_Callbacks.allocateZeroed(~size_t(0) / 2, 4);
    UninstallScriptingMemoryCallbacks();

    CapturedLog log;
    // The order matters for the expected log: first Alloc, then AlignedRealloc, then Free. The old
    // block is passed in, but never read here.
    const bool isNull = !s_Callbacks.allocate(32) && !s_Callbacks.reallocateAligned(zeroed, 64, 16);
    s_Callbacks.free(zeroed);
    const bool isLogged = log.GetText() == "TRENOX Alloc called with 32 bytes after allocator was destroyed\n"
                                           "TRENOX AlignedRealloc called with 64 bytes after allocator was destroyed\n"
                                           "TRENOX Free after allocator was destroyed\n";
    // 7 means that all held. _exit ends the process without running static destructors or exit
    // handlers.
    _exit(isZeroed && isRefused && isNull && isLogged ? 7 : 1);
}
} // namespace

TEST(ScriptingHeapDeathTest, RefusesTheRuntimeAfterItsEnd)
{
    EXPECT_EXIT(CallTooLate(), testing::ExitedWithCode(7), "");
}
