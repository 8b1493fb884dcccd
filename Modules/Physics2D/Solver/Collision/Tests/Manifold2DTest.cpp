#include "Modules/Physics2D/Solver/BlockAllocator2D.h"
#include "Modules/Physics2D/Solver/Collision/Tests/NaiveShape.h"
#include "Modules/Physics2D/Solver/Collision/TimeOfImpact2D.h"
#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/Solver/PhysicsFixture2D.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

/// Every pair of shapes, in both orders, shortly before and after they touch.
TEST(Manifold2D, ShapesTouchWhereTheyMeet)
{
    RandomShapes random;
    BlockAllocator2D allocator(kMemPhysics2D);
    int missed = 0;
    for (int round = 0; round < 36 * 1000; ++round)
    {
        const int kindA = round % 6, kindB = round / 6 % 6;
        const auto isLine = [](int kind) { return kind == Shape2D::kEdge || kind == Shape2D::kChain; };
        const std::unique_ptr<Shape2D> shapeA = random.Make(kindA), shapeB = random.Make(kindB);
        PhysicsFixture2D fixtureA, fixtureB;
        fixtureA.shape = shapeA.get();
        fixtureB.shape = shapeB.get();
        PhysicsContact2D* contact = PhysicsContact2D::Create(fixtureA, 0, fixtureB, 0, allocator);
        ASSERT_EQ(contact == nullptr, isLine(kindA) && isLine(kindB));
        if (!contact)
            continue;

        const Transform2D transformA = random.GetTransform(3);
        Transform2D transformB = random.GetTransform(3);
        const NaiveShape::Point way = NaiveShape(*shapeA, transformA).GetWayTo(NaiveShape(*shapeB, transformB));
        const double radii = shapeA->radius + shapeB->radius;
        if (std::abs(way) < 0.1)
            continue;
        const NaiveShape::Point direction = way / std::abs(way);
        // Sharp corners and ends may slip past each other's skin. They are pushed apart along a face, not along the
        // shortest way.
        const bool areSharp = radii < 0.03;
        // Round ones are carried by a face a little beyond its end, as long as they are on its level.
        const double beside = areSharp ? 0.05 : std::max(0.05, std::sqrt(4 * kLinearSlop * radii));
        for (const double gap : {0.01, areSharp ? -0.05 : -0.004})
        {
            // B, moved along the shortest way between the two.
            const NaiveShape::Point shift = direction * (radii + gap - std::abs(way));
            Transform2D moved = transformB;
            moved.position += Vector2f(float(shift.real()), float(shift.imag()));
            const bool isSwapped = contact->fixtureA != &fixtureA;
            const Transform2D& first = isSwapped ? moved : transformA;
            const Transform2D& second = isSwapped ? transformA : moved;
            Manifold2D& manifold = contact->manifold;
            contact->Evaluate(manifold, first, second);
            const std::string what = std::to_string(kindA) + " and " + std::to_string(kindB) + ", round " +
                                     std::to_string(round) + ", gap " + std::to_string(gap);
            if (gap > 0)
            {
                ASSERT_EQ(manifold.pointCount, 0) << what;
                continue;
            }
            // The sharp corner beside the end of an edge is nobody's, sometimes.
            if (manifold.pointCount == 0 && areSharp && (isLine(kindA) || isLine(kindB)))
            {
                ++missed;
                continue;
            }
            ASSERT_GT(manifold.pointCount, 0) << what;
            WorldManifold2D world;
            world.Initialize(manifold, first, manifold.radiusA, second, manifold.radiusB);
            const Vector2f normal = isSwapped ? -world.normal : world.normal;
            const float deepest =
                manifold.pointCount == 1 ? world.separations[0] : std::min(world.separations[0], world.separations[1]);
            ASSERT_NEAR(deepest, gap, areSharp ? 0.05 : 0.01) << what;
            if (!areSharp)
            {
                ASSERT_GT(NaiveShape::DotOf(direction, NaiveShape::ToPoint(normal)), 0.9) << what;
            }
            // Pushed apart so far, they no longer overlap.
            moved.position += (0.001F - deepest) * normal;
            ASSERT_GT(std::abs(NaiveShape(*shapeA, transformA).GetWayTo(NaiveShape(*shapeB, moved))), radii - 0.01)
                << what;
            for (int32_t i = 0; i < manifold.pointCount; ++i)
            {
                const double distance =
                    std::abs(NaiveShape(*shapeA, transformA).GetWayTo(NaiveShape::ToPoint(world.points[i])));
                ASSERT_LE(distance, shapeA->radius + beside) << what;
            }
        }
        PhysicsContact2D::Destroy(
            [&]
            {
                contact->manifold.pointCount = 0;
                return contact;
            }(),
            allocator);
    }
    EXPECT_LT(missed, 20);
}
