#include "GameData/PhysicsComponents.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <set>

using S = ArticulationJointSettings;

struct ArticulationTest : testing::Test, PhysicsSystem
{
    /// Makes a body, below `parent` if there is one. The joint is in the body's origin, and its axis is that of the
    /// world.
    static ArticulationBody& MakeBody(const Vector3f& position, const ArticulationBody* parent = nullptr,
                                      ArticulationJointType type = kRevoluteArticulation)
    {
        GameObject& gameObject = MakeGameObject("Body", position);
        if (parent)
            gameObject.GetTransform()->SetParent(&parent->GetTransform());
        auto& body = Add<ArticulationBody>(gameObject);
        body.SetJointType(type);
        body.SetUseGravity(false);
        return body;
    }
    static ArticulationBody& MakeImmovableRoot()
    {
        ArticulationBody& root = MakeBody({});
        root.SetImmovable(true);
        return root;
    }

    static void ExpectNear(const Vector3f& a, const Vector3f& b, float tolerance = 1e-3F)
    {
        EXPECT_LT(Magnitude(a - b), tolerance) << a.x << ' ' << a.y << ' ' << a.z;
    }
    static std::vector<float> GetValues(const ArticulationBody& body, ArticulationQuantity quantity)
    {
        dynamic_array<float> values;
        EXPECT_TRUE(body.GetJointValues(quantity, values));
        return {values.begin(), values.end()};
    }
};

/// Whatever happens to the hierarchy, PhysX has the same one.
TEST_F(ArticulationTest, FollowsTheHierarchy)
{
    std::vector<GameObject*> objects;
    for (int i = 0; i < 12; ++i)
    {
        objects.push_back(&MakeGameObject("Part", {float(i), 0, 0}));
        Add<BoxCollider>(*objects.back());
        if (i % 3 != 2)
            Add<ArticulationBody>(*objects.back()).SetJointType(kSphericalArticulation);
    }
    const auto expectSameHierarchy = [&]
    {
        std::set<const PxArticulationBase*> articulations;
        for (const GameObject* object : objects)
        {
            const auto findBody = [](const Transform* transform) -> const ArticulationBody*
            {
                for (; transform; transform = transform->GetParent())
                    if (const auto* body = transform->GetGameObject().GetComponent<ArticulationBody>())
                        if (body->GetEnabled())
                            return body;
                return nullptr;
            };
            const auto* body = object->GetComponent<ArticulationBody>();
            const bool isActive = object->IsActive();
            ASSERT_EQ(object->GetComponent<BoxCollider>()->GetArticulationBody(),
                      isActive ? findBody(object->GetTransform()) : nullptr);
            if (!body)
                continue;
            ASSERT_EQ(body->GetLink() != nullptr, isActive && body->GetEnabled());
            if (!body->GetLink())
                continue;
            articulations.insert(&body->GetLink()->getArticulation());
            const ArticulationBody* parent = findBody(object->GetTransform()->GetParent());
            const auto* joint =
                static_cast<const PxArticulationJointReducedCoordinate*>(body->GetLink()->getInboundJoint());
            ASSERT_EQ(joint ? &joint->getParentArticulationLink() : nullptr, parent ? parent->GetLink() : nullptr);
            ASSERT_GT(body->GetIndex(), parent ? parent->GetIndex() : -1);
        }
        ASSERT_EQ(GetPhysicsSceneRecord(GetDefaultPhysicsScene())->GetPxScene()->getNbArticulations(),
                  articulations.size());
    };
    std::minstd_rand random(3);
    for (int i = 0; i < 400 && !HasFatalFailure(); ++i)
    {
        GameObject& object = *objects[random() % objects.size()];
        auto* body = object.GetComponent<ArticulationBody>();
        switch (random() % 4)
        {
        case 0:
            if (body)
                body->SetEnabled(!body->GetEnabled());
            break;
        case 1:
            if (object.IsSelfActive())
                object.Deactivate();
            else
                object.Activate();
            break;
        default:
        {
            Transform* parent = objects[random() % objects.size()]->GetTransform();
            for (const Transform* t = parent; t && parent; t = t->GetParent())
                if (t == object.GetTransform())
                    parent = nullptr;
            object.GetTransform()->SetParent(parent);
        }
        }
        expectSameHierarchy();
        if (i % 10 == 0)
            Step();
    }
}

