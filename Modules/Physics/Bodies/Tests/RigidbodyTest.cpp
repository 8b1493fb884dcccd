#include "Modules/Physics/Bodies/Rigidbody.h"

#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"

#include <functional>
#include <gtest/gtest.h>
#include <limits>

struct RigidbodyTest : testing::Test, PhysicsSystem
{
    /// Floats until it is pushed.
    static Rigidbody& MakeBody(const Vector3f& position = Vector3f::kZero, float mass = 1)
    {
        auto& body = Add<Rigidbody>(MakeGameObject("Body", position));
        body.SetUseGravity(false);
        body.SetAngularDrag(0);
        body.SetMass(mass);
        return body;
    }
    static void ExpectNear(const Vector3f& a, const Vector3f& b)
    {
        EXPECT_LT(Magnitude(a - b), 1e-3F) << a.x << ' ' << a.y << ' ' << a.z;
    }
};

TEST_F(RigidbodyTest, ForcesCountByTheirModes)
{
    const struct
    {
        ForceMode mode;
        float accumulated;
        float velocity;
    } cases[] = {{kForce, 10, 0.1F},
                 {kImpulse, 500, 5},
                 {kVelocityChange, 1000, 10},
                 {kAcceleration, 20, 0.2F},
                 {ForceMode(9), 10, 0.1F}};
    for (const auto& [mode, accumulated, velocity] : cases)
    {
        Rigidbody& body = MakeBody({}, 2);
        Add<SphereCollider>(body.GetGameObject()); // its inertia: 2/5 m r² = 0.2
        body.AddForce({10, 0, 0}, mode);
        body.AddTorque({0, 0.1F, 0}, mode);
        ExpectNear(body.GetAccumulatedForce(0.02F), {accumulated, 0, 0});
        const bool isByMass = mode == kVelocityChange || mode == kAcceleration;
        const float torque = accumulated / 100 * (isByMass ? 0.1F : 1);
        ExpectNear(body.GetAccumulatedTorque(0.02F), {0, torque, 0});
        Step();
        ExpectNear(body.GetVelocity(), {velocity, 0, 0});
        ExpectNear(body.GetAngularVelocity(), {0, torque / 0.2F * 0.02F, 0});
        ExpectNear(body.GetAccumulatedForce(0.02F), Vector3f::kZero);
        ExpectNear(body.GetAccumulatedTorque(0.02F), Vector3f::kZero);
        body.GetGameObject().Deactivate(); // out of the way
    }
}

TEST_F(RigidbodyTest, ForcesTurnWhereTheyPushAside)
{
    Rigidbody& body = MakeBody();
    Add<SphereCollider>(body.GetGameObject());
    body.AddForceAtPosition({1, 0, 0}, {0, 0.5F, 0}, kImpulse);
    Step();
    ExpectNear(body.GetVelocity(), {1, 0, 0});
    ExpectNear(body.GetAngularVelocity(), {0, 0, -5});
    ExpectNear(body.GetPointVelocity(body.GetPosition() - Vector3f(0, 0.5F, 0)), {-1.5F, 0, 0});

    Rigidbody& leaf = MakeBody({2, 0, 0});
    Add<SphereCollider>(leaf.GetGameObject());
    leaf.AddExplosionForce(8, Vector3f::kZero, 3, 0, kImpulse); // from 1.5 to its surface: half of the force
    Step();
    ExpectNear(leaf.GetVelocity(), {4, 0, 0});
}

