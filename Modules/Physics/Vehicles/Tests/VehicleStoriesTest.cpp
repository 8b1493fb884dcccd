#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsStories.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

namespace
{
constexpr uint32_t kOtherLayer = 8; // collides with itself alone
constexpr int kWheelCount = 4;

WheelCollider& AddWheel(GameObject& car, GameObject& wheel, int index)
{
    wheel.GetTransform()->SetParent(car.GetTransform());
    wheel.GetTransform()->SetLocalPosition({index % 2 ? 0.8F : -0.8F, 0, index / 2 ? 1.2F : -1.2F});
    return PhysicsSystem::Add<WheelCollider>(wheel);
}

void BuildCar(PhysicsStage& stage)
{
    PhysicsSystem::Add<BoxCollider>(stage.Add("Road", {0, -0.5F, 0})).SetSize({20, 1, 20});
    PhysicsSystem::Add<BoxCollider>(stage.Add("Bridge", {0, 0.05F, 0})).SetSize({10, 0.1F, 10});
    GameObject& car = stage.Add("Car", {0, 0.8F, 0});
    auto& body = PhysicsSystem::Add<Rigidbody>(car);
    body.SetMass(1000);
    body.SetDrag(2);
    body.SetAngularDrag(2);
    PhysicsSystem::Add<BoxCollider>(car).SetSize({1.6F, 0.5F, 3});
    const char* const names[kWheelCount] = {"Rear left", "Rear right", "Front left", "Front right"};
    for (int i = 0; i < kWheelCount; ++i)
        AddWheel(car, stage.Add(names[i], Vector3f::kZero), i).SetBrakeTorque(1000);
}

/// A car without them tips over.
auto ChangeGround(void (*change)(BoxCollider&))
{
    return [change](PhysicsStage&, GameObject& gameObject, const Vector3f&)
    {
        auto* collider = gameObject.GetComponent<BoxCollider>();
        if (collider && !collider->GetRigidbody())
            change(*collider);
    };
}

using V = const Vector3f&;
const PhysicsChange kChanges[] = {
    {"is off for a moment", &SwitchOffForAMoment},
    {"touches nobody on its layer, or does", &LetAllTouchOrNot},
    {"feels another gravity", &ChangeGravity},
    {"changes its layer",
     ChangeGround([](BoxCollider& c) { c.GetGameObject().SetLayer(c.GetGameObject().GetLayer() ^ kOtherLayer); })},
    {"rises or sinks",
     Change<Transform>([](Transform& t, V v) { t.SetPosition(t.GetPosition() + Vector3f(0, v.y * 0.2F, 0)); })},
    {"grows", Change<Transform>([](Transform& t, V v) { t.SetLocalScale(Vector3f::kOne * (1 + v.x * 0.2F)); })},

    {"has another size",
     Change<BoxCollider>([](BoxCollider& c, V v) { c.SetSize(c.GetSize() + Vector3f(0, v.y * 0.05F, 0)); })},
    {"is a trigger, or not", ChangeGround([](BoxCollider& c) { c.SetIsTrigger(!c.GetIsTrigger()); })},
    {"has no collider, or has", ChangeGround([](BoxCollider& c) { c.SetEnabled(!c.GetEnabled()); })},
    {"excludes layers, or not", ChangeGround([](BoxCollider& c) { c.SetExcludeLayers(c.GetExcludeLayers() ^ 1); })},

    {"sleeps", Change<Rigidbody>([](Rigidbody& b, V) { b.Sleep(); }), kChangedByWaking},
    {"changes its mass", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetMass(1000 + v.x * 500); })},
    {"turns kinematic, or back", Change<Rigidbody>([](Rigidbody& b, V) { b.SetIsKinematic(!b.GetIsKinematic()); }),
     kChangedByMotion},

    {"has another radius", Change<WheelCollider>([](WheelCollider& w, V v) { w.SetRadius(0.5F + v.x * 0.1F); })},
    {"hangs elsewhere", Change<WheelCollider>([](WheelCollider& w, V v) { w.SetCenter(v * 0.1F); })},
    {"springs further",
     Change<WheelCollider>([](WheelCollider& w, V v) { w.SetSuspensionDistance(0.3F + v.x * 0.1F); })},
    {"springs harder", Change<WheelCollider>(
                           [](WheelCollider& w, V v) {
                               w.SetSuspensionSpring({40000 + v.x * 9000, 4500, 0.5F + v.y * 0.2F});
                           })},
};
} // namespace

