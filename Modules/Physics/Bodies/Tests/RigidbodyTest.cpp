#include "Modules/Physics/Bodies/Rigidbody.h"

#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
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
    /// Runs a frame with scripts in each of its steps, before and after the physics.
    template <class Script, class LateScript>
    static void RunFrame(Script fixedUpdate, LateScript afterStep)
    {
        TimeManager& time = GetTimeManager();
        time.Update(0);
        if (time.HasFixedStepThisFrame())
            ResetInterpolationPoses(GetDefaultPhysicsScene());
        while (time.StepFixedTime())
        {
            fixedUpdate();
            Step();
            afterStep();
        }
        InterpolateBodies(GetDefaultPhysicsScene());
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

TEST_F(RigidbodyTest, WhatIsPlacedAndFrozenAtOnceStaysThere)
{
    for (const uint8_t interpolation : {kDontInterpolate, kInterpolate, kExtrapolate})
        for (const bool isMoved : {false, true})
        {
            SCOPED_TRACE(testing::Message() << int(interpolation) << isMoved);
            Rigidbody& body = MakeBody();
            body.SetInterpolation(interpolation);
            body.SetVelocity({0, 0, 3});
            Step(2);
            const Vector3f dock(2, 1, 5);
            isMoved ? body.MovePosition(dock) : body.SetPosition(dock);
            body.SetConstraints(kFreezePosition | kFreezeRotation);
            Step(2);
            ExpectNear(body.GetPosition(), dock);
            ExpectNear(body.GetTransform().GetPosition(), dock);
        }
}

/// Their transforms are shown ahead of the last step when the next one comes.
TEST_F(RigidbodyTest, ConstraintsHoldWhenAScriptStepsThePhysics)
{
    GetPhysicsManager().SetSimulationMode(kSimulateByScript);
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    Rigidbody& body = MakeBody();
    body.SetInterpolation(kExtrapolate);
    body.SetCenterOfMass({0, 0.5F, 0.5F});
    body.SetConstraints(kFreezePositionY);
    body.SetAngularVelocity({5, 0, 0});
    for (int i = 0; i < 50; ++i)
    {
        GetTimeManager().Update(0);
        InterpolateBodies(GetDefaultPhysicsScene());
        if (i % 2)
            Step();
    }
    EXPECT_NEAR(body.GetWorldCenterOfMass().y, 0.5F, 1e-3F);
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

/// Otherwise, copies would roll more slowly than the original.
TEST_F(RigidbodyTest, CopiesHaveTheSameLimits)
{
    auto& ball = Add<Rigidbody>(MakeGameObject("Ball", {}));
    ball.SetMaxAngularVelocity(200);
    ball.SetSolverIterations(20);
    auto& copy = *CloneObject(ball.GetGameObject());
    EXPECT_EQ(copy.GetComponent<Rigidbody>()->GetMaxAngularVelocity(), 200);
    EXPECT_EQ(copy.GetComponent<Rigidbody>()->GetSolverIterations(), 20);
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

TEST_F(RigidbodyTest, SleepersFeelTheirGroundRise)
{
    GameObject& floor = MakeGameObject("Floor", {0, -0.5F, 0});
    auto& ground = Add<BoxCollider>(floor);
    ground.SetSize({10, 1, 10});
    Rigidbody& body = MakeBody({0, 0.5F, 0});
    Add<BoxCollider>(body.GetGameObject());
    body.SetUseGravity(true);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    floor.GetTransform()->SetPosition({0, -0.2F, 0});
    Step(100);
    EXPECT_NEAR(body.GetPosition().y, 0.8F, 0.02F);
    EXPECT_TRUE(body.IsSleeping());
    ground.SetSize({10, 1.6F, 10});
    Step(100);
    EXPECT_NEAR(body.GetPosition().y, 1.1F, 0.02F);

    GameObject& trap = MakeGameObject("Trap", {0, 0.8F, 0});
    trap.SetActive(false);
    Add<BoxCollider>(trap).SetSize({10, 0.2F, 10});
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    trap.SetActive(true);
    Step(100);
    EXPECT_NEAR(body.GetPosition().y, 1.4F, 0.02F);
}

TEST_F(RigidbodyTest, SleepersFeelTheirGroundChange)
{
    for (const bool isKinematic : {false, true})
    {
        GameObject& floor = MakeGameObject("Floor", {0, -0.5F, 0});
        if (isKinematic)
            Add<Rigidbody>(floor).SetIsKinematic(true);
        auto& ground = Add<BoxCollider>(floor);
        ground.SetSize({10, 1, 10});
        Rigidbody& body = MakeBody({0, 0.5F, 0});
        body.SetUseGravity(true);
        Add<BoxCollider>(body.GetGameObject());
        const std::pair<std::function<void()>, float> changes[] = {{[&] {
                                                                        ground.SetSize({10, 2, 10});
                                                                    },
                                                                    1.0F},
                                                                   {[&] {
                                                                        ground.SetSize({10, 1, 10});
                                                                    },
                                                                    0.5F},
                                                                   {[&] {
                                                                        ground.SetCenter({0, -0.5F, 0});
                                                                    },
                                                                    0.0F}};
        for (const auto& [change, height] : changes)
        {
            Step(100);
            EXPECT_TRUE(body.IsSleeping());
            change();
            Step(100);
            EXPECT_NEAR(body.GetPosition().y, height, 0.02F) << isKinematic;
        }
        ground.SetIsTrigger(true);
        Step(100);
        EXPECT_LT(body.GetPosition().y, -1) << isKinematic;
        DestroyObjectImmediate(&floor);
        DestroyObjectImmediate(&body.GetGameObject());
    }
}

TEST_F(RigidbodyTest, SleepersFeelTheirGroundGoAlsoWhenItHasJustWokenThem)
{
    auto& ground = Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0}));
    ground.SetSize({10, 1, 10});
    Rigidbody& body = MakeBody({0, 0.5F, 0});
    Add<BoxCollider>(body.GetGameObject());
    body.SetUseGravity(true);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    ground.SetSize({10, 0.999F, 10});
    EXPECT_FALSE(body.IsSleeping());
    body.Sleep();
    ground.SetIsTrigger(true);
    EXPECT_FALSE(body.IsSleeping());
}

