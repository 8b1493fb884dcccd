/*
 * Checks temporary memory that lasts as long as the scope it was taken in. One test opens and
 * closes nested scopes at random and looks for overwritten blocks. The other covers threads
 * without a scope: the main thread gets memory that lasts until a reset, another thread gets null
 * and a message in the log.
 */
#include "Runtime/Allocator/ManagedTempMemory.h"

#include "Runtime/Threads/CurrentThread.h"
#include "Tests/Support/CapturedLog.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <thread>
#include <vector>

/// Whatever scopes come and go, nobody gets memory that somebody still has.
TEST(ManagedTempMemory, LastsAsLongAsItsScope)
{
    struct Scope
    {
        std::unique_ptr<ManagedTempMemScope> scope;
        std::vector<std::pair<uint8_t*, size_t>> blocks; // each filled with the scope's depth
    };
    std::mt19937 random(3);
    std::vector<Scope> scopes;
    for (int i = 0; i < 5000; ++i)
    {
        const uint32_t choice = random() % 10;
        if (scopes.empty() || (choice == 0 && scopes.size() < 30))
        {
            const auto policy = ManagedTempMemScopePolicy(random() % 2);
            scopes.push_back({std::make_unique<ManagedTempMemScope>(policy), {}});
        }
        else if (choice == 1)
        {
            // The innermost scope is at the back, so its depth equals scopes.size() until the pop
            // below. A block of one byte has place 0 checked three times.
            for (const auto& [block, size] : scopes.back().blocks)
                for (size_t place : {size_t(0), size / 2, size - 1})
                    ASSERT_EQ(block[place], scopes.size());
            scopes.pop_back();
        }
        else
        {
            const size_t size = random() % (choice == 2 ? 500000 : 5000) + 1, alignment = size_t(1) << random() % 10;
            auto* block = static_cast<uint8_t*>(AllocateManagedTempMem(size, alignment));
            // Even a request with alignment 1 must land on a multiple of 64.
            ASSERT_EQ(uintptr_t(block) % std::max<size_t>(alignment, 64), 0u);
            memset(block, int(scopes.size()), size);
            scopes.back().blocks.push_back({block, size});
        }
    }
    // Popping closes the innermost scope first, an order that the vector's own destructor does not
    // promise.
    while (!scopes.empty())
        scopes.pop_back();
}

TEST(ManagedTempMemory, OnlyTheMainThreadDoesWithoutScopes)
{
    CurrentThread::SetMainThread();
    void* first = AllocateManagedTempMem(100, 1);
    EXPECT_NE(first, AllocateManagedTempMem(100, 1));
    ResetMainThreadManagedTempMem();
    // The reset rewinds to the start, and a request for zero bytes still gets an address there.
    EXPECT_EQ(first, AllocateManagedTempMem(0, 1));
    EXPECT_EQ(AllocateManagedTempMem(~size_t(0), 1), nullptr);
    ResetMainThreadManagedTempMem();

    CapturedLog log;
    std::thread(
        []
        {
            EXPECT_EQ(AllocateManagedTempMem(100, 1), nullptr);
            ManagedTempMemScope scope;
            EXPECT_NE(AllocateManagedTempMem(100, 1), nullptr);
        })
        .join();
    EXPECT_EQ(log.GetText(),
              "Allocator.Temp allocations are only allowed on the main thread or job worker thread with an "
              "explicit ManagedTempMemScope.\n");
}