TEST_F(ArticulationTest, BodiesComeAndGo)
{
    ArticulationBody& root = MakeImmovableRoot();
    ArticulationBody& middle = MakeBody({1, 0, 0}, &root, kFixedArticulation);
    ArticulationBody& end = MakeBody({2, 0, 0}, &middle, kFixedArticulation);
    auto& collider = Add<BoxCollider>(MakeGameObject("Fist", {2, 0, 0}));
    collider.GetTransform().SetParent(&middle.GetTransform());
    end.SetUseGravity(true);
    Step(50);
    ExpectNear(end.GetTransform().GetPosition(), {2, 0, 0});
    DestroyObjectImmediate(&middle);
    EXPECT_EQ(collider.GetArticulationBody(), &root);
    Step(50);
    ExpectNear(end.GetTransform().GetPosition(), {2, 0, 0}); // the joint of the end is still a fixed one
    DestroyObjectImmediate(&root);
    EXPECT_FALSE(collider.GetArticulationBody());
    Step(20);
    EXPECT_LT(end.GetTransform().GetPosition().y, -0.5F);
    DestroyObjectImmediate(&end.GetTransform().GetRoot().GetGameObject());
    Step();
}

/// An articulation holds kinematic bodies as parts of it. Others it only carries, though both kinds are its children.
TEST_F(ArticulationTest, HoldsWhatIsKinematic)
{
    ArticulationBody& root = MakeImmovableRoot();
    Add<BoxCollider>(root.GetGameObject());
    GameObject& crate = MakeGameObject("Crate", {0, 1, 0});
    crate.GetTransform()->SetParent(&root.GetTransform());
    auto& box = Add<BoxCollider>(crate);
    EXPECT_EQ(box.GetArticulationBody(), &root);
    auto& body = Add<Rigidbody>(crate);
    Step(50);
    ExpectNear(crate.GetTransform()->GetPosition(), {0, 1, 0}, 0.01F);
    EXPECT_EQ(box.GetRigidbody(), &body);
    body.SetIsKinematic(true);
    EXPECT_EQ(box.GetArticulationBody(), &root);
    body.SetIsKinematic(false);
    EXPECT_EQ(box.GetRigidbody(), &body);
}

TEST_F(ArticulationTest, TurnsOnAsItDidWithoutAWing)
{
    ArticulationBody& ship = MakeBody({});
    Add<BoxCollider>(ship.GetGameObject());
    GameObject& wing = MakeGameObject("Wing", {4, 0, 0});
    wing.GetTransform()->SetParent(&ship.GetTransform());
    Add<BoxCollider>(wing);
    Step();
    ship.SetAngularVelocity({0, 2, 0});
    ExpectNear(ship.GetPointVelocity({}), {0, 0, 4});
    DestroyObjectImmediate(&wing);
    ExpectNear(ship.GetPointVelocity({}), {0, 0, 4});
}

/// An arm holds its tool up while parts of the robot come and go.
TEST_F(ArticulationTest, JointsStayOpen)
{
    for (const bool matchAnchors : {true, false})
    {
        ArticulationBody& root = MakeImmovableRoot();
        ArticulationBody& arm = MakeBody({1, 0, 0}, &root);
        arm.SetMatchAnchors(matchAnchors);
        arm.SetDrive(&S::xDrive, {.stiffness = 1000, .damping = 200, .target = 45});
        Step(100);
        const auto getForward = [&] { return arm.GetTransform().TransformDirection({1, 0, 0}); };
        const Vector3f forward(0.7071F, 0, -0.7071F);
        ExpectNear(getForward(), forward, 0.01F);

        ArticulationBody* tool = nullptr;
        const std::function<void()> changes[] = {
            [&] {
                tool = &MakeBody({3, 0, 0}, &arm);
            },
            [&] { tool->SetJointType(kPrismaticArticulation); },
            [&] { tool->SetEnabled(false); },
        };
        for (const auto& change : changes)
        {
            change();
            Step(1);
            ExpectNear(getForward(), forward, 0.01F);
            Step(20);
            ExpectNear(getForward(), forward, 0.01F);
        }
    }
}

