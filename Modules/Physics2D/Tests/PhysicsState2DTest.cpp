#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/CustomCollider2D.h"
#include "Modules/Physics2D/Colliders/EdgeCollider2D.h"
#include "Modules/Physics2D/Colliders/PolygonCollider2D.h"
#include "Modules/Physics2D/Joints/DistanceJoint2D.h"
#include "Modules/Physics2D/Joints/FixedJoint2D.h"
#include "Modules/Physics2D/Joints/HingeJoint2D.h"
#include "Modules/Physics2D/Joints/RelativeJoint2D.h"
#include "Modules/Physics2D/Joints/SliderJoint2D.h"
#include "Modules/Physics2D/Joints/TargetJoint2D.h"
#include "Modules/Physics2D/Joints/WheelJoint2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/Queries/SceneQuery2D.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Modules/Physics2D/Solver/Collision/CircleShape2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"
#include "Tests/Support/StateDescription.h"
#include "Tests/Support/StoryCast.h"

#include <cmath>
#include <gtest/gtest.h>

// Whatever happens to a hierarchy of 2D bodies, colliders and joints, the solver has of it in the end what it has of a
// fresh copy, and the same once more after all of it was off.

namespace
{
const char* GetNameOf(const PhysicsBody2D& body)
{
    return body.rigidbody ? body.rigidbody->GetGameObject().GetName() : "ground";
}

/// The boxes around the parts of a shape, in their order. A merged outline may begin at any of its points: of two that
/// are equally low, rounding picks one. The boxes always begin with the same.
std::vector<AABB2D> GetChildBoxes(const PhysicsFixture2D& shape)
{
    std::vector<AABB2D> boxes;
    for (int32_t i = 0; i < shape.shape->GetChildCount(); ++i)
        boxes.push_back(shape.shape->ComputeAABB(shape.body->transform, i, false));
    const auto getPlace = [](const AABB2D& box) // another for each, also where they share a side or corner
    { return Dot(box.lowerBound, Vector2f(1, 0.37F)) + Dot(box.upperBound, Vector2f(0.61F, 0.23F)); };
    std::rotate(boxes.begin(), std::ranges::min_element(boxes, {}, getPlace), boxes.end());
    return boxes;
}

/// What the polygons that fill an outline cover together. Where two ways to divide it are equally good, rounding picks
/// one.
struct Area2D
{
    void Add(const PhysicsFixture2D& polygon)
    {
        const MassData2D mass = polygon.shape->ComputeMass(1);
        const Vector2f place = polygon.body->transform.Apply(mass.center);
        size += mass.area;
        moment += place * mass.area;
        secondMoment += mass.I + mass.area * (Dot(place, place) - Dot(mass.center, mass.center));
    }

