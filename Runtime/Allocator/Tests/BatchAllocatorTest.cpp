/*
 * Checks that one Commit places all arrays in a single block, in the order in which they were
 * added, and that it fails as a whole when the size is too large to count.
 */
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Allocator/Allocate.h"

#include <gtest/gtest.h>

namespace
{
struct Header
{
    int64_t padding[3];
    int32_t* numbers;
    int8_t* empty;
};
} // namespace

TEST(BatchAllocator, PlacesArraysInsideOthers)
{
    const int32_t source[] = {7, 8, 9};
    Header* header;
    BatchAllocator batch;
    const int32_t root = batch.Add(&header, 1);
    // Header takes 40 bytes, so the two numbers lie at 40 to 47, the empty array at 48, and the
    // next array at 64 after the alignment.
    batch.AddInside(root, offsetof(Header, numbers), 2, source, 3); // more to copy than there is room
    batch.AddInside<int8_t>(root, offsetof(Header, empty), 0);
    batch.AlignNextToCacheLine();
    int64_t* more[70];
    for (int64_t*& array : more)
        batch.Add(&array, 1);
    void* block = batch.Commit(kMemTest);

    ASSERT_EQ(block, header);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
    const char* bytes = static_cast<const char*>(block);
    EXPECT_EQ(reinterpret_cast<const char*>(header->numbers), bytes + 40);
    EXPECT_EQ(header->numbers[1], 8);
    EXPECT_EQ(reinterpret_cast<const char*>(header->empty), bytes + 48);
    for (int i = 0; i < 70; ++i)
        EXPECT_EQ(static_cast<void*>(more[i]), bytes + 64 + 8 * i);
    EXPECT_EQ(batch.GetSize(), 64u + 8 * 70);
    FreeWithLabel(block, kMemTest);
}

TEST(BatchAllocator, FailsWhenTheSizeOverflows)
{
    int64_t* array = nullptr;
    BatchAllocator batch;
    // (2^62 - 1) * 8 bytes is more than 64 bits can hold.
    batch.Add(&array, UINT64_MAX / 4);
    EXPECT_EQ(batch.Commit(kMemTest), nullptr);
    EXPECT_EQ(array, nullptr);
}
