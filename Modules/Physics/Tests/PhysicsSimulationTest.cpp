#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

struct PhysicsSimulationTest : testing::Test, PhysicsSystem
{
    static float GetHeight(const Component& component)
    {
        return component.GetGameObject().GetTransform()->GetPosition().y;
    }
};

TEST_F(PhysicsSimulationTest, BoxesFallOnTheFloor)
{
    auto& alone = Add<Rigidbody>(MakeGameObject("Alone", {100, 0, 0}));
    GameObject& floor = MakeGameObject("Floor", {0, -0.5f, 0});
    Add<BoxCollider>(floor).SetSize({20, 1, 20});
    GameObject& box = MakeGameObject("Box", {0, 3, 0});
    Add<BoxCollider>(box);
    auto& body = Add<Rigidbody>(box);
    Step(50);
    EXPECT_NEAR(GetHeight(alone), -5.003f, 0.001f);
    EXPECT_NEAR(GetHeight(body), 0.5f, 0.01f);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    EXPECT_NEAR(GetHeight(body), 0.5f, 0.001f);
}