    float size = 0;
    Vector2f moment = Vector2f::kZero;
    float secondMoment = 0;
};

void Describe(StateDescription& text, const Collider2D& collider)
{
    text.Add(collider.GetType().className);
    text.Add(uint32_t(collider.GetErrorState()));
    Area2D area;
    bool isFirstPolygon = true;
    for (const PhysicsFixture2D* shape : collider.GetShapes())
    {
        const bool isPolygon = shape->shape->type == Shape2D::kPolygon;
        if (isPolygon)
            area.Add(*shape);
        if (isPolygon && !std::exchange(isFirstPolygon, false))
            continue;
        text.Add(GetNameOf(*shape->body));
        text.Add(shape->proxyCount > 0 ? "touches" : "rests");
        text.Add(shape->isSensor ? "trigger" : "solid");
        text.Add(shape->density);
        text.Add(shape->friction);
        text.Add(shape->restitution);
        for (const uint32_t layers :
             {shape->layerBit, shape->forceSendLayers, shape->forceReceiveLayers, shape->contactCaptureLayers})
            text.Add(layers);
        text.Add(uint32_t(shape->shape->type));
        text.Add(shape->shape->radius);
        if (isPolygon)
            continue;
        for (const AABB2D& box : GetChildBoxes(*shape))
        {
            text.Add(box.lowerBound);
            text.Add(box.upperBound);
        }
    }
    text.Add(area.size);
    text.Add(area.moment);
    text.Add(area.secondMoment);
}

void Describe(StateDescription& text, const Rigidbody2D& rigidbody)
{
    const PhysicsBody2D& body = *rigidbody.GetBody();
    text.Add(uint32_t(body.type));
    uint32_t passing = PhysicsBody2D::kAwake | PhysicsBody2D::kIsland | PhysicsBody2D::kCreatedAsleep;
    if (body.IsStatic())
        passing |= PhysicsBody2D::kAutoSleep;
    text.Add(body.flags & ~passing);
    text.Add(body.transform.position);
    text.Add(Vector2f(body.transform.rotation.c, body.transform.rotation.s));
    text.Add(body.mass);
    text.Add(body.inverseMass);
    text.Add(std::sqrt(body.inverseInertia)); // small shapes far from their body leave much to rounding
    text.Add(body.GetWorldCenter());
    text.Add(body.linearFactors);
    text.Add(body.linearDamping);
    text.Add(body.angularDamping);
    text.Add(body.gravityScale);
}

/// Joints that are built anew measure places and angles where their bodies are.
enum class Scope
{
    kKnownToCopies,
    kAll
};

void Describe(StateDescription& text, const Joint2D& joint, Scope scope)
{
    const Rigidbody2D* rigidbody = joint.GetAttachedRigidbody();
    const JointEdge2D* edge = rigidbody && rigidbody->GetBody() ? rigidbody->GetBody()->joints : nullptr;
    while (edge && edge->joint->joint != &joint)
        edge = edge->next;
    if (!edge)
        return text.Add("no joint");
    const PhysicsJoint2D& solved = *edge->joint;
    text.Add(uint32_t(solved.type));
    text.Add(GetNameOf(solved.bodyA));
    text.Add(GetNameOf(solved.bodyB));
    text.Add(solved.collideConnected ? "touches" : "doesn't");
    if (scope == Scope::kKnownToCopies)
        return;
    text.Add(solved.GetAnchorA());
    text.Add(solved.GetAnchorB());
}

void Describe(StateDescription& text, const Transform& transform, Scope scope)
{
    const GameObject& gameObject = transform.GetGameObject();
    text.Add(gameObject.GetName());
    for (Component& component : gameObject.GetComponents())
    {
        if (const auto* collider = dynamic_object_cast<Collider2D>(&component))
            Describe(text, *collider);
        else if (const auto* body = dynamic_object_cast<Rigidbody2D>(&component); body && body->GetBody())
            Describe(text, *body);
        else if (const auto* joint = dynamic_object_cast<Joint2D>(&component))
            Describe(text, *joint, scope);
    }
    text.Add("\n");
    for (const Transform& child : transform.GetChildren())
        Describe(text, child, scope);
}

Vector2f ToVector(int v)
{
    return {v % 2 ? 0.5F : 0, v / 2 ? -0.25F : 0};
}

using B = Rigidbody2D;
constexpr StorySetting<B> kBodySettings[] = {
    {"type", [](B& b, int v) { b.SetBodyType(RigidbodyType2D(v % 3)); }},
    {"type", [](B& b, int v) { b.SetBodyType(RigidbodyType2D(v % 3)); }}, // twice as often
    {"simulation", [](B& b, int v) { b.SetSimulated(v != 0); }},
    {"full contacts", [](B& b, int v) { b.SetUseFullKinematicContacts(v > 1); }},
    {"mass", [](B& b, int v) { b.SetMass(1 + float(v)); }},
    {"automatic mass", [](B& b, int v) { b.SetUseAutoMass(v > 1); }},
    {"drag", [](B& b, int v) { b.SetDrag(float(v)); }},
    {"angular drag", [](B& b, int v) { b.SetAngularDrag(float(v)); }},
    {"gravity", [](B& b, int v) { b.SetGravityScale(float(v)); }},
    {"constraints", [](B& b, int v) { b.SetConstraints(v * 2 + 1); }},
    {"constraints", [](B& b, int v) { b.SetConstraints(v * 2); }},
    {"detection", [](B& b, int v) { b.SetCollisionDetectionMode(CollisionDetectionMode2D(v % 2)); }},
    {"sleep", [](B& b, int v) { b.SetSleepMode(RigidbodySleepMode2D(v % 2)); }}, // copies never start asleep
    {"interpolation", [](B& b, int v) { b.SetInterpolation(RigidbodyInterpolation2D(v % 3)); }},
    {"centre of mass", [](B& b, int v) { b.SetCenterOfMass(ToVector(v)); }},
    {"inertia", [](B& b, int v) { b.SetInertia(0.5F + float(v)); }},
};

using C = Collider2D;
constexpr StorySetting<C> kColliderSettings[] = {
    {"density", [](C& c, int v) { c.SetDensity(1 + float(v)); }},
    {"trigger", [](C& c, int v) { c.SetIsTrigger(v > 1); }},
    {"composite", [](C& c, int v) { c.SetUsedByComposite(v > 1 && c.IsCompositeCapable()); }},
    {"offset", [](C& c, int v) { c.SetOffset(ToVector(v)); }},
    {"switch", [](C& c, int v) { c.SetEnabled(v != 0); }},
    {"sent forces", [](C& c, int v) { c.SetForceSendLayers(uint32_t(v)); }},
    {"received forces", [](C& c, int v) { c.SetForceReceiveLayers(uint32_t(v)); }},
    {"captured contacts", [](C& c, int v) { c.SetContactCaptureLayers(uint32_t(v)); }},
    {"excluded layers", [](C& c, int v) { c.SetExcludeLayers(uint32_t(v)); }},
    {"override priority", [](C& c, int v) { c.SetLayerOverridePriority(v); }},
    {"callback layers", [](C& c, int v) { c.SetCallbackLayers(uint32_t(v)); }},
};

template <class T, auto kSet>
void SetIf(C& collider, int value)
{
    if (auto* own = dynamic_object_cast<T>(&collider))
        kSet(*own, value);
}
constexpr StorySetting<C> kShapeSettings[] = {
    {"size", &SetIf<BoxCollider2D,
                    [](BoxCollider2D& c, int v) {
                        c.SetSize({1 + float(v), 1});
                    }>},
    {"edge radius", &SetIf<BoxCollider2D, [](BoxCollider2D& c, int v) { c.SetEdgeRadius(float(v) / 4); }>},
    {"radius", &SetIf<CircleCollider2D, [](CircleCollider2D& c, int v) { c.SetRadius(0.5F + float(v)); }>},
    {"size", &SetIf<CapsuleCollider2D,
                    [](CapsuleCollider2D& c, int v) {
                        c.SetSize({1 + float(v), 2});
                    }>},
    {"direction",
     &SetIf<CapsuleCollider2D, [](CapsuleCollider2D& c, int v) { c.SetDirection(CapsuleDirection2D(v % 2)); }>},
    {"edge radius", &SetIf<EdgeCollider2D, [](EdgeCollider2D& c, int v) { c.SetEdgeRadius(float(v) / 4); }>},
    {"triangulation", &SetIf<PolygonCollider2D, [](PolygonCollider2D& c, int v) { c.SetUseDelaunayMesh(v > 1); }>},
    {"geometry", &SetIf<CompositeCollider2D,
                        [](CompositeCollider2D& c, int v) { c.SetGeometryType(CompositeGeometryType(v % 2)); }>},
    {"edge radius", &SetIf<CompositeCollider2D, [](CompositeCollider2D& c, int v) { c.SetEdgeRadius(float(v) / 4); }>},
    {"vertex distance",
     &SetIf<CompositeCollider2D, [](CompositeCollider2D& c, int v) { c.SetVertexDistance(float(v) / 5); }>},
    {"offset distance",
     &SetIf<CompositeCollider2D, [](CompositeCollider2D& c, int v) { c.SetOffsetDistance(float(v) / 50); }>},
    {"triangulation", &SetIf<CompositeCollider2D, [](CompositeCollider2D& c, int v) { c.SetUseDelaunayMesh(v > 1); }>},
    {"sides", &SetIf<PolygonCollider2D,
                     [](PolygonCollider2D& c, int v) {
                         c.CreatePrimitive(3 + v * 3, {1, 0.7F}, ToVector(v), true);
                     }>},
    {"holes", &SetIf<PolygonCollider2D,
                     [](PolygonCollider2D& c, int v)
                     {
                         c.Edit(
                             [v](Polygon2D& polygon)
                             {
                                 polygon.SetPathCount(1 + v % 2);
                                 if (v % 2)
                                     polygon.SetPath(1, {{0, 0.1F}, {0.2F, -0.1F}, {-0.2F, -0.1F}});
                             });
                     }>},
    {"points", &SetIf<EdgeCollider2D,
                      [](EdgeCollider2D& c, int v)
                      {
                          const Vector2f points[] = {{-1, 0}, {0, float(v)}, {1, 0.5F}, {2, 1}, {3, 0}};
                          c.SetPoints({points, size_t(v + 2)});
                      }>},
    {"neighbour", &SetIf<EdgeCollider2D,
                         [](EdgeCollider2D& c, int v) {
                             c.SetAdjacentStart({.point = {-2, float(v)}, .isUsed = (v > 0)});
                             c.SetAdjacentEnd({.point = {4, float(v)}, .isUsed = (v > 1)});
                         }>},
    {"shapes", &SetIf<CustomCollider2D,
                      [](CustomCollider2D& c, int v)
                      {
                          PhysicsShapeGroup2D group;
                          for (int i = 0; i < v; ++i)
                              group.Append(CircleShape2D(0.5F, {float(i), 0}));
                          c.SetCustomShapes(group);
                      }>},
};

using J = Joint2D;
template <class T, auto kSet>
void Adjust(J& joint, int value)
{
    if (auto* own = dynamic_object_cast<T>(&joint))
    {
        auto settings = own->GetSettings();
        kSet(settings, value);
        own->SetSettings(settings);
    }
}
constexpr StorySetting<J> kJointSettings[] = {
    {"switch", [](J& j, int v) { j.SetEnabled(v != 0); }},
    {"collisions", [](J& j, int v) { j.SetEnableCollision(v > 1); }},
    {"anchor",
     [](J& j, int v)
     {
         if (auto* anchored = dynamic_object_cast<AnchoredJoint2D>(&j))
             anchored->SetAnchor(ToVector(v));
     }},
    {"connected anchor",
     [](J& j, int v)
     {
         auto* anchored = dynamic_object_cast<AnchoredJoint2D>(&j);
         if (!anchored)
             return;
         anchored->SetAutoConfigureConnectedAnchor(false); // or copies would find out another one
         anchored->SetConnectedAnchor(ToVector(v));
     }},
    {"automatic connected anchor",
     [](J& j, int v)
     {
         if (auto* anchored = dynamic_object_cast<AnchoredJoint2D>(&j))
             anchored->SetAutoConfigureConnectedAnchor(v > 1);
     }},
    {"rope", &Adjust<DistanceJoint2D, [](DistanceSettings2D& s, int v) { s.maxDistanceOnly = (v > 1); }>},
    {"distance", &Adjust<DistanceJoint2D, [](DistanceSettings2D& s, int v)
                         { s = {.autoConfigureDistance = false, .distance = float(v)}; }>},
    {"spring", &Adjust<SpringJoint2D, [](SpringSettings2D& s, int v) { s.frequency = float(v); }>},
    {"limits", &Adjust<HingeJoint2D, [](HingeSettings2D& s, int v) { s.useLimits = (v > 1); }>},
    {"angles", &Adjust<HingeJoint2D,
                       [](HingeSettings2D& s, int v)
                       {
                           s.limits.m_LowerAngle = -30 * float(v);
                           s.limits.m_UpperAngle = 20 * float(v);
                       }>},
    {"limits", &Adjust<SliderJoint2D,
                       [](SliderSettings2D& s, int v)
                       {
                           s.useLimits = (v > 1);
                           s.limits.m_LowerTranslation = -float(v);
                       }>},
    {"line", &Adjust<SliderJoint2D,
                     [](SliderSettings2D& s, int v)
                     {
                         s.autoConfigureAngle = false;
                         s.angle = float(v) * 30;
                     }>},
    {"softness", &Adjust<FixedJoint2D, [](FixedSettings2D& s, int v) { s.frequency = float(v); }>},
    {"force", &Adjust<FrictionJoint2D, [](FrictionSettings2D& s, int v) { s.maxForce = float(v); }>},
    {"force", &Adjust<RelativeJoint2D, [](RelativeSettings2D& s, int v) { s.maxForce = float(v * 10); }>},
    {"force", &Adjust<TargetJoint2D, [](TargetSettings2D& s, int v) { s.maxForce = float(v * 10); }>},
    {"damping", &Adjust<SpringJoint2D, [](SpringSettings2D& s, int v) { s.dampingRatio = float(v) / 3; }>},
    {"motor", &Adjust<HingeJoint2D, [](HingeSettings2D& s, int v) { s.useMotor = (v > 1); }>},
    {"speed", &Adjust<HingeJoint2D, [](HingeSettings2D& s, int v) { s.motor.m_MotorSpeed = float(v) * 90; }>},
    {"motor", &Adjust<SliderJoint2D, [](SliderSettings2D& s, int v) { s.useMotor = (v > 1); }>},
    {"speed", &Adjust<SliderJoint2D, [](SliderSettings2D& s, int v) { s.motor.m_MotorSpeed = float(v); }>},
    {"motor", &Adjust<WheelJoint2D, [](WheelSettings2D& s, int v) { s.useMotor = (v > 1); }>},
    {"speed", &Adjust<WheelJoint2D, [](WheelSettings2D& s, int v) { s.motor.m_MotorSpeed = float(v) * 90; }>},
    {"suspension", &Adjust<WheelJoint2D, [](WheelSettings2D& s, int v) { s.suspension.m_Angle = float(v) * 30; }>},
    {"target", &Adjust<TargetJoint2D,
                       [](TargetSettings2D& s, int v) { s = {.target = ToVector(v), .autoConfigureTarget = false}; }>},
    {"place", &Adjust<RelativeJoint2D, [](RelativeSettings2D& s, int v)
                      { s = {.autoConfigureOffset = false, .linearOffset = ToVector(v)}; }>},
};

template <class Base, class T>
Base& AddAs(GameObject& gameObject)
{
    return Physics2DSystem::Add<T>(gameObject);
}
constexpr Collider2D& (*kColliderKinds[])(GameObject&) = {
    &AddAs<Collider2D, BoxCollider2D>,   &AddAs<Collider2D, CircleCollider2D>,  &AddAs<Collider2D, CapsuleCollider2D>,
    &AddAs<Collider2D, EdgeCollider2D>,  &AddAs<Collider2D, PolygonCollider2D>, &AddAs<Collider2D, CompositeCollider2D>,
    &AddAs<Collider2D, CustomCollider2D>};
constexpr Joint2D& (*kJointKinds[])(GameObject&) = {
    &AddAs<Joint2D, DistanceJoint2D>, &AddAs<Joint2D, HingeJoint2D>,  &AddAs<Joint2D, FixedJoint2D>,
    &AddAs<Joint2D, SliderJoint2D>,   &AddAs<Joint2D, WheelJoint2D>,  &AddAs<Joint2D, TargetJoint2D>,
    &AddAs<Joint2D, RelativeJoint2D>, &AddAs<Joint2D, SpringJoint2D>, &AddAs<Joint2D, FrictionJoint2D>};

constexpr const char* kNames[] = {"Ann", "Bob", "Cleo", "Dan", "Eve", "Finn"};

struct Playground
{
    Playground() : root(&Physics2DSystem::MakeGameObject("Root", Vector3f::kZero))
    {
        for (const char* name : kNames)
        {
            GameObject& child = Physics2DSystem::MakeGameObject(name, {float(children.size()), 0, 0});
            child.GetTransform()->SetParent(root->GetTransform());
            children.push_back(&child);
        }
        ice = MakeObject<PhysicsMaterial2D>();
        ice->SetFriction(0);
        ice->SetBounciness(0.5F);
    }
    ~Playground()
    {
        DestroyObjectImmediate(root);
        DestroyObjectImmediate(ice);
    }
    Playground(const Playground&) = delete;

