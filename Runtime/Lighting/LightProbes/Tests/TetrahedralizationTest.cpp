/*
 * Builds light probe sets, from tidy to hopeless, and checks both the cells made from them and the
 * weights found by searching those cells. MakeProbes turns positions into finished data.
 * CheckLinks then tests how the cells hang together, and CheckSearches tests what a search
 * returns. The random generators have fixed seeds, so one build meets the same positions on each
 * run. The cell number is carried from one search to the next, because a search takes it as its
 * start and leaves its result there.
 */
#include "Runtime/Lighting/LightProbes/LightProbeInterpolation.h"
#include "Runtime/Lighting/LightProbes/LightProbeTetrahedralization.h"

#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace
{
LightProbeData MakeProbes(const dynamic_array<Vector3f>& positions)
{
    LightProbeData data;
    data.m_Positions = positions;
    TetrahedralizeProbes(data);
    return data;
}

// The reference points into `data`, so a temporary LightProbeData may be used only within the same
// expression.
const dynamic_array<Tetrahedron>& GetCells(const LightProbeData& data)
{
    return data.m_Tetrahedralization.m_Tetrahedra;
}

/// Every link leads back, across the face that both cells have; only probes on the surface have a way out.
void CheckLinks(const LightProbeData& data)
{
    // A failed ASSERT leaves just this helper; the calling test goes on.
    const dynamic_array<Tetrahedron>& cells = GetCells(data);
    dynamic_array<bool> isOnSurface(data.m_Positions.size(), false);
    for (int32_t i = 0; i < int32_t(cells.size()); ++i)
        for (int side = 0; side < 4; ++side)
        {
            // Tested first because the next line uses the number as an index.
            ASSERT_GE(cells[i].neighbors[side], 0);
            const Tetrahedron& other = cells[cells[i].neighbors[side]];
            ASSERT_NE(std::find(other.neighbors, other.neighbors + 4, i), other.neighbors + 4);
            for (int k = 0; k < cells[i].GetProbeCount(); ++k)
            {
                isOnSurface[cells[i].indices[k]] |= cells[i].IsOuter();
                const bool isShared =
                    std::find(other.indices, other.indices + 4, cells[i].indices[k]) != other.indices + 4;
                // Side k lies opposite corner k. For corners a, b, c, d and side 2, the neighbour
                // must have a, b and d, but not c.
                ASSERT_EQ(isShared, k != side) << "cell " << i << ", side " << side;
            }
        }
    for (size_t i = 0; i < data.m_Positions.size(); ++i)
    {
        // Probes with an outer cell need a ray of length 1, all others one of length 0.
        const float length = Magnitude(data.m_Tetrahedralization.m_HullRays[i]);
        ASSERT_NEAR(length, isOnSurface[i] ? 1 : 0, 1e-5F) << "probe " << i;
    }
}

/// What the weights lead to is the place itself, as long as that is not outside. Returns how many searches gave up.
int CheckSearches(const LightProbeData& data, float extent, int count)
{
    // Searches that give up are counted rather than reported, so that the caller can allow a few.
    // The checks are EXPECT because ASSERT needs a function that returns void.
    int failed = 0;
    std::mt19937 random(7);
    std::uniform_real_distribution<float> coordinate(-extent, extent);
    int32_t cell = -1;
    for (int i = 0; i < count; ++i)
    {
        const Vector3f place(coordinate(random), coordinate(random), coordinate(random));
        float weights[4];
        EXPECT_TRUE(GetLightProbeInterpolationWeights(data, place, cell, weights));
        const Tetrahedron& found = GetCells(data)[cell];
        if (*std::min_element(weights, weights + 4) < 0)
            ++failed;
        else
            EXPECT_NEAR(weights[0] + weights[1] + weights[2] + weights[3], 1, 1e-4F) << i;
        // Outside, the weights lead to the surface and not to the place: for the four probes
        // below, (50, 50, 50) gets a third of each corner, which is (1/3, 1/3, 1/3).
        if (found.IsOuter())
            continue;
        Vector3f reached = Vector3f::kZero;
        for (int k = 0; k < 4; ++k)
            reached += data.m_Positions[found.indices[k]] * weights[k];
        EXPECT_LT(Magnitude(reached - place), 0.001F * extent) << i;
    }
    return failed;
}
} // namespace

