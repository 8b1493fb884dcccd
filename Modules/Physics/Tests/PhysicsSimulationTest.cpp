#include "Modules/Physics/PhysicsSimulation.h"
#include "GameData/PhysicsComponents.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/MultithreadedJobDispatcher.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <functional>
#include <span>

struct PhysicsSimulationTest : testing::Test, PhysicsSystem
{
    static float GetHeight(const Component& component) { return component.GetTransform().GetPosition().y; }
    /// Whatever it meets.
    static PhysicMaterial& MakeRubber(float bounciness, float friction)
    {
        auto& rubber = *MakeObject<PhysicMaterial>();
        rubber.Reset();
        rubber.AwakeFromLoad(kAwakeDefault);
        rubber.SetBounciness(bounciness);
        rubber.SetBounceCombine(PhysicMaterial::kMaximum);
        rubber.SetStaticFriction(friction);
        rubber.SetDynamicFriction(friction);
        rubber.SetFrictionCombine(PhysicMaterial::kMinimum);
        return rubber;
    }
};

TEST_F(PhysicsSimulationTest, BoxesFallOnTheFloor)
{
    auto& alone = Add<Rigidbody>(MakeGameObject("Alone", {100, 0, 0}));
    GameObject& floor = MakeGameObject("Floor", {0, -0.5F, 0});
    Add<BoxCollider>(floor).SetSize({20, 1, 20});
    GameObject& box = MakeGameObject("Box", {0, 3, 0});
    Add<BoxCollider>(box);
    auto& body = Add<Rigidbody>(box);
    Step(50);
    EXPECT_NEAR(GetHeight(alone), -5.003F, 0.001F);
    EXPECT_NEAR(GetHeight(body), 0.5F, 0.01F);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    EXPECT_NEAR(GetHeight(body), 0.5F, 0.001F);
}

/// Wherever they are when a step begins that brings them near to it.
TEST_F(PhysicsSimulationTest, BallsLeaveAWallAsFastAsTheyCame)
{
    constexpr float kSpeed = 0.6F, kWayInStep = 0.012F;
    constexpr int kBalls = 13;
    for (const int solverType : {0, 1})
    {
        GameData::StoredObject stored = GameData::DefaultPhysicsManager();
        stored["m_SolverType"] = solverType;
        stored["m_BounceThreshold"] = 0.1F;
        stored["m_Gravity"]["y"] = 0;
        ReadStored(GetPhysicsManager(), stored);
        GetPhysicsManager().AwakeFromLoad(kAwakeFromFile);

        PhysicMaterial& rubber = MakeRubber(1, 0);
        GameObject& wall = MakeGameObject("Wall", {0, -0.5F, 0});
        Add<BoxCollider>(wall).SetSize({100, 1, 1});
        std::vector<Rigidbody*> balls;
        for (int i = 0; i < kBalls; ++i)
        {
            GameObject& ball = MakeGameObject("Ball", {float(2 * i), 0.55F + kWayInStep * float(i) / kBalls, 0});
            Add<SphereCollider>(ball).SetMaterial(&rubber);
            balls.push_back(&Add<Rigidbody>(ball));
            balls.back()->SetVelocity({0, -kSpeed, 0});
        }
        Step(10);
        for (const Rigidbody* ball : balls)
            EXPECT_NEAR(ball->GetVelocity().y, kSpeed, 0.001F) << "solver " << solverType;
        for (const Rigidbody* ball : balls)
            DestroyObjectImmediate(&ball->GetGameObject());
        DestroyObjectImmediate(&wall);
    }
}

