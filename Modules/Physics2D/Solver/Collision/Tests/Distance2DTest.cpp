#include "Modules/Physics2D/Solver/Collision/Tests/NaiveShape.h"
#include "Modules/Physics2D/Solver/Collision/TimeOfImpact2D.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

static double GetCoreDistance(const Shape2D& shapeA, const Transform2D& transformA, const Shape2D& shapeB,
                              const Transform2D& transformB)
{
    return std::abs(NaiveShape(shapeA, transformA).GetWayTo(NaiveShape(shapeB, transformB)));
}

TEST(Distance2D, IsTheShortestWay)
{
    RandomShapes random;
    for (int round = 0; round < 20000; ++round)
    {
        const std::unique_ptr<Shape2D> shapeA = random.Make(round % 6), shapeB = random.Make(round / 6 % 6);
        const DistanceProxy2D proxyA(*shapeA, 0), proxyB(*shapeB, 0);
        const double radii = shapeA->radius + shapeB->radius;
        Transform2D transformA = random.GetTransform(2), transformB = random.GetTransform(2);
        SimplexCache2D cache; // goes on from one place to the next, near and far
        for (const float reach : {0.0F, 0.01F, 2.0F})
        {
            transformB.position += random.GetPoint(reach);
            const double expected = GetCoreDistance(*shapeA, transformA, *shapeB, transformB);
            const DistanceOutput2D cores = ComputeDistance(cache, {proxyA, proxyB, transformA, transformB, false});
            ASSERT_NEAR(cores.distance, expected, 1e-4) << round;
            SimplexCache2D empty;
            const DistanceOutput2D full = ComputeDistance(empty, {proxyA, proxyB, transformA, transformB, true});
            ASSERT_NEAR(full.distance, std::max(expected - radii, 0.0), 1e-4) << round;
            ASSERT_NEAR(Magnitude(full.pointB - full.pointA), full.distance, 1e-4);
            if (std::abs(expected - radii) > 1e-4)
            {
                ASSERT_EQ(TestOverlap(*shapeA, 0, *shapeB, 0, transformA, transformB), expected < radii);
            }
        }
    }
}

/// Compares the result with a walk in small steps.
TEST(TimeOfImpact2D, IsWhenShapesMeetFirst)
{
    RandomShapes random;
    int touched = 0;
    int missed = 0; // what turns out of the way and back again
    for (int round = 0; round < 3000; ++round)
    {
        const std::unique_ptr<Shape2D> shapeA = random.Make(round % 6), shapeB = random.Make(round / 6 % 6);
        const DistanceProxy2D proxyA(*shapeA, 0), proxyB(*shapeB, 0);
        const auto makeSweep = [&](float angle)
        {
            Sweep2D sweep;
            sweep.localCenter = random.GetPoint(0.5F);
            sweep.c0 = random.GetPoint(5);
            sweep.c = random.GetPoint(5);
            sweep.a0 = random.Get(-20, 20);
            sweep.a = sweep.a0 + random.Get(-angle, angle);
            return sweep;
        };
        const Sweep2D sweepA = makeSweep(0.5F), sweepB = makeSweep(0.5F);
        const double radii = shapeA->radius + shapeB->radius, target = std::max(radii - 0.015, 0.25 * radii);
        constexpr int kSteps = 200;
        const auto getDistance = [&](float t)
        { return GetCoreDistance(*shapeA, sweepA.GetTransform(t), *shapeB, sweepB.GetTransform(t)); };
        int first = 0; // that is surely too near
        while (first <= kSteps && getDistance(float(first) / kSteps) > target - 0.002)
            ++first;

        const TOIOutput2D output = TimeOfImpact({proxyA, proxyB, sweepA, sweepB, 1});
        ASSERT_NE(output.state, TOIOutput2D::kUnknown);
        if (output.state == TOIOutput2D::kTouching)
        {
            ++touched;
            ASSERT_NEAR(getDistance(output.t), target, first == 0 ? target : 0.003) << round;
            ASSERT_GE(float(first) / kSteps, output.t - 0.01F) << round;
        }
        else if (output.state == TOIOutput2D::kSeparated)
        {
            missed += first <= kSteps;
        }
        else
        {
            ASSERT_EQ(first, 0) << round;
        }
    }
    EXPECT_GT(touched, 500);
    EXPECT_LT(missed, 10);
}
