#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsStories.h"

#include <gtest/gtest.h>

namespace
{
constexpr uint32_t kOtherLayer = 8; // collides with itself alone

void BuildCar(PhysicsStage& stage)
{
    PhysicsSystem::Add<BoxCollider>(stage.Add("Road", {0, -0.5f, 0})).SetSize({20, 1, 20});
    PhysicsSystem::Add<BoxCollider>(stage.Add("Bridge", {0, 0.05f, 0})).SetSize({10, 0.1f, 10});
    GameObject& car = stage.Add("Car", {0, 0.8f, 0});
    auto& body = PhysicsSystem::Add<Rigidbody>(car);
    body.SetMass(1000);
    body.SetDrag(2);
    body.SetAngularDrag(2);
    PhysicsSystem::Add<BoxCollider>(car).SetSize({1.6f, 0.5f, 3});
    const char* const names[] = {"Rear left", "Rear right", "Front left", "Front right"};
    for (int i = 0; i < 4; ++i)
    {
        GameObject& wheel = stage.Add(names[i], Vector3f::kZero);
        wheel.GetTransform()->SetParent(car.GetTransform());
        wheel.GetTransform()->SetLocalPosition({i % 2 ? 0.8f : -0.8f, 0, i / 2 ? 1.2f : -1.2f});
        PhysicsSystem::Add<WheelCollider>(wheel).SetBrakeTorque(1000);
    }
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
    {"changes its layer",
     ChangeGround([](BoxCollider& c) { c.GetGameObject().SetLayer(c.GetGameObject().GetLayer() ^ kOtherLayer); })},
    {"rises or sinks",
     Change<Transform>([](Transform& t, V v) { t.SetPosition(t.GetPosition() + Vector3f(0, v.y * 0.2f, 0)); })},
    {"grows", Change<Transform>([](Transform& t, V v) { t.SetLocalScale(Vector3f::kOne * (1 + v.x * 0.2f)); })},

    {"has another size",
     Change<BoxCollider>([](BoxCollider& c, V v) { c.SetSize(c.GetSize() + Vector3f(0, v.y * 0.05f, 0)); })},
    {"is a trigger, or not", ChangeGround([](BoxCollider& c) { c.SetIsTrigger(!c.GetIsTrigger()); })},
    {"has no collider, or has", ChangeGround([](BoxCollider& c) { c.SetEnabled(!c.GetEnabled()); })},
    {"excludes layers, or not", ChangeGround([](BoxCollider& c) { c.SetExcludeLayers(c.GetExcludeLayers() ^ 1); })},

    {"sleeps", Change<Rigidbody>([](Rigidbody& b, V) { b.Sleep(); }), kChangedByWaking},
    {"changes its mass", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetMass(1000 + v.x * 500); })},
    {"turns kinematic, or back", Change<Rigidbody>([](Rigidbody& b, V) { b.SetIsKinematic(!b.GetIsKinematic()); }),
     kChangedByMotion},

    {"has another radius", Change<WheelCollider>([](WheelCollider& w, V v) { w.SetRadius(0.5f + v.x * 0.1f); })},
    {"hangs elsewhere", Change<WheelCollider>([](WheelCollider& w, V v) { w.SetCenter(v * 0.1f); })},
    {"springs further",
     Change<WheelCollider>([](WheelCollider& w, V v) { w.SetSuspensionDistance(0.3f + v.x * 0.1f); })},
    {"springs harder", Change<WheelCollider>(
                           [](WheelCollider& w, V v) {
                               w.SetSuspensionSpring({40000 + v.x * 9000, 4500, 0.5f + v.y * 0.2f});
                           })},
};
} // namespace

struct VehicleStoriesTest : testing::Test, PhysicsSystem
{
};

TEST_F(VehicleStoriesTest, CarsComeToRestInTheirPlaces)
{
    GetPhysicsManager().IgnoreLayerCollision(0, kOtherLayer, true);
    TellPhysicsStories({.build = &BuildCar, .changes = kChanges, .onlyHeights = true}, 6);
}
