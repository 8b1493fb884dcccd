#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Joints/CharacterJoint.h"
#include "Modules/Physics/Joints/ConfigurableJoint.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/Joints/SpringJoint.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"

#include <functional>
#include <gtest/gtest.h>

struct JointTest : testing::Test, PhysicsSystem
{
    /// Floats until it is pushed.
    static Rigidbody& MakeBody(const Vector3f& position = Vector3f::kZero)
    {
        auto& body = Add<Rigidbody>(MakeGameObject("Body", position));
        Add<BoxCollider>(body.GetGameObject());
        body.SetUseGravity(false);
        body.SetAngularDrag(0);
        return body;
    }
    template <class T>
    static T& MakeJoint(const Vector3f& position = Vector3f::kZero)
    {
        return Add<T>(MakeBody(position).GetGameObject());
    }

    static Rigidbody& GetBody(const Component& component)
    {
        return *component.GetGameObject().GetComponent<Rigidbody>();
    }
    static void ExpectNear(const Vector3f& a, const Vector3f& b, float tolerance = 1e-3F)
    {
        EXPECT_LT(Magnitude(a - b), tolerance) << a.x << ' ' << a.y << ' ' << a.z;
    }
};

TEST_F(JointTest, HingesSwingAndTellTheirAngle)
{
    auto& hinge = MakeJoint<HingeJoint>({1, 0, 0});
    hinge.SetAnchor({-1, 0, 0});
    hinge.SetAxis({0, 0, 1});
    ExpectNear(hinge.GetConnectedAnchor(), Vector3f::kZero);
    EXPECT_EQ(hinge.GetAngle(), 0);
    GetBody(hinge).SetUseGravity(true);
    float lowest = 0;
    for (int i = 0; i < 100; ++i)
    {
        Step();
        const Vector3f position = hinge.GetTransform().GetPosition();
        EXPECT_NEAR(Magnitude(position), 1, 0.01F);
        EXPECT_NEAR(position.z, 0, 1e-3F);
        EXPECT_NEAR(hinge.GetAngle(), std::atan2(position.y, position.x) * 57.29578F, 0.5F);
        EXPECT_NEAR(hinge.GetVelocity(), GetBody(hinge).GetAngularVelocity().z * 57.29578F, 0.1F);
        lowest = std::min(lowest, position.y);
    }
    EXPECT_LT(lowest, -0.99F);
}

TEST_F(JointTest, ChainsOfLightLinksCarryLoads)
{
    constexpr float kLink = 0.25F, kStart = 0.5F;
    constexpr int kLinks = 12;
    for (const auto& [solver, load] : {std::pair(0, 10.F), std::pair(1, 50.F)})
    {
        SCOPED_TRACE(solver);
        SetSolver(solver);
        std::vector<Rigidbody*> bodies;
        for (int i = 0; i <= kLinks; ++i)
        {
            bodies.push_back(&MakeBody({kStart + kLink * float(i), 0, 0}));
            bodies[i]->GetGameObject().GetComponent<BoxCollider>()->SetSize({kLink, 0.05F, 0.05F});
            bodies[i]->SetUseGravity(true);
            bodies[i]->SetMass(i < kLinks ? 0.5F : load);
            auto& joint = Add<HingeJoint>(bodies[i]->GetGameObject());
            joint.SetAnchor({-kLink / 2, 0, 0});
            joint.SetAxis({0, 0, 1});
            if (i > 0)
                joint.SetConnectedBody(bodies[i - 1]);
        }
        for (int i = 0; i < 200; ++i)
        {
            Step();
            for (const Rigidbody* body : bodies)
                ASSERT_LT(Magnitude(body->GetVelocity()), 20);
        }
        const Vector3f start = Vector3f(kStart - kLink / 2, 0, 0);
        EXPECT_NEAR(Magnitude(bodies[kLinks]->GetPosition() - start), kLink * (kLinks + 0.5F), 0.5F);
        for (const Rigidbody* body : bodies)
            DestroyObjectImmediate(&body->GetGameObject());
    }
}

TEST_F(JointTest, WhatHangsOnSpringsCalmsDown)
{
    for (const int solver : {0, 1})
    {
        SetSolver(solver);
        Rigidbody& trampoline = MakeBody();
        for (const Vector3f& corner : {Vector3f(-1, 0, -1), Vector3f(-1, 0, 1), Vector3f(1, 0, -1), Vector3f(1, 0, 1)})
        {
            auto& joint = Add<SpringJoint>(trampoline.GetGameObject());
            joint.SetAnchor(corner);
            joint.SetSpring(100);
        }
        Rigidbody& lamp = MakeBody({10, 0, 0});
        auto& joint = Add<ConfigurableJoint>(lamp.GetGameObject());
        using S = ConfigurableJointSettings;
        for (auto axis : {&S::xMotion, &S::yMotion, &S::zMotion})
            joint.SetMotion(axis, kMotionLimited);
        joint.SetLinearLimit({.limit = 0.01F});
        joint.SetLimitSpring(&S::linearLimitSpring, {.spring = 400, .damper = 1});
        for (Rigidbody* body : {&trampoline, &lamp})
        {
            body->SetUseGravity(true);
            body->SetVelocity({1, 0, 0.3F});
        }
        Step(200);
        for (Rigidbody* body : {&trampoline, &lamp})
        {
            EXPECT_LT(Magnitude(body->GetVelocity()), 0.9F) << "solver " << solver;
            DestroyObjectImmediate(&body->GetGameObject());
        }
    }
}

TEST_F(JointTest, HoldsFirmlyWhatHangsBesideSprings)
{
    for (const int solver : {0, 1})
    {
        SetSolver(solver);
        std::vector<Rigidbody*> lamps;
        for (int i = 0; i < 8; ++i) // four joints are solved together
        {
            Rigidbody& lamp = *lamps.emplace_back(&MakeBody({float(i) * 5, 0, 0}));
            lamp.SetUseGravity(true);
            if (i % 2)
                Add<FixedJoint>(lamp.GetGameObject());
            else
                Add<SpringJoint>(lamp.GetGameObject()).SetSpring(50);
        }
        Step(30);
        for (size_t i = 1; i < lamps.size(); i += 2)
            EXPECT_GT(lamps[i]->GetPosition().y, -0.001F) << "solver " << solver;
        for (const Rigidbody* lamp : lamps)
            DestroyObjectImmediate(&lamp->GetGameObject());
    }
}

/// Scripts often freeze what must not tip over. A joint to the world or a kinematic body goes on holding it.
TEST_F(JointTest, HoldsWhatIsFrozen)
{
    for (const int solver : {0, 1})
        for (const int frozen : {0, int(kFreezeRotationX), int(kFreezeRotationZ), kFreezeRotationX | kFreezeRotationZ})
        {
            SetSolver(solver);
            Rigidbody &door = MakeBody(), &shelf = MakeBody({10, 0, 0});
            Add<HingeJoint>(door.GetGameObject()).SetAxis(Vector3f::kYAxis);
            Add<FixedJoint>(shelf.GetGameObject());
            for (Rigidbody* body : {&door, &shelf})
            {
                body->SetConstraints(frozen);
                body->GetGameObject().GetComponent<Joint>()->SetAnchor({-1, 0.5F, -0.3F});
                body->SetUseGravity(true);
                body->SetVelocity({0, 0, 1});
            }
            Step(50);
            EXPECT_NEAR(AngularDistance(door.GetRotation(), Quaternionf::kIdentity), 0.8F, 0.1F) << "it opens";
            EXPECT_NEAR(door.GetPosition().y, 0, 0.01F);
            ExpectNear(shelf.GetPosition(), {10, 0, 0}, 0.01F);
            for (Rigidbody* body : {&door, &shelf})
                DestroyObjectImmediate(&body->GetGameObject());
        }
}

