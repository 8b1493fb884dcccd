/*
 * Checks the sizes and addresses that a growing buffer, a string builder and a block pool arrive
 * at. The expected numbers follow from the sizes given to the constructors, so a change of the
 * growth rules shows up here.
 */
#include "Runtime/Core/AlignedGrowableBuffer.h"
#include "Runtime/Core/ChunkedStringBuilder.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/Math/Rounding.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <string>

TEST(AlignedGrowableBuffer, GrowsByItsStep)
{
    // The record of 12 starts at 252 and ends at 264, beyond the first 256. A step leads to 256 +
    // 8192 = 8448, and doubling makes that 16896. A record larger than the step sets the growth
    // itself: 256 + 10000.
    const struct
    {
        AlignedGrowableBuffer::GrowthMode mode;
        size_t used, record, capacity;
    } cases[] = {
        {AlignedGrowableBuffer::kGrowByStep, 250, 12, 8448},
        {AlignedGrowableBuffer::kGrowAndDouble, 250, 12, 16896},
        {AlignedGrowableBuffer::kGrowByStep, 0, 10000, 10256},
    };
    for (const auto& [mode, used, record, capacity] : cases)
    {
        AlignedGrowableBuffer buffer(kMemGfxDevice, 256, 8192, mode);
        memset(buffer.Append(used, 1), 'a', used);
        buffer.Append(record, 4);
        EXPECT_EQ(buffer.GetCapacity(), capacity);
        const AlignedGrowableBuffer copy(buffer, kMemVFX);
        EXPECT_EQ(copy.GetCapacity(), capacity);
        EXPECT_EQ(std::string(copy.GetData(), copy.GetData() + used), std::string(used, 'a'));
    }

    // The gap before the record counts too.
    AlignedGrowableBuffer buffer(kMemGfxDevice, 5, 1, AlignedGrowableBuffer::kGrowByStep);
    // Aligned to 4, the next record starts at 8 and ends at 12; growth by its size alone would
    // stop at 9.
    buffer.Append(5, 1);
    buffer.Append(4, 4);
    EXPECT_GE(buffer.GetCapacity(), buffer.GetSize());
}

TEST(ChunkedStringBuilder, JoinsItsChunks)
{
    ChunkedStringBuilder builder(512, kMemTempAlloc);
    const std::string text(700, 'x');
    builder.Append(text);
    char* cursor = nullptr;
    char* position = builder.GetWriteBuffer(&cursor, true);
    // 700 characters don't fit into 512, so a chunk of 1024 is expected, with 324 left.
    EXPECT_EQ(cursor - position, 1024 - 700);
    *position++ = '!';
    // Passing the advanced position back tells the builder that one character was written; the "!"
    // in the joined text depends on it.
    builder.GetWriteBuffer(&position, false);
    builder.AppendInt(-42);
    builder.AppendUInt64(UINT64_MAX);
    EXPECT_EQ(builder.Join(), text + "!-4218446744073709551615");
}

TEST(MemoryPool, HandsOutWholePages)
{
    MemoryPool pool(kMemPoolAlloc, 112, 32768, 16);
    char* first = static_cast<char*>(pool.AllocateBlock());
    // 32768 / 112 is 292 and a remainder, so 292 blocks fill the first page and the next one opens
    // a second.
    for (int i = 1; i < 292; ++i)
        EXPECT_EQ(pool.AllocateBlock(), first + i * 112);
    EXPECT_EQ(pool.GetPageCount(), 1u);
    pool.AllocateBlock();
    EXPECT_EQ(pool.GetPageCount(), 2u);
    pool.Deallocate(first);
    pool.Deallocate(first + 112);
    pool.Deallocate(nullptr);
    // The block freed last comes back first, and freeing null in between changes nothing.
    EXPECT_EQ(pool.AllocateBlock(), first + 112);
    EXPECT_EQ(pool.AllocateBlock(), first);

    CapturedLog log;
    EXPECT_EQ(pool.Allocate(113), nullptr);
    EXPECT_EQ(log.GetText(), "requested larger amount than block size! requested: 113, blocksize: 112\n");
    EXPECT_EQ(MemoryPool(kMemPoolAlloc, 3, 5000, 16).GetBlocksPerPage(), 1024u);
}

// An alignment of 32 bits doesn't cut what is beyond them.
static_assert(AlignUp((uint64_t(1) << 40) + 1, 16U) == (uint64_t(1) << 40) + 16);
