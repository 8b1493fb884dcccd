#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"

#include <algorithm>
#include <cmath>
#include <functional>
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

/// Wherever they are when a step begins.
TEST_F(Physics2DTest, BallsPartAlongTheLineThroughTheirCentres)
{
    constexpr float kSpeed = 10, kWayInStep = 0.2F, kRadius = 0.25F;
    constexpr int kPairs = 10;
    auto& ice = *MakeObject<PhysicsMaterial2D>();
    ice.SetFriction(0);
    const auto addBall = [&](const Vector3f& position, float speed, CollisionDetectionMode2D detection) -> Rigidbody2D&
    {
        GameObject& ball = MakeGameObject("Ball", position);
        auto& collider = Add<CircleCollider2D>(ball);
        collider.SetRadius(kRadius);
        collider.SetSharedMaterial(&ice);
        auto& body = Add<Rigidbody2D>(ball);
        body.SetGravityScale(0);
        body.SetCollisionDetectionMode(detection);
        body.SetVelocity({speed, 0});
        return body;
    };
    float y = 0;
    for (const CollisionDetectionMode2D detection : {kDetectDiscrete2D, kDetectContinuous2D})
        for (const float aside : {0.3F, 0.6F, 0.8F})
            for (int i = 0; i < kPairs; ++i)
            {
                const Rigidbody2D& hit = addBall({0, y + 2 * kRadius * aside, 0}, 0, detection);
                addBall({-1 - kWayInStep * float(i) / kPairs, y, 0}, kSpeed, detection);
                Step(10);
                const Vector2f velocity = hit.GetVelocity();
                EXPECT_NEAR(velocity.y / Magnitude(velocity), aside, 0.001F) << detection << ' ' << i;
                y += 10;
            }
}

TEST_F(Physics2DTest, InterpolatedBodiesAreSeenWhereTheySleep)
{
    auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {0, 0, 0}));
    body.SetInterpolation(kInterpolate2D);
    body.SetVelocity({10, 0});
    Step(5);
    Physics2DManager& manager = *GetPhysics2DManager();
    const auto getDistance = [&]
    {
        manager.InterpolatePoses(*manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()));
        return body.GetPosition().x - body.GetTransform().GetPosition().x;
    };
    EXPECT_NEAR(getDistance(), 0.2F, 0.001F) << "the step has just begun";
    body.Sleep();
    EXPECT_EQ(getDistance(), 0);
    EXPECT_TRUE(body.IsSleeping());
}

TEST_F(Physics2DTest, SlowBodiesAreSeenWhereTheyFallAsleep)
{
    auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {0, 0, 0}));
    body.SetGravityScale(0);
    body.SetVelocity({0.005F, 0});
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    EXPECT_EQ(body.GetTransform().GetPosition().x, body.GetPosition().x);
}

TEST_F(Physics2DTest, BodiesAreSeenWhereTheyAreOnceNobodyInterpolatesThem)
{
    Physics2DManager& manager = *GetPhysics2DManager();
    const auto getDistance = [&](const auto& change)
    {
        auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {0, 0, 0}));
        body.SetInterpolation(kInterpolate2D);
        body.SetVelocity({10, 0});
        Step(5);
        manager.InterpolatePoses(*manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()));
        body.GetTransform().SetRotation(EulerToQuaternion({0, 0, 1}));
        change(body);
        EXPECT_EQ(body.GetTransform().GetPosition().x, body.GetPosition().x) << "in slow motion, no step follows soon";
        Step();
        EXPECT_NEAR(body.GetRotation(), 1 * kRadiansToDegrees, 0.001F) << "a script has just turned it";
        return body.GetPosition().x - body.GetTransform().GetPosition().x;
    };
    EXPECT_EQ(getDistance([](Rigidbody2D& body) { body.SetBodyType(kStaticRigidbody); }), 0);
    EXPECT_EQ(getDistance(
                  [](Rigidbody2D& body)
                  {
                      body.Sleep();
                      body.SetInterpolation(kDontInterpolate2D);
                  }),
              0);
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

