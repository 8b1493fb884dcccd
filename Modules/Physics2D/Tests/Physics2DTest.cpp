#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Tests/Support/Physics2DSystem.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>

struct Physics2DTest : testing::Test, Physics2DSystem
{
    static float GetHeight(const Component& component) { return component.GetTransform().GetPosition().y; }
    /// Makes a body that runs at 20 metres a second. It is seen up to a step behind the place where the solver has it.
    static Rigidbody2D& MakeRunner()
    {
        auto& runner = Add<Rigidbody2D>(MakeGameObject("Runner", {0, 0, 0}));
        runner.SetGravityScale(0);
        runner.SetInterpolation(kInterpolate2D);
        runner.SetVelocity({20, 0});
        return runner;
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
    EXPECT_EQ(alone.GetTransform().GetPosition().z, 7);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    EXPECT_NEAR(GetHeight(body), 0.51F, 0.006F);
}

/// Scenes have many who were placed that way.
TEST_F(Physics2DTest, WhoFacesExactlyAwayRollsEvenly)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D})
    {
        auto& ball = Add<Rigidbody2D>(MakeGameObject("Ball", {}));
        ball.GetTransform().SetRotation(Quaternionf(0, 1, 0, 0));
        ball.SetInterpolation(interpolation);
        ball.SetAngularVelocity(90);
        const auto getUp = [&] { return ball.GetTransform().TransformDirection(Vector3f::kYAxis); };
        for (int i = 0; i < 250; ++i)
        {
            const Vector3f before = getUp();
            RunPhysicsFrame();
            EXPECT_GT(Dot(getUp(), before), 0.99F) << i;
        }
    }
}

/// Scripts turn the body, which knows of no other axis than z.
TEST_F(Physics2DTest, WhoFacesLeftGoesOnFacingLeftWhileItIsTurned)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    Rigidbody2D& runner = MakeRunner();
    runner.GetTransform().SetRotation(EulerToQuaternion({0, kPi, 0}));
    for (int i = 0; i < 40; ++i)
    {
        runner.SetRotationFromQuaternion(EulerToQuaternion({0, 0, 0.005F * float(i)}));
        RunPhysicsFrame();
        EXPECT_LT(runner.GetTransform().TransformDirection(Vector3f::kXAxis).x, -0.9F) << i;
    }
}

/// Scripts sail the ship by its transform.
TEST_F(Physics2DTest, WhatTurnsOnAShipTurnsAsFarAsAshore)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D, kExtrapolate2D})
    {
        Transform& ship = *MakeGameObject("Ship", {}).GetTransform();
        auto& turret = Add<Rigidbody2D>(MakeGameObject("Turret", {}));
        auto& wheel = Add<Rigidbody2D>(MakeGameObject("Wheel", {}));
        for (Rigidbody2D* body : {&turret, &wheel})
        {
            body->SetInterpolation(interpolation);
            body->SetAngularDrag(0);
            body->GetTransform().SetParent(&ship);
        }
        RunPhysicsFrame();
        wheel.SetAngularVelocity(500);
        for (int i = 1; i <= 50; ++i)
        {
            ship.SetPosition({float(i), 0, 0});
            turret.MoveRotation(float(i));
            RunPhysicsFrame();
        }
        EXPECT_NEAR(turret.GetRotation(), 50, 0.1F) << interpolation;
        EXPECT_NEAR(wheel.GetRotation(), 500, 0.1F) << interpolation;
    }
}