/// One alone, and several that are solved at once.
TEST_F(JointTest, HoldsWhatCountsAsLighterOrHeavier)
{
    for (const int solver : {0, 1})
        for (const int count : {1, 5})
        {
            SetSolver(solver);
            dynamic_array<FixedJoint*> joints;
            for (int i = 0; i < count; ++i)
            {
                Rigidbody &post = MakeBody({0, 0, 10 * float(i)}), &shelf = MakeBody({1, 0, 10 * float(i)});
                auto& joint = Add<FixedJoint>(shelf.GetGameObject());
                joint.SetConnectedBody(&post);
                joint.SetMassScale(3);
                joint.SetConnectedMassScale(10);
                shelf.SetVelocity({0, 1, 0});
                joints.push_back(&joint);
            }
            Step(100);
            for (FixedJoint* joint : joints)
            {
                Rigidbody &post = *joint->GetConnectedBody(), &shelf = GetBody(*joint);
                EXPECT_NEAR(Magnitude(shelf.GetPosition() - post.GetPosition()), 1, 0.01F) << "solver " << solver;
                DestroyObjectImmediate(&shelf.GetGameObject());
                DestroyObjectImmediate(&post.GetGameObject());
            }
        }
}

/// Wherever the hinge is on the arm. It hears of the weight, but not of the motor's torque.
TEST_F(JointTest, MotorsHoldWhatTheyAreStrongEnoughFor)
{
    const struct
    {
        const char* what;
        int32_t solver;
        float anchor, load, strength; ///< of the motor, as a multiple of what would do
        float minAngle, maxAngle;
    } cases[] = {{"at the end", 0, -0.5F, 10, 100, -0.1F, 0.1F},
                 {"in the middle", 0, 0, 10, 100, -0.1F, 0.1F},
                 {"other solver", 1, -0.5F, 10, 100, -0.1F, 0.1F},
                 {"too weak, at the end", 0, -0.5F, 10, 0.8F, -90, -20},
                 {"too weak, on a light arm", 0, 0, 50, 0.8F, -120, -40}};
    for (const auto& [what, solver, anchor, load, strength, minAngle, maxAngle] : cases)
    {
        SCOPED_TRACE(what);
        SetSolver(solver);
        Rigidbody &arm = MakeBody(), &weight = MakeBody({0.5F, 0, 0});
        arm.GetGameObject().GetComponent<BoxCollider>()->SetSize({1, 0.05F, 0.05F});
        weight.GetGameObject().GetComponent<BoxCollider>()->SetSize({0.1F, 0.1F, 0.1F});
        weight.SetMass(load);
        arm.SetUseGravity(true);
        weight.SetUseGravity(true);
        Add<FixedJoint>(weight.GetGameObject()).SetConnectedBody(&arm);
        auto& hinge = Add<HingeJoint>(arm.GetGameObject());
        hinge.SetAnchor({anchor, 0, 0});
        hinge.SetAxis({0, 0, 1});
        hinge.SetMotor({.targetVelocity = 0, .force = strength * 9.81F * (load * (0.5F - anchor) - anchor)});
        hinge.SetUseMotor(true);
        Step(40);
        EXPECT_GT(hinge.GetAngle(), minAngle);
        EXPECT_LT(hinge.GetAngle(), maxAngle);
        if (strength > 1)
        {
            Vector3f force, torque;
            hinge.GetCurrentForces(force, torque);
            ExpectNear(force, {0, 9.81F * (load + 1), 0}, 5);
            ExpectNear(torque, Vector3f::kZero, 0.1F);
        }
        DestroyObjectImmediate(&weight.GetGameObject());
        DestroyObjectImmediate(&arm.GetGameObject());
    }
}

/// Whatever moves the hinge, and in whatever order it is told so.
TEST_F(JointTest, HingesObeyMotorsSpringsAndLimits)
{
    const JointMotor forth = {.targetVelocity = 200, .force = 1000};
    const JointMotor back = {.targetVelocity = -200, .force = 1000};
    const struct
    {
        const char* what;
        std::function<void(HingeJoint&)> set;
        float angle;
    } cases[] = {{"limits before their use",
                  [&](HingeJoint& hinge)
                  {
                      hinge.SetLimits({.min = 45, .max = -30}); // the wrong way round
                      hinge.SetUseLimits(true);
                      hinge.SetMotor(forth);
                      hinge.SetUseMotor(true);
                  },
                  45},
                 {"use of limits before them",
                  [&](HingeJoint& hinge)
                  {
                      hinge.SetUseMotor(true);
                      hinge.SetMotor(back);
                      hinge.SetUseLimits(true);
                      hinge.SetLimits({.min = -30, .max = 45});
                  },
                  -30},
                 {"far limits",
                  [&](HingeJoint& hinge)
                  {
                      hinge.SetLimits({.min = -270, .max = 270});
                      hinge.SetUseLimits(true);
                      hinge.SetMotor(forth);
                      hinge.SetUseMotor(true);
                      hinge.SetExtendedLimits(true);
                  },
                  -90},
                 {"far limits of a new joint",
                  [&](HingeJoint& hinge)
                  {
                      hinge.SetExtendedLimits(true);
                      hinge.SetLimits({.min = -270, .max = 270});
                      hinge.SetUseLimits(true);
                      hinge.SetMotor(back);
                      hinge.SetUseMotor(true);
                      hinge.Create();
                  },
                  90},
                 {"spring",
                  [&](HingeJoint& hinge)
                  {
                      hinge.SetSpring({.spring = 100, .damper = 10, .targetPosition = 60});
                      hinge.SetUseSpring(true);
                  },
                  60},
                 {"spring within limits, after a motor",
                  [&](HingeJoint& hinge)
                  {
                      hinge.SetUseMotor(true);
                      hinge.SetUseSpring(true);
                      hinge.SetSpring({.spring = 100, .damper = 10, .targetPosition = 60});
                      hinge.SetLimits({.min = -20, .max = 20});
                      hinge.SetUseLimits(true);
                      hinge.SetUseMotor(false);
                  },
                  20}};
    for (const auto& [what, set, angle] : cases)
    {
        auto& hinge = MakeJoint<HingeJoint>();
        hinge.SetAxis({0, 1, 0});
        set(hinge);
        Step(150);
        EXPECT_NEAR(hinge.GetAngle(), angle, 1) << what;
        EXPECT_NEAR(hinge.GetVelocity(), 0, 1) << what;
        hinge.GetGameObject().Deactivate();
    }
}

