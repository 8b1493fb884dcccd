#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Joints/DistanceJoint2D.h"
#include "Modules/Physics2D/Joints/FixedJoint2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Joints/SliderJoint2D.h"
#include "Modules/Physics2D/Joints/TargetJoint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/Physics2DSystem.h"

#include <gtest/gtest.h>
#include <limits>
#include <vector>

struct Joint2DTest : testing::Test, Physics2DSystem
{
    static Rigidbody2D& MakeBody(const Vector3f& position)
    {
        return Add<Rigidbody2D>(MakeGameObject("Body", position));
    }
    template <class T>
    static T& Join(Rigidbody2D& body, Rigidbody2D* other = nullptr)
    {
        T& joint = Add<T>(body.GetGameObject());
        if (other)
            joint.SetConnectedBody(other);
        return joint;
    }
};

TEST_F(Joint2DTest, ChainsOfLightLinksCarryLoads)
{
    constexpr float kLink = 0.25F;
    constexpr int kLinks = 10;
    std::vector<Rigidbody2D*> bodies;
    for (int i = 0; i <= kLinks; ++i)
    {
        Rigidbody2D& body = MakeBody({kLink * (float(i) + 0.5F), 0, 0});
        Add<BoxCollider2D>(body.GetGameObject()).SetSize({kLink, 0.05F});
        body.SetMass(i < kLinks ? 1 : 30);
        auto& hinge = Join<HingeJoint2D>(body, i > 0 ? bodies.back() : nullptr);
        hinge.SetAnchor({-kLink / 2, 0});
        bodies.push_back(&body);
    }
    Step(400);
    EXPECT_NEAR(Magnitude(bodies[kLinks]->GetPosition()), kLink * (kLinks + 0.5F), 0.5F);
}

/// Nothing from outside turns this one.
TEST_F(Joint2DTest, MachinesDontSpinByTheirOwnMotors)
{
    std::vector<Rigidbody2D*> parts;
    for (int i = 0; i < 4; ++i)
    {
        Rigidbody2D& part = MakeBody({float(i), 0, 0});
        Add<BoxCollider2D>(part.GetGameObject()).SetSize({0.9F, 0.5F});
        part.SetGravityScale(0);
        if (i > 0)
        {
            auto& slider = Join<SliderJoint2D>(part, parts.back());
            slider.SetAnchor({-0.5F, 0});
            slider.SetSettings({.autoConfigureAngle = false,
                                .angle = 30,
                                .useMotor = true,
                                .motor = {.m_MotorSpeed = i % 2 ? 1.0F : -1.0F},
                                .useLimits = true,
                                .limits = {-1, 1}});
        }
        parts.push_back(&part);
    }
    Step(200);
    EXPECT_NEAR(parts[0]->GetRotation(), 0, 20);
}

/// However often it is built anew, and however far the bodies have turned meanwhile.
TEST_F(Joint2DTest, HingesKeepTheirAngle)
{
    Rigidbody2D& body = MakeBody({});
    body.SetGravityScale(0);
    auto& hinge = Join<HingeJoint2D>(body);
    const auto getAngle = [&] { return hinge.GetHinge()->GetJointAngle() * kRadiansToDegrees; };
    body.SetAngularVelocity(100);
    Step(340);
    const float angle = getAngle();
    EXPECT_LT(angle, -360);
    hinge.SetAnchor({0, 0});
    EXPECT_FLOAT_EQ(getAngle(), angle);

    hinge.SetConnectedBody(&MakeBody({3, 0, 0}));
    EXPECT_FLOAT_EQ(getAngle(), 0);
}

TEST_F(Joint2DTest, JointsFindOutWhatTheyHold)
{
    Rigidbody2D& other = MakeBody({3, 4, 0});
    other.GetTransform().SetLocalScale({2, 0, 1});
    auto& distance = Join<DistanceJoint2D>(MakeBody({}), &other);
    EXPECT_FLOAT_EQ(distance.GetSettings().distance, 5);
    auto settings = distance.GetSettings();
    settings.distance = 0;
    distance.SetSettings(settings);
    EXPECT_FLOAT_EQ(distance.GetSettings().distance, 0.005F);

    distance.SetConnectedAnchor({0, 7});
    distance.SetAutoConfigureConnectedAnchor(true);
    EXPECT_EQ(distance.GetConnectedAnchor(), Vector2f(-1.5F, 7));

    auto& slider = Join<SliderJoint2D>(MakeBody({}), &MakeBody({0, 2, 0}));
    EXPECT_FLOAT_EQ(slider.GetSettings().angle, 90);

    // The world counts, too.
    EXPECT_EQ(Join<HingeJoint2D>(MakeBody({3, 4, 0})).GetConnectedAnchor(), Vector2f(3, 4));
    EXPECT_EQ(Join<TargetJoint2D>(MakeBody({3, 4, 0})).GetSettings().target, Vector2f(3, 4));
    EXPECT_FLOAT_EQ(Join<SpringJoint2D>(MakeBody({3, 4, 0})).GetSettings().distance, 5);

    // What grows moves nobody who hangs on it.
    Rigidbody2D& hook = MakeBody({6, 0, 0});
    hook.SetBodyType(kStaticRigidbody);
    Rigidbody2D& lamp = MakeBody({8, 0, 0});
    Join<FixedJoint2D>(lamp, &hook);
    hook.GetTransform().SetLocalScale({2, 2, 1});
    Step(20);
    EXPECT_NEAR(lamp.GetPosition().x, 8, 0.01F);
}

