#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/MultithreadedJobDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

struct PhysicsSimulationTest : testing::Test, PhysicsSystem
{
    static float GetHeight(const Component& component) { return component.GetTransform().GetPosition().y; }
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