TEST_F(RigidbodyTest, SleepersFeelTheirGroundChangeAfterItTurnedKinematic)
{
    Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0})).SetSize({10, 1, 10});
    Rigidbody& crate = MakeBody({0, 0.5F, 0});
    GameObject& lid = MakeGameObject("Lid", {0, 1.1F, 0});
    lid.GetTransform()->SetParent(&crate.GetTransform());
    Add<BoxCollider>(lid).SetSize({1, 0.2F, 1});
    Rigidbody& rider = MakeBody({0, 1.7F, 0});
    for (Rigidbody* body : {&crate, &rider})
    {
        Add<BoxCollider>(body->GetGameObject());
        body->SetUseGravity(true);
    }
    Step(100);
    EXPECT_TRUE(crate.IsSleeping() && rider.IsSleeping());
    crate.SetIsKinematic(true);
    Step(100);
    crate.GetTransform().SetLocalScale({1, 0.8F, 1});
    Step(100);
    EXPECT_NEAR(rider.GetPosition().y, 0.5F + 0.7F * 0.8F + 0.5F, 0.02F);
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

TEST_F(RigidbodyTest, SleepersSlideOnceTheirSlopeTurnsToIce)
{
    const Quaternionf tilt = EulerToQuaternion({0, 0, 0.25F});
    GameObject& slope = MakeGameObject("Slope", {0, 0, 0});
    slope.GetTransform()->SetRotation(tilt);
    auto& ground = Add<BoxCollider>(slope);
    ground.SetSize({20, 1, 10});
    Rigidbody& body = MakeBody(RotateVectorByQuat(tilt, {0, 1, 0}));
    body.GetTransform().SetRotation(tilt);
    Add<BoxCollider>(body.GetGameObject());
    body.SetUseGravity(true);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    PhysicMaterial* ice = ground.GetMaterial();
    ice->SetStaticFriction(0);
    ice->SetDynamicFriction(0);
    ice->SetFrictionCombine(PhysicMaterial::kMinimum);
    Step(50);
    EXPECT_LT(body.GetPosition().x, -1);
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

TEST_F(RigidbodyTest, SleepersWakeBesideThoseWhoAreAwake)
{
    Rigidbody& sleeper = MakeBody();
    Add<BoxCollider>(sleeper.GetGameObject());
    Add<BoxCollider>(MakeBody({0.999F, 0, 0}).GetGameObject());
    sleeper.SetUseGravity(true);
    Step(3);
    sleeper.Sleep();
    EXPECT_TRUE(sleeper.IsSleeping());
    Step(30);
    EXPECT_FALSE(sleeper.IsSleeping());
    EXPECT_LT(sleeper.GetTransform().GetPosition().y, -0.5F);

    sleeper.SetPosition({5, 0, 0});
    sleeper.Sleep(); // alone
    Step(3);
    EXPECT_TRUE(sleeper.IsSleeping());
    EXPECT_EQ(sleeper.GetTransform().GetPosition().y, 0);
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

TEST_F(RigidbodyTest, TransformsFollowBodiesThatRestWhereScriptsPutThem)
{
    const std::function<void(Rigidbody&)> cases[] = {[](Rigidbody& body) { body.Sleep(); },
                                                     [](Rigidbody& body) { body.SetIsKinematic(true); }};
    for (const auto& rest : cases)
    {
        Rigidbody& body = MakeBody();
        Step();
        body.SetPosition({5, 0, 0});
        rest(body);
        Step(2);
        ExpectNear(body.GetTransform().GetPosition(), {5, 0, 0});
    }
}

TEST_F(RigidbodyTest, KinematicBodiesJumpWithTheBodyAbove)
{
    Rigidbody& car = MakeBody();
    Rigidbody& turret = MakeBody({1, 0, 0});
    turret.GetTransform().SetParent(&car.GetTransform());
    turret.SetIsKinematic(true);
    for (Rigidbody* body : {&car, &turret})
        body->SetInterpolation(kInterpolate);
    car.SetVelocity({0, 0, 5});
    Step(2);
    car.SetPosition({0, 5, 0});
    ResetInterpolationPoses(GetDefaultPhysicsScene());
    Step();
    ExpectNear(turret.GetTransform().GetLocalPosition(), {1, 0, 0});
}

/// This also holds for a body in a hand that a script moves in each frame.
TEST_F(RigidbodyTest, KinematicBodiesStayOnTheBodyAboveWhileTheyAreShownBetweenSteps)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    for (const float handSpeed : {0.0F, 0.01F})
    {
        Rigidbody& car = MakeBody();
        Transform& hand = *MakeGameObject("Hand", {0, 0, 0}).GetTransform();
        hand.SetParent(&car.GetTransform());
        Rigidbody& turret = MakeBody({1, 0, 0});
        turret.GetTransform().SetParent(&hand);
        turret.SetIsKinematic(true);
        for (Rigidbody* body : {&turret, &car}) // in this order
            body->SetInterpolation(kInterpolate);
        car.SetVelocity({0, 0, 5});
        for (int i = 0; i < 20; ++i)
        {
            ResetInterpolationPoses(GetDefaultPhysicsScene());
            Step();
            GetTimeManager().Update(0);
            InterpolateBodies(GetDefaultPhysicsScene());
            hand.SetLocalPosition({0, handSpeed * float(i), 0});
        }
        ResetInterpolationPoses(GetDefaultPhysicsScene());
        ExpectNear(turret.GetTransform().GetLocalPosition(), {1, 0, 0});
        ExpectNear(turret.GetPosition(), turret.GetTransform().GetPosition());
    }
}

/// The car is seen up to a step behind where the physics has it.
TEST_F(RigidbodyTest, WhatIsThrownOutOfACarFliesOffBesideIt)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    const auto letGo = [](Rigidbody& body) { body.GetTransform().SetParent(nullptr); };
    const auto setFree = [](Rigidbody& body) { body.SetIsKinematic(false); };
    const std::function<void(Rigidbody&)> ways[] = {[&](Rigidbody& body) { letGo(body), setFree(body); },
                                                    [&](Rigidbody& body) { setFree(body), letGo(body); }, setFree};
    for (const auto& throwIt : ways)
        for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate})
        {
            Rigidbody &car = MakeBody(), &bag = MakeBody({2, 0, 0});
            car.SetInterpolation(kInterpolate);
            car.SetVelocity({0, 0, 30});
            bag.SetInterpolation(interpolation);
            bag.SetIsKinematic(true);
            bag.GetTransform().SetParent(&car.GetTransform());
            for (int i = 0; i < 5; ++i)
            {
                ResetInterpolationPoses(GetDefaultPhysicsScene());
                Step();
                GetTimeManager().Update(0);
                InterpolateBodies(GetDefaultPhysicsScene());
                bag.GetTransform().SetLocalPosition({2, 0.1F * float(i), 0}); // in a hand that waves
            }
            throwIt(bag);
            GameObject& door = MakeGameObject("Door", car.GetTransform().GetPosition() + Vector3f(-2, 0, 0));
            door.GetTransform()->SetParent(&car.GetTransform());
            Rigidbody& loose = Add<Rigidbody>(door);
            letGo(loose);
            for (Rigidbody* body : {&bag, &loose})
                body->SetVelocity(car.GetVelocity());
            Step(2);
            ExpectNear(bag.GetPosition() - car.GetPosition(), {2, 0.4F, 0});
            EXPECT_NEAR(loose.GetPosition().z, car.GetPosition().z, 1e-3F);
        }
}

