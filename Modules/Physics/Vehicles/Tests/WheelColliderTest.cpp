#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <utility>

struct WheelColliderTest : testing::Test, PhysicsSystem
{
    static BoxCollider& MakeFloor()
    {
        auto& floor = Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0}));
        floor.SetSize({200, 1, 200});
        return floor;
    }

    static WheelCollider& AddWheel(Rigidbody& body, const Vector3f& place)
    {
        GameObject& gameObject = MakeGameObject("Wheel", Vector3f::kZero);
        gameObject.GetTransform()->SetParent(body.GetGameObject().GetTransform());
        gameObject.GetTransform()->SetLocalPosition(place);
        return Add<WheelCollider>(gameObject);
    }

    struct Car
    {
        Rigidbody* body;
        WheelCollider* wheels[4]; // the last two lie in front
    };
    static Car MakeCar(const Vector3f& position = {0, 0.8F, 0})
    {
        GameObject& gameObject = MakeGameObject("Car", position);
        Car car = {&Add<Rigidbody>(gameObject), {}};
        car.body->SetMass(1000);
        Add<BoxCollider>(gameObject).SetSize({1.6F, 0.5F, 3});
        for (int i = 0; i < 4; ++i)
            car.wheels[i] = &AddWheel(*car.body, {i % 2 ? 0.8F : -0.8F, 0, i / 2 ? 1.2F : -1.2F});
        return car;
    }

    static constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();
};

TEST_F(WheelColliderTest, CarsDriveBrakeAndSteer)
{
    BoxCollider& floor = MakeFloor();
    const Car car = MakeCar();
    Step(150);
    WheelHit hit;
    float force = 0;
    for (const WheelCollider* wheel : car.wheels)
    {
        ASSERT_TRUE(wheel->IsGrounded() && wheel->GetGroundHit(hit));
        force += hit.force;
        EXPECT_NEAR(wheel->GetSprungMass(), 250, 1);
    }
    EXPECT_EQ(hit.collider, &floor);
    EXPECT_GT(force, 5000);
    EXPECT_NEAR(car.body->GetPosition().y, 0.5F + 0.15F, 0.08F);

    for (WheelCollider* wheel : car.wheels)
        wheel->SetMotorTorque(200);
    Step(100);
    const float speed = car.body->GetVelocity().z;
    EXPECT_NEAR(speed, 3.1F, 0.5F); // 4 x 200 Nm / 0.5 m, for 2 seconds
    EXPECT_NEAR(car.wheels[0]->GetRpm(), speed / 0.5F / 6.2832F * 60, 5);
    Vector3f position;
    Quaternionf rotation;
    car.wheels[0]->GetWorldPose(position, rotation);
    EXPECT_NEAR(position.y, 0.5F, 0.02F);
    EXPECT_NEAR(position.z, car.body->GetPosition().z - 1.2F, 0.02F);

    for (int i = 2; i < 4; ++i)
        car.wheels[i]->SetSteerAngle(20);
    Step(50);
    EXPECT_GT(car.body->GetAngularVelocity().y, 0.2F); // to the right

    for (WheelCollider* wheel : car.wheels)
    {
        wheel->SetMotorTorque(0);
        wheel->SetBrakeTorque(1000);
    }
    Step(150);
    EXPECT_LT(Magnitude(car.body->GetVelocity()), 0.1F);
}

TEST_F(WheelColliderTest, BrakesStopCarsOnHills)
{
    const Quaternionf slope = EulerToQuaternion({0.4F, 0, 0});
    const auto onSlope = [&](const Vector3f& v) { return RotateVectorByQuat(slope, v); };
    GameObject& hill = MakeGameObject("Hill", onSlope({0, -0.5F, 0}));
    hill.GetTransform()->SetRotation(slope);
    Add<BoxCollider>(hill).SetSize({20, 1, 200});
    for (const float turn : {0.0F, 60.0F, 90.0F}) // along the slope, and across it
    {
        const Car car = MakeCar(onSlope({0, 0.65F, 0}));
        car.body->SetRotation(slope * EulerToQuaternion({0, turn * kDegreesToRadians, 0}));
        car.body->SetVelocity(onSlope({0, 0, 2}));
        for (WheelCollider* wheel : car.wheels)
            wheel->SetBrakeTorque(2000);
        Step(200);
        EXPECT_LT(Magnitude(car.body->GetVelocity()), 0.01F) << turn;
        DestroyObjectImmediate(&car.body->GetGameObject());
    }
}