/// The animation moves only the crane. Its platform is a body, which carries a crate, and a lamp on a chain.
TEST_F(Physics2DTest, WhatHangsOnAnAnimatedCraneCarriesOthers)
{
    const uint64_t animation = TransformChangeDispatch::Get().GetSystemMaskForInterests(kInterestAnimation);
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D, kExtrapolate2D})
    {
        GameObject& crane = MakeGameObject("Crane", {});
        const auto hang = [&](float y) -> Rigidbody2D&
        {
            auto& body = Add<Rigidbody2D>(MakeGameObject("Part", {0, y, 0}));
            body.GetTransform().SetParent(crane.GetTransform());
            body.SetInterpolation(interpolation);
            return body;
        };
        Rigidbody2D& platform = hang(0);
        platform.SetBodyType(kKinematicRigidbody);
        Add<BoxCollider2D>(platform.GetGameObject()).SetSize({4, 1});
        Rigidbody2D* lamp = &platform;
        for (const float y : {-1.0F, -2.0F, -3.0F})
        {
            Rigidbody2D& link = hang(y);
            Add<HingeJoint2D>(link.GetGameObject()).SetConnectedBody(lamp);
            lamp = &link;
        }
        GameObject& crate = MakeGameObject("Crate", {0, 1.01F, 0});
        Add<BoxCollider2D>(crate);
        Add<Rigidbody2D>(crate);
        for (int i = 0; i < 1000; ++i)
        {
            const TransformAccess access = crane.GetTransform()->GetTransformAccess();
            access.SetPosition({2 * std::sin(0.02F * float(i)), 0, 0}, {.addedSystems = animation});
            TransformChangeDispatch::Get().QueueHierarchy(*access.hierarchy);
            RunPhysicsFrame();
        }
        const Vector2f place = platform.GetPosition();
        EXPECT_NEAR(crate.GetTransform()->GetPosition().x, place.x, 1) << interpolation; // it slides a little
        EXPECT_NEAR(Magnitude(lamp->GetPosition() - place), 3, 0.1F) << interpolation;
        DestroyObjectImmediate(&crane);
        DestroyObjectImmediate(&crate);
    }
}

/// Scripts turn a hero, sort him by depth, and sail his ship.
TEST_F(Physics2DTest, WhoAimsIsSeenToRunEvenly)
{
    constexpr float kFrame = 0.007F;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    for (const RigidbodyInterpolation2D interpolation : {kInterpolate2D, kExtrapolate2D})
        for (const bool isAtSea : {true, false})
            for (const bool isTurnedByTransform : {true, false})
            {
                Transform& ship = *MakeGameObject("Ship", {}).GetTransform();
                Rigidbody2D& runner = MakeRunner();
                runner.SetInterpolation(interpolation);
                Transform& transform = runner.GetTransform();
                transform.SetParent(&ship);
                float last = 0;
                for (int i = 0; i < 60; ++i)
                {
                    RunPhysicsFrame();
                    const float x = transform.GetPosition().x;
                    if (i > 10)
                    {
                        EXPECT_NEAR(x - last, 20 * kFrame, 0.001F) << "frame " << i;
                    }
                    last = x;
                    if (isAtSea)
                        ship.SetPosition({0, float(i), 0});
                    else
                        transform.SetPosition({x, 0, 0.01F * float(i)});
                    if (isTurnedByTransform)
                        transform.SetRotation(EulerToQuaternion({0, 0, 0.01F * float(i)}));
                    else
                        runner.SetRotation(float(i));
                }
            }
}

/// One script sails the ship, another has the hero aim.
TEST_F(Physics2DTest, WhoFacesLeftAtSeaGoesOnAimingThere)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    Transform& ship = *MakeGameObject("Ship", {}).GetTransform();
    Rigidbody2D& hero = MakeRunner();
    hero.GetTransform().SetParent(&ship);
    for (int i = 0; i < 30; ++i)
    {
        ship.SetPosition({0, float(i), 0});
        if (i % 10 == 0)
            hero.GetTransform().SetRotation(EulerToQuaternion({0, kPi, 0.1F * float(i)}));
        RunPhysicsFrame();
    }
    EXPECT_NEAR(hero.GetTransform().TransformDirection(Vector3f::kXAxis).y, std::sin(2.0F), 0.001F);
}

TEST_F(Physics2DTest, SpinningBodiesThatTurnKinematicAndBackAreNoFaster)
{
    auto& hammer = Add<Rigidbody2D>(MakeGameObject("Hammer", Vector3f::kZero));
    Add<BoxCollider2D>(hammer.GetGameObject()).SetOffset({2, 0});
    hammer.SetAngularVelocity(360);
    for (int i = 0; i < 10; ++i)
        hammer.SetBodyType(i % 2 == 0 ? kKinematicRigidbody : kDynamicRigidbody);
    EXPECT_LT(Magnitude(hammer.GetVelocity()), 0.001F);
}

