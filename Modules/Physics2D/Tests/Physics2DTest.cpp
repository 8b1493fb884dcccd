#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"

#include <gtest/gtest.h>

struct Physics2DTest : testing::Test, Physics2DSystem
{
    static float GetHeight(const Component& component)
    {
        return component.GetGameObject().GetTransform()->GetPosition().y;
    }
};

TEST_F(Physics2DTest, ABallFallsOnABox)
{
    auto& alone = Add<Rigidbody2D>(MakeGameObject("Alone", {100, 0, 7}));
    GameObject& floor = MakeGameObject("Floor", {0, -0.5F, 0});
    Add<BoxCollider2D>(floor).SetSize({20, 1});
    GameObject& ball = MakeGameObject("Ball", {0, 3, 0});
    Add<CircleCollider2D>(ball);
    auto& body = Add<Rigidbody2D>(ball);
    Step(50);
    EXPECT_NEAR(GetHeight(alone), -5.003F, 0.001F);
    EXPECT_EQ(alone.GetGameObject().GetTransform()->GetPosition().z, 7);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    EXPECT_NEAR(GetHeight(body), 0.51F, 0.006F);
}