TEST_F(WheelColliderTest, LightCarsStayOnTheirWheels)
{
    MakeFloor();
    const std::pair<float, float> cases[] = {{60, 4500}, {150, 4500}, {300, 4500}, {500, 4500}, {300, 45000}};
    for (const auto& [mass, damper] : cases) // that of a ton, or of more
    {
        SCOPED_TRACE(mass);
        const Car car = MakeCar();
        car.body->SetMass(mass);
        for (WheelCollider* wheel : car.wheels)
        {
            wheel->SetMass(mass / 50);
            wheel->SetSuspensionSpring({35000, damper, 0.5F});
        }
        Step(300);
        EXPECT_TRUE(car.body->IsSleeping());
        for (WheelCollider* wheel : car.wheels)
            wheel->SetMotorTorque(mass * 0.3F);
        for (int i = 0; i < 250; ++i)
        {
            Step();
            EXPECT_NEAR(car.body->GetPosition().y, 0.65F, 0.16F);
        }
        EXPECT_GT(car.body->GetVelocity().z, 8);
        EXPECT_GT(RotateVectorByQuat(car.body->GetRotation(), Vector3f::kYAxis).y, 0.99F);
        for (WheelCollider* wheel : car.wheels)
        {
            wheel->SetMotorTorque(0);
            wheel->SetBrakeTorque(mass * 2);
        }
        Step(300);
        EXPECT_LT(Magnitude(car.body->GetVelocity()), 0.02F) << "it stands";
        DestroyObjectHighLevel(&car.body->GetGameObject());
    }

    auto& barrow = Add<Rigidbody>(MakeGameObject("Barrow", {0, 0.7F, 0}));
    barrow.SetMass(20);
    barrow.SetFreezeRotation(true);
    AddWheel(barrow, {}).SetMotorTorque(0.001F); // or it would be parked
    for (int i = 0; i < 150; ++i)
    {
        Step();
        EXPECT_LT(barrow.GetPosition().y, 0.7F);
    }
}

TEST_F(WheelColliderTest, WheelsTurnAsFastAsTheirCarRolls)
{
    MakeFloor();
    const Car car = MakeCar();
    const auto getWheelSpeed = [&] { return car.wheels[0]->GetRotationSpeed() * 0.0174533F * 0.5F; };
    for (WheelCollider* wheel : car.wheels)
        wheel->SetMass(5);
    Step(100);
    for (WheelCollider* wheel : car.wheels)
        wheel->SetMotorTorque(400);
    Step(200);
    for (WheelCollider* wheel : car.wheels)
        wheel->SetMotorTorque(50);
    for (int i = 0; i < 20; ++i)
    {
        Step();
        EXPECT_NEAR(getWheelSpeed(), car.body->GetVelocity().z, 0.5F);
    }

    // Brakes lock them until the driver eases the brakes
    for (const float torque : {5000.0F, 100.0F})
    {
        for (WheelCollider* wheel : car.wheels)
        {
            wheel->SetMotorTorque(0);
            wheel->SetBrakeTorque(torque);
        }
        Step(25);
        const float speed = car.body->GetVelocity().z;
        EXPECT_GT(speed, 5);
        EXPECT_NEAR(getWheelSpeed(), torque > 1000 ? 0 : speed, 0.5F);
    }
}

