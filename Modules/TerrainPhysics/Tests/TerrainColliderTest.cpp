#include "Modules/TerrainPhysics/TerrainCollider.h"

#include "GameData/PhysicsComponents.h"
#include "GameData/Scene.h"
#include "GameData/SceneComponents.h"
#include "GameData/Terrain.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Terrain/TerrainData.h"
#include "Modules/TerrainPhysics/TerrainPhysicsModule.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Modules/TerrainPhysicsModuleInterface.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace
{
constexpr int32_t kResolution = 17;

/// A slope that rises along x, by a quarter of a metre each. 16 by 16 metres.
GameData::StoredObject MakeSlope()
{
    GameData::StoredObject data = GameData::TerrainData();
    data["m_Name"] = "Hills";
    data["m_Heightmap"]["m_Scale"] = {1, 8, 1};
    std::vector<int32_t> heights;
    for (int32_t i = 0; i < kResolution * kResolution; ++i)
        heights.push_back(i % kResolution * Heightmap::kMaxHeight / 32);
    SetHeights(data, heights);
    return data;
}

struct TerrainColliderTest : testing::Test, PhysicsSystem
{
    TerrainColliderTest() { InitializeTerrainPhysicsModule(); }
    ~TerrainColliderTest() override { CleanupTerrainPhysicsModule(); }

    static TerrainData& Load(const GameData::StoredObject& stored)
    {
        TerrainData& data = *MakeObject<TerrainData>();
        ReadStored(data, stored);
        data.AwakeFromLoad(kAwakeFromFile);
        return data;
    }
    static TerrainCollider& AddCollider(const TerrainData& data, const Vector3f& position = Vector3f::kZero)
    {
        return *static_cast<TerrainCollider*>(
            GetTerrainPhysicsModuleInterface()->AddTerrainCollider(MakeGameObject("Ground", position), &data));
    }
    /// The height of what is solid there; -1 when nothing is.
    static float Probe(float x, float z, uint32_t layers = ~0u)
    {
        RaycastHit hit;
        const bool hasHit =
            SceneQuery::Raycast(GetDefaultPhysicsScene(), {{x, 100, z}, {0, -1, 0}}, 1000, {.layers = layers}, hit);
        return hasHit ? hit.point.y : -1;
    }
    static uint32_t CountStaticActors()
    {
        return GetPhysicsSceneRecord(GetDefaultPhysicsScene())
            ->GetPxScene()
            ->getNbActors(PxActorTypeFlag::eRIGID_STATIC);
    }

    CapturedLog log;
};
} // namespace

TEST_F(TerrainColliderTest, IsStoredAsFilesHaveIt)
{
    ExpectStoredAs(*MakeObject<TerrainData>(), GameData::TerrainData());
    ExpectStoredAs(*MakeObject<TerrainCollider>(), GameData::AsComponent(GameData::TerrainCollider()));
}

TEST_F(TerrainColliderTest, ScenesBringTheirGround)
{
    GameData::SerializedFile scene;
    const GameData::GameObjectRef fir = AddGameObject(scene, "Fir", {.position = {0, -50, 0}});
    AddComponent(scene, fir, GameData::BoxCollider());
    const GameData::GameObjectRef ground = AddGameObject(scene, "Ground");
    GameData::StoredObject data = MakeSlope();
    GameData::Field& details = data["m_DetailDatabase"];
    details["m_TreePrototypes"].Append()["prefab"] = fir;
    GameData::Field& tree = details["m_TreeInstances"].Append();
    tree["position"] = GameData::Vector3("position", {0.5F, 1, 0.5F});
    tree["widthScale"] = tree["heightScale"] = 1;
    AddComponent(scene, ground, GameData::TerrainCollider(scene.Add(data)));
    folder.Write("scene", scene.Bytes());
    ASSERT_TRUE(LoadScene("scene"));
    EXPECT_NEAR(Probe(5, 5), 1.25F, 1e-3F);
    EXPECT_NEAR(Probe(8, 8), 8.5F, 1e-3F);
    EXPECT_EQ(log.TakeText(), // solid as it is
              "The tree Fir couldn't be instanced because the prefab contains no valid mesh renderer.\n");
}