/// A ship that turns loses a wing, gets one, or is loaded otherwise: its hull goes on as it did.
TEST_F(RigidbodyTest, PointsKeepTheirVelocityWhenTheMassLiesElsewhere)
{
    const struct
    {
        const char* what;
        std::function<void(Rigidbody& ship, GameObject& wing)> change;
    } cases[] = {{"a wing breaks off", [](Rigidbody&, GameObject& wing) { DestroyObjectImmediate(&wing); }},
                 {"a wing grows",
                  [](Rigidbody&, GameObject& wing) {
                      wing.GetComponent<BoxCollider>()->SetSize({5, 1, 1});
                  }},
                 {"the load shifts",
                  [](Rigidbody& ship, GameObject&) {
                      ship.SetCenterOfMass({-1, 0, 0});
                  }},
                 {"the ship was off for a moment", [](Rigidbody& ship, GameObject&)
                  {
                      ship.GetGameObject().Deactivate();
                      ship.GetGameObject().Activate();
                  }}};
    for (const auto& [what, change] : cases)
    {
        SCOPED_TRACE(what);
        Rigidbody& ship = MakeBody();
        Add<BoxCollider>(ship.GetGameObject());
        GameObject& wing = MakeGameObject("Wing", {4, 0, 0});
        wing.GetTransform()->SetParent(&ship.GetTransform());
        Add<BoxCollider>(wing);
        ship.SetVelocity({1, 0, 0});
        ship.SetAngularVelocity({0, 2, 0});
        ExpectNear(ship.GetPointVelocity(Vector3f::kZero), {1, 0, 4});
        change(ship, wing);
        ExpectNear(ship.GetPointVelocity(Vector3f::kZero), {1, 0, 4});
        ship.GetGameObject().Deactivate();
    }
}

/// One undefined number would spread to all that the body touches.
TEST_F(RigidbodyTest, RefusesWhatIsNoNumber)
{
    CapturedLog log;
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    const Vector3f nowhere(0, kNaN, 0);
    Rigidbody& body = MakeBody();
    const std::function<void()> calls[] = {[&] { body.SetVelocity(nowhere); },
                                           [&] { body.SetAngularVelocity(nowhere); },
                                           [&] { body.SetPosition(nowhere); },
                                           [&] { body.MovePosition(nowhere); },
                                           [&] {
                                               body.SetRotation({kNaN, 0, 0, 1});
                                           },
                                           [&] { body.AddForce(nowhere, kForce); },
                                           [&] { body.AddTorque(nowhere, kImpulse); },
                                           [&] {
                                               body.AddForceAtPosition({1, 0, 0}, nowhere, kForce);
                                           },
                                           [&] {
                                               body.AddExplosionForce(kNaN, {1, 0, 0}, 9, 0, kForce);
                                           },
                                           [&] { body.SetMass(kNaN); },
                                           [&] { body.SetCenterOfMass(nowhere); },
                                           [&] { body.SetInertiaTensor(nowhere); },
                                           [&] { SimulatePhysics(GetDefaultPhysicsScene(), kNaN); }};
    for (size_t i = 0; i < std::size(calls); ++i)
    {
        calls[i]();
        EXPECT_NE(log.TakeText(), "") << i;
    }
    Step();
    ExpectNear(body.GetPosition(), Vector3f::kZero);
    ExpectNear(body.GetVelocity(), Vector3f::kZero);
    EXPECT_EQ(body.GetMass(), 1);
}

TEST_F(RigidbodyTest, ConstraintsHold)
{
    Rigidbody& body = MakeBody({0, 1, 0});
    Add<BoxCollider>(body.GetGameObject());
    body.SetConstraints(kFreezePositionY | kFreezeRotationX | kFreezeRotationZ);
    body.SetUseGravity(true);
    body.AddForceAtPosition({3, 0, 0}, {0, 2, 1}, kImpulse);
    Step(20);
    EXPECT_EQ(body.GetTransform().GetPosition().y, 1);
    EXPECT_GT(body.GetTransform().GetPosition().x, 0.5F);
    const Vector3f spin = body.GetAngularVelocity();
    EXPECT_NEAR(spin.x, 0, 1e-4F);
    EXPECT_GT(spin.y, 1);
    EXPECT_NEAR(spin.z, 0, 1e-4F);

    body.SetConstraints(0);
    Step(20);
    EXPECT_LT(body.GetTransform().GetPosition().y, 0.5F);
    EXPECT_GT(body.GetInertiaTensor().x, 0);

    body.SetInertiaTensor({2, 3, 4});
    body.SetFreezeRotation(true);
    body.SetFreezeRotation(false);
    ExpectNear(body.GetInertiaTensor(), {2, 3, 4});
}

TEST_F(RigidbodyTest, SettingsDoNotMoveWhatIsFrozen)
{
    Rigidbody& body = MakeBody();
    body.SetCenterOfMass({1, 0, 0});
    body.SetConstraints(kFreezePosition);
    body.GetTransform().SetRotation(Quaternionf(0, 1, 0, 0)); // the actor hasn't heard of it yet
    body.SetMass(2);
    ExpectNear(body.GetPosition(), Vector3f::kZero);
}

