/*
 * Checks a byte buffer that grows in steps, first on one thread at its exact limits, then with a
 * writer against a reader. Both sides ask for a size, get back how much they may use, and commit
 * that much. The bytes follow a known sequence, so a lost or doubled one shows.
 */
#include "Runtime/Threads/ChainedRingBuffer.h"

#include <gtest/gtest.h>

#include <thread>

TEST(ChainedRingBuffer, GrowsToItsLimit)
{
    ChainedRingBuffer buffer(4, 20, kMemDefault);
    uint8_t value = 0;
    const auto write = [&](size_t size)
    {
        uint8_t* space = buffer.GetWritePtr(size);
        for (size_t i = 0; i < size; ++i)
            space[i] = value++;
        buffer.CommitWrite(size);
        return size;
    };
    EXPECT_EQ(write(3), 3u);
    // Only 1 of the first 4 bytes is left; the request is cut down to that and does not make the
    // buffer grow.
    EXPECT_EQ(write(3), 1u);
    EXPECT_EQ(write(0), 0u);
    EXPECT_EQ(buffer.GetTotalCapacity(), 4u);
    // Once full, it adds 8 bytes, then 16. The total was 12 before the last step, still under the
    // limit of 20.
    EXPECT_EQ(write(100), 8u);
    EXPECT_EQ(write(100), 16u);
    EXPECT_EQ(write(1), 0u); // 28 bytes: over the limit
    EXPECT_EQ(buffer.GetTotalCapacity(), 28u);

    for (uint8_t expected = 0; expected < 28;)
    {
        size_t size = 5;
        const uint8_t* bytes = buffer.GetReadPtr(size);
        ASSERT_GT(size, 0u);
        for (size_t i = 0; i < size; ++i)
            EXPECT_EQ(bytes[i], expected++);
        buffer.CommitRead(size);
    }
    // Reading has dropped the used-up 4 and 8 bytes; the last 16 serve again.
    EXPECT_EQ(buffer.GetTotalCapacity(), 16u);
    EXPECT_EQ(write(7), 7u);
}

TEST(ChainedRingBuffer, KeepsTheOrderBetweenTwoThreads)
{
    static constexpr uint64_t kBytes = 100000;
    ChainedRingBuffer buffer(1, 1000, kMemDefault);
    const auto write = [&]
    {
        for (uint64_t position = 0; position < kBytes;)
        {
            // Sizes go up to 97 here and to 89 in the reader, so the borders of the two sides keep
            // shifting.
            size_t size = std::min<uint64_t>(position % 97 + 1, kBytes - position);
            uint8_t* space = buffer.GetWritePtr(size);
            for (size_t i = 0; i < size; ++i)
                space[i] = uint8_t((position + i) * 31 >> 4);
            buffer.CommitWrite(size);
            position += size;
            if (size == 0)
                std::this_thread::yield();
        }
    };
    std::thread writer(write);
    uint64_t wrong = 0;
    for (uint64_t position = 0; position < kBytes;)
    {
        size_t size = position % 89 + 1;
        const uint8_t* bytes = buffer.GetReadPtr(size);
        for (size_t i = 0; i < size; ++i)
            wrong += bytes[i] != uint8_t((position + i) * 31 >> 4);
        buffer.CommitRead(size);
        position += size;
        if (size == 0)
            std::this_thread::yield();
    }
    writer.join();
    EXPECT_EQ(wrong, 0u);
}
