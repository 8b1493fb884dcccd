#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Effectors/AreaEffector2D.h"
#include "Modules/Physics2D/Effectors/BuoyancyEffector2D.h"
#include "Modules/Physics2D/Effectors/ConstantForce2D.h"
#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"
#include "Modules/Physics2D/Effectors/SurfaceEffector2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"

#include <gtest/gtest.h>

struct Effector2DTest : testing::Test, Physics2DSystem
{
    template <class T>
    static T& MakeEffector(const Vector2f& size)
    {
        GameObject& gameObject = MakeGameObject("Effector", {});
        T& effector = Add<T>(gameObject);
        AddBox(gameObject, size).SetUsedByEffector(true);
        return effector;
    }
    static BoxCollider2D& AddBox(GameObject& gameObject, const Vector2f& size)
    {
        auto& box = Add<BoxCollider2D>(gameObject);
        box.SetSize(size);
        return box;
    }
    static Rigidbody2D& MakeBall(const Vector3f& position)
    {
        auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", position));
        Add<CircleCollider2D>(body.GetGameObject());
        return body;
    }
};

TEST_F(Effector2DTest, MasksDecideWhatTouches)
{
    auto& floor = MakeEffector<PlatformEffector2D>({10, 1});
    Rigidbody2D& body = MakeBall({0, 1.01F, 0});
    Step(50);
    EXPECT_NEAR(body.GetPosition().y, 1, 0.01F);
    floor.SetColliderMask(2);
    Step(50);
    EXPECT_LT(body.GetPosition().y, -2);

    body.SetPosition({0, 1.01F});
    body.SetVelocity({});
    floor.SetUseColliderMask(false);
    Step(50);
    EXPECT_NEAR(body.GetPosition().y, 1, 0.01F);
    DestroyObjectImmediate(&floor); // what needs an effector, and has none, touches nothing
    Rigidbody2D& next = MakeBall({2, 1.01F, 0});
    Step(50);
    EXPECT_LT(next.GetPosition().y, -2);
}

/// One of them could just have fallen asleep.
TEST_F(Effector2DTest, WhatFloatsFallsWhenTheWaterGoes)
{
    for (const bool goesAsAWhole : {false, true})
    {
        SCOPED_TRACE(goesAsAWhole);
        auto& water = MakeEffector<BuoyancyEffector2D>({200, 10});
        water.GetGameObject().GetComponent<BoxCollider2D>()->SetIsTrigger(true);
        std::vector<Rigidbody2D*> balls;
        for (int i = 0; i < 30; ++i)
        {
            balls.push_back(&MakeBall({float(i - 15) * 3, 0, 0}));
            balls.back()->SetDrag(2);
            Step();
        }
        Step(500);
        if (goesAsAWhole)
            water.GetGameObject().SetActive(false);
        else
            water.SetEnabled(false);
        Step(50);
        for (Rigidbody2D* ball : balls)
        {
            EXPECT_LT(ball->GetPosition().y, -1);
            DestroyObjectImmediate(&ball->GetGameObject());
        }
    }
}

/// A body of two colliders, one of which is on its way through the platform.
TEST_F(Effector2DTest, BodiesPassAsAWhole)
{
    auto& platform = MakeEffector<PlatformEffector2D>({1, 0.5F});
    auto settings = platform.GetSettings();
    for (const bool isWhole : {false, true})
    {
        settings.useOneWayGrouping = isWhole;
        platform.SetSettings(settings);
        Rigidbody2D& frame = Add<Rigidbody2D>(MakeGameObject("Frame", {0, -0.6F, 0}));
        frame.SetConstraints(kFreezeRotation2D);
        AddBox(frame.GetGameObject(), {2, 0.2F}).SetOffset({0, 0.5F});
        AddBox(frame.GetGameObject(), {2, 0.2F}).SetOffset({0, 1});
        Step(100);
        EXPECT_EQ(frame.GetPosition().y < -2, isWhole);
        DestroyObjectImmediate(&frame.GetGameObject());
    }
}