TEST_F(RigidbodyTest, KinematicBodiesPushOthers)
{
    Rigidbody& lift = MakeBody();
    Add<BoxCollider>(lift.GetGameObject());
    lift.SetIsKinematic(true);
    Rigidbody& crate = MakeBody({0, 1, 0});
    Add<BoxCollider>(crate.GetGameObject());
    crate.SetUseGravity(true);
    for (int i = 1; i <= 50; ++i)
    {
        lift.MovePosition({0, float(i) * 0.02F, 0});
        Step();
    }
    ExpectNear(lift.GetTransform().GetPosition(), {0, 1, 0});
    EXPECT_NEAR(crate.GetTransform().GetPosition().y, 2, 0.02F);

    lift.SetPosition({5, 0, 0}); // at once
    ExpectNear(lift.GetPosition(), {5, 0, 0});
    Step();
    ExpectNear(lift.GetTransform().GetPosition(), {5, 0, 0});
    Step(20);
    EXPECT_LT(crate.GetTransform().GetPosition().y, 1.9F);
}

TEST_F(RigidbodyTest, TransformsTakeBodiesAlong)
{
    Rigidbody& body = MakeBody();
    body.SetVelocity({0, 0, 1});
    Step();
    body.GetTransform().SetPosition({5, 0, 0});
    ExpectNear(body.GetPosition(), {0, 0, 0.02F}); // until the next step
    SyncTransforms();
    ExpectNear(body.GetPosition(), {5, 0, 0});
    Step();
    ExpectNear(body.GetTransform().GetPosition(), {5, 0, 0.02F});

    GetPhysicsManager().SetAutoSyncTransforms(true, false);
    body.GetTransform().SetPosition({6, 0, 0});
    ExpectNear(body.GetPosition(), {6, 0, 0});
}

/// A body under another one moves by itself, and what the physics writes moves no other body.
TEST_F(RigidbodyTest, BodiesBelowBodiesGoTheirOwnWays)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    GetTimeManager().Update(0);
    Rigidbody& train = MakeBody();
    Rigidbody& fly = MakeBody({0, 2, 0});
    fly.GetTransform().SetParent(&train.GetTransform());
    train.SetInterpolation(kInterpolate);
    fly.SetInterpolation(kInterpolate);
    train.SetVelocity({1, 0, 0});
    fly.SetVelocity({0, 0, 1});
    for (int i = 1; i <= 20; ++i)
    {
        ResetInterpolationPoses(GetDefaultPhysicsScene());
        Step();
        ExpectNear(train.GetTransform().GetPosition(), {float(i) * 0.02F, 0, 0});
        ExpectNear(fly.GetTransform().GetPosition(), {0, 2, float(i) * 0.02F});
        GetTimeManager().Update(0);
        InterpolateBodies(GetDefaultPhysicsScene());
        ExpectNear(train.GetTransform().GetPosition(), {float(i) * 0.02F - 0.01F, 0, 0});
        ExpectNear(fly.GetTransform().GetPosition(), {0, 2, float(i) * 0.02F - 0.01F});
    }
    fly.SetInterpolation(kExtrapolate);
    Step();
    GetTimeManager().Update(0);
    InterpolateBodies(GetDefaultPhysicsScene());
    EXPECT_NEAR(fly.GetTransform().GetPosition().z, 0.43F, 1e-4F);
}

TEST_F(RigidbodyTest, BodiesKeepTheirPlacesInWhatShrinksToNothing)
{
    Transform& bubble = *MakeGameObject("Bubble", {3, 0, 0}).GetTransform();
    Transform& fish = MakeBody({3.5F, 0.25F, 2}).GetTransform();
    fish.SetParent(&bubble);
    for (const float scale : {0, 1})
    {
        bubble.SetLocalScale(Vector3f::kOne * scale);
        Step(2);
        EXPECT_EQ(fish.GetLocalPosition(), Vector3f(0.5F, 0.25F, 2));
    }
}

TEST_F(RigidbodyTest, EndlessCollidersLeaveTheBodyWhereItIs)
{
    for (const float size : {std::numeric_limits<float>::infinity(), 1e30F})
    {
        Rigidbody& body = MakeBody({1, 2, 3});
        Add<BoxCollider>(body.GetGameObject()).SetSize({1, 1, size});
        body.AddTorque({1, 0, 0}, kForce);
        Step();
        EXPECT_TRUE(IsFinite(body.GetTransform().GetRotation())) << size;
        EXPECT_EQ(body.GetTransform().GetPosition(), Vector3f(1, 2, 3)) << size;
        DestroyObjectImmediate(&body.GetGameObject());
    }
}