/// A runner turns round, and what flies along beside him as his child turns with him.
TEST_F(RigidbodyTest, WhatTurnsWithAnotherFliesOnTheSameWay)
{
    GetTimeManager().SetCaptureDeltaTime(0.015F);
    Rigidbody &runner = MakeBody(), &bird = MakeBody({1, 2, 0});
    bird.GetTransform().SetParent(&runner.GetTransform());
    for (Rigidbody* body : {&runner, &bird})
    {
        body->SetInterpolation(kInterpolate);
        body->SetVelocity({8, 0, 0});
    }
    for (int i = 0; i < 20; ++i)
    {
        RunPhysicsFrame();
        ExpectNear(bird.GetTransform().GetPosition() - runner.GetTransform().GetPosition(),
                   {i % 4 < 2 ? 1.0F : -1.0F, 2, 0});
        if (i % 2 == 1)
            runner.GetTransform().SetRotation(EulerToQuaternion({0, i % 4 == 1 ? 3.1415927F : 0, 0}));
    }
}

TEST_F(RigidbodyTest, DoorsShutWhileTheCarDrives)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate, kExtrapolate})
    {
        Rigidbody &car = MakeBody(), &door = MakeBody({2, 0, 0});
        door.GetTransform().SetParent(&car.GetTransform());
        for (Rigidbody* body : {&car, &door})
        {
            body->SetInterpolation(interpolation);
            body->SetVelocity({0, 0, 30});
        }
        for (int i = 0; i < 10; ++i)
            RunPhysicsFrame();
        door.SetIsKinematic(true);
        for (int i = 0; i < 11; ++i)
        {
            RunPhysicsFrame();
            ExpectNear(door.GetTransform().GetLocalPosition(), {2, 0, 0});
        }
        car.SetIsKinematic(true);
        for (int i = 0; i < 10; ++i)
            RunPhysicsFrame();
        for (Rigidbody* body : {&car, &door})
            ExpectNear(body->GetTransform().GetPosition(), body->GetPosition());
    }
}

