#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Joints/DistanceJoint2D.h"
#include "Modules/Physics2D/Joints/FixedJoint2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Joints/RelativeJoint2D.h"
#include "Modules/Physics2D/Joints/SliderJoint2D.h"
#include "Modules/Physics2D/Joints/TargetJoint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/Physics2DSystem.h"

#include <gtest/gtest.h>
#include <limits>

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

TEST_F(Joint2DTest, WeakMotorsLiftNoHeavyLoads)
{
    constexpr float kLoad = 50;
    Rigidbody2D &arm = MakeBody({}), &load = MakeBody({0.5F, 0, 0});
    Add<BoxCollider2D>(arm.GetGameObject()).SetSize({1, 0.05F});
    Add<BoxCollider2D>(load.GetGameObject()).SetSize({0.1F, 0.1F});
    load.SetMass(kLoad);
    Join<FixedJoint2D>(load, &arm);
    Join<HingeJoint2D>(arm).SetSettings(
        {.useMotor = true, .motor = {.m_MotorSpeed = -30, .m_MaximumMotorForce = 0.8F * kLoad * 9.81F * 0.5F}});
    Step(50);
    EXPECT_LT(arm.GetRotation(), -40);
}

TEST_F(Joint2DTest, SmallPlatformsSlideFarFromWhereTheirLineBegins)
{
    Rigidbody2D& platform = MakeBody({500, 0, 0});
    Add<BoxCollider2D>(platform.GetGameObject()).SetSize({0.3F, 0.06F});
    auto& slider = Join<SliderJoint2D>(platform);
    slider.SetConnectedAnchor({0, 0});
    slider.SetSettings({.useMotor = true, .motor = {.m_MotorSpeed = 1}});
    Step(100);
    EXPECT_NEAR(platform.GetPosition().x, 502, 0.1F);
    EXPECT_NEAR(platform.GetPosition().y, 0, 0.01F);
    EXPECT_NEAR(platform.GetRotation(), 0, 0.01F);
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

    // As a script sets it, a rotation has no full turns.
    body.GetTransform().SetRotation(WithAngle2D(Quaternionf::kIdentity, 0.1F));
    body.SetAngularVelocity(0);
    Step();
    EXPECT_NEAR(std::remainder(getAngle() + 0.1F * kRadiansToDegrees, 360.0F), 0, 0.01F);
    EXPECT_NEAR(getAngle(), angle, 180);

    const auto getAngleOf = [](const GameObject& copy)
    { return std::remainder(copy.GetComponent<HingeJoint2D>()->GetHinge()->GetJointAngle(), 2 * 3.14159265F); };
    const auto getAngleOfCopy = [&](float turn)
    {
        const Quaternionf rotation = WithAngle2D(Quaternionf::kIdentity, turn);
        return getAngleOf(static_cast<GameObject&>(*InstantiateObjectAt(body.GetGameObject(), {}, rotation)));
    };
    EXPECT_NEAR(getAngleOfCopy(0.1F), -0.1F, 0.001F);
    EXPECT_NEAR(getAngleOfCopy(1), 0, 0.001F); // somebody wants it there
    body.GetGameObject().Deactivate();
    auto& spare = *CloneObject(body.GetGameObject());
    CloneObject(spare); // before it is on for the first time
    spare.GetTransform()->SetRotation(WithAngle2D(Quaternionf::kIdentity, 1));
    spare.Activate();
    EXPECT_NEAR(getAngleOf(spare), 0, 0.001F);
    body.GetGameObject().Activate();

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

    // It falls asleep again, though the hook goes along with a parent.
    hook.GetTransform().SetParent(MakeGameObject("Ship", {}).GetTransform());
    hook.SetSimulated(false);
    lamp.SetGravityScale(0);
    lamp.SetPosition({3, 0});
    Step(200);
    EXPECT_TRUE(lamp.IsSleeping());
    hook.SetSimulated(true);
    Step(50);
    EXPECT_NEAR(lamp.GetPosition().y, 4, 0.05F);
}