TEST_F(WheelColliderTest, CarsStandOnTrainsAndInLiftsAsOnLand)
{
    const float forceOnLand = 250 * 9.81F;
    float x = 0;
    for (const Vector3f& velocity : {Vector3f(0, 0, 20), Vector3f(0, 3, 0), Vector3f(0, -3, 0)})
    {
        SCOPED_TRACE(velocity.y);
        auto& ground = Add<Rigidbody>(MakeGameObject("Ground", {x += 20, -0.5F, 0}));
        ground.SetIsKinematic(true);
        Add<BoxCollider>(ground.GetGameObject()).SetSize({10, 1, 10});
        const Car car = MakeCar({x, 0.65F, 0});
        car.body->SetVelocity(velocity);
        for (int i = 0; i < 200; ++i)
        {
            ground.MovePosition(ground.GetPosition() + velocity * 0.02F);
            Step();
        }
        const Vector3f place = car.body->GetPosition() - ground.GetPosition();
        EXPECT_TRUE(CompareApproximately(place, Vector3f(0, 1.149F, 0), 0.01F));
        WheelHit hit;
        ASSERT_TRUE(car.wheels[0]->GetGroundHit(hit));
        EXPECT_NEAR(hit.force, forceOnLand, 20);
    }
}

TEST_F(WheelColliderTest, ParkedCarsStayPutWhenTheirTrainStartsAndStops)
{
    auto& train = Add<Rigidbody>(MakeGameObject("Train", {0, -0.5F, 0}));
    train.SetIsKinematic(true);
    Add<BoxCollider>(train.GetGameObject()).SetSize({10, 1, 10});
    const Car car = MakeCar({0, 0.65F, 0});
    Step(100);
    const Vector3f place = car.body->GetPosition() - train.GetPosition();
    float slid = 0;
    for (int i = 0; i < 400; ++i)
    {
        const float speed = 10 * std::min({float(i) / 100, 1.0F, float(400 - i) / 100});
        train.MovePosition(train.GetPosition() + Vector3f(0.6F, 0, 0.8F) * (speed * 0.02F));
        Step();
        slid = std::max(slid, Magnitude(car.body->GetPosition() - train.GetPosition() - place));
    }
    EXPECT_LT(slid, 0.05F);
}

TEST_F(WheelColliderTest, CarsStandInLiftsOfLightParts)
{
    auto& winch = Add<Rigidbody>(MakeGameObject("Winch", {0, 10, 0}));
    winch.SetIsKinematic(true);
    auto& cabin = Add<Rigidbody>(MakeGameObject("Cabin", {0, -0.5F, 0}));
    cabin.SetMass(50);
    Add<BoxCollider>(cabin.GetGameObject()).SetSize({10, 1, 10});
    Add<FixedJoint>(cabin.GetGameObject()).SetConnectedBody(&winch);
    const Car car = MakeCar({0, 0.65F, 0});
    for (int i = 0; i < 200; ++i)
    {
        winch.MovePosition(winch.GetPosition() + Vector3f(0, 0.06F, 0));
        Step();
    }
    EXPECT_NEAR(car.body->GetPosition().y - cabin.GetPosition().y, 1.149F, 0.005F);
}

/// This also holds for cars that slept when the robot began to move.
TEST_F(WheelColliderTest, CarsRideOnRobots)
{
    constexpr ArticulationDrive kDrive = {.stiffness = 5e7F, .damping = 1e7F};
    GameObject& root = MakeGameObject("Root", {0, -0.5F, 0});
    Add<ArticulationBody>(root).SetImmovable(true);
    GameObject& sledge = MakeGameObject("Sledge", {0, -0.5F, 0});
    sledge.GetTransform()->SetParent(root.GetTransform());
    Add<BoxCollider>(sledge).SetSize({10, 1, 10});
    auto& link = Add<ArticulationBody>(sledge);
    link.SetMass(5000);
    link.SetJointType(kPrismaticArticulation);
    link.SetAnchorRotation(Quaternionf::kIdentity); // along x
    link.SetDrive(&ArticulationJointSettings::xDrive, kDrive);
    const Car car = MakeCar({0, 0.65F, 0});
    Step(300);
    EXPECT_TRUE(car.body->IsSleeping());
    for (int i = 1; i <= 200; ++i)
    {
        link.SetDriveValue(0, &ArticulationDrive::target, float(i) * 0.02F);
        Step();
    }
    Step(50);
    EXPECT_NEAR(sledge.GetTransform()->GetPosition().x, 4, 0.01F);
    EXPECT_NEAR(car.body->GetPosition().x, 4, 0.05F);
}