/// They are shown where they will be by now, and a script pushes and turns them from there.
TEST_F(RigidbodyTest, BodiesShownAheadAreNoFasterWhileScriptsMoveThem)
{
    constexpr float kFrame = 0.013F, kPush = 0.01F, kTurn = 0.002F;
    constexpr int kFrames = 60;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    Rigidbody& body = MakeBody();
    body.SetInterpolation(kExtrapolate);
    body.SetVelocity({4, 0, 0});
    body.SetAngularVelocity({0, 3, 0});
    Transform& transform = body.GetTransform();
    for (int i = 0; i < kFrames; ++i)
    {
        RunPhysicsFrame();
        transform.SetPositionAndRotation(transform.GetPosition() + Vector3f(kPush, kPush, kPush),
                                         EulerToQuaternion({0, kTurn, 0}) * transform.GetRotation());
    }
    EXPECT_NEAR(transform.GetPosition().x, kFrames * (kPush + 4 * kFrame), 0.1F);
    EXPECT_NEAR(2 * std::asin(transform.GetRotation().y), kFrames * (kTurn + 3 * kFrame), 0.1F);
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

/// At any frame rate, whether a script moves it on in FixedUpdate or in Update.
TEST_F(RigidbodyTest, BodiesAreSeenToMoveEvenlyWhileScriptsMoveThem)
{
    constexpr float kFrame = 0.007F;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    for (const bool isInStep : {true, false})
    {
        Rigidbody& body = MakeBody();
        body.SetInterpolation(kInterpolate);
        const auto moveOn = [&](float seconds) {
            body.Move(body.GetPosition() + Vector3f(seconds, 0, 0),
                      body.GetRotation() * EulerToQuaternion({0, seconds, 0}));
        };
        Vector3f last = Vector3f::kZero;
        for (int i = 0; i < 60; ++i)
        {
            RunFrame([&] { isInStep ? moveOn(GetTimeManager().GetFixedDeltaTime()) : void(); }, [] {});
            const Transform& transform = body.GetTransform();
            const Vector3f seen(transform.GetPosition().x, 2 * std::asin(transform.GetRotation().y), 0);
            if (i > 10)
                ExpectNear(seen - last, {kFrame, kFrame, 0});
            last = seen;
            if (!isInStep)
                moveOn(kFrame);
        }
        DestroyObjectImmediate(&body.GetGameObject());
    }
}

/// Scripts turn whoever looks around, push him aside, and let go of what flies: in Update, or right after the physics.
TEST_F(RigidbodyTest, BodiesGoOnEvenlyWhileScriptsMoveThemOtherwise)
{
    constexpr float kFrame = 0.007F;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    Transform& anchor = *MakeGameObject("Anchor", {3, 2, 1}).GetTransform();
    const std::function<void(Transform&, int)> changes[] = {
        [&](Transform& transform, int i) { transform.SetParent(i % 2 ? &anchor : nullptr); },
        [](Transform& transform, int i) {
            transform.SetLocalRotation(EulerToQuaternion({0, 0.0005F * float(i), 0}));
        },
        [](Transform& transform, int i)
        {
            transform.SetPositionAndRotation(transform.GetPosition() + Vector3f(0, 0.1F, 0),
                                             EulerToQuaternion({0, 0.0005F * float(i), 0}));
        },
        [](Transform& transform, int i) {
            transform.GetGameObject().GetComponent<Rigidbody>()->SetRotation(
                EulerToQuaternion({0, 0.0005F * float(i), 0}));
        },
        [](Transform& transform, int)
        {
            auto& body = *transform.GetGameObject().GetComponent<Rigidbody>();
            body.SetPosition(body.GetPosition()); // it is inside of the screen
        },
    };
    for (const auto& change : changes)
        for (const bool isInStep : {false, true})
        {
            Rigidbody& body = MakeBody();
            body.SetInterpolation(kInterpolate);
            body.SetVelocity({1, 0, 0});
            float last = 0;
            for (int i = 0; i < 60; ++i)
            {
                RunFrame([] {}, [&] { isInStep ? change(body.GetTransform(), i) : void(); });
                const float x = body.GetTransform().GetPosition().x;
                if (i > 10)
                {
                    EXPECT_NEAR(x - last, kFrame, 1e-4F) << "frame " << i;
                }
                last = x;
                if (!isInStep)
                    change(body.GetTransform(), i);
            }
            Step();
            EXPECT_NEAR(body.GetRotation().y, body.GetTransform().GetRotation().y, 1e-5F);
            DestroyObjectImmediate(&body.GetGameObject());
        }
}

/// Heroes who look where the mouse is and stay on the ground, say, in frames that are shorter than steps.
TEST_F(RigidbodyTest, WhatMovePositionMovesGoesOnEvenlyWhileAScriptTurnsAndLiftsIt)
{
    constexpr float kFrame = 0.007F, kTurn = 0.01F, kLift = 0.02F;
    GetTimeManager().SetCaptureDeltaTime(kFrame);
    Rigidbody& body = MakeBody();
    body.SetIsKinematic(true);
    body.SetInterpolation(kInterpolate);
    Transform& transform = body.GetTransform();
    float last = 0;
    for (int i = 0; i < 60; ++i)
    {
        RunFrame([&] { body.MovePosition(body.GetPosition() + Vector3f(0.02F, 0, 0)); }, [] {});
        const float x = transform.GetPosition().x;
        if (i > 10)
        {
            EXPECT_NEAR(x - last, kFrame, 1e-4F) << "frame " << i;
        }
        last = x;
        EXPECT_NEAR(transform.GetPosition().y, kLift * float(i), 1e-4F);
        EXPECT_NEAR(2 * std::asin(transform.GetRotation().y), kTurn * float(i), 1e-4F);
        transform.SetPositionAndRotation({x, kLift * float(i + 1), 0}, EulerToQuaternion({0, kTurn * float(i + 1), 0}));
    }
}

/// Whatever else a script does to the transform before the next step.
TEST_F(RigidbodyTest, BodiesAreWhereScriptsHaveLastPutThem)
{
    const Vector3f place(5, 3, 0);
    const Quaternionf turn = EulerToQuaternion({0, 0, 0.5F});
    struct Case
    {
        const char* name;
        std::function<void(Transform&transform, Transform&ship)> before, after;
        Vector3f end;
    };
    const auto nothing = [](Transform&, Transform&) {};
    const Case cases[] = {
        {"it gets another parent", nothing, [](Transform& t, Transform&) { t.SetParent(nullptr); }, place},
        {"its ship moves",
         nothing,
         [](Transform&, Transform& ship) {
             ship.SetPosition({1, 0, 0});
         },
         {6, 3, 0}},
        {"its ship has moved",
         [](Transform&, Transform& ship) {
             ship.SetPosition({1, 0, 0});
         },
         nothing, place},
        {"its transform was elsewhere",
         [](Transform& t, Transform&) {
             t.SetPositionAndRotation({9, 9, 9}, EulerToQuaternion({0, 1, 0}));
         },
         nothing, place},
        {"its transform is placed later",
         nothing,
         [](Transform& t, Transform&) {
             t.SetPosition({9, 0, 0});
         },
         {9, 0, 0}},
        {"it is off for a moment", nothing,
         [](Transform& t, Transform&)
         {
             t.GetGameObject().SetActive(false);
             t.GetGameObject().SetActive(true);
         },
         place},
    };
    for (const Case& each : cases)
        for (const bool isKinematic : {false, true})
            for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate})
            {
                SCOPED_TRACE(std::string(each.name) + (isKinematic ? ", kinematic" : "") +
                             (interpolation ? ", interpolated" : ""));
                Transform& ship = *MakeGameObject("Ship", Vector3f::kZero).GetTransform();
                Rigidbody& body = MakeBody();
                Transform& transform = body.GetTransform();
                transform.SetParent(&ship);
                body.SetIsKinematic(isKinematic);
                body.SetInterpolation(interpolation);
                Step(2);
                each.before(transform, ship);
                body.SetPosition(place);
                body.SetRotation(turn);
                each.after(transform, ship);
                Step(2);
                EXPECT_LT(Magnitude(body.GetPosition() - each.end), 1e-4F);
                EXPECT_GT(std::abs(Dot(body.GetRotation(), turn)), 0.99999F);
                DestroyObjectImmediate(&body.GetGameObject());
            }
}