/// Wherever they are when a step begins.
TEST_F(PhysicsSimulationTest, BallsPinsAndPillarsPartAtTheRightAngle)
{
    constexpr float kSpeed = 10, kWayInStep = 0.2F, kRadius = 0.25F;
    constexpr int kPairs = 10;
    const std::pair<int, float> cases[] = {{0, 0.3F}, {0, 0.6F}, {0, 0.8F}, {1, 0.3F}, {1, 0.6F}, {1, 0.8F}};
    for (const auto& [solver, aside] : cases)
    {
        SetSolver(solver);
        PhysicMaterial& rubber = MakeRubber(1, 0);
        std::vector<Rigidbody*> balls;
        const auto addBody = [&](GameObject& ball, auto& collider, float speed)
        {
            collider.SetRadius(kRadius);
            collider.SetMaterial(&rubber);
            balls.push_back(&Add<Rigidbody>(ball));
            balls.back()->SetUseGravity(false);
            balls.back()->SetVelocity({speed, 0, 0});
        };
        const auto addBall = [&](const Vector3f& position, float speed)
        {
            GameObject& ball = MakeGameObject("Ball", position);
            addBody(ball, Add<SphereCollider>(ball), speed);
        };
        const auto addPin = [&](const Vector3f& position)
        {
            GameObject& pin = MakeGameObject("Pin", position);
            auto& collider = Add<CapsuleCollider>(pin);
            collider.SetHeight(4 * kRadius);
            addBody(pin, collider, 0);
        };
        std::vector<GameObject*> pillars;
        for (int i = 0; i < kPairs; ++i)
        {
            const float x = -1 - kWayInStep * float(i) / kPairs, y = 3 * float(i), z = 2 * kRadius * aside;
            i % 2 ? addPin({0, y, z}) : addBall({0, y, z}, 0);
            addBall({x, y, 0}, kSpeed);
            pillars.push_back(&MakeGameObject("Pillar", {0, y, z + 50}));
            auto& pillar = Add<CapsuleCollider>(*pillars.back());
            pillar.SetRadius(kRadius);
            pillar.SetHeight(2);
            addBall({x, y, 50}, kSpeed);
        }
        Step(10);
        for (int i = 0; i < kPairs; ++i)
        {
            SCOPED_TRACE("solver " + std::to_string(solver) + ", pair " + std::to_string(i));
            const Vector3f velocity = balls[3 * i]->GetVelocity();
            EXPECT_NEAR(velocity.z / Magnitude(velocity), aside, 0.001F);
            EXPECT_NEAR(balls[3 * i + 2]->GetVelocity().x / kSpeed, 2 * aside * aside - 1, 0.001F);
            DestroyObjectImmediate(pillars[i]);
        }
        for (const Rigidbody* ball : balls)
            DestroyObjectImmediate(&ball->GetGameObject());
    }
}

/// One takes as much as the other, wherever they are when a step begins.
TEST_F(PhysicsSimulationTest, BallsShareTheirSpin)
{
    constexpr float kSpeed = 10, kSpin = 20, kWayInStep = 0.2F;
    constexpr int kPairs = 10;
    for (const int solver : {0, 1})
    {
        SetSolver(solver);
        PhysicMaterial& rubber = MakeRubber(0, 0.5F);
        std::vector<Rigidbody*> balls;
        for (int i = 0; i < 2 * kPairs; ++i)
        {
            const bool isHit = i % 2;
            const float x = isHit ? 0 : -2 - kWayInStep * float(i) / (2 * kPairs);
            GameObject& ball = MakeGameObject("Ball", {x, float(i / 2 * 3), isHit ? 0.3F : 0});
            Add<SphereCollider>(ball).SetMaterial(&rubber);
            balls.push_back(&Add<Rigidbody>(ball));
            balls.back()->SetUseGravity(false);
            balls.back()->SetAngularDrag(0);
            balls.back()->SetMaxAngularVelocity(kSpin);
            balls.back()->SetVelocity({isHit ? 0 : kSpeed, 0, 0});
            balls.back()->SetAngularVelocity({0, isHit ? 0 : kSpin, 0});
        }
        Step(20);
        for (int i = 0; i < kPairs; ++i)
        {
            const float lost = kSpin - balls[2 * i]->GetAngularVelocity().y;
            EXPECT_GT(lost, 9) << i;
            EXPECT_NEAR(-balls[2 * i + 1]->GetAngularVelocity().y, lost, 0.1F) << "solver " << solver << ", " << i;
        }
        for (const Rigidbody* ball : balls)
            DestroyObjectImmediate(&ball->GetGameObject());
    }
}