TEST_F(WheelColliderTest, CarsStayParkedOnPitchingShips)
{
    auto& ship = Add<Rigidbody>(MakeGameObject("Ship", {0, -0.5F, 0}));
    ship.SetIsKinematic(true);
    Add<BoxCollider>(ship.GetGameObject()).SetSize({30, 1, 30});
    const Car car = MakeCar({4, 0.65F, 8});
    const auto findPlace = [&] { return ship.GetTransform().InverseTransformPoint(car.body->GetPosition()); };
    Step(100);
    const Vector3f before = findPlace();
    for (int i = 0; i < 500; ++i)
    {
        ship.MoveRotation(EulerToQuaternion({0.1F * std::sin(float(i) * 0.04F), 0, 0}));
        Step();
    }
    EXPECT_TRUE(CompareApproximately(findPlace(), before, 0.05F));
}

TEST_F(WheelColliderTest, CarsStandOnRollersThatTurn)
{
    std::vector<Rigidbody*> rollers;
    for (const float z : {-1.2F, 1.2F})
    {
        rollers.push_back(&Add<Rigidbody>(MakeGameObject("Roller", {0, -0.3F, z})));
        rollers.back()->SetIsKinematic(true);
        auto& shape = Add<CapsuleCollider>(rollers.back()->GetGameObject());
        shape.SetDirection(0);
        shape.SetRadius(0.3F);
        shape.SetHeight(4);
    }
    const Car car = MakeCar({0, 0.65F, 0});
    car.body->SetConstraints(kFreezePositionZ);
    for (int i = 0; i < 200; ++i)
    {
        for (Rigidbody* roller : rollers)
            roller->MoveRotation(EulerToQuaternion({0.2F, 0, 0}) * roller->GetRotation());
        Step();
        EXPECT_NEAR(car.body->GetPosition().y, 0.65F, 0.02F) << i;
    }
}

TEST_F(WheelColliderTest, CarsDriveOverLoosePlanks)
{
    MakeFloor();
    GameObject& plank = MakeGameObject("Plank", {0, 0.05F, 6});
    Add<BoxCollider>(plank).SetSize({4, 0.1F, 4});
    Add<Rigidbody>(plank).SetMass(50);
    const Car car = MakeCar({0, 0.65F, 0});
    Step(50);
    car.body->SetVelocity({0, 0, 2});
    for (WheelCollider* wheel : car.wheels)
        wheel->SetMotorTorque(20);
    for (int i = 0; i < 300; ++i)
    {
        Step();
        ASSERT_LT(car.body->GetPosition().y, 0.8F) << i;
        ASSERT_TRUE(CompareApproximately(plank.GetTransform()->GetPosition(), Vector3f(0, 0.05F, 6), 0.01F)) << i;
    }
    EXPECT_GT(car.body->GetPosition().z, 10);
}

TEST_F(WheelColliderTest, LightRaftsCarryCars)
{
    constexpr float kMass = 500, kLift = 40000; // for each metre that it is deeper
    auto& raft = Add<Rigidbody>(MakeGameObject("Raft", {0, -0.5F, 0}));
    raft.SetMass(kMass);
    raft.SetConstraints(kFreezeRotation);
    Add<BoxCollider>(raft.GetGameObject()).SetSize({10, 1, 10});
    const Car car = MakeCar({0, 0.8F, 0});
    for (int i = 0; i < 300; ++i)
    {
        const float depth = -0.5F - raft.GetPosition().y;
        raft.AddForce({0, kMass * 9.81F + kLift * depth - 5000 * raft.GetVelocity().y, 0}, kForce);
        Step();
    }
    EXPECT_NEAR(raft.GetPosition().y, -0.5F - 1000 * 9.81F / kLift, 0.01F);
    EXPECT_NEAR(car.body->GetPosition().y - raft.GetPosition().y, 1.149F, 0.01F);
}