/// When somebody was in its way, such a collider took all bodies along to infinity.
TEST_F(RigidbodyTest, ImmenseCollidersTouchNothing)
{
    Rigidbody& giant = MakeBody();
    giant.SetUseGravity(true);
    giant.GetTransform().SetLocalScale({1e16F, 1, 1});
    Add<BoxCollider>(giant.GetGameObject());
    Add<CharacterController>(MakeGameObject("Hero", {}));
    Rigidbody& pebble = MakeBody({500, 0, 0});
    Add<SphereCollider>(pebble.GetGameObject());
    Step(8);
    EXPECT_TRUE(IsFinite(pebble.GetPosition()));
}

TEST_F(RigidbodyTest, MassComesFromColliders)
{
    Rigidbody& body = MakeBody({}, 6);
    body.SetDensity(4); // of nothing
    EXPECT_EQ(body.GetMass(), 6);
    auto& box = Add<BoxCollider>(body.GetGameObject());
    ExpectNear(body.GetInertiaTensor(), {1, 1, 1}); // m (a² + b²) / 12
    box.SetCenter({1, 0, 0});
    ExpectNear(body.GetCenterOfMass(), {1, 0, 0});
    body.SetCenterOfMass({0, 1, 0});
    box.SetSize({1, 3, 1});
    ExpectNear(body.GetCenterOfMass(), {0, 1, 0});
    body.SetAutomaticCenterOfMass(true);
    ExpectNear(body.GetCenterOfMass(), {1, 0, 0});
    ExpectNear(body.GetInertiaTensor(), {5, 1, 5});
    body.SetDensity(4);
    EXPECT_NEAR(body.GetMass(), 12, 1e-4F);
    body.SetUseGravity(false);
    body.AddForce({0, 0, 1}, kVelocityChange);
    Step();
    EXPECT_NEAR(body.GetVelocity().z, 1, 1e-4F);
    body.GetGameObject().Deactivate();
    body.GetGameObject().Activate();
    EXPECT_NEAR(body.GetMass(), 12, 1e-4F);

    body.SetInertiaTensor({2, 3, 4});
    box.SetIsTrigger(true); // has no mass
    ExpectNear(body.GetInertiaTensor(), {2, 3, 4});
    body.SetAutomaticInertiaTensor(true);
    ExpectNear(body.GetInertiaTensor(), {1, 1, 1});

    // What is no longer automatic is there again when the body is.
    body.SetMass(12);
    body.SetAutomaticInertiaTensor(false);
    body.SetAutomaticCenterOfMass(false);
    const Vector3f center = body.GetCenterOfMass(), tensor = body.GetInertiaTensor();
    body.GetGameObject().Deactivate();
    body.GetGameObject().Activate();
    ExpectNear(body.GetCenterOfMass(), center);
    ExpectNear(body.GetInertiaTensor(), tensor);
}

TEST_F(RigidbodyTest, WhoIsOffSaysWhereItStands)
{
    GameObject& pooled = MakeGameObject("pooled", Vector3f::kZero);
    pooled.SetActive(false);
    auto& body = Add<Rigidbody>(pooled);
    const Quaternionf turned(0, 0, 1, 0);
    for (const float x : {3, 5})
    {
        body.SetCenterOfMass({1, 0, 0});
        body.GetTransform().SetPositionAndRotation({x, 0, 0}, turned);
        ExpectNear(body.GetPosition(), {x, 0, 0});
        EXPECT_EQ(body.GetRotation(), turned);
        ExpectNear(body.GetWorldCenterOfMass(), {x - 1, 0, 0});
        pooled.SetActive(true);
        Step();
        pooled.SetActive(false);
    }
}

TEST_F(RigidbodyTest, CollidersThatGoWhileItIsOffLeaveNoMass)
{
    Rigidbody& body = MakeBody();
    auto& box = Add<BoxCollider>(body.GetGameObject());
    box.SetCenter({1, 0, 0});
    Step();
    body.GetGameObject().Deactivate();
    box.SetEnabled(false);
    body.GetGameObject().Activate();
    ExpectNear(body.GetCenterOfMass(), Vector3f::kZero);
}

