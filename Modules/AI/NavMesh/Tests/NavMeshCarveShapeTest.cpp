/*
 * Holds the results of the carving code against answers found by plain geometry. In the first test
 * a shape from MakeShape is turned into points, the points into a hull, and IsInside then asks the
 * hull's planes about random places whose distance is already known. The second test pushes
 * circles against slabs, which are ranges of height, and compares the depths with ones worked out
 * by hand. Shapes stay in world space, while hulls are relative to a tile centre.
 */
#include "Modules/AI/NavMesh/NavMeshCarveShape.h"
#include "Runtime/Math/QuaternionMath.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// The fixed seed repeats the draws from run to run; one more call shifts all later ones.
std::mt19937 s_Random(11);
float Random(float min, float max)
{
    return std::uniform_real_distribution<float>(min, max)(s_Random);
}

NavMeshCarveShape MakeShape(NavMeshObstacleShape kind, const Vector3f& extents, const Quaternionf& rotation)
{
    NavMeshCarveShape shape{.m_Shape = kind, .m_Center = {5, 1, 7}, .m_Extents = extents};
    shape.m_XAxis = RotateVectorByQuat(rotation, Vector3f::kXAxis);
    shape.m_YAxis = RotateVectorByQuat(rotation, Vector3f::kYAxis);
    shape.m_ZAxis = RotateVectorByQuat(rotation, Vector3f::kZAxis);
    const Vector3f size = kind == kObstacleShapeBox
                              ? CalcBoxWorldExtents(extents, shape.m_XAxis, shape.m_YAxis, shape.m_ZAxis)
                              : CalcCapsuleWorldExtents(extents, shape.m_YAxis);
    shape.m_Bounds = {shape.m_Center - size, shape.m_Center + size};
    return shape;
}

// A point on a plane counts as inside, and a hull without planes would hold any point. The point
// must be relative to the tile centre that the hull was built with.
bool IsInside(const CarveHull& hull, const Vector3f& point)
{
    for (const Vector4f& plane : hull.planes)
        if (plane.x * point.x + plane.y * point.y + plane.z * point.z + plane.w > 0)
            return false;
    return true;
}
} // namespace

TEST(NavMeshCarveShapeTest, HullsHoldWhatIsTooNearToAnObstacle)
{
    constexpr float kRadius = 0.5F, kHeight = 2;
    const Vector3f tileCenter(4, 0, 8);
    for (int i = 0; i < 40; ++i)
    {
        // Upright, turned any way: how near a point is can be told without a hull.
        const NavMeshObstacleShape kind = i % 2 ? kObstacleShapeBox : kObstacleShapeCapsule;
        const Vector3f extents(Random(0.1F, 2), Random(0.1F, 2), Random(0.1F, 2));
        const NavMeshCarveShape shape = MakeShape(kind, extents, EulerToQuaternion({0, Random(0, 6), 0}));
        dynamic_array<Vector3f> points;
        CalcCarveShapePoints(points, shape, tileCenter);
        EXPECT_EQ(points.size(), kind == kObstacleShapeBox ? 8 : 34);
        CarveHull hull;
        ASSERT_TRUE(BuildCarveHull(hull, shape, tileCenter, points, kHeight, kRadius));

        // A capsule is as wide as the larger of its x and z extents, and never lower than a ball
        // of that radius.
        const float round = std::max(extents.x, extents.z),
                    top = kind == kObstacleShapeBox ? extents.y : std::max(extents.y, round);
        for (int n = 0; n < 200; ++n)
        {
            const Vector3f offset(Random(-4, 4), Random(-5, 4), Random(-4, 4));
            // The shape turns about y alone, so the height needs no turning; the absolute values
            // fold four quarters into one.
            const Vector3f local(std::abs(Dot(offset, shape.m_XAxis)), offset.y, std::abs(Dot(offset, shape.m_ZAxis)));
            const float x = std::max(local.x - extents.x, 0.0F), z = std::max(local.z - extents.z, 0.0F);
            const float distance = kind == kObstacleShapeBox
                                       ? std::sqrt(x * x + z * z)
                                       : std::max(std::sqrt(local.x * local.x + local.z * local.z) - round, 0.0F);
            const Vector3f point = shape.m_Center + offset - tileCenter;
            const bool isInside = IsInside(hull, point);
            // Between the two checks lies a band where either answer passes. With round = 1, a
            // point must be inside below 0.45 m and outside beyond 0.725 + 0.09 = 0.815 m. The
            // 1.45 leaves room for square corners, which lie 1.414 radii out.
            const float reach = 1.45F * kRadius + 0.09F * round, height = 1.09F * top + 0.09F * round;
            // Downwards the hull grows by the agent's height: feet that are less than 2 m below
            // the obstacle leave no room for the head.
            if (distance < 0.9F * kRadius && offset.y < 0.99F * top && offset.y > -top - kHeight * 0.99F)
            {
                EXPECT_TRUE(isInside) << i << ' ' << distance << ' ' << offset.y;
            }
            if (distance > reach || offset.y > height || offset.y < -height - kHeight)
            {
                EXPECT_FALSE(isInside) << i << ' ' << distance << ' ' << offset.y;
            }
            EXPECT_TRUE(!isInside || hull.bounds.Contains(point));
        }
    }
    // Nothing is as thin as a needle; a thin wall is as wide as an agent.
    CarveHull hull;
    dynamic_array<Vector3f> points;
    const NavMeshCarveShape needle = MakeShape(kObstacleShapeBox, {0, 1, 0}, Quaternionf::kIdentity);
    CalcCarveShapePoints(points, needle, Vector3f::kZero);
    EXPECT_FALSE(BuildCarveHull(hull, needle, Vector3f::kZero, points, 2, 0.5F));
    const NavMeshCarveShape wall = MakeShape(kObstacleShapeBox, {2, 1, 0}, Quaternionf::kIdentity);
    CalcCarveShapePoints(points, wall, wall.m_Center);
    EXPECT_TRUE(BuildCarveHull(hull, wall, wall.m_Center, points, 2, 0.5F));
    // Half sizes of 2 and 0 grow by the radius to 2.5 and 0.5, and the corner stays square.
    EXPECT_TRUE(IsInside(hull, {2.49F, 0, 0.49F}));
    EXPECT_FALSE(IsInside(hull, {2.51F, 0, 0}));
}