TEST_F(WheelColliderTest, TrailersRollWithTheLeastTorque)
{
    MakeFloor();
    const Car tractor = MakeCar({0, 0.65F, 0}), trailer = MakeCar({0, 0.65F, -5});
    auto& coupling = Add<HingeJoint>(trailer.body->GetGameObject());
    coupling.SetAxis(Vector3f::kYAxis);
    coupling.SetAnchor({0, 0, 2.5F});
    coupling.SetConnectedBody(tractor.body);
    Step(100);
    for (int i = 0; i < 4; ++i)
    {
        tractor.wheels[i]->SetMotorTorque(200);
        trailer.wheels[i]->SetMotorTorque(0.001F);
    }
    Step(100);
    EXPECT_NEAR(trailer.body->GetVelocity().z, 1.5F, 0.3F); // 4 x 200 Nm / 0.5 m, for 2 seconds
}

/// There are ten frames to a step, and the car rocks.
TEST_F(WheelColliderTest, WheelsTurnEvenlyOnTheGroundBetweenSteps)
{
    GetTimeManager().SetCaptureDeltaTime(0.002F);
    MakeFloor();
    for (const RigidbodyInterpolation interpolation : {kInterpolate, kExtrapolate})
    {
        SCOPED_TRACE(interpolation);
        const Car car = MakeCar({float(interpolation) * 10, 0.7F, 0});
        car.body->SetInterpolation(interpolation);
        car.body->SetVelocity({0, 0, 10});
        for (WheelCollider* wheel : car.wheels)
            wheel->SetRotationSpeed(20 * 57.29578F); // with a radius of 0.5
        Step(60);
        const float turn = car.body->GetVelocity().z / 0.5F * 0.002F;
        car.body->SetVelocity({0, -0.5F, car.body->GetVelocity().z});
        Vector3f position, forward = Vector3f::kZero;
        Quaternionf rotation;
        for (int frame = 0; frame < 100; ++frame)
        {
            GetTimeManager().Update(0);
            if (frame % 10 == 0)
            {
                ResetInterpolationPoses(GetDefaultPhysicsScene());
                Step();
            }
            InterpolateBodies(GetDefaultPhysicsScene());
            car.wheels[0]->GetWorldPose(position, rotation);
            EXPECT_NEAR(position.y, 0.5F, 0.004F) << frame;
            const Vector3f before = std::exchange(forward, RotateVectorByQuat(rotation, Vector3f::kZAxis));
            if (frame > 0)
            {
                EXPECT_NEAR(std::acos(Dot(before, forward)), turn, turn / 20) << frame;
            }
        }
    }
}

TEST_F(WheelColliderTest, WheelsStandInLiftsBetweenSteps)
{
    GetTimeManager().SetCaptureDeltaTime(0.004F);
    GetTimeManager().SetFixedDeltaTime(0.05F); // scripts may simulate in other steps
    auto& lift = Add<Rigidbody>(MakeFloor().GetGameObject());
    lift.SetIsKinematic(true);
    lift.SetInterpolation(kInterpolate);
    const Car car = MakeCar({0, 0.65F, 0});
    car.body->SetInterpolation(kInterpolate);
    car.body->SetVelocity({0, 3, 0});
    for (int frame = 0; frame < 200; ++frame)
    {
        GetTimeManager().Update(0);
        if (frame % 5 == 0)
        {
            ResetInterpolationPoses(GetDefaultPhysicsScene());
            lift.MovePosition(lift.GetPosition() + Vector3f(0, 0.06F, 0));
            Step();
        }
        InterpolateBodies(GetDefaultPhysicsScene());
        Vector3f position;
        Quaternionf rotation;
        car.wheels[0]->GetWorldPose(position, rotation);
        if (frame >= 100)
        {
            EXPECT_NEAR(position.y - lift.GetTransform().GetPosition().y, 1, 0.005F) << frame;
        }
    }
}