TEST_F(Physics2DTest, BodiesAreSeenToMoveEvenlyByTheClockOfAScript)
{
    constexpr int kFramesPerStep = 3; // which don't begin with the fixed ones
    GetPhysics2DSettings()->SetSimulationMode(kSimulate2DByScript);
    GetTimeManager().SetCaptureDeltaTime(0.02F / kFramesPerStep);
    Rigidbody2D& body = Add<Rigidbody2D>(MakeGameObject("Ball", {}));
    body.SetGravityScale(0);
    body.SetVelocity({1, 0});
    body.SetInterpolation(kInterpolate2D);
    Physics2DManager& physics = *GetPhysics2DManager();
    float last = 0, worst = 0;
    for (int frame = 0; frame < 30; ++frame)
    {
        GetTimeManager().Update(0);
        while (GetTimeManager().StepFixedTime())
            ;
        physics.InterpolatePoses(*body.GetPhysicsScene());
        const float place = body.GetTransform().GetPosition().x;
        if (frame > 2 * kFramesPerStep)
            worst = std::max(worst, std::abs(place - last - 0.02F / kFramesPerStep));
        last = place;
        if (frame % kFramesPerStep == 0)
            physics.SimulateScript(physics.GetDefaultPhysicsScene(), 0.02F);
    }
    EXPECT_LT(worst, 1e-4F);
}

TEST_F(Physics2DTest, OneWithBadNumbersTakesNoOtherAlong)
{
    for (const float x : {3.0F, 3.9F})
    {
        GameObject& box = MakeGameObject("Box", {x, 5, 0});
        Add<BoxCollider2D>(box);
        Add<Rigidbody2D>(box).SetGravityScale(0);
    }
    auto& bad = *FindGameObject("Box").GetComponent<Rigidbody2D>();
    bad.SetMass(std::numeric_limits<float>::quiet_NaN());
    EXPECT_EQ(bad.GetMass(), 1);
    bad.AddForce({3e38F, 3e38F}, kImpulse2D);
    bad.AddForce({3e38F, 3e38F}, kImpulse2D);
    Step(5);
    bad.GetTransform().SetLocalScale({1e20F, 1, 1});
    Step(5);
    for (Rigidbody2D* body : FindAllObjects<Rigidbody2D>())
        EXPECT_NEAR(GetHeight(*body), 5, 0.5F);
}

TEST_F(Physics2DTest, SleepersFeelTheirWeightChange)
{
    auto& body = Add<Rigidbody2D>(MakeGameObject("Bucket", {0, 0, 0}));
    void (*const changes[])(Rigidbody2D&) = {[](Rigidbody2D& bucket) { bucket.SetMass(7); },
                                             [](Rigidbody2D& bucket) {
                                                 bucket.SetCenterOfMass({1, 0});
                                             }};
    for (const auto change : changes)
        for (const bool isNew : {true, false})
        {
            body.Sleep();
            change(body);
            EXPECT_EQ(body.IsSleeping(), !isNew);
        }
}

/// Crates that sleep in a level fall where a script drops a copy.
TEST_F(Physics2DTest, CopiesStartAwake)
{
    GameObject& crate = MakeGameObject("Crate", {0, 5, 0});
    Add<BoxCollider2D>(crate);
    Add<Rigidbody2D>(crate).SetSleepMode(kStartAsleep2D);
    GameObject& copy = *CloneObject(crate);
    copy.GetTransform()->SetPosition({10, 5, 0});
    Step(10);
    EXPECT_LT(copy.GetTransform()->GetPosition().y, 4.9F);
}

/// Otherwise, tumblers would fall over once they are copied.
TEST_F(Physics2DTest, CopiesHaveTheirWeightWhereTheOriginalHasIt)
{
    auto& tumbler = Add<Rigidbody2D>(MakeGameObject("Tumbler", {0, 0, 0}));
    tumbler.SetCenterOfMass({0, -1});
    tumbler.SetInertia(7);
    const auto* copy = CloneObject(tumbler.GetGameObject())->GetComponent<Rigidbody2D>();
    EXPECT_EQ(copy->GetCenterOfMass(), Vector2f(0, -1));
    EXPECT_EQ(copy->GetInertia(), 7);
}