/// This includes bodies that have been inside each other all the time. They only push each other apart where no joint
/// keeps them from touching.
TEST_F(JointTest, BodiesTouchAgainOnceTheirJointAllowsIt)
{
    const auto fix = [](Rigidbody& plate, Rigidbody& crate) -> FixedJoint&
    {
        auto& joint = Add<FixedJoint>(plate.GetGameObject());
        joint.SetConnectedBody(&crate);
        return joint;
    };
    const struct
    {
        const char* what;
        std::function<void(FixedJoint&)> change;
    } cases[] = {{"the joint is gone", [](FixedJoint& joint) { DestroyObjectImmediate(&joint); }},
                 {"it holds the plate alone", [](FixedJoint& joint) { joint.SetConnectedBody({}); }},
                 {"both may touch", [](FixedJoint& joint)
                  {
                      joint.SetEnableCollision(true);
                      Step();
                      DestroyObjectImmediate(&joint);
                  }}};
    for (const auto& [what, change] : cases)
    {
        SCOPED_TRACE(what);
        Rigidbody& crate = MakeBody();
        Rigidbody& plate = MakeBody({0.5F, 0, 0});
        const auto getDistance = [&] { return plate.GetPosition().x - crate.GetPosition().x; };
        FixedJoint& joint = fix(plate, crate);
        Step(5);
        EXPECT_NEAR(getDistance(), 0.5F, 1e-3F);
        change(joint);
        Step();
        const float distance = getDistance();
        EXPECT_GT(distance, 0.51F);
        EXPECT_LT(distance, 0.99F);
        fix(plate, crate); // in the midst of it
        Step(5);
        EXPECT_NEAR(getDistance(), distance, 1e-3F);
        plate.GetGameObject().Deactivate();
        crate.GetGameObject().Deactivate();
    }
}

/// Whichever of them came first.
TEST_F(JointTest, OneJointOfSeveralKeepsBodiesFromTouching)
{
    for (const bool isFirst : {true, false})
    {
        SCOPED_TRACE(isFirst);
        Rigidbody& crate = MakeBody();
        Rigidbody& plate = MakeBody({0.5F, 0, 0});
        for (const bool mayTouch : {!isFirst, isFirst})
        {
            auto& joint = Add<ConfigurableJoint>(plate.GetGameObject()); // which holds nothing
            joint.SetConnectedBody(&crate);
            joint.SetEnableCollision(mayTouch);
        }
        Step(5);
        EXPECT_NEAR(plate.GetPosition().x - crate.GetPosition().x, 0.5F, 1e-3F);
        plate.GetGameObject().Deactivate();
        crate.GetGameObject().Deactivate();
    }
}

/// Another joint in PhysX takes over, and must not forget anything.
TEST_F(JointTest, HingesKeepTheirSettingsWhenTheySwitchToASpring)
{
    auto& hinge = MakeJoint<HingeJoint>({0, 0, 3});
    hinge.SetAnchor({0, 0, 1});
    hinge.SetBreakForce(500);
    hinge.SetEnableCollision(true);
    hinge.SetMassScale(2);
    const PxTransform frame = hinge.GetPhysXJoint()->getLocalPose(PxJointActorIndex::eACTOR1);
    hinge.SetUseSpring(true);
    const PxJoint& joint = *hinge.GetPhysXJoint();
    EXPECT_TRUE(joint.is<PxD6Joint>());
    EXPECT_TRUE(joint.getLocalPose(PxJointActorIndex::eACTOR1) == frame);
    EXPECT_TRUE(joint.getConstraintFlags() & PxConstraintFlag::eCOLLISION_ENABLED);
    EXPECT_EQ(joint.getInvMassScale0(), 2);
    float force = 0, torque = 0;
    joint.getBreakForce(force, torque);
    EXPECT_EQ(force, 500);
    EXPECT_EQ(torque, std::numeric_limits<float>::max());
}

/// A spring that holds a door half open still does when the door, or its post, was switched off.
TEST_F(JointTest, AnglesOutliveAPause)
{
    for (const bool hasPost : {true, false})
    {
        SCOPED_TRACE(hasPost);
        Rigidbody& post = MakeBody();
        post.SetIsKinematic(true);
        auto& door = MakeJoint<HingeJoint>({2, 0, 0});
        door.SetAxis({0, 1, 0});
        if (hasPost)
            door.SetConnectedBody(&post);
        door.SetSpring({.spring = 1000, .damper = 100, .targetPosition = 45});
        door.SetUseSpring(true);
        Step(100);
        const auto expectAngle = [&](float angle)
        {
            const Vector3f forward = door.GetTransform().TransformDirection({1, 0, 0});
            EXPECT_NEAR(std::atan2(-forward.z, forward.x) * 57.29578F, angle, 1);
        };
        expectAngle(45);
        for (GameObject* object : {&door.GetGameObject(), &post.GetGameObject()})
        {
            object->Deactivate();
            Step(20);
            object->Activate();
            EXPECT_NEAR(door.GetAngle(), 45, 1);
            Step(100);
            expectAngle(45);
        }
        auto& copy = *CloneObject(door.GetGameObject());
        EXPECT_NEAR(copy.GetComponent<HingeJoint>()->GetAngle(), 45, 1);
        copy.Deactivate();
        // Whoever turns it meanwhile says where it belongs.
        door.GetGameObject().Deactivate();
        door.GetTransform().SetRotation(EulerToQuaternion({0, -45 * kDegreesToRadians, 0}));
        door.GetGameObject().Activate();
        EXPECT_NEAR(door.GetAngle(), 0, 1);
        Step(100);
        expectAngle(0);
        if (hasPost) // and whoever tilts the post leaves the door where it is
        {
            post.GetGameObject().Deactivate();
            post.GetTransform().SetRotation(EulerToQuaternion({1, 0, 0}));
            post.GetGameObject().Activate();
            EXPECT_NEAR(door.GetAngle(), 0, 1);
        }
        door.GetGameObject().Deactivate();
        post.GetGameObject().Deactivate();
    }
}

/// Somebody doubles a door that is shown on its way between two steps.
TEST_F(JointTest, ClonesAreAsFarOpenAsOneSeesTheOriginal)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    auto& door = MakeJoint<HingeJoint>({0, 0, 0});
    Rigidbody& body = GetBody(door);
    body.SetUseGravity(false);
    body.SetInterpolation(kInterpolate);
    Step();
    body.SetAngularVelocity({4, 0, 0});
    Step(10);
    GetTimeManager().Update(0);
    InterpolateBodies(GetDefaultPhysicsScene());
    const float angle = door.GetAngle();
    EXPECT_GT(std::abs(angle), 30);
    auto& copy = *CloneObject(door.GetGameObject());
    EXPECT_NEAR(copy.GetComponent<HingeJoint>()->GetAngle(), angle, 5);
}

/// Limits stay where they are, however often a doll is put away and taken out again.
TEST_F(JointTest, LimitsOutliveAPause)
{
    GameObject& doll = MakeBody().GetGameObject();
    GetBody(*doll.GetTransform()).SetIsKinematic(true);
    auto& limb = MakeJoint<CharacterJoint>({2, 0, 0});
    limb.GetTransform().SetParent(doll.GetTransform());
    limb.SetConnectedBody(&GetBody(*doll.GetTransform()));
    limb.SetAxis({0, 1, 0});
    for (int i = 0; i < 3; ++i)
    {
        for (int step = 0; step < 100; ++step)
        {
            GetBody(limb).AddTorque({0, 1, 0}, kForce);
            Step();
        }
        const Vector3f forward = limb.GetTransform().TransformDirection({1, 0, 0});
        EXPECT_NEAR(std::atan2(-forward.z, forward.x) * 57.29578F, 20, 1) << i;
        doll.Deactivate();
        doll.Activate();
    }
}

