/*
 * Tests the handing out and reuse of slot numbers. The allocator normally returns the slot freed
 * last, but with a reuse delay freed slots wait in a queue. Columns and bit sets attached to it
 * follow each allocation, release and reset. The generational list is checked for its numbering
 * and for counting how often an index was used.
 */
#include "Runtime/Core/SlotAllocator.h"
#include "Runtime/Core/GenerationalIndexList.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

TEST(SlotAllocator, TakesTheLastFreedSlotFirst)
{
    SlotAllocator slots;
    // Capacity doubles when it runs out, so the third slot brings 4, the fourth fits and the fifth
    // brings 8.
    for (const int capacity : {1, 2, 4, 4, 8})
    {
        slots.Allocate();
        EXPECT_EQ(slots.GetCapacity(), capacity);
    }
    slots.Free(1);
    slots.Free(2);
    EXPECT_FALSE(slots.IsAllocated(2));
    EXPECT_FALSE(slots.IsAllocated(-1));
    // Slot 5 is within the capacity of 8 but has not been handed out.
    EXPECT_FALSE(slots.IsAllocated(5));
    EXPECT_EQ(slots.GetLiveCount(), 3);
    EXPECT_EQ(slots.Allocate(), 2);
    EXPECT_EQ(slots.Allocate(), 1);
    slots.Reset();
    EXPECT_EQ(slots.Allocate(), 0);
    // A reset starts the numbers again from 0 and keeps the capacity.
    EXPECT_EQ(slots.GetCapacity(), 8);
}

TEST(SlotAllocator, DelaysReuse)
{
    SlotAllocator slots;
    slots.SetReuseDelay(2);
    std::deque<int> live, waiting;
    int next = 0;
    std::mt19937 random(1);
    for (int step = 0; step < 1000; ++step)
    {
        if (random() % 2 && !live.empty())
        {
            slots.Free(live.front());
            waiting.push_back(live.front());
            live.pop_front();
            continue;
        }
        // With a delay of 2, a freed slot comes back only while more than two are waiting, and the
        // oldest goes first. Otherwise a new number is used.
        const bool reuses = waiting.size() > 2;
        const int expected = reuses ? waiting.front() : next++;
        if (reuses)
            waiting.pop_front();
        ASSERT_EQ(slots.Allocate(), expected) << step;
        live.push_back(expected);
        ASSERT_EQ(slots.GetLiveCount(), static_cast<int>(live.size()));
    }
}

TEST(SlotAllocator, KeepsColumnsAndBitSets)
{
    SlotAllocator slots;
    // The flag is the value a bit gets on allocation, so one set follows the live slots and the
    // other stays clear.
    CountedSlotBitSet live(slots, true), marked(slots, false);
    int* values;
    int onAllocate = 7;
    const int onFree = -1;
    // The allocator keeps the addresses of the two fill values and sets the column pointer itself.
    // The values must therefore outlive the column.
    slots.AddColumn(&values, &onAllocate, &onFree);
    for (int i = 0; i < 100; ++i)
    {
        // Each allocation reads the fill value anew, so slot 39 ends up holding 39.
        onAllocate = i;
        slots.Allocate();
    }
    slots.Free(40);
    EXPECT_EQ(live.GetSetCount(), 99u);
    EXPECT_EQ(marked.GetSetCount(), 0u);
    EXPECT_TRUE(live.Test(99));
    EXPECT_FALSE(live.Test(40));
    EXPECT_FALSE(marked.Test(99));
    EXPECT_EQ(values[39], 39);
    EXPECT_EQ(values[40], -1);
    slots.Reset();
    slots.Allocate();
    EXPECT_EQ(live.GetSetCount(), 1u);
    slots.RemoveColumn(&values);
    EXPECT_EQ(values, nullptr);
}

TEST(GenerationalIndexList, CountsUses)
{
    GenerationalIndexList list(kMemDefault);
    // Indices start at 1, so 0 is not handed out.
    for (uint32_t i = 1; i <= 3; ++i)
        EXPECT_EQ(list.Allocate(), i);
    list.Free(2);
    list.Free(1);
    EXPECT_EQ(list.Allocate(), 1u);
    EXPECT_EQ(list.Allocate(), 2u);
    // Index 2 was allocated twice and index 3 once.
    EXPECT_EQ(list.GetGeneration(2), 2);
    EXPECT_EQ(list.GetGeneration(3), 1);
    EXPECT_EQ(list.Allocate(), 4u);
}