    GameObject& Pick(ToldStory& story) { return *children[size_t(story.Pick(int(children.size())))]; }

    void Change(ToldStory& story)
    {
        GameObject& child = Pick(story);
        const char* name = child.GetName();
        Transform& transform = *child.GetTransform();
        auto* body = child.GetComponent<Rigidbody2D>();
        auto* collider = child.GetComponent<Collider2D>();
        auto* joint = child.GetComponent<Joint2D>();
        const int value = story.Pick(4);
        switch (story.Pick(isFixed ? 11 : 16)) // whoever moves comes last
        {
        case 0:
            story.Tell("%s is off or on: %d", name, value);
            child.SetActive(value != 0);
            return RebuildJoints();
        case 1:
            story.Tell("%s has a body or none", name);
            if (!body)
                Physics2DSystem::Add<Rigidbody2D>(child);
            else if (!joint && !child.GetComponent<CompositeCollider2D>())
                DestroyObjectImmediate(body);
            return RebuildJoints();
        case 2:
            story.Tell("%s changes its layer: %d", name, value);
            return child.SetLayer(uint32_t(value));
        case 3:
        case 4:
            story.Tell("%s has one more collider, or one less", name);
            return collider && value == 0 ? DestroyObjectImmediate(collider) : AddCollider(story, child);
        case 5:
            story.Tell("%s has another joint or none: %d", name, value);
            return joint ? DestroyObjectImmediate(joint) : AddJoint(story, child);
        case 6:
            return Set(story, joint, kJointSettings);
        case 7:
            return Set(story, collider, kColliderSettings);
        case 8:
            return Set(story, collider, kShapeSettings);
        case 9:
            story.Tell("%s slips or not: %d", name, value);
            if (collider && value > 1)
                collider->SetSharedMaterial(value % 2 ? ice : nullptr);
            else if (body && value < 2)
                body->SetMaterial(value % 2 ? ice : nullptr);
            return;
        case 10:
            return Set(story, body, kBodySettings);
        case 11:
            if (body && story.Toss() && body->GetSimulated())
            {
                story.Tell("%s has its body placed: %d", name, value);
                body->SetPosition(ToVector(value));
                if (transform.GetParent() == root->GetTransform()) // others may be in one that is scaled unevenly
                    body->SetRotation(float(value) * 30);
                return Physics2DSystem::Step(); // then the transform is there, too
            }
            story.Tell("%s is placed: %d", name, value);
            return transform.SetLocalPosition({float(value), float(value % 2), 0});
        case 12:
            // Who faces exactly away, and is tilted, too, has no certain angle about z.
            story.Tell("%s is turned: %d", name, value);
            return transform.SetLocalRotation(value == 3 ? EulerToQuaternion({0, 3, 0})
                                                         : WithAngle2D(Quaternionf::kIdentity, float(value) * 0.5F));
        case 13:
        {
            constexpr Vector3f kScales[] = {{1, 1, 1}, {2.5F, 2.5F, 1}, {-1, 1, 1}, {1.5F, 0.5F, 1}, {0, 0, 0}};
            const Vector3f& scale = story.Pick(kScales);
            if (scale.x == 0 && transform.GetChildCount() > 0)
                return; // bodies go where the transforms in it can't
            story.Tell("%s is scaled: %g %g", name, scale.x, scale.y);
            return transform.SetLocalScale(scale);
        }
        case 14:
            if (GameObject& parent = value ? Pick(story) : *root;
                !parent.GetTransform()->IsChildOf(transform) && parent.GetTransform()->GetLocalScale().x != 0)
            {
                story.Tell("%s goes to %s", name, parent.GetName());
                transform.SetParent(parent.GetTransform(), Transform::SetParentOption(1 + story.Pick(2)));
            }
            return;
        case 15:
            story.Tell("a step passes");
            return Physics2DSystem::Step();
        }
    }