/// Scripts leave what somebody drops below him. His transform moves it between two steps.
TEST_F(Physics2DTest, WhatARunnerHasDroppedLiesStill)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    auto& sword = Add<Rigidbody2D>(MakeGameObject("Sword", {5, 9, 0}));
    sword.GetTransform().SetParent(&MakeRunner().GetTransform());
    sword.SetInterpolation(kInterpolate2D);
    sword.SetGravityScale(0);
    RunPhysicsFrame();
    sword.Sleep();
    for (int i = 0; i < 30; ++i)
    {
        RunPhysicsFrame();
        EXPECT_NEAR(sword.GetTransform().GetPosition().x, 5, 1e-3F) << i;
    }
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

TEST_F(Physics2DTest, ScriptsMoveSlowDoorsAlsoInShortFrames)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 240.0F);
    GameObject& door = MakeGameObject("Door", {});
    auto& body = Add<Rigidbody2D>(door);
    body.SetBodyType(kKinematicRigidbody);
    body.SetInterpolation(kInterpolate2D);
    for (int frame = 0; frame < 240; ++frame)
    {
        door.GetTransform()->SetPosition(door.GetTransform()->GetPosition() + Vector3f(0.01F / 240, 0, 0));
        RunPhysicsFrame();
    }
    EXPECT_NEAR(body.GetPosition().x, 0.01F, 0.0005F);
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

TEST_F(Physics2DTest, BodiesFlyOnInAnotherScene)
{
    GameObject& ball = MakeGameObject("Ball", {});
    PlayerSceneManager::MoveRootToScene(*ball.GetTransform(), *GetSceneManager().CreateScene(0));
    auto& body = Add<Rigidbody2D>(ball);
    body.SetVelocity({3, 4});
    body.SetAngularVelocity(90);
    PlayerSceneManager::MoveRootToScene(*ball.GetTransform(), *GetSceneManager().CreateScene(kLocalPhysics2D));
    EXPECT_EQ(body.GetVelocity(), Vector2f(3, 4));
    EXPECT_FLOAT_EQ(body.GetAngularVelocity(), 90);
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

TEST_F(Physics2DTest, TransformsFollowBodiesThatRestWhereScriptsPutThem)
{
    for (const bool isStatic : {false, true})
    {
        SCOPED_TRACE(isStatic);
        auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {0, 0, 0}));
        if (isStatic)
            body.SetBodyType(kStaticRigidbody);
        Step();
        body.SetPosition({0, 5});
        body.Sleep();
        Step();
        EXPECT_EQ(GetHeight(body), 5);
    }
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

/// They are shown where they will be by now: from there a script pushes and turns them.
TEST_F(Physics2DTest, BodiesShownAheadAreNoFasterWhileScriptsMoveThem)
{
    constexpr float kFrame = 0.013F, kPush = 0.01F, kTurn = 0.002F;
    constexpr int kFrames = 60;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {}));
    body.SetGravityScale(0);
    body.SetAngularDrag(0);
    body.SetInterpolation(kExtrapolate2D);
    body.SetVelocity({4, 0});
    body.SetAngularVelocity(180);
    Transform& transform = body.GetTransform();
    for (int i = 0; i < kFrames; ++i)
    {
        RunPhysicsFrame();
        transform.SetPositionAndRotation(transform.GetPosition() + Vector3f(kPush, kPush, 0),
                                         EulerToQuaternion({0, 0, kTurn}) * transform.GetRotation());
    }
    EXPECT_NEAR(transform.GetPosition().x, kFrames * (kPush + 4 * kFrame), 0.1F);
    EXPECT_NEAR(GetAngle2D(transform.GetRotation()), kFrames * (kTurn + kPi * kFrame), 0.1F);
}

/// The script sets its transform, and changes only one of the coordinates.
TEST_F(Physics2DTest, WhatIsShownAheadStopsWhereAScriptPutsIt)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {}));
    body.SetGravityScale(0);
    body.SetInterpolation(kExtrapolate2D);
    body.SetVelocity({30, 0});
    Step(2);
    GetTimeManager().Update(0);
    GetPhysics2DManager()->InterpolatePoses(*body.GetPhysicsScene());
    Transform& transform = body.GetTransform();
    transform.SetPosition({0, 0, 0});
    body.SetVelocity({0, 0});
    Step(2);
    EXPECT_NEAR(transform.GetPosition().x, 0, 0.01F);
}

