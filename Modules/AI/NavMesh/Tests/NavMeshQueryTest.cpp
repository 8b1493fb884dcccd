/*
 * Asks for the nearest ground, for heights and for projections on small floors made by hand, then
 * checks the node pool, its queue and the geometry helpers on their own. Add returns the reference
 * of a tile's first polygon, and an index combined with it by OR names another one of that tile.
 * The expected answers come from hand calculation, from trying all polygons or edges in turn, or
 * from the same floor left unturned.
 */
#include "Modules/AI/NavMesh/NavMeshNodePool.h"
#include "Modules/AI/NavMesh/NavigationGeometry.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/NavMeshFloor.h"

#include <random>

using GameData::FloorTile;
using GameData::GroundTile;

TEST(NavMeshQueryTest, TellsPolygonsAboveEachOtherApart)
{
    // A hill under a bridge.
    NavMeshFloor floor(4);
    // The hill's corners are all at y = 0, but its detail vertex lifts the middle to 1, which
    // makes it a pyramid. The bridge lies at y = 3 and spans z = 1 to z = 3.
    floor.Add(GroundTile{
        .min = {0, 0, 0},
        .max = {4, 3, 4},
        .vertices = {{0, 0, 0}, {0, 0, 4}, {4, 0, 4}, {4, 0, 0}, {0, 3, 1}, {0, 3, 3}, {4, 3, 3}, {4, 3, 1}},
        .polygons = {{.vertices = {0, 1, 2, 3}, .detail = {{2, 1, 2}}}, {.vertices = {4, 5, 6, 7}, .area = 3}}});
    const NavMeshQuery& query = floor.query;
    const auto find = [&](const Vector3f& center, const Vector3f& extents, bool preferContaining, uint32_t areas = ~0u)
    {
        QueryFilter filter;
        filter.m_AreaMask = areas;
        Vector3f nearest = Vector3f::kZero;
        const NavMeshPolyRef ref = query.FindNearestPoly(center, extents, filter, preferContaining, nearest);
        // A reference of 0 means that nothing was found; it becomes -1 because index 0 is a real
        // polygon.
        return std::make_pair(ref ? int(DecodePolyIndex(ref)) : -1, nearest);
    };
    const Vector3f reach(2, 4, 2);
    EXPECT_EQ(find({2, 0.9F, 2}, reach, true), std::make_pair(0, Vector3f(2, 1, 2)));
    EXPECT_EQ(find({2, 2.4F, 2}, reach, true), std::make_pair(1, Vector3f(2, 3, 2)));
    // Mask 1 shuts out area 3, so the bridge is passed over although it is 0.6 m away and the hill
    // 1.4 m.
    EXPECT_EQ(find({2, 2.4F, 2}, reach, true, 1), std::make_pair(0, Vector3f(2, 1, 2)));
    // Beside the bridge: it is nearer, but the hill lies below.
    EXPECT_EQ(find({2, 2.9F, 0.5F}, reach, true), std::make_pair(0, Vector3f(2, 0.25F, 0.5F)));
    // Without the preference plain distance decides, and the bridge's edge is only sqrt(0.01 +
    // 0.25) = 0.51 m away.
    EXPECT_EQ(find({2, 2.9F, 0.5F}, reach, false), std::make_pair(1, Vector3f(2, 3, 1)));
    EXPECT_EQ(find({2, 2.9F, 0.5F}, {1, 0.05F, 0.1F}, false).first, -1) << "out of reach";
    EXPECT_EQ(find({-1, 0, 2}, reach, false), std::make_pair(0, Vector3f(0, 0, 2)));

    const NavMeshPolyRef hill = floor.FindPoly({2, 1, 2});
    float height = 0;
    EXPECT_EQ(query.GetPolyHeight(hill, {-3, 9, 2}, height), kNavMeshSuccess);
    EXPECT_EQ(height, 0) << "beside it, that of the nearest edge";
    // The tile has polygons 0 and 1, so index 5 names nothing.
    EXPECT_EQ(query.GetPolyHeight(hill | 5, {2, 0, 2}, height), kNavMeshFailure | kNavMeshInvalidParam);
}