/// A ladder that is pushed out by a metre doesn't turn by a radian. Knees stay bent.
TEST_F(ArticulationTest, JointsOfAnotherTypeTakeOverAngles)
{
    for (const auto before : {kPrismaticArticulation, kSphericalArticulation})
    {
        ArticulationBody& body = MakeBody({1, 0, 0}, &MakeImmovableRoot(), before);
        body.SetLock(&S::swingY, kDofLocked);
        body.SetLock(&S::swingZ, kDofLocked);
        body.SetJointState(kJointPositions, {{1}, 1});
        body.SetJointType(kRevoluteArticulation);
        Step();
        const float angle = before == kPrismaticArticulation ? 0 : 1;
        EXPECT_NEAR(AngularDistance(body.GetTransform().GetRotation(), Quaternionf::kIdentity), angle, 0.01F);
    }
}

/// The ways that a joint can go depend on its type, its locks and its drives.
TEST_F(ArticulationTest, JointsGoWhereTheirDrivesTell)
{
    constexpr ArticulationDrive kThere = {.stiffness = 200, .damping = 40, .target = 60};
    constexpr ArticulationDrive kNotSoFar = {-10, 30, 200, 40, 1e9F, 60};
    constexpr ArticulationDrive kUp = {.stiffness = 200, .damping = 40, .target = 0.5F};
    const struct
    {
        const char* what;
        std::function<void(ArticulationBody&)> set;
        Vector3f position;
        float angle;
    } cases[] = {{"turns", [&](ArticulationBody& body) { body.SetDrive(&S::xDrive, kThere); }, {2, 0, 0}, 60},
                 {"turns within limits",
                  [&](ArticulationBody& body)
                  {
                      body.SetDrive(&S::xDrive, kNotSoFar);
                      body.SetLock(&S::twist, kDofLimited);
                  },
                  {2, 0, 0},
                  30},
                 {"turns about its parent",
                  [&](ArticulationBody& body)
                  {
                      body.SetAnchorPosition({-2, 0, 0});
                      body.SetAnchorRotation(EulerToQuaternion({0, -3.1415927F / 2, 0})); // x is the world's z
                      body.SetDrive(&S::xDrive, {.stiffness = 2000, .damping = 400, .target = 90});
                  },
                  {0, 2, 0},
                  90},
                 {"slides",
                  [&](ArticulationBody& body)
                  {
                      body.SetJointType(kPrismaticArticulation);
                      body.SetDrive(&S::xDrive, kUp);
                  },
                  {2, 0.5F, 0},
                  0},
                 {"slides another way",
                  [&](ArticulationBody& body)
                  {
                      body.SetJointType(kPrismaticArticulation);
                      body.SetLock(&S::linearX, kDofLocked);
                      body.SetLock(&S::linearY, kDofLocked);
                      body.SetDriveValue(2, &ArticulationDrive::stiffness, 200);
                      body.SetDriveValue(2, &ArticulationDrive::damping, 40);
                      body.SetDriveValue(2, &ArticulationDrive::target, 0.5F);
                  },
                  {2, 0, 0.5F},
                  0},
                 {"swings",
                  [&](ArticulationBody& body)
                  {
                      body.SetJointType(kSphericalArticulation);
                      body.SetLock(&S::twist, kDofLocked);
                      body.SetLock(&S::swingY, kDofLocked);
                      body.SetDrive(&S::zDrive, kThere);
                  },
                  {2, 0, 0},
                  60},
                 {"stays", [](ArticulationBody& body) { body.SetJointType(ArticulationJointType(7)); }, {2, 0, 0}, 0}};
    for (const auto& [what, set, position, angle] : cases)
    {
        SCOPED_TRACE(what);
        ArticulationBody& root = MakeImmovableRoot();
        ArticulationBody& body = MakeBody({2, 0, 0}, &root);
        set(body);
        Step(200);
        ExpectNear(body.GetTransform().GetPosition(), position, 0.02F);
        EXPECT_NEAR(AngularDistance(body.GetTransform().GetRotation(), Quaternionf::kIdentity) * 57.29578F, angle, 1);
        root.GetGameObject().Deactivate();
    }
}