/// Scripts turn whoever aims, push him aside, and let go of what flies.
TEST_F(Physics2DTest, BodiesGoOnEvenlyWhileScriptsMoveThemOtherwise)
{
    constexpr float kFrame = 0.007F;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    Transform& anchor = *MakeGameObject("Anchor", {3, 2, 1}).GetTransform();
    const std::function<void(Transform&, int)> changes[] = {
        [&](Transform& transform, int i) { transform.SetParent(i % 2 ? &anchor : nullptr); },
        [](Transform& transform, int i) {
            transform.SetLocalRotation(EulerToQuaternion({0, 0, 0.0005F * float(i)}));
        },
        [](Transform& transform, int i)
        {
            transform.SetPositionAndRotation(transform.GetPosition() + Vector3f(0, 0.1F, 0),
                                             EulerToQuaternion({0, 0, 0.0005F * float(i)}));
        },
        [](Transform& transform, int i)
        { transform.GetGameObject().GetComponent<Rigidbody2D>()->SetRotation(float(i)); },
        [](Transform& transform, int i)
        {
            auto& body = *transform.GetGameObject().GetComponent<Rigidbody2D>();
            body.SetPosition({body.GetPosition().x, 0.01F * float(i % 2)});
        },
        [](Transform& transform, int) // an animation changes its drag, say
        { transform.GetGameObject().GetComponent<Rigidbody2D>()->AwakeFromLoad(kAwakeAnimated); },
        [](Transform& transform, int) { transform.GetGameObject().GetComponent<Rigidbody2D>()->SetSimulated(true); },
    };
    for (const auto& change : changes)
    {
        auto& body = Add<Rigidbody2D>(MakeGameObject("Ball", {0, 0, 0}));
        body.SetGravityScale(0);
        body.SetInterpolation(kInterpolate2D);
        body.SetVelocity({1, 0});
        Transform& transform = body.GetTransform();
        float last = 0;
        for (int i = 0; i < 60; ++i)
        {
            RunPhysicsFrame();
            if (i > 10)
            {
                EXPECT_NEAR(transform.GetPosition().x - last, kFrame, 2e-4F) << "frame " << i;
            }
            last = transform.GetPosition().x;
            change(transform, i);
        }
        Step();
        EXPECT_NEAR(body.GetRotation(), GetAngle2D(transform.GetRotation()) * 180 / kPi, 0.01F);
        DestroyObjectImmediate(&body.GetGameObject());
    }
}

TEST_F(Physics2DTest, WheelsSpinEvenlyWhileScriptsPushThemAside)
{
    constexpr float kFrame = 1 / 30.0F, kSpeed = 180;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    auto& wheel = Add<Rigidbody2D>(MakeGameObject("Wheel", {}));
    wheel.SetGravityScale(0);
    wheel.SetAngularDrag(0);
    wheel.SetInterpolation(kInterpolate2D);
    wheel.SetAngularVelocity(kSpeed);
    Transform& transform = wheel.GetTransform();
    float last = 0;
    for (int i = 0; i < 20; ++i)
    {
        RunPhysicsFrame();
        const float angle = GetAngle2D(transform.GetRotation()) * kRadiansToDegrees;
        if (i > 2)
        {
            EXPECT_NEAR(std::remainder(angle - last, 360.0F), kSpeed * kFrame, 0.01F) << "frame " << i;
        }
        last = angle;
        transform.SetPosition(transform.GetPosition() + Vector3f(0.01F, 0.01F, 0));
    }
}

/// Clouds begin anew on the other side, and the wind drives them. Scripts do so in the step in which they move them on.
TEST_F(Physics2DTest, MovesGoOnFromWhereScriptsPutTheTransform)
{
    constexpr float kWay = 0.1F, kPush = 0.01F;
    auto& cloud = Add<Rigidbody2D>(MakeGameObject("Cloud", {}));
    cloud.SetBodyType(kKinematicRigidbody);
    cloud.SetInterpolation(kInterpolate2D);
    Transform& transform = cloud.GetTransform();
    for (const float distance : {0.0F, -40.0F, kPush})
        for (int i = 0; i < 5; ++i)
        {
            const float from = cloud.GetPosition().x;
            cloud.MovePosition({from + kWay, 0});
            transform.SetPosition({from + distance, 0, 0});
            Step();
            EXPECT_NEAR(cloud.GetPosition().x, from + distance + kWay, 1e-4F) << distance << ' ' << i;
        }
}