TEST_F(Effector2DTest, SkewedPlatformsBearWhatLandsOnThem)
{
    for (const Vector3f& scale : {Vector3f(3, 1, 1), Vector3f(-3, 1, 1)})
    {
        auto& platform = MakeEffector<PlatformEffector2D>({10, 1});
        platform.SetSettings({.useOneWay = true, .surfaceArc = 90});
        Transform& parent = *MakeGameObject("Parent", {}).GetTransform();
        platform.GetTransform().SetParent(&parent);
        parent.SetLocalScale(scale);
        platform.GetTransform().SetLocalEulerAngles({0, 0, 30}); // a slope of 11 degrees
        Rigidbody2D& ball = MakeBall({0, 2, 0});
        Step(40);
        EXPECT_GT(ball.GetPosition().y, 0);
        DestroyObjectImmediate(&parent.GetGameObject());
    }
}

TEST_F(Effector2DTest, ForcesActOnEachBodyOnce)
{
    auto& wind = MakeEffector<AreaEffector2D>({20, 20});
    wind.GetGameObject().GetComponent<BoxCollider2D>()->SetIsTrigger(true);
    Rigidbody2D& one = MakeBall({0, 0, 0});
    Rigidbody2D& other = MakeBall({0, 5, 0});
    Add<CircleCollider2D>(other.GetGameObject());
    for (Rigidbody2D* body : {&one, &other})
        body->SetGravityScale(0);
    Step(51);
    EXPECT_NEAR(one.GetVelocity().x, 10, 0.01F);
    EXPECT_FLOAT_EQ(other.GetVelocity().x, one.GetVelocity().x);
    wind.SetEnabled(false);
    Step(10);
    EXPECT_NEAR(one.GetVelocity().x, 10.2F, 0.01F); // the force of the step before
}

TEST_F(Effector2DTest, ActOnWhatWasThereBeforeThem)
{
    for (const int stepsBetween : {0, 3})
    {
        auto& calm = MakeEffector<AreaEffector2D>({10, 10});
        GameObject& place = calm.GetGameObject();
        place.GetComponent<BoxCollider2D>()->SetIsTrigger(true);
        Rigidbody2D& body = MakeBall({0, 0, 0});
        body.SetGravityScale(0);
        Step(2);
        DestroyObjectImmediate(&calm);
        Step(stepsBetween);
        Add<AreaEffector2D>(place);
        Step(10);
        EXPECT_GT(body.GetVelocity().x, 1) << stepsBetween;
        DestroyObjectImmediate(&place);
        DestroyObjectImmediate(&body.GetGameObject());
    }
}

TEST_F(Effector2DTest, BeltsCarryWhatLiesOnThem)
{
    auto& belt = MakeEffector<SurfaceEffector2D>({100, 1});
    SurfaceSettings2D settings = {.speed = 3, .useFriction = false};
    belt.SetSettings(settings);
    Rigidbody2D& parcel = Add<Rigidbody2D>(MakeGameObject("Parcel", {0, 1, 0}));
    AddBox(parcel.GetGameObject(), {1, 1});
    Step(100);
    EXPECT_NEAR(parcel.GetVelocity().x, 3, 0.01F);
    const auto isCarried = [&]
    {
        Step(100);
        return parcel.GetVelocity().x > 1;
    };
    belt.SetEnabled(false);
    EXPECT_FALSE(isCarried()) << "a belt that is off has no say";
    belt.SetEnabled(true);
    EXPECT_TRUE(isCarried());
    auto& box = *belt.GetGameObject().GetComponent<BoxCollider2D>();
    box.SetUsedByEffector(false);
    EXPECT_FALSE(isCarried());
    box.SetUsedByEffector(true);
    EXPECT_TRUE(isCarried());
}

