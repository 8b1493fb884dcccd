#include "Modules/UI/Batching/CanvasDrawOrder.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
struct CanvasDrawOrderTest : testing::Test
{
    int Pick(int count) { return int(random() % uint32_t(count)); }

    /// Somewhere in a field of 100 by 100.
    SplitInstruction MakePart()
    {
        constexpr uint8_t kInPlane = CanvasRenderInstruction::kInCanvasPlane;
        const auto x = float(Pick(100)), y = float(Pick(100)), size = float(Pick(20));
        SplitInstruction part;
        part.box = Float4{x, y, -(x + size), -(y + size)};
        part.vertexCount = Pick(8) > 0 ? 4 : 0; // else unseen
        part.material = Pick(2);
        part.mainTexture = TextureID(Pick(3));
        part.flags = kInPlane;
        if (Pick(6) == 0)
        {
            part.flags |= CanvasRenderInstruction::kRectClipping;
            part.clipRect = Rectf(0, float(Pick(2)), 50, 50);
        }
        if (barriers > 0 && Pick(barriers) == 0)
            part.flags &= ~kInPlane;
        return part;
    }

    static std::vector<uint32_t> GetNumbers(const CanvasDrawOrder& order)
    {
        std::vector<uint32_t> numbers;
        for (const CanvasDrawOrder::Entry& entry : order.GetEntries())
            numbers.push_back(entry.part);
        return numbers;
    }

    std::mt19937 random{1};
    int barriers = 0; // one in so many keeps its place
};

/// Whatever changes between two frames, the order is the one that it would be without the first.
TEST_F(CanvasDrawOrderTest, IsTheSameWhenOnlyChangesAreSorted)
{
    const MinMaxAABB bounds({0, 0, 0}, {120, 120, 0});
    for (const int partCount : {1, 7, 60, 400})
        for (barriers = 0; barriers < 60; barriers += 30)
        {
            std::vector<SplitInstruction> parts;
            while (int(parts.size()) < partCount)
                parts.push_back(MakePart());
            CanvasDrawOrder kept;
            for (int frame = 0; frame < 200; ++frame)
            {
                CanvasDrawOrder made;
                for (CanvasDrawOrder* order : {&kept, &made})
                    order->Resize(parts.size());
                for (uint32_t i = 0; i < parts.size(); ++i)
                {
                    kept.SetPart(i, parts[i]);
                    made.SetPart(i, parts[i]);
                }
                kept.Sort(bounds);
                made.Sort(bounds);
                ASSERT_EQ(GetNumbers(kept), GetNumbers(made)) << partCount << " parts, frame " << frame;
                for (int change = Pick(2 + partCount / 8); change > 0; --change)
                    parts[size_t(Pick(int(parts.size())))] = MakePart();
                if (Pick(4) == 0)
                    parts.insert(parts.begin() + Pick(int(parts.size())), MakePart());
                else if (parts.size() > 1 && Pick(3) == 0)
                    parts.erase(parts.begin() + Pick(int(parts.size())));
                else if (Pick(50) == 0)
                    parts.resize(1 + parts.size() / 3);
            }
        }
}

TEST_F(CanvasDrawOrderTest, WhatOverlapsStaysInItsOrder)
{
    barriers = 20;
    CanvasDrawOrder order;
    std::vector<SplitInstruction> parts(300);
    order.Resize(parts.size());
    for (uint32_t i = 0; i < parts.size(); ++i)
        order.SetPart(i, parts[i] = MakePart());
    order.Sort({{0, 0, 0}, {120, 120, 0}});
    const std::vector<uint32_t> numbers = GetNumbers(order);
    EXPECT_EQ(numbers.size(), size_t(std::ranges::count_if(parts, &SplitInstruction::IsDrawn)));
    for (size_t i = 0; i < numbers.size(); ++i)
        for (size_t j = 0; j < i; ++j)
        {
            const SplitInstruction &a = parts[numbers[j]], &b = parts[numbers[i]];
            const bool overlap = GetSetLanes(a.box < -Swizzle<2, 3, 0, 1>(b.box)) == 0xF;
            EXPECT_TRUE(numbers[j] < numbers[i] ||
                        !(a.KeepsPlace() || b.KeepsPlace() || (overlap && NeedsOtherDraw(a, b))));
        }
}

/// Rows as wide as the list, with an entry on each.
TEST_F(CanvasDrawOrderTest, LongListsTakeFewComparisons)
{
    constexpr uint32_t kCount = 4000;
    dynamic_array<SplitInstruction> parts(kCount, kMemDefault);
    for (uint32_t i = 0; i < kCount; ++i)
    {
        const float bottom = float(i / 2) * 20, width = i % 2 ? 60 : 300;
        parts[i].box = Float4{0, bottom, -width, -(bottom + 18)};
        parts[i].vertexCount = 4;
        parts[i].material = int32_t(i % 2);
    }
    CanvasDepthGrid grid;
    grid.Reset(parts, {{0, 0, 0}, {300, kCount * 10, 0}});
    for (uint32_t i = 0; i < kCount; ++i)
    {
        const int32_t depth = grid.FindDepth(parts, i, 0);
        EXPECT_EQ(depth, int32_t(i % 2));
        grid.Add(parts[i].box, i, depth);
    }
    EXPECT_LT(grid.GetStepCount(), 10 * kCount);
}
} // namespace