/// Scripts slow things down by it, and go one step too far.
TEST_F(RigidbodyTest, LimitsOfSpeedBelowZeroLetNothingMove)
{
    auto& ball = Add<Rigidbody>(MakeGameObject("Ball", {}));
    ball.SetUseGravity(false);
    ball.SetVelocity({3, 0, 0});
    ball.SetAngularVelocity({0, 3, 0});
    ball.SetMaxLinearVelocity(-1);
    ball.SetMaxAngularVelocity(-1);
    Step();
    ExpectNear(ball.GetVelocity(), Vector3f::kZero);
    ExpectNear(ball.GetAngularVelocity(), Vector3f::kZero);
}

TEST_F(RigidbodyTest, SleepersFallThroughPlatformsThatNoLongerHoldThem)
{
    GameObject& platform = MakeGameObject("Platform", {0, -0.5F, 0});
    auto& collider = Add<BoxCollider>(platform);
    Add<Rigidbody>(platform).SetIsKinematic(true);
    GameObject& crate = MakeGameObject("Crate", {0, 0.5F, 0});
    Add<BoxCollider>(crate);
    auto& body = Add<Rigidbody>(crate);
    auto& trigger = Add<BoxCollider>(platform);
    trigger.SetIsTrigger(true);
    for (int i = 0; i < 100; ++i)
    {
        trigger.SetSize({1, 3 + float(i % 2), 1}); // holds nobody, and wakes nobody
        Step();
    }
    ASSERT_TRUE(body.IsSleeping());
    collider.SetIsTrigger(true);
    Step(20);
    EXPECT_LT(body.GetPosition().y, 0);
}

TEST_F(RigidbodyTest, WhoTurnsKinematicIsSeenWhereHeIs)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (const uint8_t interpolation : {kDontInterpolate, kInterpolate, kExtrapolate})
    {
        Rigidbody& body = MakeBody();
        body.SetInterpolation(interpolation);
        body.SetVelocity({50, 0, 0});
        for (int i = 0; i < 5; ++i)
            RunPhysicsFrame();
        body.SetIsKinematic(true); // on its way between two steps
        RunPhysicsFrame();
        ExpectNear(body.GetTransform().GetPosition(), body.GetPosition());

        body.SetIsKinematic(false);
        body.SetPosition({0, 7, 0});
        body.SetIsKinematic(true);
        RunPhysicsFrame();
        ExpectNear(body.GetTransform().GetPosition(), {0, 7, 0});
        ExpectNear(body.GetPosition(), {0, 7, 0});
    }
}

TEST_F(RigidbodyTest, SleepersFallOnceTheirLayersPart)
{
    Add<BoxCollider>(MakeGameObject("Trapdoor", {0, -0.5F, 0})).SetSize({10, 1, 10});
    Rigidbody &crate = MakeBody({0, 0.5F, 0}), &rider = MakeBody({0, 1.5F, 0});
    for (Rigidbody* body : {&crate, &rider})
    {
        Add<BoxCollider>(body->GetGameObject());
        body->SetUseGravity(true);
    }
    Step(100);
    EXPECT_TRUE(crate.IsSleeping() && rider.IsSleeping());
    crate.WakeUp(); // which wakes the rider, but only just
    Step();
    GetPhysicsManager().IgnoreLayerCollision(0, 0, true);
    Step(100);
    EXPECT_LT(crate.GetPosition().y, -10);
    EXPECT_LT(rider.GetPosition().y, -10);
}

TEST_F(RigidbodyTest, WhatScriptsMoveBetweenStepsStaysThere)
{
    for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate, kExtrapolate})
    {
        Rigidbody& body = MakeBody();
        body.SetInterpolation(interpolation);
        body.SetVelocity({0, 1, 0});
        const auto step = []
        {
            ResetInterpolationPoses(GetDefaultPhysicsScene());
            Step();
            InterpolateBodies(GetDefaultPhysicsScene());
        };
        step();
        step();
        body.GetTransform().SetPosition({5, 0, 0});
        step();
        ExpectNear(body.GetPosition(), {5, 0.02F, 0});
    }
}