/// Who is farther down is drawn in front: scripts set the depth in each frame.
TEST_F(Physics2DTest, HeroesWalkAsFarWhileAScriptSetsTheirDepth)
{
    for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D})
    {
        auto& body = Add<Rigidbody2D>(MakeGameObject("Hero", {}));
        body.SetGravityScale(0);
        body.SetInterpolation(interpolation);
        Transform& transform = body.GetTransform();
        for (int i = 0; i < 20; ++i)
        {
            const Vector3f position = transform.GetPosition();
            transform.SetPosition({position.x, position.y, float(i)});
            body.MovePosition(body.GetPosition() + Vector2f(0, -0.1F));
            Step();
        }
        EXPECT_NEAR(transform.GetPosition().y, -2, 1e-4F) << int(interpolation);
        EXPECT_EQ(transform.GetPosition().z, 19);
    }
}

/// Whatever else a script does to the transform before the next step.
TEST_F(Physics2DTest, BodiesAreWhereScriptsHaveLastPutThem)
{
    struct Case
    {
        const char* name;
        void (*act)(Rigidbody2D& body, Transform& transform, Transform& ship);
        Vector2f end;
    };
    static constexpr auto place = [](Rigidbody2D& body)
    {
        body.SetPosition({5, 3});
        body.SetRotation(30);
    };
    const Case cases[] = {
        {"its depth changes",
         [](Rigidbody2D& body, Transform& transform, Transform&)
         {
             place(body);
             transform.SetLocalPosition(transform.GetLocalPosition() + Vector3f(0, 0, 7));
         },
         {5, 3}},
        {"it gets another parent",
         [](Rigidbody2D& body, Transform& transform, Transform&) { place(body), transform.SetParent(nullptr); },
         {5, 3}},
        {"its ship moves",
         [](Rigidbody2D& body, Transform&, Transform& ship) {
             place(body), ship.SetPosition({1, 0, 0});
         },
         {6, 3}},
        {"its transform was elsewhere",
         [](Rigidbody2D& body, Transform& transform, Transform&)
         {
             transform.SetPositionAndRotation({9, 9, 0}, EulerToQuaternion({0, 0, 1}));
             place(body);
         },
         {5, 3}},
        {"it is off for a moment",
         [](Rigidbody2D& body, Transform& transform, Transform&)
         {
             place(body);
             transform.GetGameObject().SetActive(false);
             transform.GetGameObject().SetActive(true);
         },
         {5, 3}},
        {"it is off for a moment, once turned",
         [](Rigidbody2D& body, Transform& transform, Transform&)
         {
             body.SetPosition({5, 3});
             transform.SetRotation(EulerToQuaternion({0, 0, 30 * kDegreesToRadians}));
             transform.GetGameObject().SetActive(false);
             transform.GetGameObject().SetActive(true);
         },
         {5, 3}},
        {"its transform is placed later",
         [](Rigidbody2D& body, Transform& transform, Transform&) {
             place(body), transform.SetPosition({9, 0, 0});
         },
         {9, 0}},
    };
    for (const Case& each : cases)
        for (const RigidbodyType2D type : {kDynamicRigidbody, kKinematicRigidbody, kStaticRigidbody})
            for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D})
            {
                SCOPED_TRACE(each.name);
                Transform& ship = *MakeGameObject("Ship", {}).GetTransform();
                auto& body = Add<Rigidbody2D>(MakeGameObject("Sailor", {}));
                body.GetTransform().SetParent(&ship);
                body.SetGravityScale(0);
                body.SetBodyType(type);
                body.SetInterpolation(interpolation);
                Step(2);
                each.act(body, body.GetTransform(), ship);
                Step(2);
                EXPECT_LT(Magnitude(body.GetPosition() - each.end), 1e-4F) << int(type) << ' ' << int(interpolation);
                EXPECT_NEAR(body.GetRotation(), 30, 1e-3F) << int(type) << ' ' << int(interpolation);
                DestroyObjectImmediate(&body.GetGameObject());
            }
}