struct VehicleStoriesTest : testing::Test, PhysicsSystem
{
};

TEST_F(VehicleStoriesTest, CarsComeToRestInTheirPlaces)
{
    GetPhysicsManager().IgnoreLayerCollision(0, kOtherLayer, true);
    // Ground that comes up doesn't wake them.
    TellPhysicsStories({.build = &BuildCar, .changes = kChanges, .tolerance = 0.25F, .onlyHeights = true}, 6);
}

// --- Driving ---

namespace
{
/// A car on a road without end. It drives like a new one, whatever was done to it.
struct Car
{
    static GameObject& Make()
    {
        GameObject& car = PhysicsSystem::MakeGameObject("Car", {0, 0.8F, 0});
        auto& body = PhysicsSystem::Add<Rigidbody>(car);
        body.SetMass(1000);
        PhysicsSystem::Add<BoxCollider>(car).SetSize({1.6F, 0.5F, 3});
        for (int i = 0; i < kWheelCount; ++i)
            AddWheel(car, PhysicsSystem::MakeGameObject("Wheel", Vector3f::kZero), i);
        return car;
    }
    Car() : root(Make()) {}
    explicit Car(const Car& other) : root(*CloneObject(other.root)) {}
    ~Car() { DestroyObjectImmediate(&root); }

    Rigidbody& GetBody() const { return *root.GetComponent<Rigidbody>(); }
    WheelCollider& GetWheel(int index) const
    {
        return *root.GetTransform()->GetChild(uint32_t(index)).GetGameObject().GetComponent<WheelCollider>();
    }
    /// The rear wheels drive, the front ones steer.
    void Drive(float torque, float angle, float brake) const
    {
        for (int i = 0; i < kWheelCount; ++i)
        {
            GetWheel(i).SetMotorTorque(i / 2 ? 0 : torque);
            GetWheel(i).SetSteerAngle(i / 2 ? angle : 0);
            GetWheel(i).SetBrakeTorque(brake);
        }
    }
    void Place(float x) const
    {
        root.GetTransform()->SetPosition({x, 0.8F * root.GetTransform()->GetLocalScale().y, 0});
        root.GetTransform()->SetRotation(EulerToQuaternion({0, x * 0.02F, 0})); // each drives its own way
        PhysicsSystem::Step();
        GetBody().SetVelocity(Vector3f::kZero);
        GetBody().SetAngularVelocity(Vector3f::kZero);
    }

    PxTransform GetPose() const { return ToPx(GetBody().GetPosition(), GetBody().GetRotation()); }
    /// The way that the car has gone since then, as its driver saw it from the start.
    Vector3f GetWayFrom(const PxTransform& start) const
    {
        return FromPx(start.transformInv(ToPx(GetBody().GetPosition())));
    }