/// The vehicle grows by a wheel, and places are used again.
TEST_F(WheelColliderTest, WheelsComeAndGo)
{
    MakeFloor();
    const Car car = MakeCar();
    Step(50);
    car.body->SetVelocity({0, 0, 5});
    car.wheels[0]->SetRotationSpeed(360);
    car.wheels[1]->SetMotorTorque(70);
    car.wheels[1]->SetEnabled(false);
    EXPECT_EQ(car.wheels[1]->GetMotorTorque(), 0);
    EXPECT_FALSE(car.wheels[1]->GetRigidbody());
    WheelCollider& spare = AddWheel(*car.body, {0.8F, 0, -1.2F});
    EXPECT_EQ(car.body->m_Vehicle->mWheelsSimData.getNbWheels(), 4u);
    EXPECT_EQ(spare.GetMotorTorque(), 0);
    car.wheels[0]->SetSuspensionExpansionLimited(true);
    car.wheels[0]->SetMotorTorque(50);
    car.wheels[0]->SetBrakeTorque(20);
    car.wheels[0]->SetSteerAngle(10);
    car.wheels[1]->SetEnabled(true);
    EXPECT_EQ(car.body->m_Vehicle->mWheelsSimData.getNbWheels(), 5u);
    EXPECT_NEAR(car.wheels[0]->GetRotationSpeed(), 360, 0.01F);
    EXPECT_EQ(car.wheels[0]->GetMotorTorque(), 50);
    EXPECT_EQ(car.wheels[0]->GetBrakeTorque(), 20);
    EXPECT_NEAR(car.wheels[0]->GetSteerAngle(), 10, 0.01F);
    car.wheels[0]->SetMotorTorque(0);
    car.wheels[0]->SetBrakeTorque(0);
    car.wheels[0]->SetSteerAngle(0);
    EXPECT_TRUE(car.wheels[1]->GetSuspensionExpansionLimited());
    EXPECT_EQ(car.body->GetVelocity(), Vector3f(0, 0, 5));
    Step();
    EXPECT_TRUE(car.wheels[1]->IsGrounded());

    CapturedLog log;
    for (int i = 5; i < 20; ++i)
        AddWheel(*car.body, {0, 0, 0});
    EXPECT_EQ(log.TakeText(), "");
    EXPECT_FALSE(AddWheel(*car.body, {0, 0, 0}).GetRigidbody());
    EXPECT_TRUE(
        log.TakeText().starts_with("Could not create wheel collider.  Maximum number of wheels per actor is 20.\n"));
    Step();

    DestroyObjectImmediate(car.body);
    EXPECT_FALSE(spare.GetRigidbody());
    EXPECT_NE(log.TakeText().find("WheelCollider requires an attached Rigidbody to function."), std::string::npos);
    spare.SetMotorTorque(5);
    spare.SetRadius(0.3F);
    spare.SetSuspensionExpansionLimited(true);
    spare.ResetSprungMasses();
    EXPECT_EQ(spare.GetMotorTorque(), 0);
    Step();
}