TEST_F(PhysicsSimulationTest, MarblesStayOnRails)
{
    constexpr float kSpeed = 5, kRadius = 0.2F;
    PhysicMaterial& wood = MakeRubber(0, 0.6F);
    for (const float side : {-0.1F, 0.1F})
    {
        GameObject& rail = MakeGameObject("Rail", {0, 0, side});
        rail.GetTransform()->SetRotation(EulerToQuaternion({0, 0, -0.17F}));
        auto& collider = Add<CapsuleCollider>(rail);
        collider.SetDirection(0);
        collider.SetRadius(0.05F);
        collider.SetHeight(40);
        collider.SetMaterial(&wood);
    }
    for (const int solver : {0, 1})
    {
        SetSolver(solver);
        GameObject& marble = MakeGameObject("Marble", {0, 0.24F, 0});
        auto& collider = Add<SphereCollider>(marble);
        collider.SetRadius(kRadius);
        collider.SetMaterial(&wood);
        auto& body = Add<Rigidbody>(marble);
        body.SetMaxAngularVelocity(100);
        body.SetVelocity({kSpeed, 0, 0});
        Step(50);
        for (int i = 0; i < 50; ++i)
        {
            Step();
            const Vector3f velocity = body.GetVelocity();
            ASSERT_NEAR(velocity.y / velocity.x, -std::tan(0.17F), 0.01F) << "solver " << solver << ", step " << i;
        }
        DestroyObjectImmediate(&marble);
    }
}

TEST_F(PhysicsSimulationTest, BallsBarrelsAndCratesGoOnFromTileToTile)
{
    constexpr float kSpeed = 2, kRadius = 0.1F;
    constexpr int kTiles = 12;
    Mesh& mesh = *Mesh::Create();
    const Vector3f corners[] = {{0, 0, -1}, {0, 0, 1}, {1, 0, 1}, {1, 0, -1}, {0, -1, -1}, {0, -1, 1}, {1, -1, 1}};
    mesh.SetVertices(corners, std::size(corners));
    const uint16_t top[] = {0, 1, 2, 0, 2, 3, 4, 6, 5}; // and a corner of the bottom, which makes the hull thick
    mesh.SetIndices(top, std::size(top), 0, kPrimitiveTriangles);
    const auto addMesh = [&](GameObject& tile, bool isConvex)
    {
        auto& collider = Add<MeshCollider>(tile);
        collider.SetConvex(isConvex);
        collider.SetSharedMesh(&mesh);
    };
    const auto addBox = [](GameObject& tile) { Add<BoxCollider>(tile).SetCenter({0.5F, -0.5F, 0}); };
    const auto addQuad = [&](GameObject& tile) { addMesh(tile, false); };
    const auto addHull = [&](GameObject& tile) { addMesh(tile, true); };
    const auto addBall = [](GameObject& ball) { Add<SphereCollider>(ball).SetRadius(kRadius); };
    const auto addBarrel = [](GameObject& barrel)
    {
        auto& capsule = Add<CapsuleCollider>(barrel);
        capsule.SetRadius(kRadius);
        capsule.SetHeight(5 * kRadius);
        capsule.SetDirection(2);
    };
    auto& ice = *MakeObject<PhysicMaterial>();
    ice.Reset();
    ice.AwakeFromLoad(kAwakeDefault);
    ice.SetDynamicFriction(0);
    ice.SetFrictionCombine(PhysicMaterial::kMinimum);
    const auto addCrate = [&](GameObject& crate)
    {
        auto& box = Add<BoxCollider>(crate);
        box.SetSize({2 * kRadius, 2 * kRadius, 2 * kRadius});
        box.SetMaterial(&ice);
    };
    Mesh& cube = *Mesh::Create();
    std::vector<Vector3f> cubeCorners;
    for (int i = 0; i < 8; ++i)
        cubeCorners.push_back({i & 1 ? kRadius : -kRadius, i & 2 ? kRadius : -kRadius, i & 4 ? kRadius : -kRadius});
    cube.SetVertices(cubeCorners.data(), cubeCorners.size());
    const uint16_t all[] = {0, 1, 2, 3, 4, 5, 5, 6, 7};
    cube.SetIndices(all, std::size(all), 0, kPrimitiveTriangles);
    const auto addStone = [&](GameObject& stone)
    {
        auto& hull = Add<MeshCollider>(stone);
        hull.SetConvex(true);
        hull.SetSharedMesh(&cube);
        hull.SetMaterial(&ice);
    };
    const struct
    {
        std::function<void(GameObject&)> addTile, addShape;
    } lanes[] = {
        {addBox, addBall},    {addQuad, addBall}, {addHull, addBall},  {addBox, addBarrel}, {addQuad, addBarrel},
        {addHull, addBarrel}, {addBox, addCrate}, {addQuad, addCrate}, {addHull, addCrate}, {addHull, addStone},
    };
    std::vector<Rigidbody*> balls;
    for (const auto& lane : lanes)
    {
        const float z = 10 * float(balls.size());
        for (int i = 0; i < kTiles; ++i)
            lane.addTile(MakeGameObject("Tile", {float(i), 0, z}));
        GameObject& ball = MakeGameObject("Ball", {0.5F, kRadius, z});
        lane.addShape(ball);
        balls.push_back(&Add<Rigidbody>(ball));
        balls.back()->SetAngularDrag(0);
    }
    Step(10);
    for (Rigidbody* ball : balls)
    {
        ball->SetVelocity({kSpeed, 0, 0});
        if (ball->GetGameObject().GetComponent<Collider>()->GetSharedMaterial().IsNull()) // or else it glides
            ball->SetAngularVelocity({0, 0, -kSpeed / kRadius});
    }
    Step(250);
    for (const Rigidbody* ball : balls)
    {
        EXPECT_NEAR(ball->GetVelocity().x, kSpeed, 0.05F);
        EXPECT_NEAR(GetHeight(*ball), kRadius, 0.001F);
    }
}