/// A drawer opens no further when it, or its cupboard, was off for a moment, and a weight hangs no lower; nor do
/// copies.
TEST_F(JointTest, PlacesOutliveAPause)
{
    using S = ConfigurableJointSettings;
    for (const bool isWeight : {false, true})
    {
        SCOPED_TRACE(isWeight);
        Rigidbody& post = MakeBody({0, 5, 0});
        post.SetIsKinematic(true);
        Rigidbody& body = MakeBody({0, 3, 0});
        body.SetDrag(3);
        if (isWeight)
        {
            body.SetUseGravity(true);
            auto& spring = Add<SpringJoint>(body.GetGameObject());
            spring.SetConnectedBody(&post);
            spring.SetSpring(20);
        }
        else
        {
            auto& rail = Add<ConfigurableJoint>(body.GetGameObject());
            rail.SetConnectedBody(&post);
            for (auto motion : {&S::xMotion, &S::zMotion, &S::angularXMotion, &S::angularYMotion, &S::angularZMotion})
                rail.SetMotion(motion, kMotionLocked);
            rail.SetDrive(&S::yDrive, {.positionSpring = 100, .positionDamper = 20});
            rail.SetTargetPosition({0, 0.5F, 0});
        }
        Step(300);
        const Vector3f place = body.GetPosition();
        EXPECT_LT(place.y, 2.6F);
        for (GameObject* object : {&body.GetGameObject(), &post.GetGameObject(), &body.GetGameObject()})
        {
            object->Deactivate();
            object->Activate();
            Step(300);
            ExpectNear(body.GetPosition(), place, 0.05F);
        }
        for (GameObject* object : {&body.GetGameObject(), &post.GetGameObject()})
            object->Deactivate();
        for (GameObject* object : {&body.GetGameObject(), &post.GetGameObject()}) // the post comes later
            object->Activate();
        Step(300);
        ExpectNear(body.GetPosition(), place, 0.05F);
        auto& copy = *CloneObject(body.GetGameObject());
        body.GetGameObject().Deactivate();
        Step(300);
        ExpectNear(GetBody(*copy.GetTransform()).GetPosition(), place, 0.05F);
        copy.Deactivate();
        body.GetGameObject().Activate();

        // Whoever moves it meanwhile says where it belongs.
        body.GetGameObject().Deactivate();
        body.GetTransform().SetPosition({0, 4, 0});
        body.GetGameObject().Activate();
        Step(300);
        ExpectNear(body.GetPosition(), place + Vector3f(0, 1, 0), 0.05F);
        body.GetGameObject().Deactivate();
        post.GetGameObject().Deactivate();
    }
}

/// A door stays shut while its house turns.
TEST_F(JointTest, AnglesAreThoseBetweenBothBodies)
{
    Rigidbody& house = MakeBody();
    house.SetIsKinematic(true);
    house.SetRotation(EulerToQuaternion({0, 0, 1}));
    Step();
    auto& door = MakeJoint<HingeJoint>({2, 0, 0});
    door.SetConnectedBody(&house);
    Step();
    for (Rigidbody* body : {&house, &GetBody(door)})
        body->SetRotation(EulerToQuaternion({0, 1, 0}) * body->GetRotation());
    EXPECT_NEAR(door.GetAngle(), 0, 0.1F);
}

TEST_F(JointTest, DoorsBounceOffTheirLimitsAsTheyAreTold)
{
    constexpr float kSpeed = 4;
    for (const int32_t solver : {0, 1})
        for (const float bounciness : {0.F, 0.5F, 1.F})
        {
            SetSolver(solver);
            std::vector<Rigidbody*> bodies;
            for (int i = 0; i < 4; ++i) // PhysX prepares as many at once
            {
                Rigidbody &post = MakeBody({0, 0, float(5 * i)}), &door = MakeBody({2, 0, float(5 * i)});
                post.SetIsKinematic(true);
                auto& hinge = Add<HingeJoint>(post.GetGameObject());
                hinge.SetAnchor({1, 0, 0});
                hinge.SetAxis({0, 0, 1});
                hinge.SetConnectedBody(&door);
                hinge.SetLimits({.min = -30, .max = 30, .bounciness = bounciness});
                hinge.SetUseLimits(true);
                door.SetAngularVelocity({0, 0, kSpeed});
                door.SetVelocity({0, kSpeed, 0});
                bodies.insert(bodies.end(), {&post, &door});
            }
            Step(12);
            EXPECT_NEAR(bodies.back()->GetAngularVelocity().z, -bounciness * kSpeed, 0.2F) << "solver " << solver;
            for (const Rigidbody* body : bodies)
                DestroyObjectImmediate(&body->GetGameObject());
        }
}

TEST_F(JointTest, BeamsTellWhatTurnsThemOffTheWall)
{
    for (const int32_t solver : {0, 1})
    {
        SetSolver(solver);
        Rigidbody* beams[4]; // PhysX prepares as many at once
        Vector3f force, torque;
        for (Rigidbody*& beam : beams)
        {
            beam = &MakeBody({0.5F, 0, float(2 * (&beam - beams))});
            beam->SetUseGravity(true);
            Add<FixedJoint>(beam->GetGameObject()).SetAnchor({-0.5F, 0, 0});
        }
        Step(10);
        beams[3]->GetGameObject().GetComponent<FixedJoint>()->GetCurrentForces(force, torque);
        ExpectNear(torque, {0, 0, 0.5F * 9.81F}, 0.01F);
        DestroyObjectImmediate(&beams[3]->GetGameObject());
        Step(10);
        beams[0]->GetGameObject().GetComponent<FixedJoint>()->GetCurrentForces(force, torque);
        ExpectNear(torque, {0, 0, 0.5F * 9.81F}, 0.01F);

        GameObject &robot = MakeGameObject("Robot", {-3, 0, 0}), &hand = MakeGameObject("Hand", {-1, 0, 0});
        hand.GetTransform()->SetParent(robot.GetTransform());
        Add<ArticulationBody>(robot).SetImmovable(true);
        auto& joint = *beams[0]->GetGameObject().GetComponent<FixedJoint>();
        joint.SetConnectedArticulationBody(&Add<ArticulationBody>(hand));
        Step(10);
        joint.GetCurrentForces(force, torque);
        ExpectNear(torque, {0, 0, 0.5F * 9.81F}, 0.2F);
        DestroyObjectImmediate(&robot);
        for (int i = 0; i < 3; ++i)
            DestroyObjectImmediate(&beams[i]->GetGameObject());
    }
}

TEST_F(JointTest, FixedJointsHoldUntilTheyBreak)
{
    Rigidbody& crane = MakeBody({0, 5, 0});
    crane.SetIsKinematic(true);
    auto& load = MakeJoint<FixedJoint>({0, 3, 0});
    const PPtr<FixedJoint> joint = &load;
    Rigidbody& body = GetBody(load);
    body.SetUseGravity(true);
    load.SetConnectedBody(&crane);
    Step(20);
    ExpectNear(body.GetPosition(), {0, 3, 0});
    Vector3f force, torque;
    load.GetCurrentForces(force, torque);
    EXPECT_NEAR(Magnitude(force), 9.81F, 0.1F);

    crane.MovePosition({0, 5.1F, 0});
    Step();
    ExpectNear(body.GetPosition(), {0, 3.1F, 0}, 0.02F);

    load.SetBreakForce(5);
    Step(30);
    EXPECT_FALSE(joint);
    EXPECT_LT(body.GetPosition().y, 2.5F);
}