/// Else a hero who is put elsewhere is torn apart for some frames.
TEST_F(RigidbodyTest, KinematicBodiesAreSeenToJumpWithOthers)
{
    GetTimeManager().SetCaptureDeltaTime(0.005F); // four frames to a step
    Rigidbody &hand = MakeBody(), &sword = MakeBody();
    hand.SetIsKinematic(true);
    for (Rigidbody* body : {&hand, &sword})
        body->SetInterpolation(kInterpolate);
    for (int frame = 0; frame < 50; ++frame)
    {
        RunPhysicsFrame();
        ExpectNear(hand.GetTransform().GetPosition(), sword.GetTransform().GetPosition());
        if (frame % 5 == 4)
            for (Rigidbody* body : {&hand, &sword})
            {
                body->SetPosition({float(frame % 2), float(frame), 0});
                body->SetRotation(EulerToQuaternion({0, float(frame), 0}));
            }
    }
}

TEST_F(RigidbodyTest, WhatIsBelowARunnerRunsBesideHimOnAShipThatAScriptMoves)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    Transform& ship = *MakeGameObject("Ship", {}).GetTransform();
    Rigidbody &runner = MakeBody(), &dog = MakeBody({1, 0, 0});
    runner.GetTransform().SetParent(&ship);
    dog.GetTransform().SetParent(&runner.GetTransform());
    runner.SetInterpolation(kInterpolate);
    Step();
    for (Rigidbody* body : {&runner, &dog})
        body->SetVelocity({0, 2, 0});
    for (int i = 0; i < 300; ++i)
    {
        ship.SetPosition(ship.GetPosition() + Vector3f(0.02F, 0, 0));
        RunPhysicsFrame();
    }
    ExpectNear(dog.GetPosition() - runner.GetPosition(), {1, 0, 0});
}