TEST_F(TerrainColliderTest, TheGroundIsWhereItsHeightsAre)
{
    GameData::StoredObject stored = MakeSlope();
    std::string holes(256, 1);
    for (const int cell : {2 * 16 + 6, 2 * 16 + 7, 3 * 16 + 6, 3 * 16 + 7}) // rows run along x
        holes[cell] = 0;
    stored["m_Heightmap"]["m_Holes"] = holes;
    TerrainCollider& ground = AddCollider(Load(stored), {100, 10, 0});
    EXPECT_NEAR(Probe(101, 1), 10.25F, 1e-3F);
    EXPECT_NEAR(Probe(115, 9), 13.75F, 1e-3F);
    EXPECT_EQ(Probe(107, 3), -1);
    EXPECT_NEAR(Probe(107, 5), 11.75F, 1e-3F);
    EXPECT_EQ(Probe(117, 5), -1);

    // It moves, but neither turns nor grows.
    Transform& transform = ground.GetTransform();
    transform.SetLocalScale({3, 3, 3});
    transform.SetPositionAndRotation({0, 0, 0}, EulerToQuaternion({0, 1, 0}));
    SyncTransforms();
    EXPECT_NEAR(Probe(15, 9), 3.75F, 1e-3F);
    auto& ball = Add<Rigidbody>(MakeGameObject("Ball", {8, 5, 8}));
    Add<BoxCollider>(ball.GetGameObject());
    Step(100);
    EXPECT_GT(ball.GetPosition().y, 0);

    ground.SetIsTrigger(true);
    EXPECT_FALSE(ground.GetIsTrigger());
    EXPECT_EQ(log.TakeText(), "TerrainColliders can no longer act as triggers since Quarn 5.0\n");
}

/// Nobody counts the cells that would lie beside the terrain: that would take long.
TEST_F(TerrainColliderTest, IsMetByWhatIsAsWideAsTheWorld)
{
    AddCollider(Load(MakeSlope()));
    RaycastHit hit;
    EXPECT_TRUE(SceneQuery::Cast(GetDefaultPhysicsScene(),
                                 QueryShape::Box({0, 10, 0}, {1e9F, 1, 1e9F}, Quaternionf::kIdentity), {0, -1, 0}, 100,
                                 {}, hit));
    EXPECT_NEAR(hit.distance, 5, 0.1F);
}

TEST_F(TerrainColliderTest, TheGroundSinksAndRises)
{
    TerrainData& data = Load(MakeSlope());
    AddCollider(data);
    data.CheckConsistency(); // for its patches
    for (const float height : {0.25F, 1.0F})
    {
        const std::vector<float> heights(size_t(kResolution) * kResolution, height);
        data.GetHeightmap().SetHeights({0, 0, kResolution, kResolution}, heights.data(), false);
        GameObject& ball = MakeGameObject("Ball", {8, 8 * height + 0.6F, 8});
        Add<SphereCollider>(ball);
        Add<Rigidbody>(ball);
        Step(100);
        EXPECT_NEAR(ball.GetTransform()->GetPosition().y, 8 * height + 0.5F, 0.01F);
    }
}

/// New objects have such a place: the origin, where the ground begins.
TEST_F(TerrainColliderTest, BallsComeOutOfTheBorder)
{
    AddCollider(Load(MakeSlope()));
    GameObject& ball = MakeGameObject("Ball", {0, 0, 0}); // at its corner
    GameObject& other = MakeGameObject("Ball", {16, 4, 4});
    for (GameObject* const each : {&ball, &other})
    {
        Add<SphereCollider>(*each);
        Add<Rigidbody>(*each);
    }
    Step(10);
    EXPECT_NEAR(ball.GetTransform()->GetPosition().x, 0, 0.1F);
    EXPECT_GT(other.GetTransform()->GetPosition().y, 4.4F);
}

TEST_F(TerrainColliderTest, TheGroundGoesWithItsData)
{
    TerrainData& data = Load(MakeSlope());
    TerrainCollider& ground = AddCollider(data);
    GameData::StoredObject flat = MakeSlope();
    flat["m_Heightmap"]["m_Heights"] = std::vector<int32_t>(kResolution * kResolution, Heightmap::kMaxHeight);
    ReadStored(data, flat);
    data.AwakeFromLoad(kAwakeDefault);
    EXPECT_NEAR(Probe(5, 5), 8, 1e-3F);
    flat["m_Heightmap"]["m_Resolution"] = 500; // damaged
    ReadStored(data, flat);
    data.AwakeFromLoad(kAwakeDefault);
    EXPECT_EQ(Probe(5, 5), -1);

    ground.SetTerrainData(&Load(MakeSlope()));
    EXPECT_NEAR(Probe(5, 5), 1.25F, 1e-3F);
    DestroyObjectHighLevel(ground.GetTerrainData());
    EXPECT_EQ(Probe(5, 5), -1);
    EXPECT_EQ(CountStaticActors(), 0u);
}

TEST_F(TerrainColliderTest, UnloadedDataComeBackForThoseWhoStandOnThem)
{
    GameData::SerializedFile file;
    file.Add(MakeSlope());
    folder.Write("hills", file.Bytes());
    AddCollider(*GetStoredAsset<TerrainData>("hills"));
    auto& ball = Add<Rigidbody>(MakeGameObject("Ball", {8, 2.6F, 8}));
    Add<BoxCollider>(ball.GetGameObject());
    Step(200);
    const float height = ball.GetPosition().y;
    UnloadAsset(GetStoredAsset("hills"));
    Step(50);
    EXPECT_NEAR(ball.GetPosition().y, height, 0.01F);
}

