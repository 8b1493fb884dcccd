#include "Modules/Physics/Colliders/Collider.h"

#include "GameData/PhysicsComponents.h"
#include "GameData/Scene.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredAssets.h"

#include <gtest/gtest.h>
#include <limits>

namespace
{
struct ColliderTest : testing::Test, PhysicsSystem
{
    static void ExpectNear(const Vector3f& a, const Vector3f& b)
    {
        EXPECT_LT(Magnitude(a - b), 1e-3F) << a.x << ' ' << a.y << ' ' << a.z;
    }
    static GameObject& MakeScaled(const Vector3f& scale)
    {
        GameObject& gameObject = MakeGameObject("Scaled", Vector3f(10, 0, 0));
        gameObject.GetTransform()->SetLocalScale(scale);
        return gameObject;
    }
    /// Falls on the floor below it unless they ignore each other.
    static bool Lands(const Collider& ball)
    {
        auto& body = *ball.GetRigidbody();
        body.SetPosition({0, 1, 0});
        body.SetVelocity(Vector3f::kZero);
        body.WakeUp();
        Step(30);
        return body.GetPosition().y > 0;
    }
};
} // namespace

TEST_F(ColliderTest, CapsulesHaveTheScaleOfTheirDirection)
{
    GameObject& pole = MakeGameObject("Pole", Vector3f::kZero);
    pole.GetTransform()->SetLocalScale({1, 4, 1});
    auto& capsule = Add<CapsuleCollider>(pole);
    capsule.SetDirection(0);
    capsule.SetHeight(10);
    capsule.SetDirection(1);
    EXPECT_NEAR(capsule.GetBounds().m_Extent.y, 20, 0.001F);
    EXPECT_NEAR(capsule.GetBounds().m_Extent.x, 0.5F, 0.001F);
}

TEST_F(ColliderTest, WhatTurnsBelowAnUnevenScaleStaysInShape)
{
    GameObject& shelf = MakeGameObject("Shelf", Vector3f::kZero);
    GameObject& board = MakeGameObject("Board", Vector3f::kZero);
    board.GetTransform()->SetParent(shelf.GetTransform());
    shelf.GetTransform()->SetLocalScale({3, 1, 1});
    auto& box = Add<BoxCollider>(board);
    ExpectNear(box.GetBounds().m_Extent, {1.5F, 0.5F, 0.5F});
    board.GetTransform()->SetLocalRotation(EulerToQuaternion({0, 0, 1.5707964F}));
    SyncTransforms();
    ExpectNear(box.GetBounds().m_Extent, {1.5F, 0.5F, 0.5F});
}

/// A script that moves a ship each frame must not have each of its boards put in place anew, and the ship weighed.
TEST_F(ColliderTest, PartsKeepTheirPlaceOnABodyThatMoves)
{
    GameObject& ship = MakeGameObject("Ship", Vector3f::kZero);
    auto& body = Add<Rigidbody>(ship);
    GameObject& mast = MakeGameObject("Mast", Vector3f(0.1F, 2.3F, -0.7F));
    mast.GetTransform()->SetParent(ship.GetTransform());
    auto& box = Add<BoxCollider>(mast);
    const Vector3f center = body.GetCenterOfMass();
    for (int i = 1; i < 50; ++i)
    {
        ship.GetTransform()->SetPosition(Vector3f(31.7F, 0.3F, -7.9F) * float(i));
        ship.GetTransform()->SetRotation(EulerToQuaternion({0.1F * float(i), 0.3F, 0}));
        SyncTransforms();
        ASSERT_EQ(body.GetCenterOfMass(), center) << i;
    }

    // However slowly a part moves by itself, it gets there.
    ship.GetTransform()->SetPosition(Vector3f::kZero);
    ship.GetTransform()->SetRotation(Quaternionf::kIdentity);
    for (int i = 0; i < 1000; ++i)
    {
        mast.GetTransform()->SetLocalPosition({0.1F, 2.3F + 1e-6F * float(i), -0.7F});
        SyncTransforms();
    }
    EXPECT_NEAR(box.GetBounds().m_Center.y, 2.301F, 1e-5F);
    EXPECT_NEAR(body.GetCenterOfMass().y, 2.301F, 1e-5F);
}