/// Scripts leave what somebody drops below him. His transform moves it between two steps.
TEST_F(RigidbodyTest, WhatARunnerHasDroppedLiesStill)
{
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    Rigidbody &runner = MakeBody(), &sword = MakeBody({5, 9, 0});
    sword.GetTransform().SetParent(&runner.GetTransform());
    for (Rigidbody* body : {&runner, &sword})
        body->SetInterpolation(kInterpolate);
    Step();
    runner.SetVelocity({20, 0, 0});
    sword.Sleep();
    for (int i = 0; i < 40; ++i)
    {
        RunPhysicsFrame();
        EXPECT_NEAR(sword.GetTransform().GetPosition().x, 5, 1e-3F) << i;
        if (i == 30)
            runner.Sleep();
    }
}

TEST_F(RigidbodyTest, BodiesAreHeldWhereBothBodyAndTransformWerePut)
{
    const Vector3f place(5, 3, 0);
    const Quaternionf turn = EulerToQuaternion({0, 0, 0.5F});
    for (const bool isFrozen : {false, true}) // or switched off
        for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate})
        {
            SCOPED_TRACE(std::string(isFrozen ? "frozen" : "off") + (interpolation ? ", interpolated" : ""));
            Rigidbody& body = MakeBody();
            Transform& transform = body.GetTransform();
            body.SetInterpolation(interpolation);
            Step();
            transform.SetRotation(turn);
            body.SetPosition(place);
            if (isFrozen)
                body.SetConstraints(kFreezePosition);
            else
                body.GetGameObject().SetActive(false);
            Step();
            EXPECT_EQ(transform.GetPosition(), place);
            EXPECT_GT(std::abs(Dot(transform.GetRotation(), turn)), 0.99999F);
        }
}