TEST_F(PhysicsSimulationTest, BallsLandOnSeams)
{
    constexpr float kSpeed = 5, kRadius = 0.1F;
    for (int i = 0; i < 10; ++i)
        Add<BoxCollider>(MakeGameObject("Tile", {float(i), -0.5F, 0})).SetSize({1, 1, 50});
    std::vector<Rigidbody*> balls;
    for (int i = 0; i < 40; ++i)
    {
        GameObject& ball = MakeGameObject("Ball", {0.025F * float(i), kRadius + 0.01F, float(i - 20)});
        Add<SphereCollider>(ball).SetRadius(kRadius);
        balls.push_back(&Add<Rigidbody>(ball));
        balls.back()->SetCollisionDetectionMode(i % 2 ? kDetectContinuousSpeculative : kDetectDiscrete);
        balls.back()->SetVelocity({kSpeed, 0, 0});
        balls.back()->SetAngularVelocity({0, 0, -kSpeed / kRadius});
        balls.back()->SetAngularDrag(0);
    }
    Step(60);
    for (const Rigidbody* ball : balls)
    {
        EXPECT_NEAR(ball->GetVelocity().x, kSpeed, 0.05F);
        EXPECT_NEAR(GetHeight(*ball), kRadius, 0.001F);
    }
}

TEST_F(PhysicsSimulationTest, FastCratesGoOnFromMeshToMesh)
{
    constexpr float kSpeed = 10;
    Mesh& block = *Mesh::Create();
    const Vector3f corners[] = {{0, 0, -1}, {0, 0, 1}, {1, 0, 1}, {1, 0, -1}, {0, -1, -1}, {0, -1, 1}};
    block.SetVertices(corners, std::size(corners));
    const uint16_t topAndFront[] = {0, 1, 2, 0, 2, 3, 0, 4, 1, 4, 5, 1};
    block.SetIndices(topAndFront, std::size(topAndFront), 0, kPrimitiveTriangles);
    for (int i = 0; i < 14; ++i)
        Add<MeshCollider>(MakeGameObject("Tile", {float(i), 0, 0})).SetSharedMesh(&block);
    GameObject& crate = MakeGameObject("Crate", {1, 0.25F, 0});
    Add<BoxCollider>(crate).SetSize({0.5F, 0.5F, 0.5F});
    auto& body = Add<Rigidbody>(crate);
    body.SetCollisionDetectionMode(kDetectContinuous);
    body.SetConstraints(kFreezeRotation); // else friction topples it
    Step(5);
    body.SetVelocity({kSpeed, 0, 0});
    Step(20);
    EXPECT_GT(crate.GetTransform()->GetPosition().x, 3); // friction holds it back, too
    EXPECT_NEAR(GetHeight(body), 0.25F, 0.01F);
}

