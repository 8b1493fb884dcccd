/*
 * Tests the array against std::vector with random operations, and then its growth and its use of
 * foreign memory. The random test applies each step to both containers and compares them at once,
 * for element types that are moved in different ways. Many steps pass the array its own elements,
 * which it may shift or free while it still reads them.
 */
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace
{
template <class T>
T MakeValue(int number)
{
    // Strings get lengths from 0 to 39, so empty, short and long ones occur: 43 gives "rrr".
    if constexpr (std::is_same_v<T, int>)
        return number;
    else
        return T(std::string(number % 40, 'a' + number % 26).c_str());
}

// Operations with foreign elements and with the array's own, against std::vector.
template <class T>
void CompareWithVector()
{
    // The fixed seed repeats the same steps in each run, so a failing step can be found again.
    std::mt19937 random(5);
    const auto below = [&random](size_t limit) { return random() % limit; };
    dynamic_array<T> list;
    std::vector<T> model;
    for (int step = 0; step < 20000; ++step)
    {
        // The position may be the end, and `count` stays within what follows it. Adding 1 also
        // keeps the divisor above 0.
        const size_t position = below(model.size() + 1), count = below(model.size() - position + 1);
        const T foreign = MakeValue<T>(step);
        const bool own = position < model.size();
        // The model gets a copy taken before the step, because `value` may refer into the list and
        // change with it.
        const T copy = own ? model[position] : foreign;
        const T& value = own ? list[position] : foreign;
        switch (below(12))
        {
        case 0:
            list.push_back(value);
            model.push_back(copy);
            break;
        case 1:
            list.insert(list.begin() + position, value);
            model.insert(model.begin() + position, copy);
            break;
        case 2:
            list.insert(list.begin() + position, 3, value);
            model.insert(model.begin() + position, 3, copy);
            break;
        case 3:
        {
            // A vector may not insert a range of its own, so the model works from a copy. The
            // target can lie within the range: with position 1 and count 2, elements 1 and 2 go in
            // before element 2.
            const std::vector<T> range(model.begin() + position, model.begin() + position + count);
            list.insert(list.begin() + count, list.begin() + position, list.begin() + position + count);
            model.insert(model.begin() + count, range.begin(), range.end());
            break;
        }
        case 4:
            list.erase(list.begin() + position, list.begin() + position + count);
            model.erase(model.begin() + position, model.begin() + position + count);
            break;
        case 5:
            list.resize(position + 5);
            model.resize(position + 5);
            break;
        case 6:
            list.resize(position + 9, value);
            model.resize(position + 9, copy);
            break;
        case 7:
            list.assign(list.begin() + position, list.end());
            model = std::vector<T>(model.begin() + position, model.end());
            break;
        case 8:
            // The contents must survive a copy under another label and the assignment back.
            list = dynamic_array<T>(list, kMemTexture);
            break;
        case 9:
            list.shrink_to_fit();
            break;
        case 10:
            if (own)
            {
                // The last element fills the gap, so the order changes; the model does the same by
                // hand.
                list.erase_swap_back(&list[position]);
                model[position] = model.back();
                model.pop_back();
            }
            break;
        case 11:
            list.assign(below(50), value);
            // The model takes its size from the list, as drawing a second random number would give
            // another one.
            model.assign(list.size(), copy);
            break;
        }
        ASSERT_EQ(std::vector<T>(list.begin(), list.end()), model) << "step " << step;
    }
}
} // namespace

TEST(DynamicArray, BehavesAsAVector)
{
    CompareWithVector<int>();
    CompareWithVector<core::string>(); // moved by its bytes
    CompareWithVector<std::string>();  // moved one by one
}

TEST(DynamicArray, Grows)
{
    dynamic_array<int> list;
    EXPECT_EQ(list.data(), nullptr);
    for (const size_t expected : {1, 2, 4, 4, 8})
    {
        list.push_back(0);
        EXPECT_EQ(list.capacity(), expected);
    }
    // Growing from 8, a request for 10 is rounded up to the doubled 16, while 40 is more than 32
    // and is taken as it is. Without the second argument the capacity becomes exactly 41.
    list.reserve(10, false);
    EXPECT_EQ(list.capacity(), 16u);
    list.reserve(40, false);
    EXPECT_EQ(list.capacity(), 40u);
    list.reserve(41);
    EXPECT_EQ(list.capacity(), 41u);
    // So many ints can't be addressed; the request must throw and leave the five elements alone.
    EXPECT_THROW(list.reserve(SIZE_MAX / 2), std::bad_alloc);
    EXPECT_EQ(list.size(), 5u);
}

TEST(DynamicArray, LeavesExternalMemoryToItsOwner)
{
    int memory[] = {1, 2, 3, 4, 5};
    dynamic_array<int> list;
    list.assign_external(memory, 5);
    dynamic_array<int> moved = std::move(list);
    EXPECT_EQ(moved.data(), memory);
    EXPECT_TRUE(list.empty());
    // A place in the foreign memory is free after this, yet the next push has to move to memory of
    // the array's own, so that the owner's 5 isn't overwritten.
    moved.pop_back();
    moved.push_back(6);
    EXPECT_NE(moved.data(), memory);
    EXPECT_EQ(moved, (dynamic_array<int>{1, 2, 3, 4, 6}));
    EXPECT_EQ(memory[4], 5);
}