TEST(NavMeshQueryTest, NothingIsNearerThanTheNearestPolygon)
{
    // Steps of all heights, beside and above each other. Some are missing.
    std::mt19937 random(5);
    std::uniform_real_distribution<float> coordinate(-1, 9);
    GroundTile steps{.max = {8, 8, 8}};
    for (int i = 0; i < 100; ++i)
    {
        const float x = float(random() % 8), y = float(random() % 32) / 4, z = float(random() % 8);
        // Steps share no corners, not even where they touch, so the indices of each begin at the
        // number of vertices so far.
        const auto first = uint16_t(steps.vertices.size());
        steps.vertices.insert(steps.vertices.end(), {{x, y, z}, {x, y, z + 1}, {x + 1, y, z + 1}, {x + 1, y, z}});
        steps.polygons.push_back({{first, uint16_t(first + 1), uint16_t(first + 2), uint16_t(first + 3)}});
    }
    NavMeshFloor floor(8);
    const NavMeshPolyRef tile = floor.Add(steps);
    for (int i = 0; i < 1000; ++i)
    {
        const Vector3f point(coordinate(random), coordinate(random), coordinate(random));
        Vector3f nearest, closest;
        // No point is more than 9 m from any step along an axis, so a reach of 20 m leaves none
        // out.
        ASSERT_NE(floor.query.FindNearestPoly(point, {20, 20, 20}, {}, false, nearest), 0);
        for (uint32_t poly = 0; poly < steps.polygons.size(); ++poly)
        {
            floor.query.ClosestPointOnPoly(tile | poly, point, closest);
            // Distances are compared rather than references, since two steps can be equally near.
            EXPECT_LE(Magnitude(nearest - point), Magnitude(closest - point) + 0.0001F) << i;
        }
    }
}

TEST(NavMeshQueryTest, SurfacesMayBeTurned)
{
    const Vector3f position(100, -20, 30);
    const Quaternionf rotation = EulerToQuaternion({0.5F, 2, -0.3F});
    NavMeshFloor flat(4), turned(4, position, rotation);
    const GroundTile tile{.min = {0, 0, 0},
                          .max = {4, 1, 4},
                          .vertices = {{0, 0, 0}, {0, 1, 4}, {4, 0, 4}, {4, 0, 0}, {2, 0, 0}},
                          .polygons = {{{0, 1, 4}}, {.vertices = {4, 1, 2, 3}, .detail = {{2.5F, 1, 2}}}}};
    flat.Add(tile);
    turned.Add(tile);
    // The order matters: the surface turns about its own origin and is moved afterwards.
    const auto toWorld = [&](const Vector3f& point) { return RotateVectorByQuat(rotation, point) + position; };

    std::mt19937 random(7);
    std::uniform_real_distribution<float> coordinate(-1, 5);
    for (int i = 0; i < 200; ++i)
    {
        const Vector3f point(coordinate(random), coordinate(random), coordinate(random)), reach(20, 20, 20);
        Vector3f a, b;
        const NavMeshPolyRef ref = flat.query.FindNearestPoly(point, reach, {}, true, a);
        EXPECT_EQ(DecodePolyIndex(turned.query.FindNearestPoly(toWorld(point), reach, {}, true, b)),
                  DecodePolyIndex(ref));
        EXPECT_TRUE(CompareApproximately(toWorld(a), b, 0.001F));
        flat.query.ProjectToPoly(ref, point, a);
        // The reference found on the flat floor is used here too. That works because both meshes
        // were given the same single tile; adding a tile to one of them first could break it.
        turned.query.ProjectToPoly(ref, toWorld(point), b);
        EXPECT_TRUE(CompareApproximately(toWorld(a), b, 0.001F));
    }
    Vector3f up;
    // The inner call runs first and uses up for its nearest point, which the outer call then
    // overwrites. The polygon found is a slope, yet the axis expected is that of the surface, not
    // the polygon's normal.
    turned.query.GetPolyUpAxis(turned.query.FindNearestPoly(position, Vector3f::kOne, {}, true, up), up);
    EXPECT_TRUE(CompareApproximately(up, RotateVectorByQuat(rotation, Vector3f::kYAxis)));
}