/// They don't measure anew what hangs on them when it, or its hook, is off for a moment.
TEST_F(Joint2DTest, WhatTheyFoundOutOutlivesAPause)
{
    Rigidbody2D& hook = MakeBody({0, 5, 0});
    hook.SetBodyType(kStaticRigidbody);
    Rigidbody2D* bodies[] = {&MakeBody({0, 2, 0}), &MakeBody({3, 2, 0}), &MakeBody({6, 2, 0})};
    Join<SpringJoint2D>(*bodies[0], &hook);
    auto& hand = Join<TargetJoint2D>(*bodies[1]);
    TargetSettings2D weak = hand.GetSettings();
    weak.frequency = 1;
    hand.SetSettings(weak);
    auto& lift = Join<SliderJoint2D>(*bodies[2]);
    lift.SetConnectedAnchor({6, 1});
    SliderSettings2D rail = lift.GetSettings();
    rail.useLimits = true;
    rail.limits.m_LowerTranslation = -1; // it goes past the anchor
    lift.SetSettings(rail);
    Vector3f places[3];
    for (int pause = 0; pause < 4; ++pause)
    {
        Step(400);
        for (int i = 0; i < 3; ++i)
        {
            const Vector3f place = bodies[i]->GetTransform().GetPosition();
            if (pause == 0)
                places[i] = place;
            EXPECT_LT(Magnitude(place - places[i]), 0.02F) << i << " after " << pause;
            GameObject& object = pause == 1 ? hook.GetGameObject() : bodies[i]->GetGameObject();
            object.Deactivate();
            object.Activate();
            if (pause == 2) // its copy goes on
            {
                bodies[i] = CloneObject(object)->GetComponent<Rigidbody2D>();
                object.Deactivate();
            }
        }
    }
}

TEST_F(Joint2DTest, WhatTheyFoundOutHoldsWhereverBothBodiesGo)
{
    Transform& crane = *MakeGameObject("Crane", {0, 0, 0}).GetTransform();
    Rigidbody2D& beam = MakeBody({0, 0, 0});
    beam.SetBodyType(kKinematicRigidbody);
    Rigidbody2D& load = MakeBody({0, -2, 0});
    for (Rigidbody2D* body : {&beam, &load})
        body->GetTransform().SetParent(&crane);
    auto& spring = Join<SpringJoint2D>(load, &beam);
    for (int i = 1; i <= 10; ++i)
    {
        Step(10); // it swings up and down
        crane.SetPosition({5.0F * float(i), 0, 0});
    }
    Step();
    EXPECT_NEAR(spring.GetSettings().distance, 2, 1e-3F);
    crane.SetLocalScale({3, 3, 1});
    Step();
    EXPECT_NEAR(spring.GetSettings().distance, 6, 1e-3F);
}

/// A script places a cart behind a wagon that is shown on its way between two steps.
TEST_F(Joint2DTest, HoldsNewThingsWhereOneSeesThem)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    Rigidbody2D& wagon = MakeBody({});
    wagon.SetInterpolation(kInterpolate2D);
    wagon.SetVelocity({20, 0});
    Rigidbody2D &spare = MakeBody({0, 9, 0}), &held = MakeBody({0, 8, 0});
    Transform& hand = *MakeGameObject("Hand", {0, 8, 0}).GetTransform();
    held.GetTransform().SetParent(&hand);
    Step(3);
    GetTimeManager().Update(0);
    GetPhysics2DManager()->InterpolatePoses(*wagon.GetPhysicsScene());
    const Vector3f place = wagon.GetTransform().GetPosition() - Vector3f(2, 0, 0);
    spare.GetTransform().SetPosition(place);
    hand.SetPosition(place);
    Rigidbody2D& exact = MakeBody({0, 7, 0});
    exact.SetPosition(wagon.GetPosition() - Vector2f(2, 0)); // which is not where one sees it
    Rigidbody2D* const carts[] = {&MakeBody(place), &spare, &held, &exact};
    for (Rigidbody2D* cart : carts)
    {
        cart->SetVelocity(wagon.GetVelocity());
        Join<FixedJoint2D>(*cart, &wagon);
    }
    Step();
    for (const Rigidbody2D* cart : carts)
        EXPECT_NEAR(wagon.GetPosition().x - cart->GetPosition().x, 2, 0.001F);
}