TEST_F(Physics2DTest, SailorsWalkByMovePositionOnShipsThatScriptsMove)
{
    for (const RigidbodyType2D type : {kDynamicRigidbody, kKinematicRigidbody})
        for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D})
        {
            Transform& ship = *MakeGameObject("Ship", Vector3f::kZero).GetTransform();
            auto& sailor = Add<Rigidbody2D>(MakeGameObject("Sailor", Vector3f::kZero));
            sailor.GetTransform().SetParent(&ship);
            sailor.SetBodyType(type);
            sailor.SetGravityScale(0);
            sailor.SetInterpolation(interpolation);
            for (int i = 1; i <= 20; ++i)
            {
                sailor.MovePosition(sailor.GetPosition() + Vector2f(0, 0.1F));
                ship.SetPosition({0.2F * float(i), 0, 0});
                Step();
            }
            const Vector3f place = sailor.GetTransform().GetLocalPosition();
            EXPECT_NEAR(place.x, 0, 1e-3F) << int(type) << ' ' << int(interpolation);
            EXPECT_NEAR(place.y, 2, 1e-3F) << int(type) << ' ' << int(interpolation);
            DestroyObjectImmediate(&ship.GetGameObject());
        }
}

TEST_F(Physics2DTest, TrucksCarryWhatTheyPickUpWhereOneSawIt)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    const std::function<void(Rigidbody2D&)> changes[] = {
        [](Rigidbody2D& crate) { crate.SetBodyType(kKinematicRigidbody); },
        [](Rigidbody2D& crate) { crate.GetTransform().SetParent(FindGameObject("Truck").GetTransform()); },
    };
    Rigidbody2D* bodies[] = {&Add<Rigidbody2D>(MakeGameObject("Truck", {0, 0, 0})),
                             &Add<Rigidbody2D>(MakeGameObject("Crate", {0, 1, 0})),
                             &Add<Rigidbody2D>(MakeGameObject("Crate", {0, 2, 0}))};
    for (Rigidbody2D* body : bodies)
    {
        body->SetGravityScale(0);
        body->SetInterpolation(kInterpolate2D);
        body->SetVelocity({20, 0});
    }
    Step(3);
    GetTimeManager().Update(0);
    GetPhysics2DManager()->InterpolatePoses(*bodies[0]->GetPhysicsScene());
    for (int i = 0; i < 2; ++i)
    {
        changes[i](*bodies[1]);
        changes[1 - i](*bodies[2]);
    }
    Step(3);
    for (const Rigidbody2D* crate : {bodies[1], bodies[2]})
        EXPECT_NEAR(crate->GetTransform().GetLocalPosition().x, 0, 0.001F);
}

TEST_F(Physics2DTest, WhoIsPutOnAShipTurnsWithIt)
{
    for (const RigidbodyType2D type : {kDynamicRigidbody, kKinematicRigidbody})
        for (const int way : {0, 1, 2, 3})
        {
            const RigidbodyInterpolation2D interpolation = way % 2 == 0 ? kDontInterpolate2D : kInterpolate2D;
            Transform& ship = *MakeGameObject("Ship", {}).GetTransform();
            auto& sailor = Add<Rigidbody2D>(MakeGameObject("Sailor", {}));
            sailor.GetTransform().SetParent(&ship);
            sailor.SetBodyType(type);
            sailor.SetGravityScale(0);
            sailor.SetInterpolation(interpolation);
            Step(2);
            way < 2 ? sailor.SetPosition({5, 3}) : sailor.MovePosition({5, 3});
            ship.SetRotation(EulerToQuaternion({0, 0, kPi / 2}));
            Step(2);
            EXPECT_LT(Magnitude(sailor.GetPosition() - Vector2f(-3, 5)), 0.001F) << type << way;
        }
}

/// Those who are kinematic go with it, as they do in a step.
TEST_F(Physics2DTest, SailorsAreWhereTheyAreSeenWhenAPlacedShipLosesItsBody)
{
    for (const RigidbodyType2D type : {kDynamicRigidbody, kKinematicRigidbody})
    {
        auto &ship = Add<Rigidbody2D>(MakeGameObject("Ship", {})),
             &sailor = Add<Rigidbody2D>(MakeGameObject("Sailor", {}));
        sailor.GetTransform().SetParent(&ship.GetTransform());
        sailor.SetBodyType(type);
        sailor.SetGravityScale(0);
        Step();
        sailor.Sleep();
        Step(2);
        ship.SetPosition({5, 0});
        DestroyObjectImmediate(&ship);
        Step(2);
        EXPECT_EQ(sailor.GetPosition().x, type == kKinematicRigidbody ? 5 : 0);
        EXPECT_EQ(sailor.GetTransform().GetPosition().x, sailor.GetPosition().x);
    }
}