TEST_F(JointTest, BodiesComeAndGo)
{
    CapturedLog log;
    Rigidbody& post = MakeBody({0, 2, 0});
    post.SetIsKinematic(true);
    auto& load = MakeJoint<FixedJoint>({3, 2, 0});
    Rigidbody& body = GetBody(load);
    body.SetUseGravity(true);
    load.SetConnectedBody(&post);
    load.SetConnectedBody(&body); // refused
    EXPECT_EQ(load.GetConnectedBody(), PPtr<Rigidbody>(&post));
    EXPECT_EQ(log.TakeText(), "A joint can't connect the body to itself.\n");
    load.SetConnectedArticulationBody({});
    EXPECT_EQ(log.TakeText(), "");

    // It sleeps in the air until nothing holds it any more.
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    post.GetGameObject().Deactivate();
    load.SetConnectedBody(&post); // that is away: the world holds it, where it is
    Step(20);
    ExpectNear(body.GetPosition(), {3, 2, 0});
    post.GetGameObject().Activate();
    load.SetConnectedBody(&post);
    Step(100);
    EXPECT_TRUE(body.IsSleeping());
    load.GetGameObject().Deactivate();
    EXPECT_FALSE(load.GetPhysXJoint());
    load.GetGameObject().Activate();
    Step(20);
    ExpectNear(body.GetPosition(), {3, 2, 0});

    DestroyObjectImmediate(&post.GetGameObject());
    Step(20);
    load.SetConnectedBody({});
    Step();
    DestroyObjectImmediate(&load);
    const float height = body.GetPosition().y;
    Step(20);
    EXPECT_LT(body.GetPosition().y, height - 0.1F);
}

TEST_F(JointTest, JointsTakeHoldOfWhatComesBack)
{
    for (const bool isArticulation : {false, true})
    {
        GameObject& hook = MakeGameObject("Hook", {0, 5, 0});
        auto& load = MakeJoint<FixedJoint>({0, 3, 0});
        GetBody(load).SetUseGravity(true);
        if (isArticulation)
        {
            auto& body = Add<ArticulationBody>(hook);
            body.SetImmovable(true);
            load.SetConnectedArticulationBody(&body);
        }
        else
        {
            auto& body = Add<Rigidbody>(hook);
            body.SetIsKinematic(true);
            load.SetConnectedBody(&body);
        }
        hook.SetActive(false);
        Step(5);
        const float height = GetBody(load).GetPosition().y;
        EXPECT_LT(height, 2.99F) << isArticulation; // nothing held it
        hook.SetActive(true);
        Step(50);
        EXPECT_NEAR(GetBody(load).GetPosition().y, height, 0.05F) << isArticulation;

        Step(100);
        ASSERT_TRUE(GetBody(load).IsSleeping()) << isArticulation;
        hook.SetActive(false);
        Step(20);
        EXPECT_LT(GetBody(load).GetPosition().y, height - 0.1F) << isArticulation;
        load.GetGameObject().SetActive(false);
    }
}

/// Scripts may want to go on from there.
TEST_F(JointTest, NewJointsTellWhereTheyHold)
{
    auto& hinge = MakeJoint<HingeJoint>({3, 4, 5});
    ExpectNear(hinge.GetConnectedAnchor(), {3, 4, 5});
    Rigidbody& post = MakeBody({1, 1, 1});
    post.GetGameObject().Deactivate();
    hinge.SetConnectedBody(&post);
    ExpectNear(hinge.GetConnectedAnchor(), {2, 3, 4});
    hinge.SetConnectedBody(nullptr);
    hinge.SetAutoConfigureConnectedAnchor(false);
    Step(20);
    ExpectNear(hinge.GetTransform().GetPosition(), {3, 4, 5}, 0.01F);
}

/// The world holds a door where it is, not where its post had it.
TEST_F(JointTest, DoorsStayWhereTheyAreWithoutTheirPost)
{
    for (const bool isPostForgotten : {true, false})
    {
        Rigidbody& post = MakeBody({0, 5, 0});
        auto& door = MakeJoint<HingeJoint>({2, 3, 0});
        door.SetConnectedBody(&post);
        post.GetGameObject().Deactivate();
        door.SetConnectedBody(isPostForgotten ? nullptr : &post);
        Step(20);
        ExpectNear(door.GetTransform().GetPosition(), {2, 3, 0}, 0.01F);
    }
}

TEST_F(JointTest, WhatHasLostItsPostStaysFree)
{
    const std::function<Joint&(Joint&)> deeds[] = {
        [](Joint& joint) -> Joint&
        {
            joint.GetGameObject().SetActive(false);
            joint.GetGameObject().SetActive(true);
            return joint;
        },
        [](Joint& joint) -> Joint& { return *CloneObject(joint.GetGameObject())->GetComponent<Joint>(); },
        [](Joint& joint) -> Joint&
        {
            static_cast<HingeJoint&>(joint).SetUseMotor(true);
            return joint;
        }};
    for (const auto& deed : deeds)
    {
        Rigidbody& post = MakeBody({0, 5, 0});
        auto& lamp = MakeJoint<HingeJoint>({0, 3, 0});
        GetBody(lamp).SetUseGravity(true);
        lamp.SetConnectedBody(&post);
        DestroyObjectImmediate(&post.GetGameObject());
        const Rigidbody& body = GetBody(deed(lamp));
        Step(25);
        EXPECT_LT(body.GetPosition().y, 2) << &deed - deeds;
    }
}

TEST_F(JointTest, AnchorsGrowWithTheirBodies)
{
    GameObject& puppet = MakeGameObject("Puppet", {0, 0, 0});
    Rigidbody& body = MakeBody();
    body.SetIsKinematic(true);
    auto& limb = MakeJoint<HingeJoint>({0, -2, 0});
    body.GetTransform().SetParent(puppet.GetTransform());
    limb.GetTransform().SetParent(puppet.GetTransform());
    limb.SetAnchor({0, 1, 0});
    limb.SetConnectedBody(&body);
    puppet.GetTransform()->SetLocalScale({0.5F, 0.5F, 0.5F});
    Step(50);
    ExpectNear(limb.GetTransform().GetPosition(), {0, -1, 0}, 0.01F);
    limb.GetTransform().SetLocalScale({1, 2, 1});
    Step(50);
    ExpectNear(limb.GetTransform().GetPosition(), {0, -1, 0}, 0.01F); // alone it grows where it is
    limb.SetAutoConfigureConnectedAnchor(false);
    limb.GetTransform().SetLocalScale({1, 4, 1});
    Step(50);
    ExpectNear(limb.GetTransform().GetPosition(), {0, -2, 0}, 0.01F);
}