TEST_F(RigidbodyTest, SleepsUntilSomethingHappens)
{
    Rigidbody& body = MakeBody();
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    const std::function<void()> calls[] = {[&] {
                                               body.AddForce({1, 0, 0}, kForce);
                                           },
                                           [&] {
                                               body.SetVelocity({1, 0, 0});
                                           },
                                           [&] { body.WakeUp(); },
                                           [&] { body.SetUseGravity(true); },
                                           [&] { body.SetUseGravity(false); }, // it may hang from a spring
                                           [&] { body.SetMass(2); },
                                           [&] {
                                               body.SetCenterOfMass({1, 0, 0});
                                           },
                                           [&] { body.SetAutomaticCenterOfMass(true); },
                                           [&] {
                                               GetPhysicsManager().SetGravity({0, -1, 0});
                                           }};
    for (const auto& call : calls)
    {
        body.Sleep();
        EXPECT_TRUE(body.IsSleeping());
        call();
        EXPECT_FALSE(body.IsSleeping());
    }
}

TEST_F(RigidbodyTest, SleepersAreLeftAloneWhenTheyArePutToSleepAgain)
{
    BoxCollider& ground = Add<BoxCollider>(MakeGameObject("Ground", {0, 0, 0}));
    Rigidbody& body = MakeBody({0, 1, 0});
    Add<BoxCollider>(body.GetGameObject());
    body.SetUseGravity(true);
    Step(100);
    for (const bool isMoved : {false, true})
    {
        if (isMoved)
            body.SetPosition({0.1F, 1, 0}); // which wakes it
        body.Sleep();
        Step(5);
        EXPECT_TRUE(body.IsSleeping()) << isMoved;
    }
    ground.SetEnabled(false);
    Step(20);
    EXPECT_LT(body.GetTransform().GetPosition().y, 0.9F);
}

/// Who turns them by the transform and by the body wants to be sure, not to turn them twice.
TEST_F(RigidbodyTest, BodiesTurnOnceWhenScriptsSayItTwice)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    const Quaternionf aim = EulerToQuaternion({0, 1, 0});
    for (const bool isBodyFirst : {true, false})
    {
        Rigidbody& hero = MakeBody();
        hero.SetInterpolation(kInterpolate);
        hero.SetAngularVelocity({0, 0.001F, 0}); // somebody has touched him
        for (int i = 0; i < 10; ++i)
            RunPhysicsFrame();
        if (isBodyFirst)
            hero.MoveRotation(aim);
        hero.GetTransform().SetRotation(aim);
        if (!isBodyFirst)
            hero.MoveRotation(aim);
        for (int i = 0; i < 10; ++i)
        {
            RunPhysicsFrame();
            EXPECT_NEAR(2 * std::asin(hero.GetTransform().GetRotation().y), 1, 0.01F) << isBodyFirst;
        }
    }
}

/// The script sets its transform, and changes only one of the coordinates.
TEST_F(RigidbodyTest, WhatIsShownAheadStopsWhereAScriptPutsIt)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    Rigidbody& body = MakeBody();
    body.SetInterpolation(kExtrapolate);
    body.SetVelocity({30, 0, 0});
    Step(2);
    GetTimeManager().Update(0);
    InterpolateBodies(GetDefaultPhysicsScene());
    body.GetTransform().SetPosition({0, 0, 0});
    body.SetVelocity({0, 0, 0});
    Step(2);
    ExpectNear(body.GetTransform().GetPosition(), {0, 0, 0});
}

TEST_F(RigidbodyTest, SailorsAreWhereTheyAreSeenWhenAShipThatAScriptHasMovedLosesItsBody)
{
    Rigidbody &ship = MakeBody(), &sailor = MakeBody();
    sailor.GetTransform().SetParent(&ship.GetTransform());
    sailor.SetInterpolation(kInterpolate);
    Step();
    sailor.SetIsKinematic(true);
    ship.GetTransform().SetPosition({5, 0, 0});
    DestroyObjectImmediate(&ship);
    SyncTransforms();
    EXPECT_EQ(sailor.GetPosition(), sailor.GetTransform().GetPosition());
}