TEST_F(Joint2DTest, WhatHangsTogetherStaysSoWhileAScriptMovesIt)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    for (const bool isOnShip : {false, true}) // or one is below the other
    {
        Rigidbody2D &runner = MakeBody({}), &bag = MakeBody({1, 0, 0});
        Transform& ship = isOnShip ? *MakeGameObject("Ship", {}).GetTransform() : runner.GetTransform();
        bag.SetInterpolation(kInterpolate2D);
        for (Rigidbody2D* body : {&runner, &bag})
        {
            if (&body->GetTransform() != &ship)
                body->GetTransform().SetParent(&ship);
            body->SetGravityScale(0);
            body->SetVelocity({0, 2});
        }
        Join<FixedJoint2D>(bag, &runner);
        for (int i = 0; i < 300; ++i)
        {
            ship.SetPosition(ship.GetPosition() + Vector3f(0.02F, 0, 0));
            RunPhysicsFrame();
        }
        EXPECT_NEAR(bag.GetRotation(), 0, 0.1F) << isOnShip;
        EXPECT_NEAR(bag.GetPosition().x - runner.GetPosition().x, 1, 0.01F) << isOnShip;
    }
}

/// A hand picks up a sword, which a script has turned for it.
TEST_F(Joint2DTest, HoldsNewThingsAsTheyWereTurned)
{
    Rigidbody2D &hand = MakeBody({}), &sword = MakeBody({5, -3, 0});
    hand.SetBodyType(kKinematicRigidbody);
    Step();
    sword.GetTransform().SetPosition({0.5F, 0, 0});
    sword.GetTransform().SetRotation(WithAngle2D(Quaternionf::kIdentity, 1));
    Join<FixedJoint2D>(sword, &hand);
    Step(50);
    EXPECT_NEAR(sword.GetRotation(), kRadiansToDegrees, 0.5F);
}

/// Somebody aims, with a rope on his belt.
TEST_F(Joint2DTest, WhomScriptsTurnGoesOnAsFast)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    Rigidbody2D &hero = MakeBody({}), &dog = MakeBody({-2, 0, 0});
    for (Rigidbody2D* body : {&hero, &dog})
    {
        body->SetInterpolation(kInterpolate2D);
        body->SetVelocity({20, 0});
    }
    Join<DistanceJoint2D>(hero, &dog);
    for (int i = 0; i < 10; ++i)
    {
        Step();
        GetTimeManager().Update(0);
        GetPhysics2DManager()->InterpolatePoses(*hero.GetPhysicsScene());
        hero.GetTransform().SetRotation(EulerToQuaternion({0, 0, 0.1F * float(i)}));
    }
    EXPECT_NEAR(hero.GetPosition().x, 4, 0.01F);
}

