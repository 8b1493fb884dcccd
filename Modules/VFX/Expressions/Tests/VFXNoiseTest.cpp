/*
 * Checks the noise functions by relations between their own results. A table of function pointers
 * lets the same loops run value, Perlin and cellular noise in one, two and three dimensions. One
 * test compares the returned slopes with differences of neighbouring values, another compares
 * values on both sides of cell borders. The rest hold octaves to a weighted sum, curl noise to
 * slopes and to zero divergence, and VoroNoise2D to its range.
 */
#include "Modules/VFX/Expressions/VFXNoise.h"

#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/XorshiftRandom.h"

#include <gtest/gtest.h>

#include <cmath>

namespace
{
// The last number is the count of octaves. The 0.5 and the 2 weigh and scale a further octave, so
// they have no part in the result here.
constexpr VFXNoiseOctaves kOneOctave = {1, 0.5F, 2, 1};

// Each result holds the value in x and the slopes along the axes after it, which is why the tests
// read component axis + 1.
struct NoiseKind
{
    const char* name;
    Vector2f (*at1D)(float, const VFXNoiseOctaves&);
    Vector3f (*at2D)(const Vector2f&, const VFXNoiseOctaves&);
    Vector4f (*at3D)(const Vector3f&, const VFXNoiseOctaves&);
    // The upper bound is 1 for each kind; the lower one differs, as Perlin noise swings around 0.
    float lowest;
};
constexpr NoiseKind kKinds[] = {
    {"value", &ValueNoise1D, &ValueNoise2D, &ValueNoise3D, 0},
    {"Perlin", &PerlinNoise1D, &PerlinNoise2D, &PerlinNoise3D, -1},
    {"cellular", &CellularNoise1D, &CellularNoise2D, &CellularNoise3D, 0},
};
} // namespace

TEST(VFXNoise, HasDerivativesThatMatchItsValues)
{
    XorshiftRandom random;
    constexpr float kStep = 1.0F / 512;
    const auto draw = [&] { return random.RangeFloat(-40, 40); };
    for (const NoiseKind& kind : kKinds)
    {
        int matchCount = 0; // cells have edges, where they jump
        constexpr int kCount = 2000;
        for (int i = 0; i < kCount; ++i)
        {
            const Vector3f p(draw(), draw(), draw());
            // A central difference: the neighbours are 1/256 apart, so a rounding error of
            // 0.0000001 in a value grows to about 0.00003, far below the 0.02 allowed.
            const auto matches = [&](float slope, float before, float after)
            { return std::abs(slope - (after - before) / (2 * kStep)) < 0.02F; };
            const Vector2f line = kind.at1D(p.x, kOneOctave);
            const Vector3f plane = kind.at2D({p.x, p.y}, kOneOctave);
            const Vector4f space = kind.at3D(p, kOneOctave);
            for (const float value : {line.x, plane.x, space.x})
                ASSERT_TRUE(value >= kind.lowest && value <= 1) << kind.name << ' ' << value;

            // One point counts as a match if its six slopes agree: one on the line, two on the
            // plane and three in space.
            bool match = matches(line.y, kind.at1D(p.x - kStep, kOneOctave).x, kind.at1D(p.x + kStep, kOneOctave).x);
            for (int axis = 0; axis < 2; ++axis)
            {
                Vector2f before(p.x, p.y), after = before;
                before[axis] -= kStep;
                after[axis] += kStep;
                match &= matches(plane[axis + 1], kind.at2D(before, kOneOctave).x, kind.at2D(after, kOneOctave).x);
            }
            for (int axis = 0; axis < 3; ++axis)
            {
                Vector3f before = p, after = p;
                before[axis] -= kStep;
                after[axis] += kStep;
                match &= matches(space[axis + 1], kind.at3D(before, kOneOctave).x, kind.at3D(after, kOneOctave).x);
            }
            matchCount += match;
        }
        // At least 1901 of the 2000 points must match, which leaves room for those whose
        // neighbours lie across a jump.
        EXPECT_GT(matchCount, kCount * 95 / 100) << kind.name;
    }
}

