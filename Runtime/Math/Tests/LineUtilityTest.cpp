/*
 * Checks which point indices line simplification keeps, in two and three dimensions. The Simplify
 * overloads copy the kept list into a plain vector that the matchers can compare. Short lines made
 * by hand pin the edge cases, while long random ones are held against a recursive reference that
 * splits each stretch at its farthest point.
 */
#include "Runtime/Math/LineUtility.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

using testing::ElementsAre;

namespace
{
using Indices = std::vector<int32_t>;

Indices Simplify(const std::vector<Vector2f>& points, float tolerance)
{
    dynamic_array<int32_t> kept;
    LineUtility::GeneratePointsToKeep2D(points.data(), points.size(), tolerance, kept);
    return Indices(kept.begin(), kept.end());
}
Indices Simplify(const std::vector<Vector3f>& points, float tolerance)
{
    dynamic_array<int32_t> kept;
    LineUtility::GeneratePointsToKeep3D(points.data(), points.size(), tolerance, kept);
    return Indices(kept.begin(), kept.end());
}

TEST(LineUtilityTest, KeepsWhatMatters)
{
    EXPECT_THAT(Simplify(std::vector<Vector2f>{{1, 1}}, 0), ElementsAre());
    EXPECT_THAT(Simplify({{0, 0}, {0, 0}, {0, 0}}, 0.0F), ElementsAre(0, 2));
    const std::vector<Vector2f> hill = {{0, 0}, {1, 1}, {2, 0}}, street = {{0, 0}, {1, 0}, {2, 0}, {4, 0}};
    EXPECT_THAT(Simplify(hill, 0.5F), ElementsAre(0, 1, 2));
    EXPECT_THAT(Simplify(hill, 1.5F), ElementsAre(0, 2));
    EXPECT_THAT(Simplify(street, 0), ElementsAre(0, 3));
    // A point must lie farther from the chord than the tolerance: 0 > 0 fails and drops the inner
    // points above, 0 > -1 holds and keeps them here.
    EXPECT_THAT(Simplify(street, -1), ElementsAre(0, 1, 2, 3));
    // Comparisons with NaN are false, so the middle point is dropped even at a tolerance that
    // keeps points lying on the chord.
    EXPECT_THAT(Simplify({{0, 0}, {NAN, 0}, {4, 0}}, -1.0F), ElementsAre(0, 2));
    EXPECT_THAT(Simplify({{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}}, 0.5F), ElementsAre(0, 1, 2, 4));
    EXPECT_THAT(Simplify({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 0}}, -0.1F), ElementsAre(0, 1, 2, 4));
}

/// Plainly, one point after the other.
void SimplifyPlainly(const std::vector<Vector2f>& points, int32_t first, int32_t last, float tolerance, Indices& kept)
{
    // Starting from the tolerance lets only points beyond it win, and among equally distant ones
    // the first.
    float greatest = tolerance;
    int32_t farthest = first;
    const Vector2f chord = points[last] - points[first];
    for (int32_t i = first + 1; i < last; ++i)
    {
        const Vector2f offset = points[first] - points[i];
        const float distance = std::abs(offset.y * chord.x - offset.x * chord.y) / Magnitude(chord);
        if (distance > greatest)
        {
            greatest = distance;
            farthest = i;
        }
    }
    // Nothing sticks out, so the chord replaces the whole stretch. Only its end is added, since
    // the caller has already stored its start; no split point appears twice.
    if (farthest == first)
        return kept.push_back(last);
    SimplifyPlainly(points, first, farthest, tolerance, kept);
    SimplifyPlainly(points, farthest, last, tolerance, kept);
}

TEST(LineUtilityTest, LongLinesAreNoDifferent)
{
    std::mt19937 random(5);
    for (int count = 3; count < 400; count += 7)
    {
        std::vector<Vector2f> path;
        std::vector<Vector3f> space;
        Vector2f point(0, 0);
        for (int i = 0; i < count; ++i)
        {
            // As x grows by one per point, no chord has zero length to divide by.
            point += Vector2f(1, std::uniform_real_distribution<float>(-1, 1)(random));
            path.push_back(point);
            space.emplace_back(0, point.x, point.y);
        }
        Indices expected = {0};
        SimplifyPlainly(path, 0, count - 1, 0.7F, expected);
        EXPECT_EQ(Simplify(path, 0.7F), expected);
        EXPECT_EQ(Simplify(space, 0.7F), expected);
    }
}
} // namespace