/// Each has the index of its vehicle, which others take over.
TEST_F(WheelColliderTest, CarsStandOnOthersButNotOnThemselves)
{
    MakeFloor();
    const Car gone = MakeCar({10, 0.8F, 0});
    const Car lower = MakeCar({0, 0.8F, 0});
    const Car upper = MakeCar({0, 2, 0});
    for (WheelCollider* wheel : gone.wheels)
        wheel->SetEnabled(false);
    EXPECT_EQ(gone.body->m_VehicleIndex, -1);
    EXPECT_EQ(upper.body->m_VehicleIndex, 0);
    for (const Car& car : {lower, upper})
        for (WheelCollider* wheel : car.wheels)
            wheel->SetCenter({wheel->GetTransform().GetLocalPosition().x > 0 ? -0.3F : 0.3F, 0, 0});
    Step(100);
    WheelHit hit;
    ASSERT_TRUE(upper.wheels[0]->GetGroundHit(hit));
    EXPECT_EQ(hit.collider->GetRigidbody(), lower.body);
    ASSERT_TRUE(lower.wheels[0]->GetGroundHit(hit));
    EXPECT_FALSE(hit.collider->GetRigidbody());

    // What once had wheels is ground for whoever has its index now.
    gone.body->SetIsKinematic(true);
    gone.body->SetPosition({0, 5, 0});
    upper.body->SetPosition({0, 6, 0});
    Step(50);
    ASSERT_TRUE(upper.wheels[0]->GetGroundHit(hit));
    EXPECT_EQ(hit.collider->GetRigidbody(), gone.body);
}

TEST_F(WheelColliderTest, WheelsStandOnWhatTheyCollideWith)
{
    BoxCollider& floor = MakeFloor();
    const Car car = MakeCar({0, 0.6F, 0});
    car.body->SetConstraints(kFreezePosition | kFreezeRotation);
    const WheelCollider& wheel = *car.wheels[0];
    const auto isGrounded = [&]
    {
        car.body->WakeUp();
        Step();
        return wheel.IsGrounded();
    };
    EXPECT_TRUE(isGrounded());
    floor.SetIsTrigger(true);
    EXPECT_FALSE(isGrounded());
    floor.SetIsTrigger(false);
    floor.SetIgnoreCollision(*car.wheels[0], true);
    car.wheels[0]->SetIgnoreCollision(floor, true);
    EXPECT_FALSE(isGrounded());
    floor.SetIgnoreCollision(*car.wheels[0], false);
    car.wheels[0]->SetIgnoreCollision(floor, false);
    car.wheels[0]->SetExcludeLayers(1);
    EXPECT_FALSE(isGrounded());
    car.wheels[0]->SetExcludeLayers(0);
    EXPECT_TRUE(isGrounded());
    car.body->SetExcludeLayers(1);
    EXPECT_FALSE(isGrounded());
    car.body->SetExcludeLayers(0);
    car.body->SetDetectCollisions(false);
    EXPECT_FALSE(isGrounded());
    car.body->SetDetectCollisions(true);
    EXPECT_TRUE(isGrounded());

    // It may go before the next step.
    DestroyObjectImmediate(&floor.GetGameObject());
    WheelHit hit;
    EXPECT_FALSE(wheel.IsGrounded() || wheel.GetGroundHit(hit));
    auto& controller = Add<CharacterController>(MakeGameObject("Somebody", {-0.8F, -1, -1.2F}));
    EXPECT_TRUE(isGrounded() && wheel.GetGroundHit(hit));
    EXPECT_EQ(hit.collider, &controller);
    DestroyObjectImmediate(&controller.GetGameObject());
    EXPECT_FALSE(wheel.IsGrounded() || wheel.GetGroundHit(hit));
}