TEST_F(RigidbodyTest, BodiesAreSeenWhereTheyAreOnceNobodyInterpolatesThem)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    Rigidbody& body = MakeBody();
    body.SetInterpolation(kInterpolate);
    body.SetVelocity({10, 0, 0});
    for (int i = 0; i < 10; ++i)
        RunPhysicsFrame();
    EXPECT_LT(body.GetTransform().GetPosition().x, body.GetPosition().x - 0.01F);
    body.SetInterpolation(kDontInterpolate);
    EXPECT_EQ(body.GetTransform().GetPosition(), body.GetPosition()) << "in slow motion, no step follows soon";
}

TEST_F(RigidbodyTest, WhoIsPutOnAShipTurnsWithIt)
{
    for (const bool isKinematic : {false, true})
        for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate})
        {
            Transform& ship = *MakeGameObject("Ship", Vector3f::kZero).GetTransform();
            Rigidbody& sailor = MakeBody();
            sailor.GetTransform().SetParent(&ship);
            sailor.SetIsKinematic(isKinematic);
            sailor.SetInterpolation(interpolation);
            Step(2);
            sailor.SetPosition({5, 3, 0});
            ship.SetRotation(EulerToQuaternion({0, 0, kPi / 2}));
            Step(2);
            EXPECT_LT(Magnitude(sailor.GetPosition() - Vector3f(-3, 5, 0)), 0.001F) << isKinematic << interpolation;
        }
}

