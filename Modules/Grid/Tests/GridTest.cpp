#include "Modules/Grid/GridLayout.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gtest/gtest.h>

struct GridTest : testing::Test, GameObjectSystem
{
    Grid& grid = Add<Grid>(MakeGameObject("Grid", {}));
};

/// Cells of all layouts and swizzles are found again where they lie, and around their centre.
TEST(GridCellsTest, CellsAreWhereTheyLie)
{
    for (int layout = 0; layout < kGridCellLayoutCount; ++layout)
        for (int swizzle = 0; swizzle < kGridCellSwizzleCount; ++swizzle)
        {
            GridCells cells = {
                .cellSize = {2, 0.5F, 1.5F}, .layout = GridCellLayout(layout), .swizzle = GridCellSwizzle(swizzle)};
            if (layout != kHexagonCells)
                cells.cellGap = {0.5F, 0.25F, -0.5F};
            for (int i = 0; i < 343; ++i)
            {
                const int3_storage cell = {i % 7 - 3, i / 7 % 7 - 3, i / 49 - 3};
                const Vector3f place = cells.CellToLocal(cell);
                EXPECT_EQ(cells.GetBoundsLocal(cell).m_Center, place);
                const float inside = layout == kHexagonCells ? 0 : 0.9F;
                EXPECT_EQ(cells.LocalToCell(cells.CellToLocal(ToVector3f(cell) + Vector3f(inside, inside, inside))),
                          cell);
            }
        }
}

TEST(GridCellsTest, HexagonsAndDiamonds)
{
    const GridCells hexagons = {.layout = kHexagonCells};
    EXPECT_EQ(hexagons.CellToLocal(int3_storage{0, -1, 0}), Vector3f(0.5F, -0.75F, 0));
    EXPECT_EQ(hexagons.LocalToCell({0, 0.49F, 0}), int3_storage());              // the corner at the top
    EXPECT_EQ(hexagons.LocalToCell({0.45F, 0.35F, 0}), (int3_storage{0, 1, 0})); // beyond the edge beside it
    EXPECT_EQ(hexagons.GetBoundsLocal({0, 0, 0}, {2, 2, 1}), AABB({0.75F, 0.375F, 0.5F}, {1.25F, 0.875F, 0.5F}));

    const GridCells diamonds = {.cellSize = {1, 0.5F, 1}, .layout = kIsometricCells};
    EXPECT_EQ(diamonds.CellToLocal(int3_storage{1, 0, 0}), Vector3f(0.5F, 0.25F, 0));
    EXPECT_EQ(diamonds.GetBoundsLocal({0, 0, 0}, {2, 2, 1}), AABB({0, 0.5F, 0.5F}, {1, 0.5F, 0.5F}));
}

TEST(GridCellsTest, CellsWithoutSizeAndPlacesFarAway)
{
    const GridCells flat = {.cellSize = {1, 0, 1}};
    EXPECT_EQ(flat.LocalToCellInterpolated({3, 5, 0}), Vector3f(3, 0, 0));
    EXPECT_EQ(flat.LocalToCell({1e30F, 0, 0}).x, INT32_MIN);
}

/// No float holds the corners of pictures with 100 pixels a unit exactly.
TEST_F(GridTest, CornersOfSmallCellsAreFoundFarOut)
{
    for (const GridCellLayout layout : {kRectangleCells, kIsometricCells})
        for (const float place : {0.0F, 333.3F})
        {
            grid.SetCellLayout(layout);
            grid.SetCellSize({0.64F, 0.32F, 1});
            grid.GetTransform().SetPosition({place, place, 0});
            for (int i = -3000; i <= 3000; ++i)
            {
                const int3_storage cell = {i, 7 * i % 100, 0};
                ASSERT_EQ(grid.WorldToCell(grid.CellToWorld(cell)), cell) << i << " from " << place;
            }
        }
    EXPECT_EQ(GridCells{}.LocalToCell({-0.0001F, 0, 0}).x, -1) << "only what rounding can do counts";
}

TEST_F(GridTest, SettingsStayInTheirRange)
{
    grid.SetCellSize({-1, 2, 3});
    grid.SetCellSize({1, __builtin_nanf(""), 3});
    EXPECT_EQ(grid.GetCells().cellSize, Vector3f(0, 2, 3));
    grid.SetCellGap({1, -5, 0});
    EXPECT_EQ(grid.GetCells().cellGap, Vector3f(1, -2, 0));

    CapturedLog log;
    grid.SetCellLayout(kHexagonCells);
    EXPECT_EQ(grid.GetCells().cellGap, Vector3f::kZero);
    grid.SetCellGap({1, 1, 1});
    EXPECT_EQ(grid.GetCells().cellGap, Vector3f::kZero);
    EXPECT_NE(log.GetText().find("not supported in Hexagon layout"), std::string::npos);
}
