/*
 * Checks the vector functions on ordinary input and on the cases where a direction is missing or
 * ambiguous: zero, parallel and opposite vectors. Where several results would be right, the tests
 * check lengths and angles instead of exact vectors.
 */
#include "Runtime/Math/Vector3fMath.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace
{
void ExpectVector(const Vector3f& v, const Vector3f& expected, float epsilon = 1e-5F)
{
    EXPECT_TRUE(CompareApproximately(v, expected, epsilon)) << v.x << " " << v.y << " " << v.z;
}
} // namespace

TEST(Vector3fMathTest, MakesVectorsNormalToEachOther)
{
    // Independent vectors come first. Then follow a zero vector before two parallel ones, an
    // opposite pair with a zero, and three vectors in one plane.
    const Vector3f inputs[][3] = {{{1, 2, 3}, {3, -1, 0}, {0, 5, 1}},
                                  {{0, 0, 0}, {4, 0, 0}, {1, 0, 0}},
                                  {{0, 0, 2}, {0, 0, -1}, {0, 0, 0}},
                                  {{0, 2, 0}, {1, 1, 0}, {2, 3, 0}}};
    for (const auto& input : inputs)
    {
        Vector3f a = input[0], b = input[1], c = input[2];
        OrthoNormalize(a, b, c);
        for (const Vector3f& v : {a, b, c})
            EXPECT_NEAR(Magnitude(v), 1, 1e-5F);
        EXPECT_NEAR(Dot(a, b), 0, 1e-5F);
        EXPECT_NEAR(Dot(b, c), 0, 1e-5F);
        EXPECT_NEAR(Dot(a, c), 0, 1e-5F);
    }
}

TEST(Vector3fMathTest, TurnsTowardsOthers)
{
    const float kQuarter = float(M_PI / 2);
    const Vector3f x = Vector3f::kXAxis, y = Vector3f::kYAxis;
    // An eighth of a turn, while the length grows from 1 by 1 of the 2 that are missing: (1, 1, 0)
    // * 1.414 is 2 long.
    ExpectVector(RotateTowards(x, y * 3, kQuarter / 2, 1), Vector3f(1, 1, 0) * 1.41421356F);
    ExpectVector(RotateTowards(x, y * 3, 10, 10), y * 3);
    ExpectVector(RotateTowards(x, x * 3, 1, 0.5F), x * 1.5F);
    ExpectVector(RotateTowards(Vector3f::kZero, y * 3, 1, 0.5F), y * 0.5F);
    // These directions are only 0.004 radians apart, close enough for the branch that works
    // without a rotation axis.
    ExpectVector(RotateTowards(x, Vector3f(1, 0.004F, 0), 0.001F, 0), Vector3f(1, 0.001F, 0));
    ExpectVector(RotateTowards(x, Vector3f(1, 0.004F, 0), 1, 0), Vector3f(1, 0.004F, 0));
    // Opposite vectors leave the plane of the turn open, so only the angle is checked.
    EXPECT_NEAR(Dot(RotateTowards(x, -x, kQuarter, 0), x), 0, 1e-5F);
    ExpectVector(RotateTowards(x, -x, std::numeric_limits<float>::infinity(), 0), -x);

    // The angle and the length are both halfway: 45 degrees, and 1.5 between 1 and 2.
    ExpectVector(SlerpVector3(x, y * 2, 0.5F), Vector3f(1, 1, 0) * (1.5F / 1.41421356F));
    ExpectVector(SlerpVector3(x, -x, 1), -x);
    ExpectVector(SlerpVector3(x, Vector3f::kZero, 0.25F), x * 0.75F);
}

TEST(Vector3fMathTest, NormalizesWithoutOverflow)
{
    float reciprocal;
    ExpectVector(NormalizeIgnoringTiny(Vector3f(1e-30F, 3, 4), 1e-20F, reciprocal), Vector3f(0, 0.6F, 0.8F));
    EXPECT_NEAR(reciprocal, 0.2F, 1e-6F);
    // The squares of these components, about 1e61, do not fit into a float.
    ExpectVector(NormalizeIgnoringTiny(Vector3f(-3e30F, 0, 4e30F), 0, reciprocal), Vector3f(-0.6F, 0, 0.8F));
    ExpectVector(NormalizeIgnoringTiny(Vector3f::kZero, 0, reciprocal), Vector3f::kYAxis);
    EXPECT_EQ(reciprocal, 0);
}