/// Those who are kinematic go with it, as they do in a step.
TEST_F(RigidbodyTest, SailorsAreWhereTheyAreSeenWhenAPlacedShipLosesItsBody)
{
    for (const bool isKinematic : {false, true})
    {
        Rigidbody &ship = MakeBody(), &sailor = MakeBody();
        sailor.GetTransform().SetParent(&ship.GetTransform());
        sailor.SetIsKinematic(isKinematic);
        Step(2);
        ship.SetPosition({5, 0, 0});
        DestroyObjectImmediate(&ship);
        Step(2);
        EXPECT_EQ(sailor.GetTransform().GetPosition().x, isKinematic ? 5 : 0);
        EXPECT_EQ(sailor.GetPosition().x, isKinematic ? 5 : 0);
    }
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

TEST_F(RigidbodyTest, SailorsWalkByMovePositionOnShipsThatScriptsMove)
{
    GetTimeManager().SetCaptureDeltaTime(0.007F);
    for (const RigidbodyInterpolation interpolation : {kDontInterpolate, kInterpolate, kExtrapolate})
        for (int way = 0; way < 6; ++way)
        {
            const bool isKinematic = way % 2;
            const int moment = way / 2; // in FixedUpdate, after the step, in Update
            SCOPED_TRACE("interpolation " + std::to_string(interpolation) + ", way " + std::to_string(way));
            Transform& ship = *MakeGameObject("Ship", Vector3f::kZero).GetTransform();
            Rigidbody& sailor = MakeBody();
            sailor.GetTransform().SetParent(&ship);
            sailor.SetIsKinematic(isKinematic);
            sailor.SetInterpolation(interpolation);
            const auto sail = [&](int now)
            { now == moment ? ship.SetPosition(ship.GetPosition() + Vector3f(0.03F, 0, 0)) : void(); };
            for (int i = 0; i < 100; ++i)
            {
                RunFrame(
                    [&]
                    {
                        sail(0);
                        sailor.MovePosition(sailor.GetPosition() + Vector3f(0, 0.02F, 0));
                    },
                    [&] { sail(1); });
                sail(2);
            }
            const Vector3f place = sailor.GetTransform().GetLocalPosition();
            EXPECT_NEAR(place.x, 0, 1e-3F);
            EXPECT_NEAR(place.y, 0.7F, 0.041F);
            DestroyObjectImmediate(&ship.GetGameObject());
        }
}