TEST_F(ColliderTest, ScaleGoesIntoShapes)
{
    auto& box = Add<BoxCollider>(MakeScaled({2, -3, 1}));
    box.SetCenter({1, 1, 0});
    box.SetSize({1, 1, 4});
    ExpectNear(box.GetBounds().m_Center, {12, -3, 0});
    ExpectNear(box.GetBounds().m_Extent, {1, 1.5F, 2});

    auto& sphere = Add<SphereCollider>(MakeScaled({1, -3, 2})); // grows with the largest
    ExpectNear(sphere.GetBounds().m_Extent, {1.5F, 1.5F, 1.5F});

    auto& capsule = Add<CapsuleCollider>(MakeScaled({2, 3, 1}));
    capsule.SetHeight(2);
    ExpectNear(capsule.GetBounds().m_Extent, {1, 3, 1});
    capsule.SetDirection(0);
    capsule.SetRadius(0.25F);
    ExpectNear(capsule.GetBounds().m_Extent, {2, 0.75F, 0.75F});
    capsule.SetRadius(1); // it is a sphere at least
    ExpectNear(capsule.GetBounds().m_Extent, {3, 3, 3});

    Mesh& mesh = *Mesh::Create();
    const Vector3f corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const uint16_t triangles[] = {0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2};
    mesh.SetVertices(corners, 4);
    mesh.SetIndices(triangles, 12, 0, kPrimitiveTriangles);
    for (const bool isConvex : {false, true})
    {
        auto& collider = Add<MeshCollider>(MakeScaled({2, -3, 1}));
        collider.SetConvex(isConvex);
        collider.SetSharedMesh(&mesh);
        ExpectNear(collider.GetBounds().m_Center, {11, -1.5F, 0.5F});
        ExpectNear(collider.GetBounds().m_Extent, {1, 1.5F, 0.5F});
        collider.GetTransform().SetLocalScale({1, 1, 1});
        Step();
        ExpectNear(collider.GetBounds().m_Extent, {0.5F, 0.5F, 0.5F});
    }
}

TEST_F(ColliderTest, LayersTellWhoCollides)
{
    constexpr uint32_t kFloorLayer = 8, kBallLayer = 9;
    GameObject& floorObject = MakeGameObject("Floor", {0, -0.5F, 0});
    floorObject.SetLayer(kFloorLayer);
    auto& floor = Add<BoxCollider>(floorObject);
    GameObject& ballObject = MakeGameObject("Ball", {0, 1, 0});
    ballObject.SetLayer(kBallLayer);
    auto& body = Add<Rigidbody>(ballObject);
    auto& ball = Add<SphereCollider>(ballObject);
    EXPECT_TRUE(Lands(ball));

    GetPhysicsManager().IgnoreLayerCollision(kBallLayer, kFloorLayer, true);
    EXPECT_FALSE(Lands(ball));
    body.SetIncludeLayers(1 << kFloorLayer);
    EXPECT_TRUE(Lands(ball));
    floor.SetExcludeLayers(1 << kBallLayer);
    EXPECT_FALSE(Lands(ball)); // to exclude is stronger
    ball.SetLayerOverridePriority(1);
    EXPECT_TRUE(Lands(ball)); // not than more priority

    ballObject.SetLayer(kFloorLayer);
    ball.SetLayerOverridePriority(0);
    EXPECT_TRUE(Lands(ball));
    ballObject.SetLayer(kBallLayer);
    floor.SetExcludeLayers(0);
    body.SetIncludeLayers(0);
    GetPhysicsManager().IgnoreLayerCollision(kBallLayer, kFloorLayer, false);
    EXPECT_TRUE(Lands(ball));

    ball.SetIgnoreCollision(floor, true);
    floor.SetIgnoreCollision(ball, true);
    EXPECT_FALSE(Lands(ball));
    floor.SetEnabled(false);
    floor.SetEnabled(true);
    EXPECT_FALSE(Lands(ball));
    DestroyObjectImmediate(&floor);
    auto& other = Add<BoxCollider>(floorObject); // perhaps at the same address
    EXPECT_FALSE(ball.IsIgnoring(other));
    EXPECT_TRUE(Lands(ball));

    body.SetDetectCollisions(false);
    EXPECT_FALSE(Lands(ball));
}

TEST_F(ColliderTest, MeshesTellWhyTheyCannotCollide)
{
    Mesh& mesh = *Mesh::Create();
    mesh.SetName("Torn");
    const Vector3f corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    const uint16_t triangle[] = {0, 1, 2};
    mesh.SetVertices(corners, 3);

    CapturedLog log;
    GameObject& gameObject = MakeGameObject("Sail", Vector3f::kZero);
    auto& collider = Add<MeshCollider>(gameObject);
    collider.SetSharedMesh(&mesh);
    EXPECT_FALSE(collider.GetShape());
    Step();
    log.TakeText();

    mesh.SetIndices(triangle, 3, 0, kPrimitiveTriangles);
    collider.SetSharedMesh(&mesh); // scripts say so when they have changed it
    EXPECT_TRUE(collider.GetShape());
    collider.SetEnabled(false);
    collider.SetSharedMesh(Mesh::Create());
    collider.SetSharedMesh(&mesh); // which its last shape was made of
    collider.SetEnabled(true);
    EXPECT_TRUE(collider.GetShape());
    Add<Rigidbody>(gameObject);
    EXPECT_FALSE(collider.GetShape());
    Step();
    EXPECT_NE(log.TakeText().find("Non-convex MeshCollider with non-kinematic Rigidbody"), std::string::npos);
    gameObject.GetComponent<Rigidbody>()->SetIsKinematic(true);
    EXPECT_TRUE(collider.GetShape());
    DestroyObjectImmediate(&mesh);
    EXPECT_FALSE(collider.GetShape());
    EXPECT_EQ(log.TakeText(), "");
}