    /// Joints that have lost a body are free until somebody builds them again. Copies have new ones.
    void RebuildJoints() const
    {
        for (const GameObject* child : children)
            if (auto* joint = child->GetComponent<Joint2D>())
                joint->Rebuild();
    }

    void AddCollider(ToldStory& story, GameObject& child)
    {
        const auto add = story.Pick(kColliderKinds);
        const bool canBeComposite = child.GetComponent<Rigidbody2D>() && !child.GetComponent<CompositeCollider2D>();
        if (canBeComposite || add != &AddAs<Collider2D, CompositeCollider2D>)
            add(child);
    }

    void AddJoint(ToldStory& story, GameObject& child)
    {
        if (!child.GetComponent<Rigidbody2D>())
            return;
        Joint2D& joint = story.Pick(kJointKinds)(child);
        GameObject& other = Pick(story);
        if (&other != &child && !joint.Is<TargetJoint2D>())
            joint.SetConnectedBody(other.GetComponent<Rigidbody2D>());
        if (auto* wheel = dynamic_object_cast<WheelJoint2D>(&joint); wheel && isFixed)
            LetRest(*wheel);
    }

    /// Wheels don't find their other anchor by themselves. Where several joints pull, it matters which one does so
    /// first, and copies may have another order.
    static void LetRest(WheelJoint2D& wheel)
    {
        const Rigidbody2D* connected = wheel.GetConnectedBody();
        const Vector2f place = wheel.GetAttachedRigidbody()->GetPosition();
        wheel.SetConnectedAnchor(connected ? place - connected->GetPosition() : place);
    }

