#include "Modules/Tilemap/CellMap.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

struct IsBefore
{
    bool operator()(const int3_storage& a, const int3_storage& b) const { return IsCellBefore(a, b); }
};

TEST(CellMapTest, HoldsWhatAMapHolds)
{
    std::mt19937 random(7);
    CellMap<int> cells(kMemTilemap);
    std::map<int3_storage, int, IsBefore> expected;
    for (int i = 0; i < 20000; ++i)
    {
        const int range = i < 10000 ? 40 : 8; // first it grows, then it shrinks
        const int3_storage cell = {int(random() % 40), int(random() % 40), int(random() % 3)};
        if (int(random() % 40) < range)
        {
            const auto [value, isNew] = cells.Insert(cell, i);
            EXPECT_EQ(isNew, expected.emplace(cell, i).second);
            EXPECT_EQ(value, expected[cell]);
        }
        else
        {
            EXPECT_EQ(cells.Erase(cell), expected.erase(cell) == 1);
        }
        const int3_storage beside = {cell.x + int(random() % 3) - 1, cell.y, cell.z};
        const int* value = cells.Find(beside);
        const auto known = expected.find(beside);
        ASSERT_EQ(value ? *value : -1, known != expected.end() ? known->second : -1);
        if (i % 1000 != 0)
            continue;
        EXPECT_EQ(cells.size(), expected.size());
        auto next = expected.begin();
        for (const auto& [each, value] : cells)
        {
            EXPECT_EQ(each, next->first);
            EXPECT_EQ(value, next++->second);
        }
        const auto found = cells.GetLowerBound(cell);
        const auto bound = expected.lower_bound(cell);
        ASSERT_EQ(found == std::as_const(cells).end(), bound == expected.end());
        EXPECT_TRUE(bound == expected.end() || found->cell == bound->first);
    }
}