/// Heroes look back by a scale of -1.
TEST_F(Joint2DTest, WhatTheyFoundOutIsMirroredWithTheirBodies)
{
    Transform& hero = *MakeGameObject("Hero", {0, 0, 0}).GetTransform();
    Rigidbody2D& trunk = MakeBody({0, 0, 0});
    trunk.SetBodyType(kKinematicRigidbody);
    Rigidbody2D &sword = MakeBody({1, 0.5F, 0}), &shield = MakeBody({1, -0.5F, 0}), &bag = MakeBody({-1, -1, 0});
    sword.SetRotation(30);
    for (Rigidbody2D* body : {&trunk, &sword, &shield, &bag})
        body->GetTransform().SetParent(&hero);
    Join<FixedJoint2D>(sword, &trunk);
    Join<RelativeJoint2D>(shield, &trunk);
    auto& strap = Join<SpringJoint2D>(bag, &trunk);
    auto& rope = Join<SpringJoint2D>(MakeBody({3, -4, 0})); // from the world's origin to somebody else
    auto& rail = Join<SliderJoint2D>(bag, &trunk);
    EXPECT_FLOAT_EQ(rail.GetSettings().angle, 45);
    for (int i = 0; i < 9; ++i)
    {
        Step(10); // bag and rope swing
        const float side = i % 2 == 0 ? -1 : 1;
        hero.SetLocalScale({side, 1, 1});
        rope.GetTransform().SetLocalScale({side, 1, 1});
    }
    Step(10);
    EXPECT_LT(Magnitude(sword.GetPosition() - Vector2f(-1, 0.5F)), 0.01F);
    EXPECT_NEAR(sword.GetRotation(), -30, 0.1F);
    EXPECT_LT(Magnitude(shield.GetPosition() - Vector2f(-1, -0.5F)), 0.01F);
    EXPECT_NEAR(strap.GetSettings().distance, std::sqrt(2.0F), 1e-3F);
    EXPECT_NEAR(rope.GetSettings().distance, 5, 1e-3F);
    EXPECT_NEAR(rail.GetSettings().angle, 135, 0.01F);
}

/// Interpolated bodies are seen on their way between two steps, and begin there when they are on again.
TEST_F(Joint2DTest, WhatSwingsKeepsItsMeasuresWhileItIsInterpolated)
{
    GetTimeManager().SetCaptureDeltaTime(0.03F);
    Transform& car = *MakeGameObject("Car", {}).GetTransform();
    Rigidbody2D &roof = MakeBody({}), &charm = MakeBody({1, 0, 0});
    roof.SetBodyType(kKinematicRigidbody);
    for (Rigidbody2D* body : {&roof, &charm})
    {
        body->GetTransform().SetParent(&car);
        body->SetInterpolation(kInterpolate2D);
    }
    const auto& string = Join<SpringJoint2D>(charm, &roof);
    for (int i = 0; i < 30; ++i)
    {
        for (int frame = 0; frame < 5; ++frame)
            RunPhysicsFrame();
        if (i % 3 == 0)
            car.GetGameObject().SetActive(false);
        else
            car.SetLocalScale({-car.GetLocalScale().x, 1, 1});
        car.GetGameObject().SetActive(true);
    }
    EXPECT_NEAR(string.GetSettings().distance, 1, 1e-3F);
}

/// The way on which interpolated bodies are seen goes on while he looks back, by a scale of -1 or a turn.
TEST_F(Joint2DTest, RunnersDontShakeTheirArmsWhenTheyLookBack)
{
    GetTimeManager().SetCaptureDeltaTime(0.015F);
    Rigidbody2D &runner = MakeBody({}), &arm = MakeBody({0.5F, 0.3F, 0});
    arm.GetTransform().SetParent(&runner.GetTransform());
    arm.GetTransform().SetRotation(WithAngle2D(Quaternionf::kIdentity, 0.8F));
    for (Rigidbody2D* body : {&runner, &arm})
    {
        body->SetInterpolation(kInterpolate2D);
        body->SetGravityScale(0);
        body->SetVelocity({8, 0});
    }
    Join<FixedJoint2D>(arm, &runner);
    for (int i = 0; i < 40; ++i)
    {
        RunPhysicsFrame();
        const Vector3f shoulder = arm.GetTransform().GetPosition() - runner.GetTransform().GetPosition();
        EXPECT_LT(Magnitude(shoulder - Vector3f(i % 4 < 2 ? 0.5F : -0.5F, 0.3F, 0)), 0.01F);
        const bool looksBack = i % 4 == 1;
        if (i % 2 == 1 && i < 20)
            runner.GetTransform().SetLocalScale({looksBack ? -1.0F : 1.0F, 1, 1});
        else if (i % 2 == 1)
            runner.GetTransform().SetRotation(EulerToQuaternion({0, looksBack ? kPi : 0, 0}));
    }
}