/// A wagon is coupled on while a train is shown on its way between two steps.
TEST_F(JointTest, TiesBodiesWhereThePhysicsHasThem)
{
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    enum Last
    {
        kLikeTheOthers,
        kNotInterpolated,
        kNew,
        kNewOnBoard,
        kPlacedByPhysics
    };
    for (const Last last : {kLikeTheOthers, kNotInterpolated, kNew, kNewOnBoard, kPlacedByPhysics})
    {
        std::vector<Rigidbody*> train;
        const auto addWagon = [&](float x) -> Rigidbody&
        {
            train.push_back(&MakeBody({x, 0, 0}));
            train.back()->SetVelocity({20, 0, 0});
            train.back()->SetInterpolation(kInterpolate);
            return *train.back();
        };
        const auto couple = [&](int i) { Add<FixedJoint>(train[i]->GetGameObject()).SetConnectedBody(train[i - 1]); };
        for (int i = 0; i < 3; ++i)
            addWagon(float(i) * 1.5F);
        couple(1);
        couple(2);
        if (last != kNew && last != kNewOnBoard)
            addWagon(4.5F).SetInterpolation(last == kNotInterpolated ? kDontInterpolate : kInterpolate);
        Step(2);
        GetTimeManager().Update(0);
        InterpolateBodies(GetDefaultPhysicsScene());
        if (last == kNew)
            addWagon(train[2]->GetTransform().GetPosition().x + 1.5F);
        if (last == kNewOnBoard)
        {
            GameObject& door = MakeGameObject("Door", train[2]->GetTransform().GetPosition() + Vector3f(1.5F, 0, 0));
            door.GetTransform()->SetParent(&train[2]->GetTransform());
            train.push_back(&Add<Rigidbody>(door));
            train.back()->SetUseGravity(false);
            train.back()->SetVelocity({20, 0, 0});
        }
        if (last == kPlacedByPhysics)
            train[3]->SetPosition(train[2]->GetPosition() + Vector3f(1.5F, 0, 0));
        couple(3);
        for (int i = 0; i < 5; ++i)
        {
            Step();
            for (Rigidbody* wagon : train)
                ExpectNear(wagon->GetVelocity(), {20, 0, 0});
        }
        ExpectNear(train[3]->GetPosition() - train[2]->GetPosition(), {1.5F, 0, 0});
        for (Rigidbody* wagon : train)
            wagon->GetGameObject().Deactivate();
    }
    Rigidbody& magnet = MakeBody();
    auto& nail = MakeJoint<FixedJoint>({5, 0, 0});
    nail.SetConnectedBody(&magnet);
    GetBody(nail).SetPosition({1, 0, 0}); // its transform follows later
    nail.SetConnectedBody(nullptr);
    Step();
    ExpectNear(nail.GetTransform().GetPosition(), {1, 0, 0});
}

/// Somebody doubles a machine part by part.
TEST_F(JointTest, MachinesGrowAsAWhole)
{
    Rigidbody& crane = MakeBody();
    auto& arm = MakeJoint<FixedJoint>({0, 2, 1});
    arm.SetAnchor({0, -0.5F, 0});
    arm.SetConnectedBody(&crane);
    for (Transform* part : {&crane.GetTransform(), &arm.GetTransform()})
    {
        part->SetLocalScale({2, 2, 2});
        part->SetPosition(part->GetPosition() * 2);
    }
    Step(20);
    ExpectNear(arm.GetTransform().GetPosition(), {0, 4, 2});
}

TEST_F(JointTest, LimbsGrowOutOfNothing)
{
    Transform& seed = *MakeGameObject("Seed", {}).GetTransform();
    Rigidbody& trunk = MakeBody({0, 1, 0});
    Rigidbody& branch = MakeBody({2, 1, 0});
    trunk.GetTransform().SetParent(&seed);
    branch.GetTransform().SetParent(&seed);
    seed.SetLocalScale(Vector3f::kZero);
    Step();
    auto& joint = Add<FixedJoint>(branch.GetGameObject());
    joint.SetAnchor({-1, 0, 0});
    joint.SetConnectedBody(&trunk);
    for (const float scale : {0.0F, 0.5F, 1.0F})
    {
        seed.SetLocalScale(Vector3f::kOne * scale);
        Step(5);
    }
    ExpectNear(branch.GetTransform().GetLocalPosition(), {2, 1, 0});
}

TEST_F(JointTest, MirroredLimbsStayWhereTheyAre)
{
    GameObject& puppet = MakeGameObject("Puppet", {1, 2, 3});
    puppet.GetTransform()->SetLocalScale({-1, 1, 1});
    const auto makePart = [&](const Vector3f& position, const Vector3f& angles) -> Rigidbody&
    {
        GameObject& part = MakeGameObject("Part", position);
        part.GetTransform()->SetLocalRotation(EulerToQuaternion(angles));
        part.GetTransform()->SetParent(puppet.GetTransform(), Transform::kKeepLocalPose);
        auto& body = Add<Rigidbody>(part);
        body.SetUseGravity(false);
        return body;
    };
    Rigidbody& chest = makePart({0, 1, 0}, {0.1F, 0.2F, 0.3F});
    for (Rigidbody* const holder : {static_cast<Rigidbody*>(nullptr), &chest})
    {
        Rigidbody& limb = makePart({2, 0, 0}, {0.3F, 0.4F, 0.5F});
        auto& joint = Add<HingeJoint>(limb.GetGameObject());
        joint.SetConnectedBody(holder);
        joint.SetAnchor({-1, 0.5F, 0});
        joint.SetAxis({0.2F, 0, 1});
        const Vector3f position = limb.GetTransform().GetPosition();
        const Quaternionf rotation = limb.GetTransform().GetRotation();
        Step(20);
        ExpectNear(limb.GetTransform().GetPosition(), position);
        EXPECT_LT(AngularDistance(limb.GetTransform().GetRotation(), rotation), 0.01F);
        joint.SetMotor({.targetVelocity = 90, .force = 1000});
        joint.SetUseMotor(true);
        Step(20);
        EXPECT_GT(joint.GetVelocity(), 80);
        EXPECT_GT(joint.GetAngle(), 10);
    }
}

/// Two fighters who hold each other turn round, each by a scale of its own: that turns nobody's body.
TEST_F(JointTest, WhoHoldsAnotherKeepsItsTurnWhenBothAreFlipped)
{
    Rigidbody &holder = MakeBody({0, 1, 0}), &held = MakeBody({2, 1, 0});
    const Quaternionf turn = EulerToQuaternion({0, 0.5F, 0});
    held.GetTransform().SetRotation(turn);
    Add<FixedJoint>(held.GetGameObject()).SetConnectedBody(&holder);
    for (Rigidbody* body : {&holder, &held})
    {
        body->SetUseGravity(false);
        body->GetTransform().SetLocalScale({-1, 1, 1});
        Step(20);
    }
    EXPECT_LT(AngularDistance(held.GetTransform().GetRotation(), holder.GetTransform().GetRotation() * turn), 0.01F);
}

