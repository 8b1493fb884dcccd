#include "Modules/Video/AVFoundation/VideoReadBuffers.h"

#include <gtest/gtest.h>
#include <vector>

/// How many sweeps it takes until blocks that came back together are gone.
static int CountSweeps(size_t blockCount)
{
    std::vector<std::shared_ptr<uint8_t>> blocks(blockCount);
    for (std::shared_ptr<uint8_t>& block : blocks)
        block = VideoReadBuffers::AcquireBlock(200000);
    blocks.clear();
    EXPECT_EQ(VideoReadBuffers::GetIdleCount(), blockCount);
    int sweeps = 0;
    for (; VideoReadBuffers::GetIdleCount() > 0; ++sweeps)
        VideoReadBuffers::Sweep();
    return sweeps;
}

TEST(VideoReadBuffersTest, KeepsBlocksForAWhile)
{
    // The one that came back last is the first to be used again, for as much as it has room for.
    auto first = VideoReadBuffers::AcquireBlock(1),
         second = VideoReadBuffers::AcquireBlock(VideoReadBuffers::kMinBlockSize);
    const uint8_t* const last = first.get();
    second.reset();
    first.reset();
    EXPECT_EQ(VideoReadBuffers::GetIdleCount(), 2);
    EXPECT_EQ(VideoReadBuffers::AcquireBlock(77).get(), last);
    EXPECT_NE(VideoReadBuffers::AcquireBlock(VideoReadBuffers::kMinBlockSize + 1).get(), last);
    while (VideoReadBuffers::GetIdleCount() > 0)
        VideoReadBuffers::Sweep();

    EXPECT_EQ(CountSweeps(1), 11);
    EXPECT_EQ(CountSweeps(20), 11); // the last of them
}