TEST_F(Physics2DTest, WhatIsThrownFliesOffBesideTheHand)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    const auto letGo = [](Rigidbody2D& ball) { ball.GetTransform().SetParent(nullptr); };
    const auto setFree = [](Rigidbody2D& ball)
    {
        ball.SetBodyType(kDynamicRigidbody);
        ball.SetSimulated(true);
    };
    struct Case
    {
        const char* name;
        std::function<void(Rigidbody2D&)> hold, release;
    };
    const auto beKinematic = [](Rigidbody2D& ball) { ball.SetBodyType(kKinematicRigidbody); };
    const auto switchOff = [](Rigidbody2D& ball) { ball.SetSimulated(false); };
    const Case cases[] = {
        {"kinematic, let go first", beKinematic, [&](Rigidbody2D& ball) { letGo(ball), setFree(ball); }},
        {"kinematic, free first", beKinematic, [&](Rigidbody2D& ball) { setFree(ball), letGo(ball); }},
        {"not simulated, let go first", switchOff, [&](Rigidbody2D& ball) { letGo(ball), setFree(ball); }},
        {"not simulated, free first", switchOff, [&](Rigidbody2D& ball) { setFree(ball), letGo(ball); }},
        {"still a child", beKinematic, setFree},
    };
    for (const Case& each : cases)
        for (const RigidbodyInterpolation2D interpolation : {kDontInterpolate2D, kInterpolate2D})
        {
            SCOPED_TRACE(each.name);
            const Rigidbody2D& hero = MakeRunner();
            auto& ball = Add<Rigidbody2D>(MakeGameObject("Ball", {1, 0, 0}));
            ball.SetGravityScale(0);
            ball.SetInterpolation(interpolation);
            each.hold(ball);
            Transform& hand = ball.GetTransform();
            hand.SetParent(hero.GetGameObject().GetTransform());
            for (int i = 0; i < 20; ++i)
            {
                RunPhysicsFrame();
                if (i < 10)
                    hand.SetLocalPosition({1, 0.1F * float(i), 0});
                if (i == 9)
                {
                    each.release(ball);
                    ball.SetVelocity(hero.GetVelocity());
                }
            }
            EXPECT_NEAR(ball.GetPosition().x - hero.GetPosition().x, 1, 0.001F);
            EXPECT_NEAR(ball.GetPosition().y, 0.9F, 0.001F);
        }
}

TEST_F(Physics2DTest, BodiesInABagAreWhereItIsCarried)
{
    for (const RigidbodyType2D type : {kDynamicRigidbody, kKinematicRigidbody, kStaticRigidbody})
    {
        auto& hero = Add<Rigidbody2D>(MakeGameObject("Hero", {}));
        hero.SetGravityScale(0);
        hero.SetVelocity({1, 0});
        auto& stone = Add<Rigidbody2D>(MakeGameObject("Stone", {0, 1, 0}));
        stone.SetBodyType(type);
        stone.SetSimulated(false);
        stone.GetTransform().SetParent(hero.GetGameObject().GetTransform());
        Step(50);
        EXPECT_NEAR(stone.GetPosition().x, 1, 1e-4F) << "of type " << int(type);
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

TEST_F(Physics2DTest, WheelsCountTheirTurnsWhileScriptsMoveTheirWagon)
{
    Physics2DManager& manager = *GetPhysics2DManager();
    Transform& wagon = *MakeGameObject("Wagon", Vector3f::kZero).GetTransform();
    auto& wheel = Add<Rigidbody2D>(MakeGameObject("Wheel", {1, 0, 0}));
    wheel.GetTransform().SetParent(&wagon);
    wheel.SetGravityScale(0);
    wheel.SetInterpolation(kInterpolate2D);
    wheel.SetAngularDrag(0);
    wheel.SetAngularVelocity(360);
    for (int i = 1; i <= 100; ++i)
    {
        Step();
        manager.InterpolatePoses(*manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()));
        wagon.SetPosition({0.01F * float(i), 0, 0});
    }
    EXPECT_NEAR(wheel.GetRotation(), 720, 0.1F);
}