/// In the step in which it would have fallen asleep, too.
TEST_F(ArticulationTest, ArmsMoveWheneverTheyAreTold)
{
    using Body = ArticulationBody;
    const std::function<void(Body&, float)> orders[] = {
        [](Body& arm, float v) { arm.SetDriveValue(0, &ArticulationDrive::target, v * 10); },
        [](Body& arm, float v) { arm.SetDriveValue(0, &ArticulationDrive::targetVelocity, v * 10); },
        [](Body& arm, float v) { arm.SetDriveLimits(0, v * 10, 90); },
        [](Body& arm, float v) {
            arm.SetJointState(kJointPositions, {{v * 0.1F}, 1});
        },
        [](Body& arm, float v) {
            arm.SetJointState(kJointVelocities, {{v}, 1});
        },
        [](Body& arm, float v) {
            arm.SetJointState(kJointForces, {{v * 100}, 1});
        },
        [](Body& arm, float v) {
            arm.AddTorque({0, v, 0}, kImpulse);
        },
        [](Body& arm, float v) {
            arm.AddTorque({0, v * 100, 0}, kForce);
        }};
    ArticulationBody& arm = MakeBody({1, 0, 0}, &MakeImmovableRoot());
    arm.SetLock(&S::twist, kDofLimited);
    arm.SetDrive(&S::xDrive, {.lowerLimit = -90, .upperLimit = 90, .stiffness = 1000, .damping = 200});
    for (const auto& order : orders)
        for (int early = 3; early > 0; --early)
        {
            Step(100);
            ASSERT_TRUE(arm.IsSleeping());
            const auto wakeFor = [&](int mostSteps)
            {
                int steps = 0;
                for (arm.WakeUp(); steps < mostSteps && !arm.IsSleeping(); ++steps)
                    Step();
                return steps;
            };
            wakeFor(wakeFor(100) - early);
            EXPECT_FALSE(arm.IsSleeping());
            const Quaternionf before = arm.GetTransform().GetRotation();
            order(arm, float(early));
            Step(3);
            EXPECT_GT(AngularDistance(arm.GetTransform().GetRotation(), before), 0.001F)
                << "order " << &order - orders << ", " << early << " steps before it sleeps";
        }
}

/// Shoulders and hips stay as far open as their drives hold them.
TEST_F(ArticulationTest, BallJointsHoldWhateverChangesBesides)
{
    using B = ArticulationBody;
    const Quaternionf turn = EulerToQuaternion({1.5F, 0, 0});
    const std::function<void(B & root, B & arm)> changes[] = {
        [&](B&, B& arm) { arm.SetInertiaTensorRotation(turn); },
        [&](B&, B& arm) { arm.SetInertiaTensorRotation(-turn); },
        [&](B& root, B&) { root.SetInertiaTensorRotation(-turn); },
        [&](B& root, B&) {
            root.TeleportRoot({0, 5, 0}, EulerToQuaternion({0, 2, 0}));
        },
    };
    for (const auto& change : changes)
    {
        SCOPED_TRACE(&change - changes);
        B& root = MakeImmovableRoot();
        B& arm = MakeBody({1, 0, 0}, &root, kSphericalArticulation);
        for (const auto drive : {&S::xDrive, &S::yDrive, &S::zDrive})
            arm.SetDrive(drive, {.stiffness = 1000, .damping = 200, .target = 20});
        Step(100);
        const Quaternionf rotation = arm.GetTransform().GetLocalRotation();
        change(root, arm);
        root.WakeUp();
        for (const int steps : {1, 20})
        {
            Step(steps);
            EXPECT_LT(AngularDistance(arm.GetTransform().GetLocalRotation(), rotation), 0.02F) << steps;
        }
        root.GetGameObject().Deactivate();
    }
}