/// Heroes who are shown between two steps look where the mouse is, and stay in a plane. They get on as fast.
TEST_F(RigidbodyTest, ScriptsCorrectTransformsInEachFrame)
{
    Transform& level = *MakeGameObject("Level", {37, 0, 121}).GetTransform();
    level.SetRotation(EulerToQuaternion({0, 0.7F, 0})); // it rounds the places of those below
    for (const int frameRate : {50, 144})
    {
        GetTimeManager().SetCaptureDeltaTime(1 / float(frameRate));
        Rigidbody& hero = MakeBody();
        hero.SetInterpolation(kInterpolate);
        hero.SetVelocity({3, 0, 1});
        Transform& transform = hero.GetTransform();
        transform.SetParent(&level);
        for (int i = 0; i < frameRate; ++i)
        {
            RunPhysicsFrame();
            transform.SetPositionAndRotation({transform.GetPosition().x, 0, 0}, EulerToQuaternion({0, 0.01F, 0}));
        }
        RunPhysicsFrame();
        EXPECT_NEAR(hero.GetPosition().x, 3, 0.15F) << frameRate;
        EXPECT_NEAR(hero.GetPosition().z, 0, 0.05F) << frameRate;
        EXPECT_NEAR(2 * std::asin(hero.GetRotation().y), 0.01F, 1e-4F) << frameRate;
    }
}

TEST_F(RigidbodyTest, ScriptsPutBodiesBackAndForthBetweenSteps)
{
    GetTimeManager().SetCaptureDeltaTime(0.005F);
    for (const bool isKinematic : {false, true})
    {
        Rigidbody& body = MakeBody({5, 0, 0});
        body.SetIsKinematic(isKinematic);
        body.SetInterpolation(kInterpolate);
        for (int frame = 0; frame < 50; ++frame)
        {
            RunPhysicsFrame();
            const int moment = frame % 9; // at each, a step may begin
            if (moment < 2)
                body.GetTransform().SetPosition({moment == 0 ? 0.0F : 5.0F, 0, 0});
            else
                EXPECT_EQ(body.GetTransform().GetPosition().x, 5) << isKinematic << ", frame " << frame;
        }
    }
}

/// Some guards are moved by one script, and look round by another.
TEST_F(RigidbodyTest, KinematicBodiesGetOnWhileTheirTransformsTurn)
{
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    Rigidbody& guard = MakeBody();
    guard.SetIsKinematic(true);
    guard.SetInterpolation(kInterpolate);
    for (int frame = 1; frame <= 50; ++frame)
    {
        RunPhysicsFrame();
        guard.SetPosition(guard.GetPosition() + Vector3f(0.02F, 0, 0));
        guard.GetTransform().SetRotation(EulerToQuaternion({0, 0.02F * float(frame), 0}));
    }
    RunPhysicsFrame();
    EXPECT_NEAR(guard.GetTransform().GetPosition().x, 1, 0.05F);
}

/// Somebody swings his arm, looks out for the hero with a ray, turns to him and walks.
TEST_F(RigidbodyTest, KinematicBodiesGetOnWhileTheirCollidersMove)
{
    GetPhysicsManager().SetAutoSyncTransforms(true, false);
    Rigidbody& guard = MakeBody();
    guard.SetIsKinematic(true);
    Transform& arm = Add<BoxCollider>(MakeGameObject("Arm", {})).GetTransform();
    arm.SetParent(&guard.GetTransform());
    for (int i = 1; i <= 50; ++i)
    {
        arm.SetLocalPosition({0, 0.01F * float(i), 0});
        SyncTransformsIfAutomatic();
        guard.GetTransform().SetRotation(EulerToQuaternion({0, 0.02F * float(i), 0}));
        guard.MovePosition({0.02F * float(i), 0, 0});
        Step();
    }
    ExpectNear(guard.GetTransform().GetPosition(), {1, 0, 0});
}

TEST_F(RigidbodyTest, HeldThingsStayInHandsAtAnyFrameRate)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    Transform& hand = *MakeGameObject("Hand", {0, 0, 0}).GetTransform();
    Rigidbody& sword = MakeBody({1, 0, 0});
    sword.SetIsKinematic(true);
    sword.SetInterpolation(kInterpolate);
    sword.GetTransform().SetParent(&hand);
    for (int i = 0; i < 144; ++i)
    {
        RunPhysicsFrame();
        hand.SetPosition(hand.GetPosition() + Vector3f(0, 0, 0.02F));
    }
    ExpectNear(sword.GetTransform().GetLocalPosition(), {1, 0, 0});
}