TEST_F(Effector2DTest, BeltsTurnWhatTheyTouchUntilItRunsAlong)
{
    auto& belt = MakeEffector<SurfaceEffector2D>({100, 1});
    SurfaceSettings2D settings = belt.GetSettings();
    settings.speed = 5;
    settings.useContactForce = true;
    belt.SetSettings(settings);
    AddBox(MakeGameObject("Wall", {2, 2, 0}), {1, 4});
    Rigidbody2D& ball = MakeBall({0, 1.01F, 0});
    Step(500);
    EXPECT_NEAR(ball.GetPosition().x, 1, 0.05F);
    EXPECT_NEAR(ball.GetAngularVelocity(), 10 * 57.3F, 3 * 57.3F);

    settings = {.speed = 0, .forceScale = 1, .useContactForce = true};
    belt.SetSettings(settings);
    Rigidbody2D& crate = Add<Rigidbody2D>(MakeGameObject("Crate", {-20, 1.5F, 0}));
    AddBox(crate.GetGameObject(), {0.5F, 2});
    Step(10);
    crate.SetVelocity({5, 0});
    Step(2);
    EXPECT_LT(crate.GetAngularVelocity(), -30) << "a belt that stands still trips what slides onto it";
}

TEST_F(Effector2DTest, FansBlowAwayWhatSleepsBeforeThem)
{
    auto& fan = MakeEffector<AreaEffector2D>({10, 10});
    Add<Rigidbody2D>(fan.GetGameObject()).SetBodyType(kKinematicRigidbody);
    auto& box = *fan.GetGameObject().GetComponent<BoxCollider2D>();
    box.SetIsTrigger(true);
    box.SetUsedByEffector(false);
    Rigidbody2D& leaf = MakeBall({1, 1, 0});
    leaf.SetGravityScale(0);
    Step(100);
    ASSERT_TRUE(leaf.IsSleeping());
    box.SetUsedByEffector(true);
    Step(10);
    EXPECT_GT(leaf.GetVelocity().x, 1);
}

TEST_F(Effector2DTest, WaterBearsWhatIsUnderIt)
{
    Rigidbody2D& body = Add<Rigidbody2D>(MakeGameObject("Raft", {3, 2, 0}));
    AddBox(body.GetGameObject(), {4, 2});
    const PhysicsFixture2D& box = *body.GetBody()->fixtures;
    const SubmergedPart2D half(box, 2), none(box, 1), all(box, 3.5F);
    EXPECT_FLOAT_EQ(half.area, 4);
    EXPECT_NEAR(Magnitude(half.center - Vector2f(3, 1.5F)), 0, 1e-5F);
    EXPECT_EQ(none.area, 0);
    EXPECT_FLOAT_EQ(all.area, 8);

    const PhysicsFixture2D& ball = *MakeBall({0, 0, 0}).GetBody()->fixtures;
    const SubmergedPart2D lower(ball, 0), most(ball, 0.4999F);
    EXPECT_NEAR(lower.area, 0.3927F, 1e-4F);
    EXPECT_NEAR(lower.center.y, -0.2122F, 1e-4F); // 4 r / 3 pi
    EXPECT_NEAR(most.area, 0.7854F, 1e-4F);
}

TEST_F(Effector2DTest, ConstantForcesPushInEachFixedUpdate)
{
    Rigidbody2D& rocket = Add<Rigidbody2D>(MakeGameObject("Rocket", {}));
    rocket.SetGravityScale(0);
    rocket.SetRotation(90);
    auto& engine = Add<ConstantForce2D>(rocket.GetGameObject());
    engine.SetSettings({.force = {1, 0}, .relativeForce = {2, 0}});
    for (int i = 0; i < 50; ++i)
    {
        GetFixedBehaviourManager().Update();
        Step();
    }
    EXPECT_NEAR(rocket.GetVelocity().x, 1, 1e-3F);
    EXPECT_NEAR(rocket.GetVelocity().y, 2, 1e-3F);
}
