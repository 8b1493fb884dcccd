#include "Modules/AI/World/HeightMeshQuery.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Modules/AI/World/NavMeshSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/NavigationSystem.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <gtest/gtest.h>

using GameData::FloorTile;

namespace
{
struct NavMeshManagerTest : testing::Test, NavigationSystem
{
    /// How the path leads there: the corners' x and z.
    std::vector<std::pair<int, int>> GetCorners(const Vector3f& from, const Vector3f& to)
    {
        NavMeshPath path;
        Vector3f corners[16];
        manager.CalculatePath(path, from, to, filter);
        status = path.m_Status;
        const int32_t count = manager.CalculateCorners(path, corners, 16);
        std::vector<std::pair<int, int>> rounded;
        for (int32_t i = 0; i < count; ++i)
            rounded.push_back({int(std::lround(corners[i].x)), int(std::lround(corners[i].z))});
        return rounded;
    }

    QueryFilter filter;
    NavMeshPathStatus status = kPathInvalid;
};
using Corners = std::vector<std::pair<int, int>>;
} // namespace

TEST_F(NavMeshManagerTest, WorldsComeAndGoWithTheirData)
{
    NavMeshData& data = MakeData({FloorTile(0, 0, 4), FloorTile(1, 0, 4)});
    NavMeshData& broken = MakeData({FloorTile(0, 0, 4), FloorTile(1, 0, 4)});
    broken.m_NavMeshTiles[1].m_MeshData[4] = 15; // the version

    CapturedLog log;
    EXPECT_EQ(manager.AddNavMeshData(broken), 0);
    EXPECT_EQ(log.TakeText(), "Loading NavMesh failed - wrong format. Please rebake the NavMesh.\n");
    EXPECT_EQ(manager.GetNavMesh(), nullptr);

    manager.SetPathfindingIterationsPerFrame(500);
    const int32_t first = manager.AddNavMeshData(data);
    EXPECT_EQ(manager.GetPathfindingIterationsPerFrame(), 500);
    const int32_t second = manager.AddNavMeshData(data, {0, 10, 0}, Quaternionf::kIdentity);
    EXPECT_TRUE(first != 0 && second != 0 && first != second);
    EXPECT_EQ(manager.AddNavMeshData(broken), 0);
    EXPECT_EQ(manager.GetInstanceCount(), 2u);
    NavMeshTriangulation ground;
    manager.CalculateTriangulation(ground);
    EXPECT_EQ(ground.areas.size(), 2u * 32 * 2) << "nothing is left of what could not be loaded";

    EXPECT_TRUE(manager.SetInstanceOwner(second, 77));
    NavMeshHit hit;
    ASSERT_TRUE(manager.SamplePosition(hit, {1, 9, 1}, filter, 2));
    EXPECT_EQ(hit.position.y, 10);
    EXPECT_EQ(manager.GetInstanceOwner(second), 77);

    manager.SetPathfindingIterationsPerFrame(-5);
    manager.SetAvoidancePredictionTime(__builtin_nanf(""));
    EXPECT_EQ(manager.GetPathfindingIterationsPerFrame(), 0);
    EXPECT_EQ(manager.GetAvoidancePredictionTime(), 0);

    manager.RemoveNavMeshData(first);
    EXPECT_FALSE(manager.IsValidInstance(first));
    EXPECT_FALSE(manager.SamplePosition(hit, {1, 0, 1}, filter, 2));
    DeleteObjectInternal(&data);
    EXPECT_EQ(manager.GetInstanceCount(), 0u);
    manager.RemoveAllNavMeshData();
    EXPECT_EQ(manager.GetAvoidancePredictionTime(), 2);
    EXPECT_FALSE(manager.Raycast(hit, {}, {1, 0, 0}, filter) || manager.FindClosestEdge(hit, {}, filter));
    EXPECT_EQ(log.TakeText(), "Loading NavMesh failed - wrong format. Please rebake the NavMesh.\n");
}