TEST(TetrahedralizationTest, FourProbesMakeOneCellAndItsSurroundings)
{
    const LightProbeData data = MakeProbes({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}});
    // One cell inside, and one outer cell on each of its four faces.
    ASSERT_EQ(GetCells(data).size(), 5);
    CheckLinks(data);
    float weights[4];
    // There is no cell 100; a start beyond the end must do no harm.
    int32_t cell = 100;
    EXPECT_TRUE(GetLightProbeInterpolationWeights(data, {0.25F, 0.25F, 0.25F}, cell, weights));
    EXPECT_EQ(cell, 0);
    for (const float weight : weights)
        EXPECT_NEAR(weight, 0.25F, 1e-6F);

    // Far above the slanted face, which all three corners light alike.
    EXPECT_TRUE(GetLightProbeInterpolationWeights(data, {50, 50, 50}, cell, weights));
    EXPECT_TRUE(GetCells(data)[cell].IsOuter());
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(weights[i], 1 / 3.0F, 1e-4F);
    EXPECT_EQ(weights[3], 0);
    // This place is on the inner side of the slanted face, as 0.1 + 0.1 + 0.1 is less than 1. The
    // fourth weight says so with -1, where it was 0 for a place outside.
    CalculateOuterCellWeights(data, GetCells(data)[cell], {0.1F, 0.1F, 0.1F}, weights);
    EXPECT_EQ(weights[3], -1);
}

TEST(TetrahedralizationTest, CellsFillSpaceBetweenAnyProbes)
{
    std::mt19937 random(3);
    std::uniform_real_distribution<float> coordinate(-100, 100);
    dynamic_array<Vector3f> scattered, grid, turned, ball;
    for (int i = 0; i < 3000; ++i)
        scattered.emplace_back(coordinate(random), coordinate(random), coordinate(random));
    const Quaternionf rotation = EulerToQuaternion({0.3F, 0.7F, 0.1F});
    for (int i = 0; i < 1728; ++i)
    {
        // Counts through 12 x 12 x 12 places, 10 apart and centred on the origin. For i = 157 the
        // steps are (1, 1, 1), which gives (-45, -45, -45).
        const Vector3f place = Vector3f(float(i % 12), float(i / 12 % 12), float(i / 144)) * 10 - Vector3f(55, 55, 55);
        grid.push_back(place);
        turned.push_back(RotateVectorByQuat(rotation, place));
        // Grids and balls are the hard cases: the eight corners of a grid cube lie on one sphere,
        // and here all probes do, up to rounding.
        ball.push_back(Normalize(Vector3f(coordinate(random), coordinate(random), coordinate(random))) * 50);
    }
    for (const auto* positions : {&scattered, &grid, &turned, &ball})
    {
        const LightProbeData data = MakeProbes(*positions);
        CheckLinks(data);
        // Places reach to 120 while probes end at 100, so searches end outside as well. Up to 10
        // of 3000 may give up.
        EXPECT_LE(CheckSearches(data, 120, 3000), 10);
    }
}

/// Two crates side by side are lit alike, wherever they have come from.
TEST(TetrahedralizationTest, TheWayToAPlaceChangesNoLight)
{
    const CapturedLog log; // some cells are malformed
    std::mt19937 random(1);
    const auto getPlace = [&](float reach)
    {
        std::uniform_real_distribution<float> coordinate(-reach, reach);
        return Vector3f(coordinate(random), coordinate(random) * 0.5F, coordinate(random));
    };
    int different = 0;
    for (int scene = 0; scene < 10; ++scene)
    {
        dynamic_array<Vector3f> positions;
        for (int i = 0; i < 30 + scene; ++i)
            positions.push_back(getPlace(5));
        const LightProbeData data = MakeProbes(positions);
        for (int i = 0; i < 300; ++i)
        {
            // Places reach four times as far as the probes, so most of them are outside, where the
            // way could matter.
            const Vector3f place = getPlace(20);
            int32_t first = -1;
            for (int32_t start = 0; start < int32_t(GetCells(data).size()); start += 7)
            {
                float weights[4];
                int32_t cell = start;
                ASSERT_TRUE(GetLightProbeInterpolationWeights(data, place, cell, weights));
                // Allows for rounding, but not for the -1 of a place behind an outer cell.
                ASSERT_GE(*std::min_element(weights, weights + 4), -0.05F);
                // The search from cell 0 sets the result that the other starts are compared with.
                first = start == 0 ? cell : first;
                different += cell != first;
            }
        }
    }
    EXPECT_LT(different, 200); // of 90,000, where outer cells overlap
}