TEST(VFXNoise, HasNoSeamsBetweenCells)
{
    XorshiftRandom random;
    // The gap of 1/65536 survives the addition even near 80, where floats are 1/131072 apart.
    constexpr float kNearlyOne = 1 - 1.0F / 65536;
    // Cellular noise is left out, because it does jump at edges. Negative cells are included,
    // since cutting a coordinate towards zero instead of rounding down would show there.
    for (const NoiseKind& kind : {kKinds[0], kKinds[1]})
        for (int cell = -80; cell < 80; ++cell)
        {
            const float y = random.RangeFloat(-9, 9), z = random.RangeFloat(-9, 9), end = float(cell) + kNearlyOne;
            const auto next = float(cell + 1);
            EXPECT_NEAR(kind.at1D(end, kOneOctave).x, kind.at1D(next, kOneOctave).x, 0.001F) << kind.name << cell;
            EXPECT_NEAR(kind.at2D({y, end}, kOneOctave).x, kind.at2D({y, next}, kOneOctave).x, 0.001F) << cell;
            EXPECT_NEAR(kind.at3D({y, z, end}, kOneOctave).x, kind.at3D({y, z, next}, kOneOctave).x, 0.001F) << cell;
            EXPECT_NEAR(kind.at3D({end, y, z}, kOneOctave).x, kind.at3D({next, y, z}, kOneOctave).x, 0.001F) << cell;
        }
}

TEST(VFXNoise, AddsOctavesByTheirStrength)
{
    const Vector2f place(3.3F, -7.9F);
    const Vector3f first = ValueNoise2D(place, kOneOctave), second = ValueNoise2D(place * 2, kOneOctave);
    const Vector3f both = ValueNoise2D(place, {1, 0.5F, 2, 2});
    // The weights 1 and 0.5 add up to 1.5, which the sum is divided by. Value and slopes follow
    // the same rule.
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(both[i], (first[i] + 0.5F * second[i]) / 1.5F, 0.00001F);
    // A count of 0 must give NaN, not 0.
    EXPECT_TRUE(std::isnan(ValueNoise2D(place, {1, 0.5F, 2, 0}).x));

    const Vector3f slope = PerlinNoise2D(place, kOneOctave);
    // The curl is the gradient turned by a quarter: slope.y is the slope along x and slope.z the
    // one along y.
    EXPECT_EQ(PerlinCurlNoise2D(place, kOneOctave), Vector2f(slope.z, -slope.y));
    // Perlin noise is exactly 0 at whole coordinates.
    EXPECT_EQ(PerlinNoise3D({3, -4, 5}, kOneOctave).x, 0);
}

// The divergence of a curl is zero, so the changes of each component along its own axis must
// cancel out.
TEST(VFXNoise, FlowsWithoutSources)
{
    constexpr float kStep = 1.0F / 128;
    XorshiftRandom random;
    for (int i = 0; i < 200; ++i)
    {
        const Vector3f p = random.InsideUnitSphere() * 20;
        float divergence = 0;
        for (int axis = 0; axis < 3; ++axis)
        {
            Vector3f before = p, after = p;
            before[axis] -= kStep;
            after[axis] += kStep;
            divergence += PerlinCurlNoise3D(after, kOneOctave)[axis] - PerlinCurlNoise3D(before, kOneOctave)[axis];
        }
        EXPECT_NEAR(divergence / (2 * kStep), 0, 0.02F);
    }
}

TEST(VFXNoise, ChangesFromCellsToSmoothness)
{
    // Without smoothness or jitter each cell has one value.
    EXPECT_NEAR(VoroNoise2D({0.1F, 0.1F}, 1, 0, 0), VoroNoise2D({-0.2F, 0.2F}, 1, 0, 0), 0.01F);
    for (const float smoothness : {0.0F, 0.5F, 1.0F})
        for (float x = 0; x < 5; x += 0.25F)
            EXPECT_LE(std::abs(VoroNoise2D({x, 2}, 1.7F, 1, smoothness)), 1);
}