    GameObject& root;
};

struct CarChange
{
    const char* name;
    void (*make)(const Car& car, WheelCollider& wheel, int value); // from 0 to 3
};
using C = const Car&;
using W = WheelCollider&;
const CarChange kCarChanges[] = {
    {"drives", [](C c, W, int v) { c.Drive(float(v) * 200, float(v) * 10 - 15, 0); }},
    {"brakes", [](C c, W, int v) { c.Drive(0, 0, float(v) * 500); }},
    {"has another mass", [](C c, W, int v) { c.GetBody().SetMass(800 + float(v) * 200); }},
    {"has its mass elsewhere",
     [](C c, W, int v) {
         c.GetBody().SetCenterOfMass({0, float(v) * -0.1F, 0});
     }},
    {"has its mass where it was", [](C c, W, int) { c.GetBody().SetAutomaticCenterOfMass(true); }},
    {"has another body",
     [](C c, W, int v) {
         c.root.GetComponent<BoxCollider>()->SetSize({1.6F, 0.5F, 2.5F + float(v) / 4});
     }},
    {"has another size",
     [](C c, W, int v) { c.root.GetTransform()->SetLocalScale(Vector3f::kOne * (0.8F + float(v) * 0.2F)); }},
    {"sleeps", [](C c, W, int) { c.GetBody().Sleep(); }},
    {"is held for a moment",
     [](C c, W, int)
     {
         c.GetBody().SetIsKinematic(true);
         PhysicsSystem::Step(2);
         c.GetBody().SetIsKinematic(false);
     }},
    {"is off for a moment",
     [](C c, W, int v)
     {
         c.root.SetActive(false);
         PhysicsSystem::Step(v);
         c.root.SetActive(true);
     }},
    {"loses a wheel for a moment",
     [](C, W w, int v)
     {
         w.SetEnabled(false);
         PhysicsSystem::Step(v);
         w.SetEnabled(true);
     }},
    {"has a wheel off for a moment",
     [](C, W w, int v)
     {
         w.GetGameObject().SetActive(false);
         PhysicsSystem::Step(v);
         w.GetGameObject().SetActive(true);
     }},
    {"has a wheel moved",
     [](C, W w, int v)
     {
         Transform& transform = w.GetTransform();
         const Vector3f place = transform.GetLocalPosition();
         transform.SetLocalPosition({place.x, float(v) * 0.01F, place.z});
     }},
    {"has a larger wheel", [](C, W w, int v) { w.SetRadius(0.45F + float(v) * 0.02F); }},
    {"has a wheel hung elsewhere",
     [](C, W w, int v) {
         w.SetCenter({0, float(v) * 0.01F, 0});
     }},
    {"springs further", [](C, W w, int v) { w.SetSuspensionDistance(0.26F + float(v) * 0.02F); }},
    {"springs harder",
     [](C, W w, int v) {
         w.SetSuspensionSpring({30000 + float(v) * 5000, 4500, 0.5F});
     }},
    {"has a heavier wheel", [](C, W w, int v) { w.SetMass(15 + float(v) * 5); }},
    {"has a wheel that turns less", [](C, W w, int v) { w.SetWheelDampingRate(0.25F + float(v)); }},
    {"is held higher", [](C, W w, int v) { w.SetForceAppPointDistance(float(v) * 0.1F); }},
    {"has another tread",
     [](C, W w, int v)
     {
         WheelFrictionCurve curve = w.GetSidewaysFriction();
         curve.stiffness = 0.5F + float(v) / 4;
         v % 2 ? w.SetSidewaysFriction(curve) : w.SetForwardFriction(curve);
     }},
};
} // namespace

TEST_F(VehicleStoriesTest, CarsDriveLikeTheirClones)
{
    Add<BoxCollider>(MakeGameObject("Road", {0, -0.5F, 0})).SetSize({1000, 1, 1000});
    TellStories({.count = 40, .length = 12},
                [](ToldStory& story) -> std::string
                {
                    const Car car;
                    while (story.NextStep())
                    {
                        const CarChange& change = story.Pick(kCarChanges);
                        const int wheel = story.Pick(kWheelCount), value = story.Pick(4), steps = story.Pick(20);
                        story.Tell("%s: wheel %d, %d, then %d steps", change.name, wheel, value, steps);
                        change.make(car, car.GetWheel(wheel), value);
                        Step(steps);
                    }
                    const Car clone(car);
                    for (const Car* each : {&car, &clone})
                    {
                        each->Place(each == &car ? 0 : 30);
                        each->Drive(0, 0, 2000);
                    }
                    Step(150);
                    const PxTransform start = car.GetPose(), cloneStart = clone.GetPose();
                    for (const Car* each : {&car, &clone})
                        each->Drive(200, 10, 0);
                    Step(100);
                    const Vector3f a = car.GetWayFrom(start), b = clone.GetWayFrom(cloneStart);
                    if (Magnitude(a - b) < 0.05F)
                        return "";
                    char text[200];
                    snprintf(text, sizeof text, "goes by %.3f %.3f %.3f, its clone by %.3f %.3f %.3f", a.x, a.y, a.z,
                             b.x, b.y, b.z);
                    return text;
                });
}