TEST(NavMeshCarveShapeTest, CirclesFindOutHowDeepTheyAre)
{
    // A box that lies on its edge: in the slab it is as wide as the slab lets it be.
    const Quaternionf tilt = EulerToQuaternion({0, 0, 0.7853982F});
    const NavMeshCarveShape box = MakeShape(kObstacleShapeBox, {1, 1, 3}, tilt);
    Vector3f corners[8];
    CalcBoxCorners(corners, box.m_Center, box.m_Extents, box.m_XAxis, box.m_YAxis, box.m_ZAxis);
    dynamic_array<Vector2f> hull;
    dynamic_array<Segment2D> segments;
    // At height y the tilted box reaches 1.414 - |y - 1| to either side. The slab begins at 1.414,
    // which gives 1, so the corners lie at x = 4 and x = 6.
    EXPECT_EQ(CalcBoxSlabSegments(segments, hull, corners, 1.4142135F, 9, 0.5F), 4);
    EXPECT_EQ(segments.size(), 4);
    for (const Vector2f& corner : hull)
        EXPECT_NEAR(std::abs(corner.x - 5), 1, 0.001F);

    const struct
    {
        // The side is at x = 6, so a circle of radius 0.5 at 6.2 is 0.5 - 0.2 = 0.3 deep, and one
        // at 5.9 is 0.6 deep. The last slab begins at 3, above the box's top at 2.414.
        float x, minY, maxY, depth; // 0: no touch
    } boxCases[] = {{6.2F, 1.4142135F, 9, 0.3F}, {5.9F, 1.4142135F, 9, 0.6F}, {6.6F, 1.4142135F, 9, 0}, {5, 3, 9, 0}};
    for (const auto& each : boxCases)
    {
        float depth;
        EXPECT_EQ(BoxSlabPenetration(depth, corners, {each.x, 0, 7.1F}, 0.5F, each.minY, each.maxY), each.depth > 0);
        EXPECT_NEAR(depth, each.depth, 0.001F);
    }

    // Upright and lying capsules: 1 m thick, 4 m long.
    const struct
    {
        Vector3f axis;
        // The round ends have their middles 1.5 m from the centre. A slab from 2.8 cuts the upper
        // one 0.3 above its middle, where the radius is sqrt(0.25 - 0.09) = 0.4, so the depth is
        // 0.4 + 0.5 - 0.7 = 0.2.
        float x, minY, maxY, depth;
    } capsuleCases[] = {{{0, 1, 0}, 5.7F, 0, 2, 0.3F}, {{0, -1, 0}, 5.7F, 2.8F, 9, 0.2F}, {{0, 1, 0}, 5, 3.1F, 9, 0},
                        {{1, 0, 0}, 7.2F, 0, 2, 0.3F}, {{1, 0, 0}, 7.2F, 1.3F, 2, 0.2F},  {{1, 0, 0}, 7.6F, 0, 2, 0},
                        {{1, 0, 0}, 7.2F, 1.6F, 2, 0}};
    for (const auto& each : capsuleCases)
    {
        float depth;
        EXPECT_EQ(CapsuleSlabPenetration(depth, {5, 1, 7}, {0.5F, 2, 0.4F}, each.axis, {each.x, 0, 7}, 0.5F, each.minY,
                                         each.maxY),
                  each.depth > 0);
        EXPECT_NEAR(depth, each.depth, 0.001F) << &each - capsuleCases;
    }
}