TEST_F(JointTest, LimbsStayOnWhoeverTurnsRoundOrGrows)
{
    const Vector3f scales[] = {{-1, 1, 1}, {1, 1, 1}, {1, -1, 1}, {2, 2, 2}, {-3, 3, 3}};
    GameObject& puppet = MakeGameObject("Puppet", {1, 2, 3});
    Rigidbody* bodies[3]; // the chest is below the puppet, and what it wears below itself
    for (int i = 0; i < 3; ++i)
    {
        GameObject& part = MakeGameObject("Part", {float(i), 2, 1});
        part.GetTransform()->SetRotation(EulerToQuaternion({0.3F * float(i), 0.4F, 0.5F}));
        part.GetTransform()->SetParent((i == 2 ? bodies[0]->GetGameObject() : puppet).GetTransform());
        bodies[i] = &Add<Rigidbody>(part);
        bodies[i]->SetUseGravity(false);
    }
    auto& arm = Add<FixedJoint>(bodies[1]->GetGameObject());
    arm.SetAnchor({-1, 0.5F, 0});
    arm.SetConnectedBody(bodies[0]);
    auto& belt = Add<FixedJoint>(bodies[0]->GetGameObject());
    belt.SetAnchor({0.5F, 1, 0});
    belt.SetConnectedBody(bodies[2]);
    for (GameObject* const whole : {&puppet, &bodies[0]->GetGameObject()})
        for (const Vector3f& scale : scales)
        {
            if (whole != &puppet)
                arm.GetGameObject().SetActive(false); // it isn't part of that
            whole->GetTransform()->SetLocalScale(scale);
            Vector3f positions[3];
            for (int i = 0; i < 3; ++i)
                positions[i] = bodies[i]->GetTransform().GetPosition();
            Step(20);
            for (int i = 0; i < 3; ++i)
                ExpectNear(bodies[i]->GetTransform().GetPosition(), positions[i], 0.01F);
        }
}

TEST_F(JointTest, SwordsStayNearHandsThatTurnRound)
{
    Rigidbody& hand = MakeBody();
    hand.SetIsKinematic(true);
    Joint* const grips[] = {&MakeJoint<FixedJoint>({0.5F, 0, 0}), &MakeJoint<HingeJoint>({0.5F, 0, 0})};
    for (Joint* grip : grips)
    {
        grip->GetGameObject().GetComponent<BoxCollider>()->SetEnabled(false);
        grip->SetAnchor({-0.5F, 0, 0});
        grip->SetConnectedBody(&hand);
    }
    for (const float angle : {2.5F, 3.1F, kPi})
    {
        hand.GetTransform().SetRotation(EulerToQuaternion({0, angle, 0}));
        for (int step = 0; step < 10; ++step)
        {
            Step();
            for (const Joint* grip : grips)
                EXPECT_LT(Magnitude(GetBody(*grip).GetPosition()), 2) << angle;
        }
        hand.GetTransform().SetRotation(Quaternionf::kIdentity);
        Step(10);
    }
}

TEST_F(JointTest, SpringJointsKeepDistances)
{
    auto& spring = MakeJoint<SpringJoint>({4, 0, 0});
    spring.SetAutoConfigureConnectedAnchor(false);
    spring.SetConnectedAnchor(Vector3f::kZero);
    GetBody(spring).SetDrag(20); // no swinging
    spring.SetSpring(100);
    spring.SetMinDistance(2); // the larger one
    spring.SetMaxDistance(1);
    Step(200);
    EXPECT_NEAR(spring.GetTransform().GetPosition().x, 2, 0.1F);
    GetBody(spring).SetPosition({0.5F, 0, 0});
    Step(200);
    EXPECT_NEAR(spring.GetTransform().GetPosition().x, 1, 0.1F);
    spring.SetTolerance(0);
    EXPECT_EQ(spring.GetTolerance(), 1e-20F);
}

TEST_F(JointTest, LimbsStayWithinTheirLimits)
{
    auto& limb = MakeJoint<CharacterJoint>();
    limb.SetAxis({0, 0, 1});
    limb.SetSwingAxis({0, 0, 5}); // no second direction: x is found
    limb.SetSwing1Limit({.limit = 30});
    const struct
    {
        Vector3f spin;
        float angle;
    } cases[] = {{{0, 0, 3}, 20}, {{0, 0, -3}, 70}, {{3, 0, 0}, 40}, {{0, -3, 0}, 30}};
    for (const auto& [spin, angle] : cases)
    {
        GetBody(limb).SetRotation(Quaternionf::kIdentity);
        GetBody(limb).SetAngularVelocity(Vector3f::kZero);
        for (int i = 0; i < 100; ++i)
        {
            GetBody(limb).AddTorque(spin, kForce);
            Step();
        }
        EXPECT_NEAR(AngularDistance(GetBody(limb).GetRotation(), Quaternionf::kIdentity) * 57.29578F, angle, 2);
    }

    const auto* joint = limb.GetPhysXJoint()->is<PxD6Joint>();
    limb.SetLowTwistLimit({.limit = 80});
    EXPECT_EQ(limb.GetLowTwistLimit().limit, 70);
    EXPECT_EQ(joint->getMotion(PxD6Axis::eTWIST), PxD6Motion::eLOCKED);
    for (const auto& [limit, stored] :
         std::initializer_list<std::pair<float, float>>{{2, 3}, {-10, 3}, {200, 177}, {0, 0}})
    {
        limb.SetSwing2Limit({.limit = limit});
        EXPECT_EQ(limb.GetSwing2Limit().limit, stored);
    }
    EXPECT_EQ(joint->getMotion(PxD6Axis::eSWING2), PxD6Motion::eLOCKED);
}

TEST_F(JointTest, ConfigurableJointsLimitAndDrive)
{
    using S = ConfigurableJointSettings;
    auto& slider = MakeJoint<ConfigurableJoint>({0, 1, 0});
    GetBody(slider).SetUseGravity(true);
    for (auto motion : {&S::yMotion, &S::zMotion, &S::angularXMotion, &S::angularYMotion, &S::angularZMotion})
        slider.SetMotion(motion, kMotionLocked);
    slider.SetMotion(&S::xMotion, kMotionLimited);
    slider.SetLinearLimit({.limit = 1});
    slider.SetDrive(&S::xDrive, {.positionSpring = 100, .positionDamper = 20});
    slider.SetTargetPosition({-0.5F, 0, 0});
    Step(200);
    ExpectNear(slider.GetTransform().GetPosition(), {0.5F, 1, 0}, 0.01F);
    slider.SetTargetPosition({-9, 0, 0});
    Step(200);
    ExpectNear(slider.GetTransform().GetPosition(), {1, 1, 0}, 0.02F);
    slider.SetLinearLimit({.limit = 0.0001F});
    EXPECT_EQ(slider.GetSettings().linearLimit.limit, 0.001F);

    // Only the drives of the present mode turn it.
    auto& compass = MakeJoint<ConfigurableJoint>({0, 3, 0});
    compass.SetDrive(&S::slerpDrive, {.positionSpring = 100, .positionDamper = 20});
    compass.SetTargetRotation(EulerToQuaternion({1, 0, 0}));
    compass.SetRotationDriveMode(1);
    compass.SetRotationDriveMode(0);
    Step(50);
    EXPECT_NEAR(AngularDistance(compass.GetTransform().GetRotation(), Quaternionf::kIdentity), 0, 0.01F);

    CapturedLog log;
    for (const Quaternionf& rotation : {Quaternionf(0, 0, 0, 0), Quaternionf(0, 0, 0, 2)})
    {
        slider.SetTargetRotation(rotation);
        EXPECT_EQ(log.TakeText(), "Warning: Invalid quaternion rotation. Setting quaternion rotation to identity\n");
        EXPECT_EQ(slider.GetTargetRotation(), Quaternionf::kIdentity);
    }
    slider.SetTargetRotation({0, 0, 0.7F, 0.7F});
    EXPECT_EQ(slider.GetTargetRotation(), Quaternionf(0, 0, 0.7F, 0.7F));
}

