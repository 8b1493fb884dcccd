#include "Modules/Physics/Colliders/CharacterController.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

struct CharacterControllerTest : testing::Test, PhysicsSystem
{
    CharacterControllerTest()
    {
        GetTimeManager().SetCaptureDeltaTime(0.02f);
        GetTimeManager().Update(0);
        MakeBox({0, -0.5f, 0}, {50, 1, 50});
        controller.SetRadius(0.3f);
        controller.Move({0, -1, 0});
    }

    static BoxCollider& MakeBox(const Vector3f& center, const Vector3f& size)
    {
        auto& box = Add<BoxCollider>(MakeGameObject("Box", center));
        box.SetSize(size);
        return box;
    }
    uint32_t Walk(const Vector3f& way)
    {
        uint32_t flags = 0;
        for (int i = 0; i < 50; ++i)
            flags |= controller.Move(way / 50 - Vector3f(0, 0.02f, 0));
        return flags;
    }
    Vector3f GetPosition() const { return controller.GetGameObject().GetTransform()->GetPosition(); }

    CharacterController& controller = Add<CharacterController>(MakeGameObject("Hero", {0, 1.2f, 0}));
};

TEST_F(CharacterControllerTest, WalksWhereLegsGo)
{
    EXPECT_TRUE(controller.IsGrounded());
    EXPECT_NEAR(GetPosition().y, 1.08f, 0.01f); // on its skin
    MakeBox({2, 0.1f, 0}, {1, 0.2f, 4});
    EXPECT_EQ(Walk({2, 0, 0}), CharacterController::kBelow);
    EXPECT_NEAR(GetPosition().y, 1.28f, 0.01f); // a step

    MakeBox({4, 0.5f, 0}, {1, 1, 4});
    EXPECT_TRUE(Walk({2, 0, 1}) & CharacterController::kSides);
    EXPECT_NEAR(GetPosition().x, 3.5f - 0.38f, 0.03f); // a wall
    EXPECT_NEAR(GetPosition().z, 1, 0.03f);            // along which it slides

    MakeBox({2, 0.5f, 4}, {3, 3, 1}).SetIsTrigger(true);
    EXPECT_EQ(Walk({0, 0, 5}), CharacterController::kBelow);
    EXPECT_NEAR(GetPosition().z, 6, 0.03f);
}

TEST_F(CharacterControllerTest, FallsWithTheSpeedItHad)
{
    EXPECT_TRUE(controller.SimpleMove({1, 0, 0}));
    EXPECT_NEAR(controller.GetVelocity().x, 1, 0.01f);
    controller.GetGameObject().GetTransform()->SetPosition({0, 10, 0});
    SyncTransforms();                 // or it goes on from where it was
    controller.SimpleMove({1, 0, 0}); // it does not know yet
    for (int i = 1; i < 50; ++i)
    {
        GetTimeManager().Update(0);
        EXPECT_FALSE(controller.SimpleMove({0, 0, 5})); // there is nothing to push off from
    }
    EXPECT_NEAR(GetPosition().x, 1, 0.05f);
    EXPECT_NEAR(GetPosition().y, 10 - 4.9f, 0.3f);
    EXPECT_NEAR(GetPosition().z, 0, 0.01f);
}

TEST_F(CharacterControllerTest, IsInTheWayOfBodies)
{
    auto& ball = Add<Rigidbody>(MakeGameObject("Ball", {-3, 1, 0}));
    Add<SphereCollider>(ball.GetGameObject());
    ball.SetUseGravity(false);
    ball.SetVelocity({5, 0, 0});
    Step(100);
    EXPECT_LT(ball.GetPosition().x, -0.7f);

    controller.SetDetectCollisions(false);
    ball.SetPosition({-3, 1, 0});
    ball.SetVelocity({5, 0, 0});
    Step(100);
    EXPECT_GT(ball.GetPosition().x, 1);
}

TEST_F(CharacterControllerTest, ReportsContactsAlsoWhenItWasOff)
{
    controller.SetProvidesContacts(true);
    const PxFilterData words = controller.GetShape()->getSimulationFilterData();
    controller.SetEnabled(false);
    controller.SetEnabled(true);
    EXPECT_TRUE(controller.GetShape()->getSimulationFilterData() == words);
}

TEST_F(CharacterControllerTest, FollowsItsTransformAndSize)
{
    controller.GetGameObject().GetTransform()->SetPosition({5, 3, 0});
    Step();
    EXPECT_LT(Magnitude(controller.GetBounds().m_Center - Vector3f(5, 3, 0)), 0.01f);
    controller.SetHeight(4);
    controller.SetCenter({0, 1, 0});
    EXPECT_NEAR(controller.GetBounds().m_Extent.y, 2, 0.1f);
    EXPECT_NEAR(controller.GetBounds().m_Center.y, 4, 0.01f);
    controller.SetEnabled(false);
    EXPECT_EQ(controller.Move({1, 0, 0}), 0u);
}
