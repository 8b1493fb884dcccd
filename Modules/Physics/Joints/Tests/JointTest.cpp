#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Joints/CharacterJoint.h"
#include "Modules/Physics/Joints/ConfigurableJoint.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/Joints/SpringJoint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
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

/// Scripts often freeze what must not tip over.
TEST_F(JointTest, HoldsWhatIsFrozen)
{
    for (const bool isFrozenFirst : {true, false})
        for (const int frozen : {int(kFreezeRotationX), int(kFreezeRotationZ), kFreezeRotationX | kFreezeRotationZ})
        {
            Rigidbody &door = MakeBody(), &shelf = MakeBody({10, 0, 0}), &panel = MakeBody({20, 0, 0});
            if (isFrozenFirst)
                door.SetConstraints(frozen);
            Add<HingeJoint>(door.GetGameObject()).SetAxis(Vector3f::kYAxis);
            Add<FixedJoint>(shelf.GetGameObject());
            auto& lock = Add<ConfigurableJoint>(panel.GetGameObject());
            for (Rigidbody* body : {&door, &shelf, &panel})
            {
                body->SetConstraints(frozen);
                body->GetGameObject().GetComponent<Joint>()->SetAnchor({-1, 0.5F, -0.3F});
                body->SetUseGravity(true);
                body->SetVelocity({0, 0, 1});
            }
            using S = ConfigurableJointSettings;
            for (const auto motion :
                 {&S::xMotion, &S::yMotion, &S::zMotion, &S::angularXMotion, &S::angularYMotion, &S::angularZMotion})
                lock.SetMotion(motion, kMotionLocked);
            Step(50);
            EXPECT_NEAR(AngularDistance(door.GetRotation(), Quaternionf::kIdentity), 0.8F, 0.1F) << "it opens";
            EXPECT_NEAR(door.GetPosition().y, 0, 0.01F);
            ExpectNear(shelf.GetPosition(), {10, 0, 0}, 0.01F);
            ExpectNear(panel.GetPosition(), {20, 0, 0}, 0.01F);
            for (Rigidbody* body : {&door, &shelf, &panel})
                DestroyObjectImmediate(&body->GetGameObject());
        }
}

/// In games that are played from the side, all ragdolls are frozen about two axes.
TEST_F(JointTest, LimbsDontComeOffInAPlane)
{
    auto& joint = MakeJoint<CharacterJoint>();
    joint.SetAnchor({-1, 0, 0});
    GetBody(joint).SetConstraints(kFreezeRotationX | kFreezeRotationY);
    GetBody(joint).SetUseGravity(true);
    for (int i = 0; i < 50; ++i)
    {
        Step();
        ExpectNear(joint.GetTransform().TransformPoint({-1, 0, 0}), {-1, 0, 0}, 0.01F);
    }
}

/// Also once the light one is kinematic, and no longer gives way.
TEST_F(JointTest, LightThingsHoldHeavyOnesThatAreFrozen)
{
    for (const int frozen : {int(kFreezeRotationX), int(kFreezeRotationY), kFreezeRotationX | kFreezeRotationY})
    {
        Rigidbody &hook = MakeBody({0, 1, 0}), &load = MakeBody();
        Add<FixedJoint>(hook.GetGameObject());
        load.SetMass(10);
        load.SetUseGravity(true);
        load.SetConstraints(frozen);
        auto& joint = Add<FixedJoint>(load.GetGameObject());
        joint.SetAnchor({-1, 0.5F, -0.3F});
        joint.SetConnectedBody(&hook);
        Step(50);
        ExpectNear(load.GetPosition(), Vector3f::kZero, 0.02F);
        hook.SetIsKinematic(true);
        load.SetVelocity({0, 0, 1});
        load.SetAngularVelocity({1, 1, 1});
        Step(50);
        ExpectNear(load.GetPosition(), Vector3f::kZero, 0.02F);
        for (Rigidbody* body : {&hook, &load})
            DestroyObjectImmediate(&body->GetGameObject());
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

/// Players with fast screens see doors open as fast as others do.
TEST_F(JointTest, DoorsTurnOnWhileTheirJointIsAnimated)
{
    auto& door = MakeJoint<HingeJoint>();
    GetBody(door).SetInterpolation(kInterpolate);
    door.SetMotor({.targetVelocity = 90, .force = 1000});
    door.SetUseMotor(true);
    GetTimeManager().SetCaptureDeltaTime(1 / 144.0F);
    for (int frame = 0; frame < 144; ++frame)
    {
        RunPhysicsFrame();
        door.AwakeFromLoad(kAwakeAnimated);
    }
    EXPECT_NEAR(AngularDistance(GetBody(door).GetRotation(), Quaternionf::kIdentity), 1.57F, 0.05F);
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
    for (const float bounciness : {0.F, 0.5F, 1.F})
    {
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
        EXPECT_NEAR(bodies.back()->GetAngularVelocity().z, -bounciness * kSpeed, 0.2F);
        for (const Rigidbody* body : bodies)
            DestroyObjectImmediate(&body->GetGameObject());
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

/// Whatever hung on a destroyed body falls. It hangs in the world once its joint is made again.
TEST_F(JointTest, TheWorldTakesThePlaceOfALostPost)
{
    for (const bool isMadeAgain : {false, true})
    {
        Rigidbody& post = MakeBody({0, 5, 0});
        auto& lamp = MakeJoint<HingeJoint>({0, 3, 0});
        GetBody(lamp).SetUseGravity(true);
        lamp.SetConnectedBody(&post);
        DestroyObjectImmediate(&post.GetGameObject());
        lamp.SetUseMotor(true);
        lamp.GetGameObject().SetActive(!isMadeAgain);
        lamp.GetGameObject().SetActive(true);
        Step(25);
        EXPECT_NEAR(GetBody(lamp).GetPosition().y, isMadeAgain ? 3 : 1.7F, 0.1F);
        lamp.GetGameObject().SetActive(false);
    }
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
