/*
 * Checks the generator's exact sequence, the bounds of its ranges and the spread of its points and
 * rotations. The first three tests use known states, so that a failure repeats on the next run.
 * The last one draws fresh seeds and can only check that the states differ. States are compared
 * byte by byte with `memcmp`.
 */
#include "Runtime/Math/XorshiftRandom.h"

#include <gtest/gtest.h>

#include <cstring>

// Games count on these numbers.
TEST(XorshiftRandom, RepeatsItsSequence)
{
    XorshiftRandom random;
    random.SetSeed(12345);
    EXPECT_EQ(random.GetSeed(), 12345u);
    for (const uint32_t expected : {692788716u, 3673367756u, 558115199u, 1391799970u})
        EXPECT_EQ(random.Next(), expected);
    random.SetSeed(1);
    for (const float expected : {0.99968469F, 0.77426276F, 0.68098386F, 0.46045619F})
        EXPECT_FLOAT_EQ(random.GetFloat(), expected);

    // A new generator has the same state as one with seed 0.
    random.SetSeed(0);
    const XorshiftRandom fresh;
    EXPECT_EQ(memcmp(&random, &fresh, sizeof(random)), 0);
    // The divisor is 2^23 - 1, not 2^23, so 23 set bits would give exactly 1.
    EXPECT_EQ((XorshiftRandom{0, 0, 0, 0x7FFFFF}).GetFloat(), (0x7FFFFF ^ 0xF) / 8388607.0F);
}

TEST(XorshiftRandom, KeepsWithinItsRanges)
{
    XorshiftRandom random;
    const XorshiftRandom before = random;
    // An empty range returns its start and draws no number, which would otherwise shift all that
    // follow.
    EXPECT_EQ(random.RangeInt(5, 5), 5);
    EXPECT_EQ(memcmp(&random, &before, sizeof(random)), 0);

    bool reachesThree = false, reachesMinusOne = false;
    for (int i = 0; i < 1000; ++i)
    {
        EXPECT_EQ(random.RangeInt(0, 1), 0);
        // A reversed range still includes its first bound and excludes its second: 3, 2, 1, 0 and
        // -1 are possible.
        const int downwards = random.RangeInt(3, -2);
        EXPECT_TRUE(downwards > -2 && downwards <= 3);
        reachesThree |= downwards == 3;
        reachesMinusOne |= downwards == -1;
        // The width of this range, 2^32 - 1, does not fit into an int.
        EXPECT_LT(random.RangeInt(INT32_MIN, INT32_MAX), INT32_MAX);
        const float reversed = random.RangeFloat(2, 1);
        EXPECT_TRUE(reversed >= 1 && reversed <= 2);
    }
    EXPECT_TRUE(reachesThree && reachesMinusOne);
}

TEST(XorshiftRandom, SpreadsPointsAndRotations)
{
    constexpr int kPoints = 4000;
    XorshiftRandom random;
    Vector2f circle = Vector2f::kZero;
    Vector3f sphere = Vector3f::kZero, ball = Vector3f::kZero, turned = Vector3f::kZero;
    int inInnerHalf = 0;
    for (int i = 0; i < kPoints; ++i)
    {
        const Vector2f inCircle = random.InsideUnitCircle();
        const Vector3f onSphere = random.OnUnitSphere(), inBall = random.InsideUnitSphere();
        const Quaternionf rotation = random.Rotation(), uniform = random.RotationUniform();
        ASSERT_LE(Magnitude(inCircle), 1.00001F);
        ASSERT_NEAR(Magnitude(onSphere), 1, 1e-5);
        ASSERT_LE(Magnitude(inBall), 1.00001F);
        ASSERT_NEAR(Magnitude(rotation), 1, 1e-5);
        ASSERT_NEAR(Magnitude(uniform), 1, 1e-5);
        // A quaternion and its negative are the same rotation. Both functions must return the one
        // whose w is not negative.
        ASSERT_TRUE(rotation.w >= 0 && uniform.w >= 0);
        // Half the radius holds an eighth of the volume, so about 500 of the 4000 points belong
        // here. Points crowded around the centre would give more.
        inInnerHalf += Magnitude(inBall) < 0.5F;
        circle += inCircle;
        sphere += onSphere;
        ball += inBall;
        // Uniform rotations carry a fixed axis evenly over the sphere, so the mean of the results
        // must be near 0.
        turned += RotateVectorByQuat(uniform, Vector3f::kXAxis);
    }
    EXPECT_LT(Magnitude(circle) / kPoints, 0.05F);
    EXPECT_LT(Magnitude(sphere) / kPoints, 0.05F);
    EXPECT_LT(Magnitude(ball) / kPoints, 0.05F);
    EXPECT_LT(Magnitude(turned) / kPoints, 0.05F);
    EXPECT_NEAR(inInnerHalf, kPoints / 8, kPoints / 40);
}

TEST(GlobalRandom, StartsAnew)
{
    XorshiftRandom first, second;
    GenerateRandomSeed128(&first);
    GenerateRandomSeed128(&second);
    EXPECT_NE(memcmp(&first, &second, sizeof(first)), 0);
    EXPECT_NE(memcmp(&GetGlobalRandom(), &first, sizeof(first)), 0);
}
