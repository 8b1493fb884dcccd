/*
 * Checks the TLSF allocator through its C functions, on pools that the tests provide. A random run
 * fills each allocation with a mark and compares it before it is resized or freed, so overlapping
 * blocks show up. The other test tries the limits of addresses, pool sizes and request sizes.
 */
#include "Runtime/Allocator/Tlsf.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{
struct TlsfTest : testing::Test
{
    // The allocator keeps its state in this buffer, so each test starts with a new one. The
    // alignment of 16 also makes controlMemory + 4 reliably misaligned.
    alignas(16) char controlMemory[kTlsfControlSize];
    tlsf_control* control = tlsf_create(controlMemory);
};
} // namespace

TEST_F(TlsfTest, KeepsContentsApartInARandomRun)
{
    struct Allocation
    {
        unsigned char* memory;
        size_t size;
        unsigned char mark;
    };
    // Elements of 8 bytes give the alignment that a pool needs; the pools have 160000 and 320000
    // bytes.
    std::vector<uint64_t> pools[] = {std::vector<uint64_t>(20000), std::vector<uint64_t>(40000)};
    for (std::vector<uint64_t>& pool : pools)
        ASSERT_EQ(tlsf_add_pool(control, pool.data(), pool.size() * 8), pool.data());

    std::mt19937 random(7);
    std::vector<Allocation> live;
    const auto check = [](const Allocation& allocation, size_t size)
    {
        EXPECT_GE(tlsf_block_size(allocation.memory), size);
        for (size_t i = 0; i < std::min(size, allocation.size); ++i)
            ASSERT_EQ(allocation.memory[i], allocation.mark);
    };
    for (int step = 0; step < 20000; ++step)
    {
        const size_t alignment = size_t(8) << random() % 8;
        const size_t size = 1 + random() % (random() % 8 ? 300 : 20000);
        // About 40 of 100 steps allocate and 30 free, so the pools fill up and requests also fail.
        if (live.empty() || random() % 5 < 2)
        {
            if (void* memory = tlsf_memalign(control, alignment, size))
            {
                EXPECT_EQ(reinterpret_cast<uintptr_t>(memory) % alignment, 0u);
                live.push_back({static_cast<unsigned char*>(memory), size, (unsigned char)(step)});
                memset(memory, live.back().mark, size);
            }
            continue;
        }
        Allocation& chosen = live[random() % live.size()];
        check(chosen, chosen.size);
        if (random() % 2)
        {
            void* moved = random() % 2 ? tlsf_realloc(control, chosen.memory, 8, size)
                                       : tlsf_resize(control, chosen.memory, 8, size);
            if (!moved)
                continue; // the old one is as it was
            chosen.memory = static_cast<unsigned char*>(moved);
            // Must come before the size is updated, since the check compares only the smaller of
            // the old and new sizes.
            check(chosen, size);
            chosen.size = size;
            memset(moved, chosen.mark, size);
            continue;
        }
        tlsf_free(control, chosen.memory);
        // The last entry fills the gap, which saves moving the others; if it is the chosen one, it
        // is simply dropped.
        chosen = live.back();
        live.pop_back();
    }
    for (const Allocation& allocation : live)
    {
        check(allocation, allocation.size);
        tlsf_free(control, allocation.memory);
    }
    for (std::vector<uint64_t>& pool : pools)
    {
        // Only true if the freed blocks were merged into one again, and required before the pool
        // is removed.
        EXPECT_TRUE(tlsf_is_pool_free(pool.data()));
        tlsf_remove_pool(control, pool.data());
    }
    EXPECT_EQ(tlsf_memalign(control, 8, 1), nullptr);
}

TEST_F(TlsfTest, RefusesWhatItCannotHold)
{
    alignas(8) char memory[64];
    testing::internal::CaptureStdout();
    EXPECT_EQ(tlsf_create(controlMemory + 4), nullptr);
    EXPECT_EQ(tlsf_add_pool(control, memory + 4, 60), nullptr);
    // One byte below the minimum of 0x28, which is 40.
    EXPECT_EQ(tlsf_add_pool(control, memory, 39), nullptr);
    // Beyond the upper limit, so it is refused by its size before the small array is touched.
    EXPECT_EQ(tlsf_add_pool(control, memory, (size_t(1) << 32) + 16), nullptr);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "tlsf_create: Memory must be aligned to 8 bytes.\n"
              "tlsf_add_pool: Memory must be aligned by 8 bytes.\n"
              "tlsf_add_pool: Memory size must be between 0x28 and 0x100000000 bytes.\n"
              "tlsf_add_pool: Memory size must be between 0x28 and 0x100000000 bytes.\n");

    EXPECT_EQ(tlsf_add_pool(control, memory, 40), memory);
    for (const size_t size : {size_t(0), size_t(25), size_t(0xFC000001), size_t(1) << 32, SIZE_MAX})
        EXPECT_EQ(tlsf_memalign(control, 8, size), nullptr) << size;
    // The smallest pool of 40 bytes loses 16 to bookkeeping, so 24 fit and 25 do not. The refusals
    // before must have left it intact.
    EXPECT_NE(tlsf_memalign(control, 8, 24), nullptr);
}