/// Such a joint has one value, as a hinge has.
TEST_F(ArticulationTest, BallJointsWithOneAxisLeaveTheNextJointAlone)
{
    GameData::StoredObject settings = GameData::DefaultPhysicsManager();
    settings["m_SolverType"] = 1;
    ReadStored(GetPhysicsManager(), settings);
    GetPhysicsManager().AwakeFromLoad(kAwakeFromFile);
    ArticulationBody& knee = MakeBody({1, 0, 0}, &MakeImmovableRoot(), kSphericalArticulation);
    knee.SetLock(&S::swingY, kDofLocked);
    knee.SetLock(&S::swingZ, kDofLocked);
    ArticulationBody& foot = MakeBody({2, 0, 0}, &knee);
    for (ArticulationBody* body : {&knee, &foot})
        body->SetDrive(&S::xDrive, {.stiffness = 1000, .damping = 200, .target = 40});
    Step(100);
    for (const ArticulationBody* body : {&knee, &foot})
        EXPECT_NEAR(body->GetJointState(kJointPositions).values[0], 0.698F, 0.01F) << body->GetIndex();
}

/// A forearm that is turned below an unevenly scaled or mirrored arm is askew.
TEST_F(ArticulationTest, CrookedArmsStayWhereTheyAre)
{
    for (const Vector3f& scale : {Vector3f(3, 1, 1), Vector3f(1, 2, 0.5F), Vector3f(-1, 1, 1)})
    {
        ArticulationBody& root = MakeImmovableRoot();
        root.GetTransform().SetLocalScale(scale);
        ArticulationBody& arm = MakeBody({2, 0, 0}, &root, kFixedArticulation);
        arm.GetTransform().SetLocalEulerAngles({0, 20, 30});
        arm.SetAnchorPosition({-1, 0.5F, 0});
        const Quaternionf rotation = arm.GetTransform().GetRotation();
        Step(20);
        ExpectNear(arm.GetTransform().GetPosition(), {2, 0, 0});
        EXPECT_LT(AngularDistance(arm.GetTransform().GetRotation(), rotation), 1e-3F);
        root.GetGameObject().Deactivate();
    }
}

TEST_F(ArticulationTest, ListsHoldAllJoints)
{
    CapturedLog log;
    ArticulationBody& root = MakeBody({});
    ArticulationBody& arm = MakeBody({1, 0, 0}, &root);
    ArticulationBody& hand = MakeBody({2, 0, 0}, &arm, kSphericalArticulation);
    hand.SetLock(&S::twist, kDofLocked);
    EXPECT_EQ(GetValues(root, kJointPositions), std::vector<float>(10));
    dynamic_array<int32_t> starts;
    int32_t total = 0;
    EXPECT_TRUE(hand.GetDofStartIndices(starts, total));
    EXPECT_EQ(total, 10);
    EXPECT_EQ(std::vector<int32_t>(starts.begin(), starts.end()), (std::vector<int32_t>{0, 6, 7}));

    root.SetImmovable(true);
    const std::vector<float> wanted = {0.5F, 0, 0, 0};
    EXPECT_FALSE(arm.SetJointValues(kJointPositions, std::vector<float>(10)));
    EXPECT_EQ(log.TakeText(), "Articulation cache size (4) does not match supplied list size (10). Articulation cache "
                              "size is calculated as a sum of all joints' degrees of freedom increased by 6 if the "
                              "root body is not immovable\n");
    EXPECT_TRUE(arm.SetJointValues(kJointPositions, wanted));
    EXPECT_EQ(GetValues(hand, kJointPositions), wanted);
    Step();
    EXPECT_NEAR(AngularDistance(arm.GetTransform().GetRotation(), Quaternionf::kIdentity), 0.5F, 0.01F);

    arm.SetJointState(kJointVelocities, {{2}, 0});
    EXPECT_EQ(arm.GetJointState(kJointVelocities).values[0], 2);
    EXPECT_EQ(arm.GetJointState(kJointVelocities).dofCount, 1);

    arm.SetDrive(&S::xDrive, {.stiffness = 10, .target = 180});
    dynamic_array<float> targets;
    EXPECT_TRUE(hand.GetDriveValues(&ArticulationDrive::target, targets));
    EXPECT_FLOAT_EQ(targets[0], 3.1415927F);
    targets[0] /= 2;
    EXPECT_TRUE(hand.SetDriveValues(&ArticulationDrive::target, targets));
    EXPECT_FLOAT_EQ(arm.GetJointSettings().xDrive.target, 90);
    EXPECT_NEAR(arm.GetJointState(kDriveForces).values[0],
                10 * (3.1415927F / 2 - arm.GetJointState(kJointPositions).values[0]), 1e-3F);

    // Each change of a joint changes the lists.
    arm.SetJointType(kSphericalArticulation);
    EXPECT_EQ(GetValues(root, kJointVelocities).size(), 6);
    arm.GetGameObject().Deactivate();
    EXPECT_EQ(GetValues(root, kJointVelocities).size(), 0);
    EXPECT_EQ(hand.GetIndex(), -1);
    EXPECT_EQ(hand.GetJointState(kJointPositions).dofCount, 0);
}