    template <class T, size_t kCount>
    static void Set(ToldStory& story, T* component, const StorySetting<T> (&settings)[kCount])
    {
        if (component)
            ChangeOneOf(settings, *component, story);
    }

    GameObject* root;
    std::vector<GameObject*> children;
    PhysicsMaterial2D* ice;
    bool isFixed = false; ///< nobody moves
};

StateDescription DescribeAll(const GameObject& root, Scope scope)
{
    GetPhysics2DManager()->SyncTransforms();
    StateDescription text;
    Describe(text, *root.GetTransform(), scope);
    return text;
}

/// Whom rays meet, each its own, and who is there.
RayMeetings CastRays()
{
    constexpr float kFirst = -5.8713F, kNext = 0.5317F; // not along edges
    const Physics2DManager& manager = *GetPhysics2DManager();
    const SceneQuery2D query(manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()), {.includeTriggers = true});
    RayMeetings met;
    for (int i = 0; i < 25; ++i)
    {
        std::set<std::string> rayNames;
        for (const RaycastHit2D& hit : query.Raycast({kFirst + kNext * float(i), 50}, {0, -1}, 100))
            rayNames.insert(static_cast<Collider2D*>(Object::FindLoaded(hit.colliderID))->GetName());
        met.push_back(rayNames);
        for (int j = 0; j < 25; ++j)
        {
            std::set<std::string>& names = met.emplace_back();
            for (const Collider2D* collider :
                 query.OverlapPoint({kFirst + kNext * float(i), kFirst + kNext * float(j)}))
                names.insert(collider->GetName());
        }
    }
    return met;
}
} // namespace