TEST_F(Joint2DTest, WhatHangsAsleepFollowsItsHook)
{
    Rigidbody2D& hook = MakeBody({0, 5, 0});
    hook.SetBodyType(kStaticRigidbody);
    Rigidbody2D& lamp = MakeBody({0, 4, 0});
    Join<FixedJoint2D>(lamp, &hook);
    for (int i = 0; i < 100; ++i)
    {
        hook.SetPosition({0, 5}); // where it is
        Step();
    }
    ASSERT_TRUE(lamp.IsSleeping());
    hook.SetPosition({3, 5});
    Step(50);
    EXPECT_NEAR(lamp.GetPosition().x, 3, 0.05F);
}

TEST_F(Joint2DTest, RopesLiftWhatSleepsOnThem)
{
    Rigidbody2D& bucket = MakeBody({0, -3, 0});
    auto& rope = Join<DistanceJoint2D>(bucket);
    Step(200);
    ASSERT_TRUE(bucket.IsSleeping());
    auto settings = rope.GetSettings();
    settings.autoConfigureDistance = false;
    settings.distance = 1;
    rope.SetSettings(settings);
    Step(50);
    EXPECT_NEAR(bucket.GetPosition().y, -1, 0.01F);
}

TEST_F(Joint2DTest, WhatHangsAsleepHoldsThroughSlowMotion)
{
    Rigidbody2D& lantern = MakeBody({0, -3, 0});
    const PPtr<DistanceJoint2D> rope = &Join<DistanceJoint2D>(lantern);
    rope->SetBreakForce(20); // twice its weight
    Step(200);
    ASSERT_TRUE(lantern.IsSleeping());
    for (const bool isTouched : {false, true})
    {
        if (isTouched)
            lantern.WakeUp();
        for (int i = 0; i < 5; ++i)
            GetPhysics2DManager()->Simulate(*lantern.GetPhysicsScene(), 0.001F);
        ASSERT_TRUE(rope) << isTouched;
        EXPECT_NEAR(Magnitude(rope->GetReactionForce(rope->GetSolvedStep())), 9.81F, 0.1F);
        EXPECT_NEAR(lantern.GetPosition().y, -3, 0.001F);
    }
}

TEST_F(Joint2DTest, BadNumbersMoveNobody)
{
    Rigidbody2D& body = MakeBody({});
    Rigidbody2D& other = MakeBody({3, 0, 0});
    Join<HingeJoint2D>(body, &other);
    auto& target = Join<TargetJoint2D>(body);
    const auto pullTo = [&](float x)
    {
        auto settings = target.GetSettings();
        settings.target = {x, 0};
        target.SetSettings(settings);
        Step(50);
        return other.GetPosition().x;
    };
    EXPECT_NEAR(pullTo(std::numeric_limits<float>::quiet_NaN()), 3, 0.1F);
    EXPECT_GT(pullTo(10), 4) << "later it works again";
}

TEST_F(Joint2DTest, JointsLastAsLongAsBothBodies)
{
    CapturedLog log;
    Rigidbody2D& body = MakeBody({});
    Rigidbody2D& other = MakeBody({3, 0, 0});
    auto& hinge = Join<HingeJoint2D>(body, &other);
    EXPECT_TRUE(hinge.GetHinge());
    other.GetGameObject().SetActive(false);
    EXPECT_FALSE(hinge.GetHinge());
    other.GetGameObject().SetActive(true);
    hinge.SetEnabled(false);
    hinge.SetEnabled(true);
    EXPECT_TRUE(hinge.GetHinge());
    DestroyObjectImmediate(&other.GetGameObject());
    EXPECT_FALSE(hinge.GetHinge());
    hinge.SetEnabled(false);
    hinge.SetEnabled(true);
    EXPECT_TRUE(hinge.GetHinge()); // to the world
    Step();
    EXPECT_EQ(log.GetText(), "");

    hinge.SetConnectedBody(&body);
    EXPECT_FALSE(hinge.GetHinge());
    Join<TargetJoint2D>(body).SetConnectedBody(&body);
    EXPECT_NE(log.GetText().find("connects to itself"), std::string::npos);
    EXPECT_NE(log.GetText().find("'TargetJoint2D' type cannot be set"), std::string::npos);
}
