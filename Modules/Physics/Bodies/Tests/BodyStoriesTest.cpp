#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsStories.h"

#include <gtest/gtest.h>

namespace
{
constexpr int kOtherLayer = 8; // collides with itself alone at first

/// Adds a body that doesn't tip over. Where it comes to rest is thus no matter of luck.
void AddBody(GameObject& gameObject)
{
    auto& body = PhysicsSystem::Add<Rigidbody>(gameObject);
    body.SetConstraints(kFreezeRotation);
    body.SetDrag(2);
}

/// A crate with a lid and somebody on top stands on a lift.
void BuildTower(PhysicsStage& stage)
{
    GetPhysicsManager().IgnoreLayerCollision(0, kOtherLayer, true);
    const auto addBox = [&](const char* name, const Vector3f& position, const Vector3f& size) -> GameObject&
    {
        GameObject& gameObject = stage.Add(name, position);
        PhysicsSystem::Add<BoxCollider>(gameObject).SetSize(size);
        return gameObject;
    };
    addBox("Floor", {0, -0.5F, 0}, {4, 1, 4});
    GameObject& lift = addBox("Lift", {0, 0.25F, 0}, {3, 0.5F, 3});
    AddBody(lift);
    lift.GetComponent<Rigidbody>()->SetIsKinematic(true);
    GameObject& crate = addBox("Crate", {0, 1, 0}, {1, 1, 1});
    AddBody(crate);
    addBox("Lid", {0, 1.6F, 0}, {0.8F, 0.2F, 0.8F}).GetTransform()->SetParent(crate.GetTransform());
    AddBody(addBox("Rider", {0, 2, 0}, {0.5F, 0.5F, 0.5F}));
}

void AddOrRemoveBody(PhysicsStage&, GameObject& gameObject, const Vector3f&)
{
    if (auto* body = gameObject.GetComponent<Rigidbody>())
        DestroyObjectImmediate(body);
    else
        AddBody(gameObject);
}

/// Hangs an object below another one that stands before it, or below the stage. People who carry what they stand on
/// could fly.
void ChangeParent(PhysicsStage& stage, GameObject& gameObject, const Vector3f& amount)
{
    size_t place = 0;
    while (&stage.Get(place) != &gameObject)
        ++place;
    const auto below = size_t((amount.x + 1) / 2.01F * float(place + 1));
    const bool isRoot = below == place || stage.Get(below).GetTransform()->IsChildOf(*gameObject.GetTransform());
    gameObject.GetTransform()->SetParent((isRoot ? stage.GetRoot() : stage.Get(below)).GetTransform());
}

void LetLayersPartOrMeet(PhysicsStage&, GameObject&, const Vector3f&)
{
    GetPhysicsManager().IgnoreLayerCollision(0, kOtherLayer,
                                             !GetPhysicsManager().GetIgnoreLayerCollision(0, kOtherLayer));
}

/// Begins or ceases to ignore another collider.
void IgnoreOrNot(PhysicsStage& stage, GameObject& gameObject, const Vector3f& amount)
{
    GameObject& other = stage.Get(size_t((amount.x + 1) / 2.01F * float(stage.GetCount())));
    auto *a = gameObject.GetComponent<Collider>(), *b = other.GetComponent<Collider>();
    if (a == b)
        return;
    const bool ignore = !a->IsIgnoring(*b);
    a->SetIgnoreCollision(*b, ignore);
    b->SetIgnoreCollision(*a, ignore);
}

void GiveWayToClone(PhysicsStage&, GameObject& gameObject, const Vector3f&)
{
    Transform& parent = *gameObject.GetTransform()->GetParent();
    auto& clone = static_cast<GameObject&>(*InstantiateObjectWithParent(gameObject, parent, true));
    clone.SetName(gameObject.GetName());
    DestroyObjectImmediate(&gameObject);
}

using V = const Vector3f&;

/// Picks a place near the body, without moving it along a frozen axis. Those only hold while nobody is shown between
/// steps.
Vector3f GetPlaceNear(const Rigidbody& body, V way)
{
    const bool isFrozen = body.GetConstraints() & kFreezePositionY;
    return body.GetPosition() + Vector3f(way.x, isFrozen ? 0 : way.y, way.z);
}

const PhysicsChange kChanges[] = {
    {"moves", Change<Transform>([](Transform& t, V v) { t.SetPosition(t.GetPosition() + v * 0.3F); }),
     kChangedByMotion},
    {"turns", Change<Transform>(
                  [](Transform& t, V v) {
                      t.SetRotation(EulerToQuaternion({0, v.y * 2, 0}));
                  })},
    {"grows", Change<Transform>([](Transform& t, V v) { t.SetLocalScale(Vector3f::kOne + v * 0.3F); })},
    {"gets another parent", &ChangeParent, kChangedByMotion},
    {"gives way to its clone", &GiveWayToClone, kChangedByCloning | kChangedByMotion},
    {"is off, or on again", [](PhysicsStage&, GameObject& o, V) { o.SetActive(!o.IsSelfActive()); }, kChangedByMotion},
    {"sees layers part, or meet", &LetLayersPartOrMeet},
    {"ignores another, or not", &IgnoreOrNot, kChangedByCloning},
    {"touches nobody on its layer, or does", &LetAllTouchOrNot},
    {"feels another gravity", &ChangeGravity},
    {"changes its layer", [](PhysicsStage&, GameObject& o, V) { o.SetLayer(o.GetLayer() ^ kOtherLayer); }},

    {"is placed", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetPosition(GetPlaceNear(b, v * 0.3F)); })},
    {"is turned", Change<Rigidbody>(
                      [](Rigidbody& b, V v) {
                          b.SetRotation(EulerToQuaternion({0, v.y * 2, 0}));
                      })},
    {"is moved", Change<Rigidbody>([](Rigidbody& b, V v) { b.MovePosition(GetPlaceNear(b, v * 0.05F)); })},
    {"is thrown", Change<Rigidbody>([](Rigidbody& b, V v)
                                    { b.IsInScene() && !b.GetIsKinematic() ? b.SetVelocity(v * 3) : void(); })},
    {"is pushed", Change<Rigidbody>([](Rigidbody& b, V v) { b.AddForce(v * 3, kImpulse); })},
    {"sleeps", Change<Rigidbody>([](Rigidbody& b, V) { b.Sleep(); }), kChangedByWaking},
    {"turns kinematic, or back", Change<Rigidbody>([](Rigidbody& b, V) { b.SetIsKinematic(!b.GetIsKinematic()); })},
    {"floats, or falls again", Change<Rigidbody>([](Rigidbody& b, V) { b.SetUseGravity(!b.GetUseGravity()); })},
    {"is frozen, or free",
     Change<Rigidbody>([](Rigidbody& b, V) { b.SetConstraints(b.GetConstraints() ^ kFreezePositionY); })},
    {"changes its mass", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetMass(1.5F + v.x); })},
    {"is a ghost, or not", Change<Rigidbody>([](Rigidbody& b, V) { b.SetDetectCollisions(!b.GetDetectCollisions()); }),
     kChangedByCloning},
    {"excludes layers as a whole, or not",
     Change<Rigidbody>([](Rigidbody& b, V) { b.SetExcludeLayers(b.GetExcludeLayers() ^ 1); })},
    {"looks out for what it might tunnel through, or not",
     Change<Rigidbody>([](Rigidbody& b, V v)
                       { b.SetCollisionDetectionMode(CollisionDetectionMode(int((v.x + 1) * 1.99F))); })},
    {"is a body, or none", &AddOrRemoveBody, kChangedByWaking | kChangedByMotion},

    {"has another size", Change<BoxCollider>([](BoxCollider& c, V v) { c.SetSize(c.GetSize() + v * 0.2F); }),
     kChangedByWaking},
    {"has another centre", Change<BoxCollider>([](BoxCollider& c, V v) { c.SetCenter(v * 0.2F); })},
    {"is a trigger, or not", Change<BoxCollider>([](BoxCollider& c, V) { c.SetIsTrigger(!c.GetIsTrigger()); }),
     kChangedByWaking},
    {"has no collider, or has", Change<BoxCollider>([](BoxCollider& c, V) { c.SetEnabled(!c.GetEnabled()); }),
     kChangedByWaking},
    {"excludes layers, or not",
     Change<BoxCollider>([](BoxCollider& c, V) { c.SetExcludeLayers(c.GetExcludeLayers() ^ 1); })},
};
} // namespace

struct BodyStoriesTest : testing::Test, PhysicsSystem
{
};

TEST_F(BodyStoriesTest, AllComeToRestInTheirPlaces)
{
    auto& cellar = Add<BoxCollider>(MakeGameObject("Cellar", {0, -5, 0}));
    cellar.SetSize({50, 1, 50});
    // Whoever is squeezed between two others may give way to either.
    TellPhysicsStories({.build = &BuildTower, .changes = kChanges, .tolerance = 0.35F, .ground = &cellar}, 10);
}