TEST_F(TerrainColliderTest, TreesAreSolid)
{
    GameObject& prefab = MakeGameObject("Fir", {50, 50, 50});
    prefab.SetLayer(5);
    auto& trunk = Add<BoxCollider>(prefab);
    trunk.SetCenter({0.5F, 1, 0});
    trunk.SetSize({1, 2, 1});
    Add<MeshCollider>(prefab);
    GameObject& turning = MakeGameObject("Palm", {50, 50, 50});
    Add<LODGroup>(turning);
    Add<BoxCollider>(turning).SetCenter({2, 0.5F, 0});

    GameData::StoredObject stored = MakeSlope();
    TerrainData& data = Load(stored);
    auto& trees = const_cast<TreeDatabase&>(data.GetTreeDatabase());
    trees.m_TreePrototypes.push_back({&prefab});
    trees.m_TreePrototypes.push_back({&turning});
    const auto plant = [&](float x, float z, int32_t prototype)
    {
        TreeInstance tree;
        tree.position = {x, 0.5F, z};
        tree.widthScale = 1;
        tree.heightScale = 2;
        tree.rotation = 1.5707964F;
        tree.index = prototype;
        trees.m_TreeInstances.push_back(tree);
    };
    plant(0.25F, 0.5F, 0);
    plant(0.5F, 0.25F, 1);
    plant(1, 0, 7); // there is no such kind
    TerrainCollider& ground = AddCollider(data);
    EXPECT_EQ(log.TakeText(), "TerrainCollider: MeshCollider is not supported on terrain at the moment.\n");
    EXPECT_NEAR(Probe(4.5F, 8), 4 + 4, 1e-3F); // twice as high; in the middle of the terrain's height
    EXPECT_LT(Probe(3.5F, 8), 4);
    EXPECT_NEAR(Probe(8, 2), 4 + 2, 1e-3F); // a quarter round
    EXPECT_LT(Probe(10, 4), 4);

    RaycastHit hit;
    SceneQuery::Raycast(GetDefaultPhysicsScene(), {{4.5F, 100, 8}, {0, -1, 0}}, 1000, {}, hit);
    EXPECT_EQ(hit.colliderID, ground.GetInstanceID());
    EXPECT_LT(Probe(4.5F, 8, 1 << 5), 0); // it is in the layer of the ground
    ground.GetGameObject().SetLayer(5);
    EXPECT_GT(Probe(4.5F, 8, 1 << 5), 4);
    ground.GetTransform().SetPosition({0, 1, 0});
    SyncTransforms();
    EXPECT_NEAR(Probe(4.5F, 8), 9, 1e-3F);

    // Parts of the terrain share an actor: 64 trees need four, and the ground one. The prefabs have one each.
    const uint32_t others = CountStaticActors() - 2;
    for (const int count : {64, 256})
    {
        trees.m_TreeInstances.clear();
        for (int i = 0; i < count; ++i)
            plant(float(i % 8) / 7, float(i / 8 % 8) / 7, 0);
        ground.AwakeFromLoad(kAwakeDefault);
        log.TakeText();
        EXPECT_EQ(CountStaticActors() - others, count == 64 ? 5u : 10u);
    }
    trees.RemoveTrees({0.5F, 0.5F}, 1, -1); // no terrain is there to draw them, nor to tell of it
    SyncTransforms();
    EXPECT_EQ(CountStaticActors() - others, 1u);
    ground.SetEnabled(false);
    EXPECT_EQ(CountStaticActors(), others);
}

TEST_F(TerrainColliderTest, ScriptsAskForTheGround)
{
    GameData::StoredObject stored = MakeSlope();
    stored["m_Heightmap"]["m_Holes"] = '\0' + std::string(255, 1);
    AddCollider(Load(stored));
    RunScript("Game.Terrains", "CheckTerrainCollider");
    EXPECT_EQ(log.TakeText(), "");
}

struct BatchesOnTerrainTest : JobThreads, TerrainColliderTest
{
};

TEST_F(BatchesOnTerrainTest, MeetTheGroundAsItWas)
{
    Heightmap& ground = Load(MakeSlope()).GetHeightmap();
    ground.SetResolution(33);
    ground.GetPhysicsHeightField();
    const auto expectToWait = [](auto change)
    {
        std::atomic<bool> isDone = false;
        const auto castRays = [](void* done)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(50)); // there are many
            *static_cast<std::atomic<bool>*>(done) = true;
        };
        GetPhysicsManager().AddPendingQueryFence(ScheduleJob(castRays, &isDone));
        change();
        EXPECT_TRUE(isDone);
        SyncBatchQueries();
    };
    const float height = 0;
    expectToWait([&] { ground.SetHeights({4, 4, 1, 1}, &height, false); });
    const bool hole = false;
    expectToWait([&] { ground.SetHoles({4, 4, 1, 1}, &hole, false); });
}