TEST_F(Physics2DTest, WhatSleepsWakesUpOnceNothingHoldsIt)
{
    struct Case
    {
        const char* name;
        void (*change)(GameObject& ledge, Rigidbody2D& crate);
    };
    const Case cases[] = {
        {"the ledge pushes others",
         [](GameObject& ledge, Rigidbody2D& crate)
         {
             crate.GetGameObject().GetComponent<BoxCollider2D>()->SetForceReceiveLayers(1);
             Step(100);
             EXPECT_TRUE(crate.IsSleeping());
             ledge.SetLayer(1);
         }},
        {"the ledge is taken away",
         [](GameObject& ledge, Rigidbody2D&) {
             ledge.GetTransform()->SetPosition({50, 0, 0});
         }},
        {"the crate was held itself",
         [](GameObject& ledge, Rigidbody2D& crate)
         {
             crate.SetConstraints(kFreezePositionX2D | kFreezePositionY2D);
             ledge.SetActive(false);
             Step(100);
             EXPECT_TRUE(crate.IsSleeping());
             crate.SetConstraints(0);
         }},
        {"the crate was no part of it all",
         [](GameObject& ledge, Rigidbody2D& crate)
         {
             crate.Sleep();
             crate.SetSimulated(false);
             ledge.SetActive(false);
             crate.SetSimulated(true);
         }},
    };
    for (const Case& each : cases)
    {
        GameObject& ledge = MakeGameObject("Ledge", {0, -0.5F, 0});
        auto& box = Add<BoxCollider2D>(ledge);
        box.SetUsedByEffector(true);
        Add<Rigidbody2D>(ledge).SetBodyType(kStaticRigidbody);
        Add<PlatformEffector2D>(ledge);
        GameObject& crate = MakeGameObject("Crate", {0, 0.52F, 0});
        Add<BoxCollider2D>(crate);
        auto& body = Add<Rigidbody2D>(crate);
        Step(100);
        ASSERT_TRUE(body.IsSleeping());
        each.change(ledge, body);
        Step(20);
        EXPECT_LT(GetHeight(body), 0) << each.name;
        DestroyObjectImmediate(&ledge);
        DestroyObjectImmediate(&crate);
    }
}

TEST_F(Physics2DTest, BodiesStayWhenTheirTransformIsNowhere)
{
    auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {3, 4, 0}));
    body.SetGravityScale(0);
    Step();
    body.GetTransform().SetPosition({std::numeric_limits<float>::quiet_NaN(), 0, 0});
    Step();
    EXPECT_EQ(body.GetPosition(), Vector2f(3, 4));
    EXPECT_EQ(GetHeight(body), 4);
}

TEST_F(Physics2DTest, BodiesKeepTheirPlacesInWhatShrinksToNothing)
{
    GameObject& bubble = MakeGameObject("Bubble", {3, 0, 0});
    GameObject& fish = MakeGameObject("Fish", {3.5F, 0.25F, 2});
    fish.GetTransform()->SetParent(bubble.GetTransform());
    Add<Rigidbody2D>(fish).SetGravityScale(0);
    for (const Vector3f scale : {Vector3f::kZero, Vector3f(1, 1, 0), Vector3f::kOne})
    {
        bubble.GetTransform()->SetLocalScale(scale);
        Step(2);
        EXPECT_EQ(fish.GetTransform()->GetLocalPosition(), Vector3f(0.5F, 0.25F, 2));
    }
}

/// Whoever planted it has gone on.
TEST_F(Physics2DTest, HiddenBombsComeBackWhereTheyLay)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    auto& bomb = Add<Rigidbody2D>(MakeGameObject("Bomb", {1, 0, 0}));
    bomb.SetBodyType(kKinematicRigidbody);
    Transform& place = bomb.GetTransform();
    place.SetParent(MakeRunner().GetGameObject().GetTransform());
    for (int i = 0; i < 10; ++i)
        RunPhysicsFrame();
    place.SetParent(nullptr);
    bomb.GetGameObject().SetActive(false);
    for (int i = 0; i < 50; ++i)
        RunPhysicsFrame();
    bomb.SetBodyType(kDynamicRigidbody);
    bomb.GetGameObject().SetActive(true);
    EXPECT_EQ(bomb.GetPosition().x, place.GetPosition().x);

    // The next one is put into a cannon.
    bomb.SetBodyType(kKinematicRigidbody);
    place.SetParent(MakeRunner().GetGameObject().GetTransform());
    for (int i = 0; i < 10; ++i)
        RunPhysicsFrame();
    place.SetParent(nullptr);
    place.SetPosition({50, 0, 0});
    bomb.SetBodyType(kDynamicRigidbody);
    Step();
    EXPECT_EQ(bomb.GetPosition().x, 50);
}
