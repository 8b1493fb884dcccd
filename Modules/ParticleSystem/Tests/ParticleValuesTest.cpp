/*
 * Checks the values that particles take from their settings: curves and gradients, the frame of a
 * tiled sheet, and the order after sorting. Curve integrals are compared with a sum over small
 * steps, and four-lane results with the single-value call. The frame tests fill a ParticleBuffer,
 * set up a UVModule and let UpdateFrames write one float per particle, whose whole part is the
 * frame. Random seeds are fixed, so a failure comes back on the next run.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleBuffer.h"
#include "Modules/ParticleSystem/TextureSheet/UVModule.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

TEST(ParticleValuesTest, CurvesAndTheirIntegralsAgree)
{
    constexpr SettingRange<float> kRange = {-3, 8};
    for (const MinMaxCurve::Mode mode :
         {MinMaxCurve::kConstant, MinMaxCurve::kCurve, MinMaxCurve::kTwoCurves, MinMaxCurve::kTwoConstants})
    {
        MinMaxCurve curve;
        curve.Reset(mode, 10, 0.2F, 0.9F);
        curve.SetMinScalar(-5);
        // The scalar of 10 lies above the range and the minimum of -5 below it, so both ends of
        // the limit are in play; 10 must come out as 8.
        curve.Limit(kRange);
        EXPECT_EQ(curve.GetScalar(), 8);

        MinMaxCurveEvaluator value(curve);
        MinMaxCurveEvaluator<kCurveIntegral> integral(curve);
        MinMaxCurveEvaluator<kCurveDoubleIntegral> doubleIntegral(curve);
        // The lanes take both ends of the random range and two points between, so modes that mix
        // two curves or constants are tried at their extremes too.
        const Float4 randoms = {0, 0.3F, 0.7F, 1};
        Float4 sum = {}, doubleSum = {};
        constexpr int kSteps = 1000;
        for (int i = 0; i < kSteps; ++i)
        {
            // Each step is sampled at its middle, 0.0005 for the first, which keeps the error of
            // the sum far below the tolerance used at the end.
            const Float4 values = value(Splat((float(i) + 0.5F) / kSteps), randoms);
            const Vector2f range = curve.GetValueRange();
            for (int lane = 0; lane < 4; ++lane)
            {
                ASSERT_NEAR(values[lane], curve.Evaluate((float(i) + 0.5F) / kSteps, randoms[lane]), 0.0001F);
                ASSERT_TRUE(values[lane] >= range.x - 0.0001F && values[lane] <= range.y + 0.0001F);
            }
            // This must come before sum grows, because it needs the integral at the middle of the
            // step: the sum so far plus half a step. For a constant 8, sum ends at 8 and doubleSum
            // at 4.
            doubleSum += (sum + values / (2 * kSteps)) / kSteps;
            sum += values / kSteps;
        }
        for (int lane = 0; lane < 4; ++lane)
        {
            EXPECT_NEAR(integral(Splat(1), randoms)[lane], sum[lane], 0.001F) << mode;
            EXPECT_NEAR(doubleIntegral(Splat(1), randoms)[lane], doubleSum[lane], 0.001F) << mode;
        }
    }
}

TEST(ParticleValuesTest, GradientsLieBetweenTheirColours)
{
    MinMaxGradient gradient;
    gradient.SetMode(MinMaxGradient::kTwoColors);
    gradient.minColor = {0, 0, 0, 1};
    gradient.maxColor = {1, 0.5F, 0, 1};
    ColorRGBA32 colors[4];
    gradient.Evaluate4(Splat(0.3F), Float4{0, 0.5F, 1, 1}, colors);
    EXPECT_EQ(colors[0].r, 0);
    // Half of 255 is 127.5, and the channel must be rounded up to 128, not cut to 127.
    EXPECT_EQ(colors[1].r, 128);
    EXPECT_EQ(colors[2].g, 128);
    // The random value is that of lane 1, so the single call and the four-lane call must give the
    // very same bytes.
    const ColorRGBA32 single = gradient.Evaluate(0.3F, 0.5F);
    EXPECT_TRUE(single == colors[1]);
}

TEST(ParticleValuesTest, ParticlesFindTheirFrame)
{
    using M = UVModule;
    ParticleBuffer particles;
    particles.EnableMeshIndex();
    particles.SetCount(4);
    // The particles are at 0, 25, 50 and 75 percent of a life of 1/2 second, move at 0, 2, 4 and
    // 6, and name meshes 0 to 3.
    for (size_t i = 0; i < 4; ++i)
    {
        particles.agePercent[i] = float(i) * 25;
        particles.invStartLifetime[i] = 2;
        particles.randomSeed[i] = 1;
        particles.velocity.Set(i, {float(i) * 2, 0, 0});
        particles.animatedVelocity.Set(i, {0, 0, 0});
        particles.meshIndex[i] = uint32_t(i);
    }
    struct Case
    {
        M::TimeMode time;
        M::AnimationType type;
        M::RowMode row;
        // By lifetime, 25 percent of 16 frames is 4. By FPS, 0.125 seconds give 3.75 frames, which
        // is 30 a second. By speed, 4 is halfway from 2 to 6 and gives 8, while 6 stays just below
        // 16 so that the frame is still on the sheet. In custom row 2 the frames start at 8, and
        // 25 percent of 4 adds 1.
        float expected[4];
    };
    // Of 4 by 4 tiles, with three meshes, and speeds from 2 to 6.
    const Case cases[] = {
        {M::TimeMode::kLifetime, M::AnimationType::kWholeSheet, M::RowMode::kCustom, {0, 4, 8, 12}},
        {M::TimeMode::kFPS, M::AnimationType::kWholeSheet, M::RowMode::kCustom, {0, 3.75F, 7.5F, 11.25F}},
        {M::TimeMode::kSpeed, M::AnimationType::kWholeSheet, M::RowMode::kCustom, {0, 0, 8, 15.9998F}},
        {M::TimeMode::kLifetime, M::AnimationType::kSingleRow, M::RowMode::kCustom, {8, 9, 10, 11}},
        {M::TimeMode::kLifetime, M::AnimationType::kSingleRow, M::RowMode::kMeshIndex, {0, 5, 10, 11}},
    };
    for (const Case& each : cases)
    {
        M sheet;
        sheet.tilesX = sheet.tilesY = 4;
        sheet.timeMode = each.time;
        sheet.animationType = each.type;
        sheet.rowMode = each.row;
        sheet.rowIndex = 2;
        sheet.speedRange = {2, 6};
        float frames[4];
        // There are three meshes but particle 3 names mesh 3, so its row is held at 2: 8 plus 75
        // percent of 4 is 11.
        sheet.UpdateFrames(particles, {.count = 3}, frames);
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(frames[i], each.expected[i], 0.002F) << int(each.time) << ' ' << int(each.row) << ' ' << i;
    }

    particles.agePercent[0] = particles.invStartLifetime[0] = 0; // it lives for ever
    M sheet;
    sheet.timeMode = M::TimeMode::kFPS;
    float frames[4];
    // Dividing the age by the inverse lifetime would be 0/0 for this particle, yet the result has
    // to be frame 0 and not NaN.
    sheet.UpdateFrames(particles, {}, frames);
    EXPECT_EQ(frames[0], 0);
}

TEST(ParticleValuesTest, MeshesShowTheirOwnRowHoweverRareTheyAre)
{
    const ParticleMeshChoice meshes = {.count = 2, .weights = {1, 9}, .totalWeight = 10};
    UVModule sheet;
    sheet.tilesY = 2;
    sheet.animationType = UVModule::AnimationType::kSingleRow;
    sheet.rowMode = UVModule::RowMode::kMeshIndex;
    // The mesh index is not enabled here, so the row has to follow from the random seed, by the
    // same choice that meshes makes. At age 0 the frame is the first of its row.
    ParticleBuffer particles;
    particles.SetCount(40);
    std::ranges::fill(particles.agePercent, 0.0F);
    for (uint32_t i = 0; i < 40; ++i)
        particles.randomSeed[i] = i;
    float frames[40];
    sheet.UpdateFrames(particles, meshes, frames);
    for (uint32_t i = 0; i < 40; ++i)
        EXPECT_EQ(int(frames[i]), meshes(i, -1)) << i;
}

/// Fractions such as 1/5 are rounded.
TEST(ParticleValuesTest, ParticlesShowTheFrameThatIsMeantOfSheetsOfAnySize)
{
    ParticleBuffer particles;
    particles.SetCount(4);
    std::ranges::fill(particles.agePercent, 0.0F);
    std::ranges::fill(particles.randomSeed, 1u);
    for (int tiles = 1; tiles <= 16; ++tiles)
        for (const bool isRow : {false, true})
        {
            // For 5 tiles, the last row starts at frame 20 and has 5 frames, while the whole sheet
            // starts at 0 and has 25.
            const int firstFrame = isRow ? (tiles - 1) * tiles : 0, length = isRow ? tiles : tiles * tiles;
            UVModule sheet;
            sheet.tilesX = sheet.tilesY = tiles;
            sheet.animationType = isRow ? UVModule::AnimationType::kSingleRow : UVModule::AnimationType::kWholeSheet;
            sheet.rowMode = UVModule::RowMode::kCustom;
            sheet.rowIndex = tiles - 1;
            for (int i = 0; i < length; ++i)
            {
                // If i / length is rounded down, multiplying by length can land just under i, and
                // the cut to int would then show the frame before.
                sheet.frameOverTime.Reset(MinMaxCurve::kConstant, float(i) / float(length));
                float frames[4];
                sheet.UpdateFrames(particles, {}, frames);
                EXPECT_EQ(int(frames[0]), firstFrame + i) << tiles;
                // The next frame wraps within the row or sheet: in the last row of 5 by 5, frame
                // 24 is followed by 20.
                EXPECT_EQ(sheet.GetNextFrame(int(frames[0])), firstFrame + (i + 1) % length) << tiles;
            }
        }
}

TEST(ParticleValuesTest, AnyNumberOfParticlesIsSorted)
{
    std::mt19937 random(1);
    for (const uint32_t count : {0, 1, 100, 5000})
        for (const uint32_t bits : {0xFFFFFFFFu, 0x7FF00000u, 0u}) // digits that all share are skipped
        {
            SCOPED_TRACE(testing::Message() << count << ' ' << bits);
            dynamic_array<ParticleSortEntry> entries;
            uint64_t sum = 0;
            for (uint32_t i = 0; i < count; ++i)
            {
                entries.push_back({uint32_t(random()) & bits, i});
                // The sum ties each key to its particle. Keys 7 and 3 for particles 0 and 1 give
                // 3; were the keys sorted without their particles, the total would be 7 and would
                // not cancel below.
                sum += uint64_t(entries[i].key) * i;
            }
            SortParticles(entries);
            ASSERT_EQ(entries.size(), count);
            for (uint32_t i = 0; i < count; ++i)
            {
                // Equal keys may end up in either order, as only a falling key fails.
                ASSERT_TRUE(i == 0 || entries[i - 1].key <= entries[i].key);
                sum -= uint64_t(entries[i].key) * entries[i].particle;
            }
            EXPECT_EQ(sum, 0u);
        }
}