TEST_F(Joint2DTest, SpringsKeepTheirLengthWhileTheirHeroTurnsRoundByARotation)
{
    Rigidbody2D &hero = MakeBody({}), &bag = MakeBody({0.6F, -0.8F, 0});
    hero.SetBodyType(kKinematicRigidbody);
    bag.GetTransform().SetParent(&hero.GetTransform());
    const auto& strap = Join<SpringJoint2D>(bag, &hero);
    for (int i = 0; i < 20; ++i)
    {
        Step(10); // the bag swings up and down
        hero.GetTransform().SetRotation(EulerToQuaternion({0, i % 2 == 0 ? kPi : 0, 0}));
    }
    EXPECT_NEAR(strap.GetSettings().distance, 1, 1e-3F);
}

/// The hand goes along with its hero, also on the way that one sees between two steps.
TEST_F(Joint2DTest, HandsHoldWhatTheyHoldWhileTheirHeroLooksBack)
{
    GetTimeManager().SetCaptureDeltaTime(0.015F);
    Rigidbody2D &hero = MakeBody({}), &hand = MakeBody({0.5F, 0, 0}), &sword = MakeBody({1, 0, 0});
    hand.SetBodyType(kKinematicRigidbody);
    hand.GetTransform().SetParent(&hero.GetTransform());
    sword.GetTransform().SetParent(&hand.GetTransform());
    for (Rigidbody2D* body : {&hero, &hand, &sword})
    {
        body->SetInterpolation(kInterpolate2D);
        body->SetGravityScale(0);
    }
    hero.SetVelocity({8, 0});
    const auto& joint = Join<FixedJoint2D>(sword, &hand);
    for (int i = 0; i < 40; ++i)
    {
        RunPhysicsFrame();
        if (i % 2 == 0)
            hero.GetTransform().SetLocalScale({i % 4 == 0 ? -1.0F : 1.0F, 1, 1});
        else
            hand.SetInterpolation(i % 4 == 1 ? kDontInterpolate2D : kInterpolate2D);
    }
    EXPECT_NEAR(joint.GetConnectedAnchor().x, 0.5F, 1e-3F);
    const Transform& seenHand = hand.GetTransform();
    DestroyObjectImmediate(&hand);
    EXPECT_NEAR(seenHand.GetLocalPosition().x, 0.5F, 1e-3F);
}

/// Turrets are aimed by an arctangent, which jumps from 180 degrees to -180.
TEST_F(Joint2DTest, WhatTurretsCarryDoesntWhirlAround)
{
    Rigidbody2D &turret = MakeBody({}), &flag = MakeBody({-2, 0, 0});
    turret.SetBodyType(kKinematicRigidbody);
    turret.SetRotation(160);
    flag.SetGravityScale(0);
    Join<HingeJoint2D>(flag, &turret).SetSettings({.useLimits = true, .limits = {-5, 5}});
    Join<FixedJoint2D>(flag, &turret).SetSettings({.frequency = 5});
    for (int i = -20; i < 20; ++i)
    {
        const float angle = std::remainder(180 + float(i), 360.0F);
        turret.SetRotation(angle);
        EXPECT_NEAR(turret.GetRotation(), angle, 1e-3F);
        Step();
        EXPECT_LT(std::abs(flag.GetAngularVelocity()), 200) << angle;
    }
}

TEST_F(Joint2DTest, FollowersDontTurnRoundAtFirst)
{
    Rigidbody2D &leader = MakeBody({}), &follower = MakeBody({});
    leader.SetBodyType(kKinematicRigidbody);
    leader.SetRotation(1000);
    auto& joint = Join<RelativeJoint2D>(follower, &leader);
    joint.SetSettings({.autoConfigureOffset = false, .angularOffset = -90});
    Step(100);
    EXPECT_NEAR(follower.GetRotation(), 10, 0.1F); // 1000 + 90 - 3 * 360
    follower.SetRotation(-170);
    joint.SetConnectedBody(&leader);
    Step(100);
    EXPECT_NEAR(follower.GetRotation(), 10 - 360, 0.1F);
}

