#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/PhysX.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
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
    car.wheels[0]->SetBrakeTorque(20);
    car.wheels[1]->SetEnabled(true);
    EXPECT_EQ(car.body->m_Vehicle->mWheelsSimData.getNbWheels(), 5u);
    EXPECT_NEAR(car.wheels[0]->GetRotationSpeed(), 360, 0.01F);
    EXPECT_EQ(car.wheels[0]->GetBrakeTorque(), 0); // scripts set it again, and the velocity
    EXPECT_EQ(car.body->GetVelocity(), Vector3f::kZero);
    EXPECT_TRUE(car.wheels[1]->GetSuspensionExpansionLimited());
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

TEST_F(WheelColliderTest, ParkedCarsStayUntilTheirGroundIsGone)
{
    BoxCollider& floor = MakeFloor();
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

    car.body->Sleep();
    DestroyObjectImmediate(&floor.GetGameObject());
    Step(50);
    EXPECT_LT(car.body->GetPosition().y, height - 1);
}
