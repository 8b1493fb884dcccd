/*
 * Runs the navigation system frame by frame and checks what obstacles do to its ground. The
 * fixture adds crates, asks whether a point is ground and counts the polygons that are left. One
 * test compares random obstacles with hulls computed without the mesh; the others use fixed scenes
 * for slopes, storeys, moving obstacles and replaced tiles. Obstacle changes need frames to reach
 * the tiles, while new tiles must come carved at once.
 */
#include "Modules/AI/Carving/CarveNavMeshTile.h"
#include "Modules/AI/Components/NavMeshObstacle.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/NavigationSystem.h"

#include <gtest/gtest.h>
#include <random>

using GameData::FloorTile;

namespace
{
struct CarvingTest : testing::Test, NavigationSystem
{
    float Random(float min, float max) { return min + (max - min) * float(random() % 10000) / 10000; }
    NavMeshObstacle& AddCrate(const Vector3f& position, const Vector3f& size)
    {
        auto& crate = Add<NavMeshObstacle>(MakeGameObject("Crate", position));
        // Extents are half sizes: a crate of size {1, 2, 1} reaches 0.5, 1 and 0.5 from its
        // centre.
        crate.SetExtents(size * 0.5F);
        crate.SetCarving(true);
        return crate;
    }
    bool IsGround(const Vector3f& point)
    {
        NavMeshHit hit;
        return manager.SamplePosition(hit, point, QueryFilter(), 0.02F);
    }
    size_t CountPolygons()
    {
        size_t count = 0;
        manager.GetNavMesh()->ForEachTile([&](const NavMeshTile& tile) { count += tile.m_Header->polyCount; });
        return count;
    }

    std::minstd_rand random;
};

/// How far outside of a hole a point is; below 0 inside.
float GetDistance(const CarveHull& hole, const Vector3f& point)
{
    // A point is inside when it is behind all planes, so the largest value decides. Between planes
    // at x = 1 and x = 3, a point at x = 4 gets -3 and 1, so 1; at x = 2.5 it gets -1.5 and -0.5,
    // so -0.5.
    float distance = -__FLT_MAX__;
    for (const Vector4f& plane : hole.planes)
        distance = std::max(distance, Dot(plane.GetXYZ(), point) + plane.w);
    return distance;
}
} // namespace

/// Points of the ground are compared with the plain shapes, and tiles must still meet at their borders.
TEST_F(CarvingTest, CutsTheOutlinesOfAllObstacles)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 8), FloorTile(1, 0, 8), FloorTile(0, 1, 8), FloorTile(1, 1, 8)}));
    const NavMeshBuildSettings settings;
    for (int round = 0; round < 60; ++round)
    {
        std::vector<NavMeshObstacle*> obstacles;
        for (int i = 0; i < 1 + round % 8; ++i)
        {
            NavMeshObstacle& obstacle = AddCrate({Random(0, 16), Random(-1, 1), Random(0, 16)},
                                                 {Random(0.2F, 5), Random(0.5F, 3), Random(0.2F, 5)});
            // Obstacles 0, 3 and 6 are tilted, the others only turned about the y axis; 3 and 7
            // become capsules.
            obstacle.GetTransform().SetRotation(EulerToQuaternion({i % 3 ? 0 : Random(-0.5F, 0.5F), Random(0, 6), 0}));
            if (i % 4 == 3)
                obstacle.SetShape(kObstacleShapeCapsule);
            obstacles.push_back(&obstacle);
        }
        // One frame schedules the carving, and the next one applies it.
        RunFrames(2);

        std::vector<CarveHull> holes(obstacles.size());
        for (size_t i = 0; i < obstacles.size(); ++i)
        {
            const NavMeshCarveShape shape = obstacles[i]->GetCarveShape();
            dynamic_array<Vector3f> points;
            CalcCarveShapePoints(points, shape, Vector3f::kZero);
            ASSERT_TRUE(
                BuildCarveHull(holes[i], shape, Vector3f::kZero, points, settings.agentHeight, settings.agentRadius));
        }
        int wrong = 0;
        const auto getNearest = [&](const Vector3f& point)
        {
            float nearest = __FLT_MAX__;
            for (const CarveHull& hole : holes)
                nearest = std::min(nearest, GetDistance(hole, point));
            return nearest;
        };
        constexpr float kClear = 0.12F; // outlines are simplified, and not the same way everywhere
        for (int i = 0; i < 500; ++i)
        {
            const Vector3f point(Random(0.1F, 15.9F), 0, Random(0.1F, 15.9F));
            const float distance = getNearest(point);
            // Ground is expected just where the distance is positive; closer than kClear to an
            // outline, either answer will do.
            if (std::abs(distance) > kClear && IsGround(point) != (distance > 0))
                ++wrong;
        }
        for (int i = 0; i < 100; ++i)
        {
            const bool alongX = i % 2;
            const float place = Random(0.2F, 15.8F);
            const Vector3f border = alongX ? Vector3f(place, 0, 8) : Vector3f(8, 0, place);
            const Vector3f step = alongX ? Vector3f(0, 0, 0.03F) : Vector3f(0.03F, 0, 0);
            NavMeshHit hit;
            // The ray is 0.06 long and crosses the border in its middle. With no hole near, it
            // should be stopped only if the polygons on both sides aren't linked.
            if (getNearest(border) > kClear && manager.Raycast(hit, border - step, border + step, QueryFilter()))
                ++wrong;
        }
        EXPECT_EQ(wrong, 0) << "round " << round;
        // The obstacles of this round must not reach into the next one, whose hulls don't include
        // them.
        for (NavMeshObstacle* obstacle : obstacles)
            DestroyObjectImmediate(&obstacle->GetGameObject());
    }
    RunFrames(2);
    EXPECT_EQ(CountPolygons(), 4u * 64) << "the tiles are as they were";
}