/// A script makes it endless by dividing by zero.
TEST_F(ColliderTest, EndlessOnesComeBackWithTheirSize)
{
    GameObject& blast = MakeGameObject("Blast", Vector3f::kZero);
    auto& sphere = Add<SphereCollider>(blast);
    auto& capsule = Add<CapsuleCollider>(blast);
    auto& box = Add<BoxCollider>(blast);
    for (const float size : {std::numeric_limits<float>::infinity(), 1.0F})
    {
        sphere.SetRadius(size);
        capsule.SetHeight(size);
        box.SetSize({size, 1, 1});
        for (const Collider* collider :
             {static_cast<Collider*>(&sphere), static_cast<Collider*>(&capsule), static_cast<Collider*>(&box)})
            EXPECT_TRUE(collider->GetShape());
        blast.Deactivate();
        blast.Activate();
    }
}

TEST_F(ColliderTest, SleepersFeelNothingWhenAScriptRepeatsACenter)
{
    auto& board = Add<BoxCollider>(MakeGameObject("Board", Vector3f::kZero));
    GameObject& crate = MakeGameObject("Crate", {0, 1, 0});
    auto& box = Add<BoxCollider>(crate);
    const auto& body = Add<Rigidbody>(crate);
    Step(100);
    ASSERT_TRUE(body.IsSleeping());
    box.SetCenter(Vector3f::kZero);
    board.SetCenter(Vector3f::kZero);
    EXPECT_TRUE(body.IsSleeping());
}

TEST_F(ColliderTest, WhoseContactsMayBeModifiedRunsOnAsBefore)
{
    Mesh& valley = *Mesh::Create(); // a floor, and a steep slope behind it
    const Vector3f corners[] = {{-9, 0, 0}, {9, 0, 0}, {-9, 0, 12}, {9, 0, 12}, {-9, 20, 22}, {9, 20, 22}};
    const uint16_t triangles[] = {0, 2, 1, 1, 2, 3, 2, 4, 3, 3, 4, 5};
    valley.SetVertices(corners, 6);
    valley.SetIndices(triangles, 12, 0, kPrimitiveTriangles);
    Add<MeshCollider>(MakeGameObject("Valley", Vector3f::kZero)).SetSharedMesh(&valley);
    Vector3f ends[2];
    for (const bool isModifiable : {false, true})
    {
        GameObject& ball = MakeGameObject("Ball", {0, 0.5F, 2});
        Add<SphereCollider>(ball).SetHasModifiableContacts(isModifiable);
        auto& body = Add<Rigidbody>(ball);
        body.SetVelocity({0, 0, 20});
        Step(40);
        ends[isModifiable] = body.GetPosition();
        DestroyObjectHighLevel(&ball);
    }
    ExpectNear(ends[0], ends[1]);
}

TEST_F(ColliderTest, TheDefaultContactOffsetMayChangeWhileALevelLoads)
{
    GameData::SerializedFile level;
    GameData::AddComponent(level, GameData::AddGameObject(level, "Ball"), GameData::SphereCollider());
    folder.Write("level", level.Bytes());
    LoadProgress progress;
    GetPersistentManager()->LoadFileCompletelyThreaded("level", nullptr, nullptr, kPreallocateInstanceIDs, progress);
    GetPhysicsManager().SetDefaultContactOffset(0.002F);
    GetPersistentManager()->IntegrateAllThreadedObjects();
    const auto& ball = *FindGameObject("Ball").GetComponent<SphereCollider>();
    EXPECT_EQ(ball.GetContactOffset(), 0.002F);
    EXPECT_EQ(ball.GetShape()->getContactOffset(), 0.002F);
    GetPhysicsManager().SetDefaultContactOffset(0.01F);
    EXPECT_EQ(ball.GetContactOffset(), 0.002F) << "a later default is for later colliders";
}

TEST_F(ColliderTest, ScriptsChangeMaterialsOfThoseWhoTouchAlsoOnceTheyWereUnloaded)
{
    GameData::SerializedFile file;
    file.Add(GameData::PhysicMaterial("Rubber"));
    folder.Write("rubber", file.Bytes());
    auto& ball = Add<SphereCollider>(MakeGameObject("Ball", Vector3f::kZero));
    ball.SetMaterial(GetStoredAsset<PhysicMaterial>("rubber"));
    UnloadAsset(GetStoredAsset("rubber"));
    GetStoredAsset<PhysicMaterial>("rubber")->SetBounciness(0.75F);
    PxMaterial* material;
    ball.GetShape()->getMaterials(&material, 1);
    EXPECT_EQ(material->getRestitution(), 0.75F);
}