TEST_F(NavMeshManagerTest, AnswersQuestionsOfTheWholeWorld)
{
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 4, {"....", ".##.", ".##.", "...."}), FloorTile(1, 0, 4)}));
    EXPECT_EQ(GetCorners({0.5F, 0, 1.5F}, {7, 0, 2}), (Corners{{1, 2}, {1, 1}, {3, 1}, {7, 2}}));
    EXPECT_EQ(status, kPathComplete);
    GetCorners({0.5F, 0, 1.5F}, {__builtin_inff(), 0, 2});
    EXPECT_EQ(status, kPathInvalid);

    NavMeshHit hit;
    EXPECT_TRUE(manager.Raycast(hit, {0.5F, 0, 1.5F}, {7, 0, 1.5F}, filter));
    EXPECT_NEAR(hit.position.x, 1, 0.01F);
    EXPECT_NEAR(hit.distance, 0.5F, 0.01F);
    EXPECT_FALSE(manager.Raycast(hit, {0.5F, 0, 0.5F}, {7, 0, 0.5F}, filter));
    EXPECT_NEAR(hit.position.x, 7, 0.01F);
    EXPECT_TRUE(manager.FindClosestEdge(hit, {6, 0, 1.5F}, filter));
    EXPECT_NEAR(hit.distance, 1.5F, 0.01F);
    EXPECT_FALSE(manager.SamplePosition(hit, {4, 3, 1}, filter, 2.9F));
    EXPECT_TRUE(manager.SamplePosition(hit, {4, 3, 1}, filter, 3));

    filter.m_AgentTypeId = 5;
    CapturedLog log;
    EXPECT_FALSE(manager.Raycast(hit, {0.5F, 0, 1.5F}, {7, 0, 1.5F}, filter));
    EXPECT_EQ(log.GetText(), "NavMeshBuildSettings for agent type ID: 5 wasn't found\n");
}

TEST_F(NavMeshManagerTest, LinksOfScriptsHaveHandles)
{
    const NavMeshLinkData link = {.startPosition = {3.5F, 0, 2}, .endPosition = {8.5F, 0, 2}, .costModifier = -1};
    const auto add = [&] { return manager.AddLink(link, Vector3f::kZero, Quaternionf::kIdentity); };
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 4), FloorTile(2, 0, 4)}));
    GetCorners({1, 0, 2}, {10, 0, 2});
    EXPECT_EQ(status, kPathPartial);
    for (const uint32_t handle : {0x10000, 0x10001, 0x10002, 0x10003, 0x10004})
        EXPECT_EQ(add(), handle);
    GetCorners({1, 0, 2}, {10, 0, 2});
    EXPECT_EQ(status, kPathComplete);
    GetCorners({10, 0, 2}, {1, 0, 2});
    EXPECT_EQ(status, kPathPartial) << "it leads one way";

    EXPECT_TRUE(manager.SetLinkOwner(0x10001, 9));
    EXPECT_EQ(manager.GetLinkOwner(0x10001), 9);
    manager.RemoveLink(0x10001);
    manager.RemoveLink(0x10001);
    manager.RemoveLink(0x10007); // not given out yet
    EXPECT_FALSE(manager.IsValidLinkHandle(0x10001));
    EXPECT_EQ(add(), 0x20001u);
    EXPECT_EQ(add(), 0x10005u);

    // Old handles stay, but name no link of the next world.
    manager.RemoveAllNavMeshData();
    manager.AddNavMeshData(MakeData({FloorTile(0, 0, 4), FloorTile(2, 0, 4)}));
    const uint32_t fresh = add();
    for (const uint32_t handle : {0x10000, 0x20001, 0x10002, 0x10003, 0x10004, 0x10005})
        manager.RemoveLink(handle);
    GetCorners({1, 0, 2}, {10, 0, 2});
    EXPECT_EQ(status, kPathComplete);
    EXPECT_TRUE(manager.IsValidLinkHandle(fresh));
}

TEST_F(NavMeshManagerTest, LinksFindOtherGroundWhenTheirsGoes)
{
    NavMeshData& data = MakeData({FloorTile(0, 0, 4), FloorTile(0, 1, 4), FloorTile(2, 0, 4)});
    for (const float width : {0.0F, 6.0F})
    {
        const int32_t before = manager.AddNavMeshData(data);
        manager.AddLink({{3.5F, 0, 3}, {8.5F, 0, 3}, -1, false, width}, Vector3f::kZero, Quaternionf::kIdentity);
        const int32_t after = manager.AddNavMeshData(data);
        manager.RemoveNavMeshData(before);
        GetCorners({1, 0, 2}, {10, 0, 2});
        EXPECT_EQ(status, kPathComplete) << width;
        if (width != 0) // the part that lies on the next tile
        {
            manager.RemoveTileAt(after, 1);
            GetCorners({1, 0, 2}, {10, 0, 2});
            EXPECT_EQ(status, kPathComplete);
        }
        manager.RemoveAllNavMeshData();
    }
}