TEST_F(JointTest, DrivesBeginHalfATurnAway)
{
    using S = ConfigurableJointSettings;
    for (const int32_t mode : {0, 1})
        for (const Vector3f& axis : {Vector3f::kXAxis, Vector3f::kYAxis, Vector3f::kZAxis})
        {
            auto& joint = MakeJoint<ConfigurableJoint>();
            joint.SetRotationDriveMode(mode);
            for (const auto drive : {&S::slerpDrive, &S::angularXDrive, &S::angularYZDrive})
                joint.SetDrive(drive, {.positionSpring = 20, .positionDamper = 3});
            joint.SetTargetRotation(Quaternionf(axis.x, axis.y, axis.z, 0));
            Step(300);
            EXPECT_GT(AngularDistance(joint.GetTransform().GetRotation(), Quaternionf::kIdentity), 3.1F)
                << mode << ' ' << axis.x << axis.y << axis.z;
            DestroyObjectImmediate(&joint.GetGameObject());
        }
}

/// The order of the bodies in PhysX says nothing about where they are.
TEST_F(JointTest, SwappedBodiesStayWhereTheyAre)
{
    using S = ConfigurableJointSettings;
    Rigidbody& post = MakeBody({0, 5, 0});
    post.SetIsKinematic(true);
    auto& joint = MakeJoint<ConfigurableJoint>({3, 4, 0});
    joint.GetTransform().SetRotation(EulerToQuaternion({0, 1, 0}));
    joint.SetConnectedBody(&post);
    for (auto motion :
         {&S::xMotion, &S::yMotion, &S::zMotion, &S::angularXMotion, &S::angularYMotion, &S::angularZMotion})
        joint.SetMotion(motion, kMotionLocked);
    const std::function<void()> changes[] = {[&] { joint.SetSwapBodies(true); },
                                             [&] { joint.Create(); },
                                             [&] {
                                                 joint.SetAnchor({1, 0, 0});
                                             },
                                             [&] {
                                                 joint.SetAxis({0, 1, 1});
                                             },
                                             [&] { joint.SetConfiguredInWorldSpace(true); },
                                             [&] { joint.SetSwapBodies(false); }};
    for (const auto& change : changes)
    {
        change();
        Step(5);
        ExpectNear(joint.GetTransform().GetPosition(), {3, 4, 0}, 0.01F);
        EXPECT_NEAR(AngularDistance(joint.GetTransform().GetRotation(), EulerToQuaternion({0, 1, 0})), 0, 0.01F);
    }

    // The own body hardly feels the joint, whichever it is.
    post.SetIsKinematic(false);
    joint.SetMassScale(0.001F);
    for (const bool isSwapped : {false, true})
    {
        joint.SetSwapBodies(isSwapped);
        for (Rigidbody* body : {&post, &GetBody(joint)})
        {
            body->SetAngularVelocity(Vector3f::kZero);
            body->SetVelocity({0, 0, body == &post ? 0.0F : 1.0F});
        }
        Step();
        EXPECT_GT(GetBody(joint).GetVelocity().z, 0.9F) << isSwapped;
    }
}

TEST_F(JointTest, RefusesWhatIsNoNumber)
{
    CapturedLog log;
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    auto& joint = MakeJoint<ConfigurableJoint>();
    const std::function<void()> calls[] = {[&] {
                                               joint.SetAnchor({0, kNaN, 0});
                                           },
                                           [&] {
                                               joint.SetConnectedAnchor({0, kNaN, 0});
                                           },
                                           [&] {
                                               joint.SetAxis({0, kNaN, 0});
                                           },
                                           [&] {
                                               joint.SetSecondaryAxis({0, kNaN, 0});
                                           },
                                           [&] { joint.SetMassScale(kNaN); }};
    for (const auto& call : calls)
    {
        call();
        EXPECT_NE(log.TakeText(), "");
    }
    joint.SetTargetPosition({0, kNaN, 0});
    joint.SetLinearLimit({kNaN, kNaN, kNaN});
    Step(5);
    ExpectNear(joint.GetTransform().GetPosition(), Vector3f::kZero);
}

/// As by a script that divides by 0.
TEST_F(JointTest, EndlessSpringsPullNobodyToNowhere)
{
    using S = ConfigurableJointSettings;
    constexpr float kEndless = std::numeric_limits<float>::infinity();
    auto& rope = MakeJoint<SpringJoint>({300, 0, 0});
    rope.SetAutoConfigureConnectedAnchor(false);
    rope.SetConnectedAnchor(Vector3f::kZero);
    rope.SetSpring(kEndless);
    rope.SetDamper(kEndless);
    auto& door = MakeJoint<HingeJoint>({0, 9, 0});
    door.SetSpring({kEndless, kEndless, 90});
    door.SetUseSpring(true);
    auto& slider = MakeJoint<ConfigurableJoint>({0, 18, 0});
    auto& crane = MakeJoint<ConfigurableJoint>({0, 27, 0});
    slider.SetDrive(&S::xDrive, {.positionSpring = kEndless, .positionDamper = kEndless});
    slider.SetTargetPosition({300, 0, 0});
    crane.SetMotion(&S::xMotion, kMotionLimited);
    crane.SetLinearLimit({.limit = 1});
    crane.SetLimitSpring(&S::linearLimitSpring, {kEndless, kEndless});
    GetBody(crane).SetPosition({300, 27, 0});
    auto& motor = MakeJoint<HingeJoint>({0, 36, 0});
    motor.SetMotor({kEndless, kEndless});
    motor.SetUseMotor(true);
    auto& limb = MakeJoint<FixedJoint>({0, 45, 0});
    GetBody(limb).SetMass(0.01F);
    GetBody(limb).SetUseGravity(true);
    limb.SetMassScale(std::numeric_limits<float>::max());
    Step(20);
    for (const Joint* joint : std::initializer_list<const Joint*>{&rope, &door, &slider, &crane, &motor, &limb})
        EXPECT_LT(Magnitude(joint->GetTransform().GetPosition()), 1000) << joint->GetTransform().GetPosition().y;
}

/// One damaged number in a scene.
TEST_F(JointTest, WhoeverIsEndlesslyFarAwayTakesNobodyAlong)
{
    for (const bool moves : {false, true})
    {
        Rigidbody& lost = MakeBody(moves ? Vector3f::kZero : Vector3f(3.4e38F, 0, 0));
        auto& hinge = MakeJoint<HingeJoint>({3, 0, 0});
        hinge.SetConnectedBody(&lost);
        auto& rope = MakeJoint<SpringJoint>({3, -2, 0});
        rope.SetConnectedBody(&GetBody(hinge));
        Step(2);
        if (moves)
            lost.GetTransform().SetPosition({3.4e38F, 0, 0});
        Step(20);
        for (const Joint* joint : {static_cast<Joint*>(&hinge), static_cast<Joint*>(&rope)})
            EXPECT_LT(Magnitude(joint->GetTransform().GetPosition()), 10) << moves;
    }
}