TEST(TetrahedralizationTest, SpheresAroundCellsAreEmpty)
{
    std::mt19937 random(5);
    for (int run = 0; run < 50; ++run)
    {
        dynamic_array<Vector3f> positions;
        for (int i = 0; i < 30; ++i) // often several on a sphere, in a plane or at one place
            positions.emplace_back(float(random() % 4), float(random() % 4), float(random() % 4));
        const LightProbeData data = MakeProbes(positions);
        for (const Tetrahedron& cell : GetCells(data))
        {
            if (cell.IsOuter())
                continue;
            // The first three rows of the matrix give the weights of the first three corners,
            // measured from the last one. Adding up each row times half the squared length of its
            // edge gives the centre. With edges along the axes, each of length 1, that is (0.5,
            // 0.5, 0.5).
            Matrix3x4f toCorners = cell.matrix; // the centre is as far from all corners
            const Vector3f last = positions[cell.indices[3]];
            Vector3f center = Vector3f::kZero;
            for (int i = 0; i < 3; ++i)
            {
                const Vector3f row(toCorners.columns[0][i], toCorners.columns[1][i], toCorners.columns[2][i]);
                center += row * (0.5F * SqrMagnitude(positions[cell.indices[i]] - last));
            }
            // The sphere passes through the last corner, so its radius is the length of `center`.
            // Corners, and other probes on the sphere, pass thanks to the tolerance.
            for (const Vector3f& probe : positions)
                ASSERT_GT(Magnitude(probe - last - center), Magnitude(center) - 0.001F) << "run " << run;
        }
    }
}

TEST(TetrahedralizationTest, ProbesWithoutSpaceHaveNoCells)
{
    EXPECT_TRUE(GetCells(MakeProbes({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}})).empty());
    // Captures from here on, so the text below has one message for the flat probes and one for
    // those at a single place.
    const CapturedLog log;
    EXPECT_TRUE(GetCells(MakeProbes({{0, 5, 0}, {1, 5, 0}, {0, 5, 1}, {1, 5, 1}, {3, 5, 3}})).empty());
    EXPECT_TRUE(GetCells(MakeProbes(dynamic_array<Vector3f>(9, Vector3f(1, 2, 3)))).empty());
    EXPECT_EQ(log.GetText(), "Oops, something went wrong with the light probe tetrahedralization\n"
                             "Oops, something went wrong with the light probe tetrahedralization\n");
}

TEST(TetrahedralizationTest, LostProbesSpoilNoOthers)
{
    // Very far, too large to be squared in a float, infinite, and not a number.
    for (const float lost : {5e6F, 1e30F, -INFINITY, NAN})
    {
        // The lost probe stands in the middle of the list, so those behind it must keep their
        // numbers. Five cells are what the other four probes make alone.
        const LightProbeData data = MakeProbes({{0, 0, 0}, {1, 0, 0}, {0, lost, 0}, {0, 1, 0}, {0, 0, 1}});
        ASSERT_EQ(GetCells(data).size(), 5) << lost;
        float weights[4];
        int32_t cell = -1;
        EXPECT_TRUE(GetLightProbeInterpolationWeights(data, {0.25F, 0.25F, 0.25F}, cell, weights));
        EXPECT_EQ(weights[0], 0.25F) << lost;
    }
}

TEST(TetrahedralizationTest, DamagedCellsEndTheSearch)
{
    LightProbeData data = MakeProbes({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {2, 2, 2}});
    float weights[4];
    int32_t cell = -1;
    // Without neighbours the search can't walk on, yet it must end and give weights.
    for (Tetrahedron& each : data.m_Tetrahedralization.m_Tetrahedra)
        std::fill_n(each.neighbors, 4, -1);
    EXPECT_TRUE(GetLightProbeInterpolationWeights(data, {-9, -9, -9}, cell, weights));
    // Now the cells name probes that are gone, which is the case that returns false.
    data.m_Positions.clear();
    EXPECT_FALSE(GetLightProbeInterpolationWeights(data, {-9, -9, -9}, cell, weights));
    // Having neither probes nor cells is no failure.
    data.Clear();
    EXPECT_TRUE(GetLightProbeInterpolationWeights(data, {-9, -9, -9}, cell, weights));
    EXPECT_EQ(cell, 0);
}
