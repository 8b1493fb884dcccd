#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/Terrain/Tests/TerrainScene.h"
#include "Tests/Support/NavigationSystem.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
struct TerrainGroundTest : testing::Test, NavigationSystem
{
    TerrainGroundTest() { SetTerrainModuleInterface(&TerrainManager::Get()); }
    ~TerrainGroundTest() { SetTerrainModuleInterface(nullptr); }

    bool Find(NavMeshHit& hit, const Vector3f& point) { return manager.SamplePosition(hit, point, QueryFilter(), 1); }
};
} // namespace

TEST_F(TerrainGroundTest, HillsAreGroundAndHolesAreNot)
{
    const Vector3f origin(100, 5, -20);
    TerrainData& hills = TerrainScene::MakeGround(
        65, {64, 20, 64}, [](float x, float z) { return 0.2F + 0.1F * std::sin(x / 6) * std::cos(z / 7); });
    const bool hole[64] = {};
    hills.GetHeightmap().SetHoles({28, 28, 8, 8}, hole, false);
    TerrainScene::Add<Terrain>(origin, Vector3f::kZero).SetTerrainData(&hills);

    dynamic_array<NavMeshBuildSource> sources;
    CollectNavMeshSources(sources, {.defaultArea = 4}, nullptr, 0);
    ASSERT_EQ(sources.size(), 1);
    for (const int32_t buildHeightMesh : {0, 1})
    {
        NavMeshData& data = MakeData({GameData::FloorTile(0, 0, 1)});
        NavMeshBuildSettings buildSettings;
        buildSettings.buildHeightMesh = buildHeightMesh;
        manager.GetBuildQueue().UpdateNavMeshData(data, buildSettings, sources.data(), sources.size(),
                                                  {origin, {100, 100, 100}});
        manager.RemoveAllNavMeshData();
        manager.AddNavMeshData(data);
        NavMeshHit hit;
        for (float x = 2; x < 62; x += 3.3F)
            for (float z = 2; z < 62; z += 3.7F)
            {
                const Vector3f point =
                    origin + Vector3f(x, hills.GetHeightmap().GetInterpolatedHeight(x / 64, z / 64), z);
                const bool isNearHole = std::abs(x - 32) < 5 && std::abs(z - 32) < 5;
                if (isNearHole)
                    continue;
                ASSERT_TRUE(Find(hit, point)) << x << ' ' << z;
                EXPECT_NEAR(hit.position.y, point.y, buildHeightMesh ? 0.02F : 0.3F) << x << ' ' << z;
                EXPECT_EQ(hit.mask, 1 << 4);
            }
        EXPECT_FALSE(Find(hit, origin + Vector3f(32, hills.GetHeightmap().GetInterpolatedHeight(0.5F, 0.5F), 32)));
    }
}
