/*
 * Checks how blocks are packed into pages of 32768 bytes, and that the limit on pages holds until
 * everything is released.
 */
#include "Runtime/Allocator/PageAllocator.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(PageAllocator, FillsPages)
{
    PageAllocator pages("Test", kMemDefault);
    PageAllocatorBlock block(pages);
    char* first = static_cast<char*>(block.Allocate(10));
    // The 10 bytes before are rounded up to 16; with these 32000 the next block starts at 32016.
    EXPECT_EQ(block.Allocate(32000), first + 16);
    EXPECT_EQ(block.Allocate(4, 4), first + 32016);
    memset(block.Allocate(100'000), 1, 100'000);   // a page to itself
    memset(block.Allocate(32'768, 64), 1, 32'768); // exactly a page
}

TEST(PageAllocator, RunsOutAndStartsAnew)
{
    CapturedLog log;
    PageAllocator pages("Test", kMemDefault);
    for (int round = 0; round < 2; ++round)
    {
        // 8192 pages of 32768 bytes are exactly the 256 MB of the message.
        for (int i = 0; i < 8192; ++i)
            ASSERT_NE(pages.AllocatePage(16), nullptr);
        EXPECT_EQ(pages.AllocatePage(16), nullptr);
        EXPECT_EQ(log.TakeText(), "Test Page Allocator out of memory. Maximum allowed memory: 256.0 MB\n");
        pages.ReleaseAll();
    }
}