TEST_F(ArticulationTest, TellsWhatHoldsAgainstForces)
{
    ArticulationBody& root = MakeImmovableRoot();
    ArticulationBody& arm = MakeBody({1, 0, 0}, &root);
    Add<BoxCollider>(arm.GetGameObject());
    arm.SetAnchorPosition({-1, 0, 0});
    arm.SetAnchorRotation(EulerToQuaternion({0, -3.1415927F / 2, 0}));
    arm.SetMass(2);
    arm.SetUseGravity(true);
    Step();
    dynamic_array<float> forces;
    EXPECT_TRUE(root.GetJointGravityForces(forces));
    EXPECT_NEAR(std::abs(forces[0]), 2 * 9.81F, 0.1F);

    const float inertia = 2 * (1 + 1 / 6.0F); // of a cube, about the joint
    EXPECT_NEAR(arm.GetJointForcesForAcceleration({{3}, 1}).values[0], 3 * inertia, 0.1F);

    arm.AddForce({0, 5, 0}, kForce);
    ExpectNear(arm.GetAccumulatedForce(0.02F), {0, 5, 0});
    EXPECT_TRUE(root.GetJointExternalForces(0.02F, forces));
    EXPECT_NEAR(std::abs(forces[0]), 5, 0.1F);
    int32_t rows = 0, columns = 0;
    EXPECT_TRUE(root.GetDenseJacobian(rows, columns, forces));
    EXPECT_EQ(size_t(rows * columns), forces.size());
    EXPECT_EQ(columns, 1);
}

/// One undefined number would make the whole arm vanish.
TEST_F(ArticulationTest, RefusesWhatIsNoNumber)
{
    CapturedLog log;
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    ArticulationBody& arm = MakeBody({1, 0, 0}, &MakeImmovableRoot());
    arm.SetUseGravity(true);
    const std::function<void()> calls[] = {[&] { arm.SetDrive(&S::xDrive, {.stiffness = 10, .target = kNaN}); },
                                           [&] { arm.SetDrive(&S::xDrive, {.stiffness = kInfinity, .target = 10}); },
                                           [&] { arm.SetDriveValue(0, &ArticulationDrive::targetVelocity, kNaN); },
                                           [&] { arm.SetDriveLimits(0, kNaN, 1); },
                                           [&] {
                                               arm.SetJointState(kJointPositions, {{kNaN}, 1});
                                           },
                                           [&] {
                                               arm.SetCenterOfMass({kNaN, 0, 0});
                                           },
                                           [&] {
                                               arm.SetInertiaTensorRotation({kNaN, 0, 0, 1});
                                           }};
    for (const auto& call : calls)
    {
        call();
        EXPECT_EQ(log.TakeText(), "An ArticulationBody takes finite numbers only.\n");
    }
    arm.SetInertiaTensorRotation({0, 0, 0, 0}); // scripts forget to fill it
    Step(5);
    ExpectNear(arm.GetTransform().GetPosition(), {1, 0, 0});
}