TEST_F(CarvingTest, KeepsHeightsAndStoreys)
{
    // A pyramid: the polygon is flat, its triangles aren't.
    GameData::GroundTile hill{.max = {8, 4, 8}, .vertices = {{0, 0, 0}, {0, 0, 8}, {8, 0, 8}, {8, 0, 0}}};
    hill.polygons = {{.vertices = {0, 1, 2, 3}, .detail = {{4, 2, 4}}}};
    GameData::GroundTile bridge = FloorTile(0, 0, 8, {}, 5);
    manager.AddNavMeshData(MakeData({hill}));
    manager.AddNavMeshData(MakeData({bridge}));
    AddCrate({6, 1, 2}, {1, 2, 1});
    RunFrames(2);
    EXPECT_FALSE(IsGround({6, 1, 2}));
    // Each height is half the distance to the nearest side of the pyramid: {7.5, 0.25, 2} is 0.5
    // away from x = 8. The carved ground must keep the slopes for these points to be found.
    for (const Vector3f& point :
         {Vector3f(4, 2, 4), {2, 1, 3}, {4, 1, 2}, {7.5F, 0.25F, 2}, {6, 1, 3.5F}, {5, 1.5F, 5}})
        EXPECT_TRUE(IsGround(point)) << point.x << ' ' << point.z;
    EXPECT_TRUE(IsGround({6, 5, 2})) << "the bridge is above it";
}

TEST_F(CarvingTest, FollowsObstaclesAndTiles)
{
    NavMeshData& data = MakeData({FloorTile(0, 0, 8), FloorTile(1, 0, 8)});
    NavMeshObstacle& crate = AddCrate({4, 0, 4}, {2, 2, 2});
    // The crate was there first, and no frame runs before the check: adding the data must carve
    // the tiles by itself.
    const int32_t surface = manager.AddNavMeshData(data);
    EXPECT_FALSE(IsGround({4, 0, 4})) << "before anybody walks there";

    Transform& transform = crate.GetTransform();
    transform.SetPosition({12, 0, 4});
    RunFrames(2);
    EXPECT_TRUE(IsGround({4, 0, 4}) && IsGround({12, 0, 4})) << "as long as it moves it only pushes";
    RunFrames(12);
    EXPECT_FALSE(IsGround({12, 0, 4}));
    crate.SetCarveOnlyStationary(false);
    transform.SetPosition({4, 0, 4});
    RunFrames(2);
    EXPECT_TRUE(!IsGround({4, 0, 4}) && IsGround({12, 0, 4}));

    // A tile that was carved comes back with new ones, and is carved anew.
    crate.SetCarving(false);
    manager.UpdateNavMeshData(surface, data.m_NavMeshBuildSettings);
    EXPECT_TRUE(IsGround({4, 0, 4}));
    crate.SetCarving(true);
    // Half sizes again: from {4, 0, 4} the crate covers -16 to 24 in x and z, more than both
    // tiles, so that no polygon remains.
    crate.SetExtents({20, 1, 20});
    RunFrames(2);
    EXPECT_EQ(CountPolygons(), 0u);
    // The crate outlives the surface, so the tiles must be carved as soon as they are added again.
    manager.RemoveAllNavMeshData();
    RunFrames(2);
    manager.AddNavMeshData(data);
    EXPECT_EQ(CountPolygons(), 0u);
    DestroyObjectImmediate(&crate.GetGameObject());
    RunFrames(2);
    EXPECT_EQ(CountPolygons(), 128u);
}