struct PhysicsState2DTest : testing::Test, Physics2DSystem
{
    PhysicsState2DTest()
    {
        // Nobody moves by itself.
        GetPhysics2DSettings()->SetGravity(Vector2f::kZero);
        for (uint32_t layer = 0; layer < 4; ++layer)
            for (uint32_t other = 0; other <= layer; ++other)
                GetPhysics2DSettings()->IgnoreLayerCollision(layer, other, true);
    }

    static GameObject& Copy(GameObject& root)
    {
        auto& copy = *CloneObject(root);
        copy.SetName(root.GetName());
        return copy;
    }
    // The solver takes joints one after the other, and finds them by their bodies. Where several pull, it matters who
    // comes first, and copies have an order of their own.
    static void ReorderBodies(const GameObject& root, bool isReversed)
    {
        const uint32_t count = root.GetTransform()->GetChildCount();
        for (uint32_t i = 0; i < count; ++i)
        {
            GameObject& child = root.GetTransform()->GetChild(isReversed ? count - 1 - i : i).GetGameObject();
            const bool isActive = child.IsSelfActive();
            child.SetActive(false);
            child.SetActive(isActive);
        }
    }
    static void ReorderJoints(const GameObject& root, bool isReversed)
    {
        std::vector<Joint2D*> joints;
        for (const Transform& child : root.GetTransform()->GetChildren())
            if (auto* joint = child.GetGameObject().GetComponent<Joint2D>())
                if (joint->GetEnabled())
                    joints.push_back(joint);
        if (isReversed)
            std::ranges::reverse(joints);
        for (const bool isOn : {false, true})
            for (Joint2D* joint : joints)
                joint->SetEnabled(isOn);
    }
    static std::string CompareWithCopy(GameObject& root, Scope scope)
    {
        GameObject& copy = Copy(root);
        const std::string difference = DescribeAll(root, scope).FindDifference(DescribeAll(copy, scope));
        DestroyObjectImmediate(&copy);
        return difference.empty() ? "" : "a copy: " + difference;
    }
    static std::string CompareWithCopyAfterSteps(GameObject& root)
    {
        GameObject& copy = Copy(root);
        std::vector<GameObject*> reordered;
        for (const bool areBodiesReversed : {false, true})
            for (const bool areJointsReversed : {false, true})
            {
                reordered.push_back(&Copy(root));
                ReorderBodies(*reordered.back(), areBodiesReversed);
                ReorderJoints(*reordered.back(), areJointsReversed);
            }
        Step(5);
        const StateDescription end = DescribeAll(copy, Scope::kAll);
        std::string difference = DescribeAll(root, Scope::kAll).FindDifference(end);
        for (GameObject* const each : reordered)
        {
            if (!end.FindDifference(DescribeAll(*each, Scope::kAll), 0.001F).empty())
                difference.clear();
            DestroyObjectImmediate(each);
        }
        DestroyObjectImmediate(&copy);
        return difference.empty() ? "" : "a copy, later: " + difference;
    }
    static std::string CompareWithItselfAfterPause(GameObject& root)
    {
        const StateDescription before = DescribeAll(root, Scope::kKnownToCopies);
        const RayMeetings met = CastRays();
        root.SetActive(false);
        root.SetActive(true);
        std::string difference = before.FindDifference(DescribeAll(root, Scope::kKnownToCopies));
        if (difference.empty())
            difference = FindDifference(met, CastRays());
        return difference.empty() ? "" : "after a pause: " + difference;
    }
};

TEST_F(PhysicsState2DTest, ItDoesNotMatterHowThingsCameAbout)
{
    TellStories({.count = 300, .length = 50},
                [](ToldStory& story)
                {
                    Playground playground;
                    while (story.NextStep())
                        playground.Change(story);
                    const std::string difference = CompareWithCopy(*playground.root, Scope::kKnownToCopies);
                    return difference.empty() ? CompareWithItselfAfterPause(*playground.root) : difference;
                });
}

/// Copies of those that nobody has moved also go on alike.
TEST_F(PhysicsState2DTest, JointsHoldAndDriveAsTheirCopies)
{
    TellStories({.count = 300, .length = 30},
                [](ToldStory& story)
                {
                    Playground playground;
                    playground.isFixed = true;
                    while (story.NextStep())
                        playground.Change(story);
                    const std::string difference = CompareWithCopy(*playground.root, Scope::kAll);
                    return difference.empty() ? CompareWithCopyAfterSteps(*playground.root) : difference;
                });
}