TEST_F(WheelColliderTest, SettingsReachTheVehicle)
{
    const Car car = MakeCar();
    WheelCollider& wheel = *car.wheels[0];
    const PxVehicleWheelsSimData& wheels = car.body->m_Vehicle->mWheelsSimData;
    wheel.GetTransform().SetLocalScale({1, 2, 1});
    Step();
    EXPECT_EQ(wheels.getWheelData(0).mRadius, 1);
    EXPECT_EQ(wheels.getWheelData(0).mMOI, 10);
    wheel.SetSuspensionSpring({.spring = 1, .damper = 2, .targetPosition = 0.25F});
    EXPECT_FLOAT_EQ(wheels.getSuspensionData(0).mMaxDroop, 0.15F);
    EXPECT_FLOAT_EQ(wheels.getSuspensionData(0).mMaxCompression, 0.45F);

    for (const auto& [angle, stored] :
         std::initializer_list<std::pair<float, float>>{{400, 360}, {-400, -360}, {kNoNumber, 0}, {1e-6F, 0}})
    {
        wheel.SetSteerAngle(angle);
        EXPECT_FLOAT_EQ(wheel.GetSteerAngle(), stored);
    }
    wheel.SetRotationSpeed(360);
    EXPECT_FLOAT_EQ(wheel.GetRpm(), 60);

    CapturedLog log;
    wheel.ConfigureVehicleSubsteps(0, 3, 1);
    EXPECT_EQ(log.TakeText(), "Invalid configuration of vehicle substeps.\n");
    wheel.SetMotorTorque(kNoNumber);
    EXPECT_EQ(log.TakeText(), "A WheelCollider takes finite numbers only.\n");
    wheel.SetRadius(kNoNumber);
    EXPECT_EQ(wheel.GetRadius(), 0);
    Step(10);
    EXPECT_TRUE(std::isfinite(car.body->GetPosition().y));

    car.body->SetIsKinematic(true);
    wheel.SetMotorTorque(100);
    AddWheel(*car.body, Vector3f::kZero);
    Step();
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(WheelColliderTest, WheelsShareTheMassOfTheirBody)
{
    const Car car = MakeCar();
    car.body->SetMass(2000);
    EXPECT_NEAR(car.wheels[2]->GetSprungMass(), 500, 1);
    car.wheels[2]->SetSprungMass(7);
    car.body->SetMass(1000);
    EXPECT_EQ(car.wheels[2]->GetSprungMass(), 7);
    EXPECT_EQ(car.wheels[1]->GetSprungMass(), 0);
    car.wheels[1]->ResetSprungMasses();
    EXPECT_NEAR(car.wheels[2]->GetSprungMass(), 250, 1);

    // In a row, and on one spot.
    for (const std::initializer_list<float> places : {std::initializer_list<float>{-1, 0, 1}, {0, 0}})
    {
        Rigidbody& body = Add<Rigidbody>(MakeGameObject("Cart", Vector3f::kZero));
        body.SetMass(60);
        WheelCollider* wheel = nullptr;
        for (const float z : places)
            wheel = &AddWheel(body, {0, 0, z});
        EXPECT_NEAR(wheel->GetSprungMass(), 60 / float(places.size()), 0.1F);
    }
}

TEST(TireModelTest, ForcesFollowTheCurvesWithinAnEllipse)
{
    WheelFriction friction;
    friction.forward.stiffness = 2;
    const auto expect = [&](float forwardSlip, float sidewaysSlip, float forward, float sideways)
    {
        const TireForces forces = ComputeTireForces(friction, forwardSlip, sidewaysSlip, 100);
        EXPECT_NEAR(forces.forward, forward, 0.01F) << forwardSlip;
        EXPECT_NEAR(forces.sideways, sideways, 0.01F) << sidewaysSlip;
    };
    expect(0, 0, 0, 0);
    expect(0.2F, 0, 2 * 62.5F, 0);
    expect(-0.6F, 0, -2 * 75, 0);
    expect(5, 0, 2 * 50, 0);
    expect(0, 0.1F, 0, -62.5F);
    expect(0.4F, -0.2F, 2 * 70.71F, 70.71F);
    friction.sideways = {};
    expect(0.2F, 1, 2 * 62.5F, 0); // ice
}

TEST_F(WheelColliderTest, ParkedCarsStayWhereTheyAre)
{
    MakeFloor();
    const Car car = MakeCar();
    Step(150);
    const float height = car.body->GetPosition().y;
    for (int i = 0; i < 2; ++i) // awake, and asleep already
    {
        car.body->Sleep();
        Step(200);
        EXPECT_TRUE(car.body->IsSleeping());
    }
    car.body->WakeUp();
    Step(5);
    EXPECT_NEAR(car.body->GetPosition().y, height, 0.01F);
}