/// While it touches another one: the solver has no place for two that can't move.
TEST_F(ArticulationTest, FixedRobotsChangeTheirLayers)
{
    const auto makeRobot = [](const Vector3f& place) -> GameObject&
    {
        GameObject& robot = MakeGameObject("robot", place);
        Add<ArticulationBody>(robot).SetImmovable(true);
        Add<BoxCollider>(robot);
        return robot;
    };
    GameObject& robot = makeRobot({0, 1, 0});
    makeRobot({0.3F, 1.3F, 0});
    const PxScene& scene = *GetPhysicsSceneForGameObject(robot)->GetPxScene();
    for (const uint32_t layer : {1, 2, 0})
    {
        Step();
        PxSimulationStatistics statistics;
        scene.getSimulationStatistics(statistics);
        EXPECT_EQ(statistics.getRbPairStats(PxSimulationStatistics::eDISCRETE_CONTACT_PAIRS, PxGeometryType::eBOX,
                                            PxGeometryType::eBOX),
                  0u);
        robot.SetLayer(layer);
    }
}

/// Such a needle took whatever it touched along to infinity.
TEST_F(ArticulationTest, NeedlesMayBeImmense)
{
    ArticulationBody& needle = MakeBody({1, 0, 0}, &MakeBody({}), kSphericalArticulation);
    Add<BoxCollider>(needle.GetGameObject()).SetSize({1e8F, 0, 0});
    Add<BoxCollider>(MakeGameObject("Floor", {500, -1, 0}));
    GameObject& pebble = MakeGameObject("Pebble", {500, 0, 0});
    Add<SphereCollider>(pebble);
    Add<Rigidbody>(pebble).SetUseGravity(true);
    Step(3);
    EXPECT_TRUE(IsFinite(pebble.GetTransform()->GetPosition()));
}

TEST_F(ArticulationTest, MovesAsOneAndSaysWhatItCannot)
{
    CapturedLog log;
    ArticulationBody& root = MakeBody({});
    ArticulationBody& child = MakeBody({1, 0, 0}, &root, kFixedArticulation);
    root.TeleportRoot({0, 5, 0}, Quaternionf::kIdentity);
    Step();
    ExpectNear(child.GetTransform().GetPosition(), {1, 5, 0});
    EXPECT_EQ(log.TakeText(), "");
    child.TeleportRoot({}, Quaternionf::kIdentity);
    EXPECT_EQ(log.TakeText(), "Only the root body of this articulation can be teleported.\n");
    child.SetImmovable(true);
    EXPECT_EQ(log.TakeText(), "Only the root body of the articulation can be made immovable\n");
    child.SetInertiaTensor({1, 0, 1});
    EXPECT_EQ(log.TakeText(), "Inertia tensor must be greater than zero in all coordinates.\n");
    child.AddForceAtPosition({1, 0, 0}, {}, kAcceleration);
    EXPECT_EQ(log.TakeText(), "Acceleration and Velocity Change aren't supported by the AddForceAtPosition function\n");

    root.Sleep();
    EXPECT_TRUE(child.IsSleeping());
    GetPhysicsManager().SetGravity({0, -1, 0});
    EXPECT_FALSE(child.IsSleeping());
    for (void (*change)(ArticulationBody&) : {+[](ArticulationBody& body) { body.SetMass(20); }, // its arm sinks
                                              +[](ArticulationBody& body) { body.SetCenterOfMass(Vector3f::kOne); },
                                              +[](ArticulationBody& body) { body.SetAnchorPosition(Vector3f::kOne); },
                                              +[](ArticulationBody& body) { body.SetUseGravity(true); },
                                              +[](ArticulationBody& body) { body.SetUseGravity(false); }})
    {
        root.Sleep();
        change(child);
        EXPECT_FALSE(child.IsSleeping());
    }

    root.Sleep();
    MakeBody({2, 5, 0}, &child, kFixedArticulation).SetEnabled(false); // comes, and goes again
    EXPECT_FALSE(child.IsSleeping());

    const ArticulationBody* last = &child;
    for (int i = 2; i < 64; ++i)
        last = &MakeBody({float(i), 5, 0}, last, kFixedArticulation);
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_FALSE(MakeBody({64, 5, 0}, last).GetLink());
    EXPECT_EQ(log.TakeText(), "The maximum limit of ArticulationBody hierarchy size is reached: hierarchy of "
                              "articulations can't have more than 64 ArticulationBody nodes!\n");
    Step(5);
    ExpectNear(last->GetTransform().GetPosition(), {63, 5, 0}, 0.05F);
}
