/*
 * Checks polynomials built from animation curves, their first and second integrals, and the root
 * finder for cubics. Random curves are built as polynomials and compared step by step with the
 * curve and with sums over its values. Further tests pin which curves are refused and for which
 * reason.
 */
#include "Runtime/Math/PolynomialCurve.h"
#include "Runtime/Math/TwoSegmentPolynomialCurve.h"
#include "Runtime/Math/XorshiftRandom.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace
{
AnimationCurve MakeCurve(XorshiftRandom& random, const std::vector<float>& times)
{
    std::vector<Keyframe> keys;
    for (const float time : times)
        keys.push_back(Keyframe(time, random.RangeFloat(-2, 2), random.RangeFloat(-4, 4)));
    // With three keys or more, the second gets an infinite incoming slope of either sign, so the
    // comparison also covers tangents that are not finite.
    if (keys.size() > 2)
        keys[1].inSlope = keys[0].value > 0 ? __builtin_inff() : -__builtin_inff();
    AnimationCurve curve;
    curve.AssignKeys(keys.data(), keys.data() + keys.size());
    return curve;
}

/// Against the curve itself, summed up in small steps.
template <class Polynomials>
void CompareWithCurve(const AnimationCurve& curve, float scale)
{
    Polynomials plain, integrated, doubleIntegrated;
    // Integrating changes the polynomials in place, so the two integrals below each work on a copy
    // of the plain ones. A failing assertion leaves only this function, and the test goes on with
    // the next curve.
    ASSERT_TRUE(plain.BuildFromCurve(curve, scale));
    (integrated = plain).Integrate();
    (doubleIntegrated = plain).DoubleIntegrate();
    constexpr int kSteps = 4000;
    double integral = 0, doubleIntegral = 0;
    // Both integrals are 0 at time 0, so their extremes start there.
    float least = 0, greatest = 0, doubleLeast = 0, doubleGreatest = 0;
    for (int i = 0; i < kSteps; ++i)
    {
        const float middle = (i + 0.5F) / kSteps;
        const float value = curve.EvaluateClamped(middle) * scale;
        ASSERT_NEAR(plain.Evaluate(middle), value, 1e-3F) << middle;
        // Must come before the integral is advanced: within a step the integral grows evenly, so
        // its mean is the old value plus half the growth. For a constant 1 the first step adds (0
        // + 1/8000) / 4000, which is exactly half the square of the step.
        doubleIntegral += (integral + value / kSteps / 2) / kSteps;
        integral += value / kSteps;
        // The curve is sampled in the middle of a step, but the sums reach to its end, so the
        // integrals are compared there.
        const float end = (i + 1.0F) / kSteps;
        ASSERT_NEAR(integrated.EvaluateIntegrated(end), integral, 3e-3) << end;
        ASSERT_NEAR(doubleIntegrated.EvaluateDoubleIntegrated(end), doubleIntegral, 3e-3) << end;
        least = std::min(least, float(integral));
        greatest = std::max(greatest, float(integral));
        doubleLeast = std::min(doubleLeast, float(doubleIntegral));
        doubleGreatest = std::max(doubleGreatest, float(doubleIntegral));
    }
    const Vector2f minMax = integrated.FindMinMaxIntegrated();
    EXPECT_NEAR(minMax.x, least, 3e-3F);
    EXPECT_NEAR(minMax.y, greatest, 3e-3F);
    const Vector2f doubleMinMax = doubleIntegrated.FindMinMaxDoubleIntegrated(); // from samples
    EXPECT_NEAR(doubleMinMax.x, doubleLeast, 2e-2F);
    EXPECT_NEAR(doubleMinMax.y, doubleGreatest, 2e-2F);
}
} // namespace