TEST_F(PhysicsSimulationTest, LyingCapsulesSlideFromMeshToMesh)
{
    Mesh& square = *Mesh::Create();
    const Vector3f corners[] = {{0, 0, -25}, {0, 0, 25}, {1, 0, 25}, {1, 0, -25}};
    square.SetVertices(corners, std::size(corners));
    const uint16_t top[] = {0, 1, 2, 0, 2, 3};
    square.SetIndices(top, std::size(top), 0, kPrimitiveTriangles);
    for (int i = 0; i < 25; ++i)
        Add<MeshCollider>(MakeGameObject("Tile", {float(i), 0, 0})).SetSharedMesh(&square);
    auto& waxed = *MakeObject<PhysicMaterial>();
    waxed.Reset();
    waxed.AwakeFromLoad(kAwakeDefault);
    waxed.SetDynamicFriction(0.1F);
    waxed.SetFrictionCombine(PhysicMaterial::kMinimum);
    std::vector<Rigidbody*> capsules;
    for (int i = 0; i < 40; ++i)
    {
        GameObject& gameObject = MakeGameObject("Capsule", {3 + float(i) / 40, 0.25F, float(i) - 20});
        gameObject.GetTransform()->SetRotation(EulerToQuaternion({0, i % 2 ? 0.5F : 0, 0}));
        auto& capsule = Add<CapsuleCollider>(gameObject);
        capsule.SetDirection(0);
        capsule.SetRadius(0.25F);
        capsule.SetHeight(1.1F);
        capsule.SetMaterial(&waxed);
        capsules.push_back(&Add<Rigidbody>(gameObject));
        capsules.back()->SetConstraints(kFreezeRotation);
    }
    Step(20);
    for (Rigidbody* capsule : capsules)
        capsule->SetVelocity({20, 0, 0});
    for (int i = 0; i < 40; ++i)
    {
        Step();
        for (const Rigidbody* capsule : capsules)
            EXPECT_LT(GetHeight(*capsule), 0.4F) << i; // single ones still hop a little
    }
}

TEST_F(PhysicsSimulationTest, WhatFallsFlatBouncesWithoutSpinning)
{
    for (const int solver : {0, 1})
    {
        SetSolver(solver);
        GameObject& floor = MakeGameObject("Floor", {0, -0.5F, 0});
        Add<BoxCollider>(floor).SetSize({20, 1, 20});
        GameObject& barrel = MakeGameObject("Barrel", {0, 3, 0});
        auto& capsule = Add<CapsuleCollider>(barrel);
        capsule.SetHeight(2);
        capsule.SetDirection(0);
        capsule.SetMaterial(&MakeRubber(0.5F, 0.6F));
        auto& body = Add<Rigidbody>(barrel);
        Step(45);
        EXPECT_GT(body.GetVelocity().y, 1) << "solver " << solver;
        EXPECT_LT(Magnitude(body.GetAngularVelocity()), 0.1F) << "solver " << solver;
        for (GameObject* const each : {&floor, &barrel})
            DestroyObjectImmediate(each);
    }
}

TEST_F(PhysicsSimulationTest, NobodyIsPressedThroughTheGround)
{
    for (const int solverType : {0, 1})
    {
        SetSolver(solverType);
        GameObject& floor = MakeGameObject("Floor", {0, -0.1F, 0});
        Add<BoxCollider>(floor).SetSize({100, 0.2F, 100});
        GameObject& crate = MakeGameObject("Crate", {-1, 0.5F, 0});
        Add<BoxCollider>(crate);
        GameObject& hero = MakeGameObject("Hero", {1, 1, 0});
        Add<CapsuleCollider>(hero).SetHeight(2);
        for (GameObject* const each : {&crate, &hero})
            Add<Rigidbody>(*each).SetConstraints(kFreezeRotation);
        GameObject& lift = MakeGameObject("Lift", {0, 2.2F, 0});
        Add<BoxCollider>(lift).SetSize({4, 0.2F, 4});
        auto& liftBody = Add<Rigidbody>(lift);
        liftBody.SetIsKinematic(true);
        for (float height = 2.2F; height > 0.3F; height -= 0.04F)
        {
            liftBody.MovePosition({0, height, 0});
            Step();
            EXPECT_GT(GetHeight(*crate.GetTransform()), 0.4F) << "solver " << solverType;
            EXPECT_GT(GetHeight(*hero.GetTransform()), 0.9F) << "solver " << solverType;
        }
        for (GameObject* const each : {&floor, &crate, &hero, &lift})
            DestroyObjectImmediate(each);
    }
}