TEST(NavMeshQueryTest, WhatLiesBesideAPolygonIsNearestToOneOfItsEdges)
{
    // All corners lie in the plane y = x / 2, so the polygon is flat but sloping.
    const std::vector<std::array<float, 3>> corners = {{0, 0, 1}, {0, 0, 3}, {2, 1, 4},
                                                       {4, 2, 3}, {4, 2, 1}, {2, 1, 0}};
    NavMeshFloor floor(4);
    floor.Add(GroundTile{.max = {4, 2, 4}, .vertices = corners, .polygons = {{{0, 1, 2, 3, 4, 5}}}});
    const NavMeshPolyRef poly = floor.FindPoly({2, 1, 2});
    std::mt19937 random(3);
    std::uniform_real_distribution<float> away(0.01F, 5), along(-3, 7);
    for (int i = 0; i < 200; ++i)
    {
        const Vector3f point(i % 2 ? -away(random) : 4 + away(random), along(random), along(random));
        float expected = __FLT_MAX__;
        for (size_t corner = 0; corner < 6; ++corner)
        {
            const auto &from = corners[corner], &to = corners[(corner + 1) % 6];
            float t;
            expected = std::min(expected,
                                DistancePointSegmentSqr(point, {from[0], from[1], from[2]}, {to[0], to[1], to[2]}, t));
        }
        Vector3f closest;
        // Beside the outline, seen from above, the answer has to lie on an edge even if the slope
        // itself is nearer. From (-0.01, 5, 2) the slope is 4.48 m away, but the nearest edge, at
        // 4.83 m, is expected.
        EXPECT_EQ(floor.query.ClosestPointOnPoly(poly, point, closest), kNavMeshSuccess);
        // The tolerance grows with the squared distance. It can't become 0, as points are at least
        // 0.01 m beside the polygon.
        EXPECT_NEAR(SqrMagnitude(closest - point), expected, 0.0001F * expected);
    }
}

TEST(NavMeshQueryTest, NodePoolsHoldNoMoreThanTheyHaveRoomFor)
{
    NavMeshNodePool pool(64, 32);
    for (NavMeshPolyRef ref = 1; ref <= 64; ++ref)
        ASSERT_NE(pool.GetNode(ref), nullptr);
    EXPECT_EQ(pool.GetNode(65), nullptr);
    // A full pool refuses new references but still finds those it knows.
    EXPECT_EQ(pool.GetNode(64)->m_Ref, 64);

    NavMeshNodeQueue queue(64);
    std::mt19937 random(3);
    for (NavMeshPolyRef ref = 1; ref <= 64; ++ref)
    {
        pool.FindNode(ref)->m_Total = random() % 100;
        queue.Push(pool.FindNode(ref));
    }
    pool.FindNode(50)->m_Total = -1;
    // The queue is ordered by m_Total, so it must be told when the total of a queued node changes.
    // The others are 0 to 99, hence -1 has to come out first.
    queue.Modify(pool.FindNode(50));
    EXPECT_EQ(queue.Pop()->m_Ref, 50);
    for (float last = 0; !queue.IsEmpty();)
    {
        const float total = queue.Pop()->m_Total;
        EXPECT_GE(total, last);
        last = total;
    }
}