TEST_F(Joint2DTest, HatsStayAboveBallsThatRoll)
{
    for (const float torque : {0.0F, 0.01F})
    {
        Rigidbody2D &ball = MakeBody({}), &hat = MakeBody({0, 1, 0});
        for (Rigidbody2D* body : {&ball, &hat})
        {
            Add<CircleCollider2D>(body->GetGameObject());
            body->SetGravityScale(0);
        }
        auto& joint = Join<RelativeJoint2D>(hat, &ball);
        RelativeSettings2D settings = joint.GetSettings();
        settings.maxTorque = torque;
        joint.SetSettings(settings);
        for (int i = 0; i < 100; ++i)
        {
            ball.SetAngularVelocity(-200);
            Step();
            const Vector2f way = hat.GetPosition() - ball.GetPosition();
            EXPECT_NEAR(Magnitude(way), 1, 0.05F) << torque;
            EXPECT_TRUE(torque > 0 || way.y > 0.99F) << "the ball has taken it round";
        }
    }
}

TEST_F(Joint2DTest, WhatSpinsTogetherSpinsOnWhileScriptsTurnIt)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 60.0F);
    Rigidbody2D &body = MakeBody({}), &load = MakeBody({1, 0, 0});
    for (Rigidbody2D* each : {&body, &load})
    {
        each->SetGravityScale(0);
        each->SetAngularDrag(0);
        each->SetInterpolation(kInterpolate2D);
        each->SetAngularVelocity(180);
    }
    load.SetVelocity({0, kPi});
    Join<FixedJoint2D>(load, &body);
    for (int i = 0; i < 120; ++i)
    {
        RunPhysicsFrame();
        for (const Rigidbody2D* each : {&body, &load})
        {
            Transform& transform = each->GetTransform();
            transform.SetRotation(EulerToQuaternion({0, 0, 0.0001F}) * transform.GetRotation());
        }
    }
    EXPECT_NEAR(std::remainder(load.GetRotation(), 360.0F), 0, 10);
}

TEST_F(Joint2DTest, LeversStayWhereTheirLimitsAllowThem)
{
    const struct
    {
        const char* name;
        void (*place)(Rigidbody2D&);
    } ways[] = {{"by the body", [](Rigidbody2D& lever) { lever.SetRotation(200); }},
                {"by the transform",
                 [](Rigidbody2D& lever) {
                     lever.GetTransform().SetRotation(EulerToQuaternion({0, 0, 200 * kDegreesToRadians}));
                 }},
                {"after three turns", [](Rigidbody2D& lever)
                 {
                     lever.SetAngularVelocity(3 * 360 + 200);
                     Step(50);
                     lever.SetAngularVelocity(0);
                 }}};
    for (const auto& way : ways)
    {
        Rigidbody2D& lever = MakeBody({});
        lever.SetGravityScale(0);
        lever.SetAngularDrag(0);
        auto& hinge = Join<HingeJoint2D>(lever);
        Step();
        way.place(lever);
        hinge.SetSettings({.useLimits = true, .limits = {-270, 0}});
        Step(50);
        EXPECT_NEAR(std::remainder(lever.GetRotation() - 200, 360.0F), 0, 1) << way.name;
    }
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
    EXPECT_TRUE(hinge.GetHinge());
    DestroyObjectImmediate(&other.GetGameObject());
    EXPECT_FALSE(hinge.GetHinge());
    hinge.SetEnabled(false);
    hinge.SetEnabled(true);
    EXPECT_FALSE(hinge.GetHinge()) << "what has come free stays free";
    hinge.SetConnectedBody({});
    EXPECT_TRUE(hinge.GetHinge()); // to the world
    Step();
    EXPECT_EQ(log.GetText(), "");

    hinge.SetConnectedBody(&body);
    EXPECT_FALSE(hinge.GetHinge());
    Join<TargetJoint2D>(body).SetConnectedBody(&body);
    EXPECT_NE(log.GetText().find("connects to itself"), std::string::npos);
    EXPECT_NE(log.GetText().find("'TargetJoint2D' type cannot be set"), std::string::npos);
}