TEST_F(NavMeshManagerTest, TakesUpTilesThatChanged)
{
    NavMeshData& data = MakeData({FloorTile(0, 0, 4), FloorTile(1, 0, 4), FloorTile(2, 0, 4)});
    const int32_t surface = manager.AddNavMeshData(data);
    const auto getTile = [&](float x)
    {
        Vector3f point;
        return manager.GetNavMesh()->FindNearestPoly(-1, {x, 0, 1}, {0.1F, 1, 0.1F}, &point);
    };
    const NavMeshPolyRef kept = getTile(9);
    manager.RemoveTiles(surface, {1});
    dynamic_array<NavMeshTileData> newTiles(kMemAI);
    newTiles = std::move(MakeData({FloorTile(1, 0, 4, {"####", "####", "####", "...."})}).m_NavMeshTiles);
    dynamic_array<int32_t> indices;
    data.UpdateTiles({1}, newTiles, indices);
    manager.UpdateNavMeshData(surface, data.m_NavMeshBuildSettings);
    EXPECT_EQ(getTile(9), kept);
    NavMeshHit hit;
    EXPECT_TRUE(manager.Raycast(hit, {1, 0, 3}, {11, 0, 3}, filter));
    EXPECT_NEAR(hit.position.x, 4, 0.01F);
    EXPECT_FALSE(manager.Raycast(hit, {1, 0, 0.5F}, {11, 0, 0.5F}, filter));

    dynamic_array<TileBoundsEntry> tiles;
    manager.CollectTileBounds(tiles);
    EXPECT_EQ(tiles.size(), 3u);
    manager.RemoveTileAt(surface, 0);
    EXPECT_EQ(getTile(1), 0u);
    manager.RestoreBakedTile(surface, 0);
    EXPECT_NE(getTile(1), 0u);
}

TEST_F(NavMeshManagerTest, ScenesShareTheirData)
{
    NavMeshData& data = MakeData({FloorTile(0, 0, 4)});
    auto& scene = *MakeObject<NavMeshSettings>();
    ExpectStoredAs(scene, GameData::NavMeshSettings());
    GameData::StoredObject stored = GameData::NavMeshSettings();
    ReadStored(scene, stored);

    AwakeFromLoadQueue queue;
    queue.Add(scene);
    manager.OnSceneLoaded(1, queue, kLoadSceneAdditive);
    EXPECT_EQ(manager.GetInstanceCount(), 0u);
    stored["m_NavMeshData"] = GameData::ObjectRef{data.GetInstanceID(), 0};
    ReadStored(scene, stored);
    ASSERT_EQ(scene.GetNavMeshData(), &data);
    manager.OnSceneLoaded(1, queue, kLoadSceneAdditive);
    manager.OnSceneLoaded(2, queue, kLoadSceneAdditive);
    EXPECT_EQ(manager.GetInstanceCount(), 1u);
    dynamic_array<int32_t> used;
    manager.MarkNavMeshDataAsUsed(used);
    EXPECT_EQ(used, dynamic_array<int32_t>{data.GetInstanceID()});

    manager.OnScenesMerged(1, 3);
    manager.OnSceneUnloaded(1);
    manager.OnSceneUnloaded(2);
    EXPECT_EQ(manager.GetInstanceCount(), 1u);
    manager.OnSceneUnloaded(3);
    EXPECT_EQ(manager.GetInstanceCount(), 0u);

    manager.OnSceneLoaded(1, queue, kLoadSceneAdditive);
    manager.RemoveAllNavMeshData();
    manager.OnSceneLoaded(2, queue, kLoadSceneAdditive);
    EXPECT_EQ(manager.GetInstanceCount(), 1u);
    stored["m_NavMeshData"] = GameData::ObjectRef{MakeData({FloorTile(2, 0, 4)}).GetInstanceID(), 0};
    ReadStored(scene, stored);
    manager.OnSceneLoaded(3, queue, kLoadSceneAdditive);
    manager.OnScenesMerged(2, 3);
    manager.OnSceneUnloaded(3);
    EXPECT_EQ(manager.GetInstanceCount(), 0u) << "both grounds went with the merged scene";
}