TEST(NavigationGeometryTest, FindsCrossingsAndHeights)
{
    const Vector3f square[] = {{0, 0, 0}, {0, 0, 2}, {2, 0, 2}, {2, 0, 0}};
    float tmin, tmax;
    int in, out;
    // Edge 0 lies at x = 0 and edge 2 at x = 2. The segment is 4 m long, enters after 1 m and
    // leaves after 3 m, which gives 0.25 and 0.75.
    EXPECT_TRUE(IntersectSegmentPoly2D({-1, 0, 1}, {3, 0, 1}, square, 4, tmin, tmax, in, out));
    EXPECT_EQ(std::make_pair(tmin, tmax), std::make_pair(0.25F, 0.75F));
    EXPECT_EQ(std::make_pair(in, out), std::make_pair(0, 2));
    // A segment that stays inside crosses no edge, which is told by -1.
    EXPECT_TRUE(IntersectSegmentPoly2D({1, 0, 1}, {1.5F, 0, 1}, square, 4, tmin, tmax, in, out));
    EXPECT_EQ(std::make_pair(in, out), std::make_pair(-1, -1));
    EXPECT_FALSE(IntersectSegmentPoly2D({-1, 0, 3}, {3, 0, 3}, square, 4, tmin, tmax, in, out));

    // It begins inside, hence 0, and leaves where x + y = 2, at x = 1.5: after 1 m of 4.
    EXPECT_TRUE(IntersectSegmentTriangle2D({0.5F, 0.5F}, {4.5F, 0.5F}, {0, 0}, {2, 0}, {0, 2}, tmin, tmax));
    EXPECT_EQ(std::make_pair(tmin, tmax), std::make_pair(0.0F, 0.25F));
    EXPECT_FALSE(IntersectSegmentTriangle2D({0.5F, 3}, {4.5F, 3}, {0, 0}, {2, 0}, {0, 2}, tmin, tmax));

    float height = -1;
    // A point 0.05 mm outside still counts, so that none falls through between two triangles; 1 mm
    // is too much.
    EXPECT_TRUE(ClosestHeightOnTriangle({0.5F, 0, -0.00005F}, {0, 0, 0}, {1, 1, 0}, {0, 0, 1}, height));
    EXPECT_NEAR(height, 0.5F, 0.001F);
    EXPECT_FALSE(ClosestHeightOnTriangle({0.5F, 0, -0.001F}, {0, 0, 0}, {1, 1, 0}, {0, 0, 1}, height));
    // Seen from above these corners lie on one line, so there is no area to take a height from.
    EXPECT_FALSE(ClosestHeightOnTriangle({0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {2, 2, 0}, height));

    Vector3f closest = Vector3f::kZero;
    ClosestPointOnSegmentList({{1, 0, -1}, {1, 0, 1}, {-1, 0, -1}, {-1, 0, 1}}, Vector3f::kZero, closest);
    // Both segments are 1 m away; on this tie the second one is expected.
    EXPECT_EQ(closest, Vector3f(-1, 0, 0));
    // Sign and scale don't matter, only that each row has a single entry in a column of its own.
    // In the next matrix two rows share the last column.
    EXPECT_TRUE(IsAxisPermutationMatrix({{0, 0, 1}, {0, -2, 0}, {1, 0, 0}}));
    EXPECT_FALSE(IsAxisPermutationMatrix({{0, 0, 1}, {0, 0, 2}, {1, 0, 0}}));

    const dynamic_array<NavMeshPolyRef> path = {1, 2, 3, 4}, merged = {8, 9, 3, 4};
    dynamic_array<NavMeshPolyRef> forward = path, backward = path, none = path;
    const NavMeshPolyRef to[] = {8, 9, 3}, from[] = {3, 9, 8};
    // Polygon 3 is where both lists meet: what comes before it in the path, 1 and 2, gives way to
    // 8 and 9. With two entries there is no meeting point, and the path must stay as it was.
    EXPECT_TRUE(MergePathStart(forward, to, 3));
    EXPECT_EQ(forward, merged);
    EXPECT_TRUE(MergePathStartReversed(backward, from, 3));
    EXPECT_EQ(backward, merged);
    EXPECT_FALSE(MergePathStart(none, to, 2));
    EXPECT_EQ(none, path);
}