TEST(PolynomialCurveTest, FollowsTheCurveAndItsIntegrals)
{
    XorshiftRandom random;
    for (int round = 0; round < 10; ++round)
    {
        CompareWithCurve<TwoSegmentPolynomialCurve>(MakeCurve(random, {0, 1}), 3);
        CompareWithCurve<TwoSegmentPolynomialCurve>(MakeCurve(random, {0, random.RangeFloat(0.1F, 0.9F), 1}), 1);
        CompareWithCurve<PolynomialCurve>(MakeCurve(random, {0, 1}), 1);
        // Keys that leave out both ends of the range from 0 to 1 make the curve hold its first and
        // last values there.
        CompareWithCurve<PolynomialCurve>(MakeCurve(random, {0.1F, 0.2F, 0.35F, 0.5F, 0.6F, 0.7F, 0.8F}), 0.5F);
        CompareWithCurve<PolynomialCurve>(MakeCurve(random, {0.5F}), 1);
    }
}

TEST(PolynomialCurveTest, RefusesWhatDoesNotFit)
{
    XorshiftRandom random;
    const auto check = [&](std::vector<float> times, int32_t pre = kCurveClamp, int32_t post = kCurveClamp)
    {
        AnimationCurve curve = MakeCurve(random, times);
        curve.SetInfinities(pre, post);
        return PolynomialCurve::CheckSuitability(curve);
    };
    const std::vector<float> eighths = {0, 0.125F, 0.25F, 0.375F, 0.5F, 0.625F, 0.75F, 0.875F, 1};
    // Nine keys from 0 to 1 make eight segments, which fit. Moving the first key to 0.1 adds a
    // constant stretch before it, and nine are too many.
    std::vector<float> late = eighths;
    late[0] = 0.1F;
    EXPECT_EQ(check(eighths, kCurveRepeat, kCurvePingPong), PolynomialCurve::kSuitable);
    EXPECT_EQ(check(late), PolynomialCurve::kTooManySegments);
    // This curve also has too many segments, but the repetition before its first key is reported
    // first.
    EXPECT_EQ(check(late, kCurveRepeat), PolynomialCurve::kRepeatsBefore);
    // Repeating matters only where the keys leave part of the range uncovered, here after 0.5; the
    // eighths above cover it all and may repeat.
    EXPECT_EQ(check({0, 0.5F}, kCurveClamp, kCurveRepeat), PolynomialCurve::kRepeatsAfter);
    EXPECT_FALSE(PolynomialCurve().BuildFromCurve(MakeCurve(random, late), 1));

    EXPECT_FALSE(TwoSegmentPolynomialCurve::IsValid(MakeCurve(random, {0.01F, 1})));
    AnimationCurve weighted = MakeCurve(random, {0, 1});
    EXPECT_TRUE(TwoSegmentPolynomialCurve::IsValid(weighted));
    weighted.GetKeyForChange(0).weightedMode = kOutWeighted;
    EXPECT_FALSE(TwoSegmentPolynomialCurve::IsValid(weighted));
}

TEST(CubicPolynomialTest, FindsItsRoots)
{
    // Coefficients run from the cube down to the constant, and roots are expected from the
    // greatest down. The near triple is (x - 1)^3 = -0.125, so x = 0.5. Leading zeros turn the
    // cubic into a quadratic, a line or a constant without roots.
    const struct
    {
        double a, b, c, d;
        std::vector<float> roots;
    } cases[] = {
        {1, -6, 11, -6, {3, 2, 1}}, {1, -3, 3, -0.875, {0.5F}}, // almost three roots in one place
        {1, -3, 3, -1.125, {1.5F}}, {-2, 0, 0, 16, {2}},        {0, 1, 0, -1, {1, -1}},
        {0, 0, 2, -4, {2}},         {0, 0, 0, 5, {}},
    };
    for (const auto& each : cases)
    {
        float roots[3];
        const int count = CubicPolynomialRoots(roots, each.a, each.b, each.c, each.d);
        // The loop below reads as many roots as were found, so a wrong count has to stop the test
        // first.
        ASSERT_EQ(count, int(each.roots.size())) << each.a << " " << each.b << " " << each.c << " " << each.d;
        for (int i = 0; i < count; ++i)
            EXPECT_NEAR(roots[i], each.roots[i], 1e-5F);
    }
    float roots[3];
    // The count is not compared here, only the first root.
    CubicPolynomialRoots(roots, 1, -3, 3, -1);
    EXPECT_NEAR(roots[0], 1, 1e-5F); // three times
}