TEST_F(NavMeshManagerTest, ScenesKeepTheirGroundWhenItsDataAreUnloaded)
{
    GameData::SerializedFile file;
    file.Add(GameData::NavMeshData({FloorTile(0, 0, 4)}));
    folder.Write("ground", file.Bytes());
    auto& scene = *MakeObject<NavMeshSettings>();
    GameData::StoredObject sceneSettings = GameData::NavMeshSettings();
    sceneSettings["m_NavMeshData"] = GameData::ObjectRef{GetStoredAsset("ground")->GetInstanceID(), 0};
    ReadStored(scene, sceneSettings);
    AwakeFromLoadQueue queue;
    queue.Add(scene);
    manager.OnSceneLoaded(1, queue, kLoadSceneAdditive);
    manager.OnSceneLoaded(2, queue, kLoadSceneAdditive);
    UnloadAsset(GetStoredAsset("ground"));
    EXPECT_EQ(manager.GetInstanceCount(), 0u);
    RunFrames();
    EXPECT_EQ(manager.GetInstanceCount(), 1u);
    EXPECT_EQ(GetCorners({1, 0, 1}, {3, 0, 3}), (Corners{{1, 1}, {3, 3}}));
    manager.OnSceneUnloaded(1);
    manager.OnSceneUnloaded(2);
    EXPECT_EQ(manager.GetInstanceCount(), 0u);
}

TEST_F(NavMeshManagerTest, ExactGroundIsTheHighestThatOneCanStepOn)
{
    NavMeshData& data = *MakeObject<NavMeshData>();
    data.Reset();
    HeightMeshData& mesh = data.m_HeightMeshes.emplace_back();
    const auto addFloor = [&](float x, float height)
    {
        const int32_t first = mesh.m_Vertices.size();
        for (const Vector3f& corner : {Vector3f(x, height, 0), {x, height, 4}, {x + 4, height, 4}, {x + 4, height, 0}})
            mesh.m_Vertices.push_back(corner);
        for (const int32_t i : {0, 1, 2, 0, 2, 3})
            mesh.m_Indices.push_back(first + i);
    };
    for (int i = 0; i < 8; ++i)
        addFloor(float(4 * i), 0.1F * float(i));
    addFloor(0, 0.35F);
    addFloor(0, 0.8F);
    MinMaxAABB bounds;
    for (const Vector3f& vertex : mesh.m_Vertices)
        bounds.Encapsulate(vertex);
    mesh.m_Bounds = bounds.ToAABB();

    HeightMeshQuery heights;
    const Quaternionf quarter = EulerToQuaternion({0, 1.5707964F, 0}); // x becomes -z
    for (const bool hasTree : {false, true})
    {
        if (hasTree)
            BuildHeightMeshBVTree(mesh.m_Vertices, mesh.m_Indices, mesh.m_Nodes, 2);
        ASSERT_TRUE(mesh.IsConsistent());
        heights.AddSurface(1, data, {0, 10, 0}, quarter, 0, 0.4F);
        const struct
        {
            Vector3f point;
            float height;
        } cases[] = {{{1, 10.3F, -1}, 10.35F}, {{1, 10.5F, -1}, 10.8F},  {{1, 9.9F, -1}, 10}, {{1, 9.5F, -1}, 9.5F},
                     {{1, 10.5F, -30}, 10.7F}, {{-1, 10.3F, -1}, 10.3F}, {{2, 11, -6}, 10.1F}};
        for (const auto& [point, height] : cases)
        {
            Vector3f position = point;
            EXPECT_EQ(heights.GetHeight(position, 1), height != point.y);
            EXPECT_NEAR(position.y, height, 0.001F) << point.x << ' ' << point.y << ' ' << point.z;
            EXPECT_NEAR(position.x, point.x, 0.001F);
        }
    }
    Vector3f position = {1, 10.3F, -1};
    EXPECT_FALSE(heights.GetHeight(position, 2));
    heights.RemoveSurface(1);
    EXPECT_TRUE(heights.IsEmpty());
}