/// They hear of each side once, and come to rest.
TEST_F(PhysicsSimulationTest, BallsHeroesAndCratesStandOverGaps)
{
    enum Who
    {
        kBall,
        kHero,
        kCrate
    };
    const struct
    {
        float gap;
        Who who;
        bool isOnMeshes = false;
    } cases[] = {{0.2F, kBall},   {0.05F, kHero},      {0.2F, kCrate},
                 {0.99F, kCrate}, {0.1F, kBall, true}, {0.1F, kHero, true}};
    Mesh& top = *Mesh::Create();
    const Vector3f corners[] = {{-0.5F, 0.5F, -0.5F}, {-0.5F, 0.5F, 0.5F}, {0.5F, 0.5F, 0.5F}, {0.5F, 0.5F, -0.5F}};
    top.SetVertices(corners, std::size(corners));
    const uint16_t triangles[] = {0, 1, 2, 0, 2, 3};
    top.SetIndices(triangles, std::size(triangles), 0, kPrimitiveTriangles);
    std::vector<Rigidbody*> bodies;
    for (const auto& [gap, who, isOnMeshes] : cases)
    {
        const float z = 20 * float(bodies.size());
        for (const float side : {-1.0F, 1.0F})
        {
            GameObject& bank = MakeGameObject("Bank", {side * (0.5F + gap / 2), -0.5F, z});
            if (isOnMeshes)
                Add<MeshCollider>(bank).SetSharedMesh(&top);
            else
                Add<BoxCollider>(bank);
        }
        GameObject& body = MakeGameObject("Body", {0, who == kHero ? 1.05F : 0.55F, z});
        if (who == kHero)
            Add<CapsuleCollider>(body).SetHeight(2);
        else if (who == kBall)
            Add<SphereCollider>(body);
        else
            Add<BoxCollider>(body);
        body.GetComponent<Collider>()->SetProvidesContacts(true);
        bodies.push_back(&Add<Rigidbody>(body));
        bodies.back()->SetConstraints(kFreezeRotation);
    }
    ContactBuffers& contacts = GetPhysicsSceneRecord(GetDefaultPhysicsScene())->contacts;
    size_t touchCount = 0;
    for (int i = 0; i < 100; ++i)
    {
        contacts.Clear();
        Step();
        for (const ContactPairHeader& header : contacts.GetHeaders())
            for (const ContactPair& pair : std::span(header.pairs, header.pairCount))
            {
                touchCount += (pair.events & PxPairFlag::eNOTIFY_TOUCH_FOUND) != 0;
                for (const ContactPoint& point : std::span(pair.points, pair.pointCount))
                    EXPECT_NEAR(point.separation, 0, 0.1F);
            }
    }
    EXPECT_EQ(touchCount, 2 * bodies.size());
    for (const Rigidbody* body : bodies)
        EXPECT_TRUE(body->IsSleeping());
}

/// However few things there are: a step takes some 50 ms.
TEST_F(PhysicsSimulationTest, OtherThreadsHelpOnDetailedGround)
{
    constexpr uint32_t kSide = 320;
    std::vector<Vector3f> corners;
    std::vector<uint32_t> triangles;
    for (uint32_t i = 0; i < kSide * kSide; ++i)
    {
        corners.push_back(0.125F * Vector3f(float(i % kSide), float(i % 3) * 0.2F, float(i / kSide)));
        if (i % kSide != 0 && i >= kSide)
            for (const uint32_t behind : {kSide + 1, 1u, kSide, kSide, 1u, 0u})
                triangles.push_back(i - behind);
    }
    Mesh& ground = *Mesh::Create();
    ground.SetIndexFormat(kMeshIndices32);
    ground.SetVertices(corners.data(), corners.size());
    ground.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);
    Add<MeshCollider>(MakeGameObject("Ground", Vector3f::kZero)).SetSharedMesh(&ground);
    for (int i = 0; i < 100; ++i)
    {
        GameObject& slab = MakeGameObject("Slab", {float(i % 10 * 4 + 2), 0.5F, float(i / 10 * 4 + 2)});
        Add<BoxCollider>(slab).SetSize({3, 1, 3});
        Add<Rigidbody>(slab);
    }
    Step(5);
    EXPECT_FALSE(MultithreadedJobDispatcher::Get().RunsInPlace());
}
