#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Contacts/CollisionMessages2D.h"
#include "Modules/Physics2D/Effectors/AreaEffector2D.h"
#include "Modules/Physics2D/Effectors/BuoyancyEffector2D.h"
#include "Modules/Physics2D/Effectors/ConstantForce2D.h"
#include "Modules/Physics2D/Effectors/PlatformEffector2D.h"
#include "Modules/Physics2D/Effectors/SurfaceEffector2D.h"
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
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"
#include "Tests/Support/Stories.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <random>

// Random stories of a small level. Whatever happened there, it has to be as if it had always been like that: see the
// comparisons at the end.

namespace
{
using Random = std::minstd_rand;
using System = Physics2DSystem;

/// Counts who touches whom, as a script would that opens a door while something lies on its button.
class ContactDiary : public Component
{
    DECLARE_NATIVE_CLASS(ContactDiary, Component, 5431)

public:
    using Component::Component;
    static void InitializeClass()
    {
        for (const auto state : {CollisionPair2D::kEntered, CollisionPair2D::kStaying, CollisionPair2D::kExited})
        {
            GetMessageHandler().RegisterMessageCallback(GetClassType(), GetCollisionMessage2D(state, false), &Collided);
            GetMessageHandler().RegisterMessageCallback(GetClassType(), GetCollisionMessage2D(state, true), &Triggered);
        }
        for (const MessageIdentifier* message : GetMessageHandler().GetMessages())
            if (message->GetName() == std::string("OnJointBreak2D"))
                GetMessageHandler().RegisterMessageCallback(GetClassType(), *message, &Broke);
    }

    /// A touch: who hears of it, with which collider, and which other one that touches. Triggers don't tell the first
    /// of the two.
    using Touch = std::array<int32_t, 3>;
    static Touch GetTouch(const Component& receiver, const Collider2D* own, const Collider2D& other)
    {
        return {receiver.GetGameObject().GetInstanceID(), Object::PointerToID(own), other.GetInstanceID()};
    }
    static inline std::map<Touch, int> s_Touches;
    static inline std::string s_Fault;
    static inline std::function<void(GameObject&)> s_Answer; ///< when a touch begins or ends, or a joint breaks

private:
    static void Collided(Object* receiver, int32_t message, MessageArgument& argument)
    {
        const auto& pair = *argument.Get<CollisionPair2D*>();
        Write(*receiver, pair.colliders[pair.receiver], *pair.colliders[1 - pair.receiver], message);
    }
    static void Triggered(Object* receiver, int32_t message, MessageArgument& argument)
    {
        Write(*receiver, nullptr, *argument.Get<Collider2D*>(), message);
    }
    static void Broke(Object* receiver, int32_t, MessageArgument&)
    {
        if (s_Answer)
            s_Answer(static_cast<Component*>(receiver)->GetGameObject());
    }
    static void Write(Object& receiver, const Collider2D* own, const Collider2D& other, int32_t message)
    {
        const auto& component = static_cast<Component&>(receiver);
        int& count = s_Touches[GetTouch(component, own, other)];
        const auto is = [&](CollisionPair2D::State state)
        { return message == GetCollisionMessage2D(state, !own).GetID(); };
        const bool begins = is(CollisionPair2D::kEntered);
        if (s_Fault.empty() && (begins ? own && count > 0 : count == 0))
            s_Fault = core::Format("%s hears \"%s\" of %s, which it %s before", component.GetName(),
                                   GetMessageHandler().GetMessageByID(message).GetName(), other.GetName(),
                                   begins ? "touched" : "didn't touch")
                          .c_str();
        count += begins - is(CollisionPair2D::kExited);
        if (s_Answer && !is(CollisionPair2D::kStaying))
            s_Answer(component.GetGameObject());
    }
};
REGISTER_NATIVE_CLASS(ContactDiary, "Test", {.initialize = &ContactDiary::InitializeClass})

/// The place where everything happens.
struct Level
{
    Level()
    {
        GetPhysics2DSettings()->Reset();
        GetPhysics2DManager()->ForEachPhysicsScene([](PhysicsSceneWorld& scene)
                                                   { scene.RecreateWorld(GetPhysics2DSettings()->GetGravity()); });
        ContactDiary::s_Touches.clear();
        ContactDiary::s_Fault.clear();
        ContactDiary::s_Answer = nullptr;
        root = &System::MakeGameObject("Level", {});
        AddBox("Bedrock", {0, -12, 0}, {300, 2}); // the story leaves it alone
        objects.push_back(&AddBox("Ground", {0, -0.5F, 0}, {20, 1}));
        objects.push_back(&AddBox("Shelf", {-4, 2.5F, 0}, {6, 0.5F}, kStaticRigidbody));
        objects.push_back(&AddBox("Lift", {4, 1, 0}, {3, 0.4F}, kKinematicRigidbody));
        GameObject& quay = AddBox("Quay", {9, 1, 0}, {2, 1}, kStaticRigidbody);
        System::Add<CompositeCollider2D>(quay);
        objects.push_back(&quay);
        objects.push_back(&AddBox("Stone", {11, 1, 0}, {2, 1}));
        objects.back()->GetTransform()->SetParent(quay.GetTransform());
        for (GameObject* stone : {&quay, objects.back()})
            stone->GetComponent<BoxCollider2D>()->SetUsedByComposite(true);
        for (int i = 0; i < 4; ++i)
            objects.push_back(&AddBox("Crate", {float(i) * 3 - 6, 4, 0}, {1, 1}, kDynamicRigidbody));
        for (int i = 0; i < 3; ++i)
            objects.push_back(&AddBall("Ball", {float(i) * 4 - 3, 6, 0}, true));
        objects.push_back(&AddBall("Knob", {-6, 5, 0}, false));
        objects.back()->GetTransform()->SetParent(objects[5]->GetTransform());
        AddEffector<PlatformEffector2D>("Platform", {-8, 1.5F, 0}, {3, 0.3F});
        AddEffector<SurfaceEffector2D>("Belt", {6, 3, 0}, {4, 0.3F});
        AddEffector<AreaEffector2D>("Wind", {0, 5, 0}, {3, 3}).SetIsTrigger(true);
        AddEffector<BuoyancyEffector2D>("Water", {16, 0, 0}, {4, 3}).SetIsTrigger(true);
        AddJoint<DistanceJoint2D>({-1, 8, 0}, nullptr);
        objects.back()->GetComponent<DistanceJoint2D>()->SetConnectedAnchor({-1, 12});
        AddJoint<HingeJoint2D>({-1, 7, 0}, objects.back());
        AddJoint<FixedJoint2D>({0, 7, 0}, objects.back());
        AddJoint<SliderJoint2D>({5, 7, 0}, objects[4]);
        objects.back()->GetComponent<SliderJoint2D>()->SetSettings({.autoConfigureAngle = false});
        AddJoint<WheelJoint2D>({-6, 6, 0}, objects[5]);
        AddJoint<SpringJoint2D>({8, 6, 0}, objects[1]);
        objects.back()->GetComponent<SpringJoint2D>()->SetSettings({.autoConfigureDistance = false});
        AddJoint<RelativeJoint2D>({2, 9, 0}, objects[5]);
        AddJoint<FrictionJoint2D>({10, 8, 0}, objects[3]);
        objects.push_back(&AddBall("Kite", {-4, 10, 0}, true));
        System::Add<TargetJoint2D>(*objects.back());
        AddEffector<PointEffector2D>("Magnet", {12, 3, 0}, {4, 4}).SetIsTrigger(true);
        objects.push_back(&AddBall("Rocket", {-3, 9, 0}, true));
        System::Add<ConstantForce2D>(*objects.back()).SetSettings({.force = {2, 3}, .relativeForce = {1, 0}});
        for (size_t i = 0; i < objects.size(); ++i)
            objects[i]->SetName(core::Format("%s %d", objects[i]->GetName(), int(i)).c_str());
        ice = MakeObject<PhysicsMaterial2D>();
        ice->SetFriction(0);
        rubber = MakeObject<PhysicsMaterial2D>();
        rubber->SetBounciness(0.5F);
    }

    ~Level()
    {
        ContactDiary::s_Answer = nullptr;
        DestroyObjectImmediate(root);
    }
    Level(const Level&) = delete;

    GameObject& AddBody(const char* name, const Vector3f& position)
    {
        GameObject& object = System::MakeGameObject(name, position);
        object.GetTransform()->SetParent(root->GetTransform());
        System::Add<ContactDiary>(object);
        return object;
    }
    GameObject& AddBox(const char* name, const Vector3f& position, const Vector2f& size)
    {
        GameObject& object = AddBody(name, position);
        System::Add<BoxCollider2D>(object).SetSize(size);
        return object;
    }
    GameObject& AddBox(const char* name, const Vector3f& position, const Vector2f& size, RigidbodyType2D type)
    {
        GameObject& object = AddBox(name, position, size);
        System::Add<Rigidbody2D>(object).SetBodyType(type);
        return object;
    }
    GameObject& AddBall(const char* name, const Vector3f& position, bool hasBody)
    {
        GameObject& object = AddBody(name, position);
        System::Add<CircleCollider2D>(object);
        if (hasBody)
            System::Add<Rigidbody2D>(object);
        return object;
    }

    template <class T>
    Collider2D& AddEffector(const char* name, const Vector3f& position, const Vector2f& size)
    {
        objects.push_back(&AddBox(name, position, size));
        System::Add<T>(*objects.back());
        auto& collider = *objects.back()->GetComponent<Collider2D>();
        collider.SetUsedByEffector(true);
        return collider;
    }
    template <class T>
    void AddJoint(const Vector3f& position, GameObject* other)
    {
        objects.push_back(&AddBall("Bob", position, true));
        System::Add<T>(*objects.back()).SetConnectedBody(other ? other->GetComponent<Rigidbody2D>() : nullptr);
    }

    template <class T>
    dynamic_array<T*> FindAll() const
    {
        dynamic_array<T*> found;
        const auto visit = [&](const auto& self, const Transform& transform) -> void
        {
            if (T* component = transform.GetGameObject().GetComponent<T>())
                found.push_back(component);
            for (const Transform& child : transform.GetChildren())
                self(self, child);
        };
        visit(visit, *root->GetTransform());
        return found;
    }

    GameObject* root;
    std::vector<GameObject*> objects;
    PhysicsMaterial2D* ice;
    PhysicsMaterial2D* rubber;
};

// --- What may happen ---

/// One line of a story, while it happens.
struct Moment
{
    Moment(Level& ownLevel, GameObject& ownObject, uint32_t seed)
        : level(ownLevel)
        , object(ownObject)
        , body(object.GetComponent<Rigidbody2D>())
        , collider(object.GetComponent<Collider2D>())
        , effector(object.GetComponent<Effector2D>())
        , joint(object.GetComponent<Joint2D>())
        , random(seed)
    {
    }

    int Choose(int count) { return int(random() % uint32_t(count)); }
    bool Toss() { return Choose(2); }
    float Number(float lowest, float highest) { return lowest + float(Choose(1001)) / 1000 * (highest - lowest); }
    Vector2f Place()
    {
        const float x = Number(-8, 12);
        return Vector2f(x, Number(0, 7));
    }
    uint32_t Layers() { return Choose(3) == 0 ? 0 : Toss() ? UINT32_MAX : 1; }
    GameObject& Other() { return *level.objects[Choose(int(level.objects.size()))]; }

    Level& level;
    GameObject& object;
    Rigidbody2D* body;
    Collider2D* collider;
    Effector2D* effector;
    Joint2D* joint;
    Random random;
};

struct Happening
{
    enum Kind
    {
        kAny,
        kBody,
        kCollider,
        kEffector,
        kJoint
    };
    bool CanHappen(const Moment& m) const
    {
        return kind == kAny || (kind == kBody && m.body) || (kind == kCollider && m.collider) ||
               (kind == kEffector && m.effector) || (kind == kJoint && m.joint);
    }

    Kind kind;
    const char* name;
    void (*happen)(Moment& m);
};

template <class T, class Function>
void ChangeSettings(Component* component, const Function& change)
{
    if (auto* object = dynamic_object_cast<T>(component))
    {
        auto settings = object->GetSettings();
        change(settings);
        object->SetSettings(settings);
    }
}

void Place(GameObject& object, const Vector2f& place)
{
    object.GetTransform()->SetPosition({place.x, place.y, 0});
}

void AnswerTouches(Moment& m);

constexpr char kSleeps[] = "sleeps";
constexpr Happening kHappenings[] = {
    {Happening::kAny, "is placed", [](Moment& m) { Place(m.object, m.Place()); }},
    {Happening::kAny, "is turned",
     [](Moment& m) { m.object.GetTransform()->SetRotation(WithAngle2D(Quaternionf::kIdentity, m.Number(-3, 3))); }},
    {Happening::kAny, "is scaled",
     [](Moment& m) { m.object.GetTransform()->SetLocalScale(Vector3f::kOne * m.Number(0.5F, 1.5F)); }},
    {Happening::kAny, "turns round",
     [](Moment& m)
     {
         Transform& transform = *m.object.GetTransform();
         const Vector3f scale = transform.GetLocalScale();
         if (m.Toss())
             transform.SetLocalScale(Vector3f(-scale.x, scale.y, scale.z));
         else
             transform.SetRotation(transform.GetRotation() * EulerToQuaternion({0, kPi, 0}));
     }},
    {Happening::kAny, "gets another parent",
     [](Moment& m) { m.object.GetTransform()->SetParent((m.Toss() ? *m.level.root : m.Other()).GetTransform()); }},
    {Happening::kAny, "goes or comes", [](Moment& m) { m.object.SetActive(!m.object.IsSelfActive()); }},
    {Happening::kAny, "changes its layer", [](Moment& m) { m.object.SetLayer(m.Toss()); }},
    {Happening::kAny, "sees layers collide or not",
     [](Moment& m) { GetPhysics2DSettings()->IgnoreLayerCollision(0, 1, m.Toss()); }},
    {Happening::kAny, "sees gravity change",
     [](Moment& m) {
         GetPhysics2DSettings()->SetGravity({0, m.Toss() ? -9.81F : -2.0F});
     }},
    {Happening::kAny, "sees others answer touches", &AnswerTouches},
    {Happening::kAny, "loses or gets a body",
     [](Moment& m)
     {
         if (GetExecutionRestrictions() & kNoDestruction)
             return;
         if (!m.body)
             System::Add<Rigidbody2D>(m.object);
         else if (!m.object.GetComponent<CompositeCollider2D>() && !m.joint &&
                  !(m.body->GetBody() && m.body->GetBody()->joints))
             DestroyObjectImmediate(m.body); // joints would hang from the world afterwards
     }},

    {Happening::kBody, "has its body placed", [](Moment& m) { m.body->SetPosition(m.Place()); }},
    {Happening::kBody, "has its body turned", [](Moment& m) { m.body->SetRotation(m.Number(-180, 180)); }},
    {Happening::kBody, "moves",
     [](Moment& m)
     {
         if (!m.body->IsStatic())
             m.body->MovePosition(m.Place());
     }},
    {Happening::kBody, "is pushed",
     [](Moment& m)
     {
         if (!m.body->IsStatic())
             m.body->SetVelocity(m.Place() - Vector2f(2, 2));
     }},
    {Happening::kBody, kSleeps, [](Moment& m) { m.body->Sleep(); }},
    {Happening::kBody, "is frozen or freed", [](Moment& m) { m.body->SetConstraints(m.Toss() ? 0 : m.Choose(8)); }},
    {Happening::kBody, "is of another type", [](Moment& m) { m.body->SetBodyType(RigidbodyType2D(m.Choose(3))); }},
    {Happening::kBody, "is simulated or not", [](Moment& m) { m.body->SetSimulated(!m.body->GetSimulated()); }},
    {Happening::kBody, "feels other gravity", [](Moment& m) { m.body->SetGravityScale(float(m.Choose(3))); }},
    {Happening::kBody, "includes layers", [](Moment& m) { m.body->SetIncludeLayers(m.Layers()); }},
    {Happening::kBody, "excludes layers", [](Moment& m) { m.body->SetExcludeLayers(m.Toss() ? 0 : m.Layers()); }},
    {Happening::kBody, "slips or not", [](Moment& m) { m.body->SetMaterial(m.Toss() ? m.level.ice : nullptr); }},
    {Happening::kBody, "weighs its colliders or not",
     [](Moment& m) { m.body->SetUseAutoMass(!m.body->GetUseAutoMass()); }},
    {Happening::kBody, "is a bullet or not",
     [](Moment& m) { m.body->SetCollisionDetectionMode(CollisionDetectionMode2D(m.Toss())); }},
    {Happening::kBody, "is interpolated or not",
     [](Moment& m) { m.body->SetInterpolation(RigidbodyInterpolation2D(m.Choose(3))); }},
    {Happening::kBody, "has full contacts or not",
     [](Moment& m) { m.body->SetUseFullKinematicContacts(!m.body->GetUseFullKinematicContacts()); }},

    {Happening::kCollider, "has its collider on or off",
     [](Moment& m) { m.collider->SetEnabled(!m.collider->GetEnabled()); }},
    {Happening::kCollider, "triggers or not", [](Moment& m) { m.collider->SetIsTrigger(!m.collider->GetIsTrigger()); }},
    {Happening::kCollider, "has its collider moved",
     [](Moment& m) {
         m.collider->SetOffset({0, m.Number(-1, 1)});
     }},
    {Happening::kCollider, "has another size",
     [](Moment& m)
     {
         if (auto* box = dynamic_object_cast<BoxCollider2D>(m.collider))
             box->SetSize({m.Number(0.5F, 8), 1});
         else if (auto* circle = dynamic_object_cast<CircleCollider2D>(m.collider))
             circle->SetRadius(m.Number(0.2F, 0.8F));
     }},
    {Happening::kCollider, "bounces or not",
     [](Moment& m) { m.collider->SetSharedMaterial(m.Toss() ? m.level.rubber : nullptr); }},
    {Happening::kCollider, "touches layers", [](Moment& m) { m.collider->SetIncludeLayers(m.Layers()); }},
    {Happening::kCollider, "touches no layers",
     [](Moment& m) { m.collider->SetExcludeLayers(m.Toss() ? 0 : m.Layers()); }},
    {Happening::kCollider, "pushes layers", [](Moment& m) { m.collider->SetForceSendLayers(m.Layers()); }},
    {Happening::kCollider, "is pushed by layers", [](Moment& m) { m.collider->SetForceReceiveLayers(m.Layers()); }},
    {Happening::kCollider, "tells of layers", [](Moment& m) { m.collider->SetContactCaptureLayers(m.Layers()); }},
    {Happening::kCollider, "joins a composite or leaves it",
     [](Moment& m)
     {
         if (m.collider->IsCompositeCapable())
             m.collider->SetUsedByComposite(!m.collider->GetUsedByComposite());
     }},
    {Happening::kCollider, "ignores another or not",
     [](Moment& m)
     {
         if (auto* other = m.Other().GetComponent<Collider2D>(); other && m.collider->GetPhysicsScene())
             m.collider->GetPhysicsScene()->SetIgnoreCollision(*m.collider, *other, m.Toss());
     }},

    {Happening::kEffector, "has its effector on or off",
     [](Moment& m) { m.effector->SetEnabled(!m.effector->GetEnabled()); }},
    {Happening::kEffector, "lets its effector go or not",
     [](Moment& m) { m.collider->SetUsedByEffector(!m.collider->GetUsedByEffector()); }},
    {Happening::kEffector, "has its effector masked", [](Moment& m) { m.effector->SetColliderMask(m.Layers()); }},
    {Happening::kEffector, "has another effect",
     [](Moment& m)
     {
         ChangeSettings<PlatformEffector2D>(m.effector, [&](auto& settings) { settings.useOneWay = m.Toss(); });
         ChangeSettings<PlatformEffector2D>(m.effector, [&](auto& settings) { settings.useSideFriction = m.Toss(); });
         ChangeSettings<SurfaceEffector2D>(m.effector, [&](auto& settings) { settings.speed = m.Number(-3, 3); });
         ChangeSettings<SurfaceEffector2D>(m.effector, [&](auto& settings) { settings.useFriction = m.Toss(); });
         ChangeSettings<AreaEffector2D>(m.effector, [&](auto& settings) { settings.forceAngle = m.Number(0, 359); });
         ChangeSettings<AreaEffector2D>(m.effector, [&](auto& settings) { settings.useGlobalAngle = m.Toss(); });
         ChangeSettings<BuoyancyEffector2D>(m.effector, [&](auto& settings) { settings.density = m.Number(0, 3); });
         ChangeSettings<BuoyancyEffector2D>(m.effector,
                                            [&](auto& settings) { settings.surfaceLevel = m.Number(-1, 1); });
         ChangeSettings<PointEffector2D>(m.effector,
                                         [&](auto& settings) { settings.forceMagnitude = m.Number(-9, 9); });
         ChangeSettings<PointEffector2D>(m.effector, [&](auto& settings)
                                         { settings.forceMode = EffectorForceMode2D(m.Choose(3)); });
     }},

    {Happening::kJoint, "has its joint on or off", [](Moment& m) { m.joint->SetEnabled(!m.joint->GetEnabled()); }},
    {Happening::kJoint, "is joined to another",
     [](Moment& m)
     {
         if (auto* other = m.Other().GetComponent<Rigidbody2D>(); other != m.body && !m.joint->Is<TargetJoint2D>())
             m.joint->SetConnectedBody(other);
     }},
    {Happening::kJoint, "touches what it is joined to or not",
     [](Moment& m)
     {
         if (!m.joint->Is<TargetJoint2D>())
             m.joint->SetEnableCollision(!m.joint->GetEnableCollision());
     }},
    {Happening::kJoint, "has a weak joint",
     [](Moment& m)
     {
         m.joint->SetBreakAction(JointBreakAction2D(1 + m.Choose(2))); // tells of it, or is off afterwards
         m.joint->SetBreakForce(m.Number(1, 50));
     }},
    {Happening::kJoint, "has its joint changed",
     [](Moment& m)
     {
         ChangeSettings<DistanceJoint2D>(m.joint, [&](auto& settings) { settings.distance = m.Number(0.5F, 3); });
         ChangeSettings<DistanceJoint2D>(m.joint, [&](auto& settings) { settings.maxDistanceOnly = m.Toss(); });
         ChangeSettings<SpringJoint2D>(m.joint, [&](auto& settings) { settings.distance = m.Number(0.5F, 3); });
         ChangeSettings<HingeJoint2D>(m.joint, [&](auto& settings) { settings.useLimits = m.Toss(); });
         ChangeSettings<SliderJoint2D>(m.joint, [&](auto& settings) { settings.useLimits = m.Toss(); });
         ChangeSettings<RelativeJoint2D>(m.joint, [&](auto& settings) { settings.maxForce = m.Number(0, 100); });
         ChangeSettings<RelativeJoint2D>(m.joint, [&](auto& settings) { settings.autoConfigureOffset = m.Toss(); });
         ChangeSettings<FrictionJoint2D>(m.joint, [&](auto& settings) { settings.maxForce = m.Number(0, 20); });
         ChangeSettings<TargetJoint2D>(m.joint, [&](auto& settings) { settings.target = m.Place(); });
         ChangeSettings<TargetJoint2D>(m.joint, [&](auto& settings) { settings.autoConfigureTarget = m.Toss(); });
         ChangeSettings<WheelJoint2D>(m.joint,
                                      [&](auto& settings) { settings.suspension.m_Frequency = m.Number(1, 4); });
     }},
};

/// From now on, something happens to every fifth object that begins to touch something, in the middle of the messages.
/// Nobody is put to sleep there: objects that hang in the air would otherwise have a reason for it.
void AnswerTouches(Moment& m)
{
    ContactDiary::s_Answer = [&level = m.level, random = m.random](GameObject& object) mutable
    {
        const Happening& answer = kHappenings[random() % std::size(kHappenings)];
        Moment moment(level, object, uint32_t(random()));
        if (moment.Choose(5) == 0 && answer.CanHappen(moment) && answer.happen != &AnswerTouches &&
            answer.name != kSleeps)
            answer.happen(moment);
    };
}

// --- Stories ---

struct Line
{
    explicit Line(uint32_t step)
    {
        Random random(step);
        happening = &kHappenings[random() % std::size(kHappenings)];
        object = random();
        seed = uint32_t(random());
        stepCount = std::max(int(random() % 120) - 40, 0);
    }
    GameObject& GetObject(const Level& level) const { return *level.objects[object % level.objects.size()]; }

    const Happening* happening;
    size_t object;
    uint32_t seed;
    int stepCount; ///< afterwards
};

PhysicsSceneWorld& GetScene()
{
    const Physics2DManager& manager = *GetPhysics2DManager();
    return *manager.GetPhysicsScene(manager.GetDefaultPhysicsScene());
}

template <class Between>
void Tell(Level& level, const Story& story, const Between& between)
{
    System::Step(50);
    for (const uint32_t step : story)
    {
        const Line line(step);
        Moment moment(level, line.GetObject(level), line.seed);
        if (line.happening->CanHappen(moment))
            line.happening->happen(moment);
        for (int i = 0; i < line.stepCount; ++i)
        {
            if (i % 8 == 0)
                between(level);
            System::Step();
            GetPhysics2DManager()->InterpolatePoses(GetScene());
        }
    }
}
void Tell(Level& level, const Story& story)
{
    Tell(level, story, [](const Level&) {});
}

/// Whether it lies below something that falls for ever, which may be interpolated and takes it along.
bool IsBelowFalling(const Rigidbody2D& body)
{
    const Transform* parent = body.GetTransform().GetParent();
    while (parent && parent->GetPosition().y > -20)
        parent = parent->GetParent();
    return parent;
}

using Poses = std::map<std::string, std::array<float, 3>>;
Poses GetPoses(const Level& level)
{
    Poses poses;
    for (const Rigidbody2D* body : level.FindAll<Rigidbody2D>())
        if (body->GetSimulated() && body->GetPosition().y > -20 && !IsBelowFalling(*body))
            poses[body->GetName()] = {body->GetPosition().x, body->GetPosition().y, body->GetRotation()};
    return poses;
}

std::string FindMoved(const Poses& before, const Poses& after, float tolerance)
{
    const auto print = [](const std::array<float, 3>& pose)
    { return core::Format("%.9g, %.9g, %.9g", pose[0], pose[1], pose[2]); };
    for (const auto& [name, pose] : before)
    {
        const auto found = after.find(name);
        if (found == after.end())
            return name + " is gone";
        const auto& other = found->second;
        const float turn = std::remainder(other[2] - pose[2], 360.0F); // transforms know of no full turns
        if (!(std::hypot(other[0] - pose[0], other[1] - pose[1]) <= tolerance && std::abs(turn) <= tolerance * 120))
            return core::Format("%s: %s became %s", name.c_str(), print(pose).c_str(), print(other).c_str()).c_str();
    }
    return "";
}

/// Steps until nobody moves, except for those that fall for ever. Returns false when somebody still moves, or is about
/// to, who might push others.
bool ComeToRest(Level& level)
{
    ContactDiary::s_Answer = nullptr;
    for (Rigidbody2D* body : level.FindAll<Rigidbody2D>())
    {
        body->SetDrag(2);
        body->SetAngularDrag(5);
        if (body->GetBodyType() == kKinematicRigidbody)
        {
            body->SetVelocity({});
            body->SetAngularVelocity(0);
        }
    }
    for (Effector2D* effector : level.FindAll<Effector2D>())
        if (!dynamic_object_cast<PlatformEffector2D>(effector))
            effector->SetEnabled(false); // others never let anybody rest
    for (ConstantForce2D* force : level.FindAll<ConstantForce2D>())
        force->SetEnabled(false);
    for (Joint2D* joint : level.FindAll<Joint2D>())
        joint->SetBreakForce(INFINITY);
    const auto colliders = level.FindAll<Collider2D>();
    for (Collider2D* a : colliders)
        for (Collider2D* b : colliders)
            if (a->GetPhysicsScene() && a->GetPhysicsScene()->GetIgnoreCollision(a, b))
                a->GetPhysicsScene()->SetIgnoreCollision(*a, *b, false); // lasts as long as both are active
    System::Step(500);
    GetPhysics2DManager()->InterpolatePoses(GetScene());
    for (const Rigidbody2D* body : level.FindAll<Rigidbody2D>())
        if (body->GetBody() && body->GetBody()->IsMoving() && body->GetSimulated() && body->GetPosition().y > -20)
            return false;
    constexpr float kStep = 0.02F, kHeaviest = 300; // newtons; who pulls harder is jammed, and may slip at any time
    return std::ranges::none_of(level.FindAll<Joint2D>(), [](const Joint2D* joint)
                                { return Magnitude(joint->GetReactionForce(kStep)) > kHeaviest; });
}

/// The way that falls within a second exceed. Shorter ones may be those of a crate that was wedged in, and slips.
constexpr float kFarEnough = 0.55F;

void WakeAll(const Level& level)
{
    for (Rigidbody2D* body : level.FindAll<Rigidbody2D>())
        body->WakeUp();
}

// --- Comparisons: what is wrong, or nothing ---

constexpr char kPasses[] = ", on its way through";

/// Describes all contacts, and how they touch.
std::map<std::string, std::string> DescribeContacts()
{
    std::map<std::string, std::string> contacts;
    for (const PhysicsContact2D* contact = GetScene().GetWorld()->GetContactManager().contacts; contact;
         contact = contact->next)
        if (contact->HasFlags(PhysicsContact2D::kTouching))
        {
            const auto [a, b] = std::minmax({std::string(contact->fixtureA->collider->GetName()),
                                             std::string(contact->fixtureB->collider->GetName())});
            const char* how = contact->hasSensor                                   ? ", a trigger"
                              : contact->HasFlags(PhysicsContact2D::kHeldDisabled) ? kPasses
                                                                                   : "";
            contacts[a + " and " + b] =
                core::Format("friction %g, bounciness %g%s", contact->friction, contact->restitution, how).c_str();
        }
    return contacts;
}

/// Whoever has come to rest has a reason for it, and is seen there.
std::string FindWhoHangs(const Story& story)
{
    Level level;
    Tell(level, story);
    const bool isAnyPutToSleep =
        std::any_of(story.begin(), story.end(), [](uint32_t step) { return Line(step).happening->name == kSleeps; });
    if (isAnyPutToSleep || !ComeToRest(level))
        return "";
    constexpr float kLastStep = 0.005F; // isn't shown of who falls asleep in it
    const Poses rest = GetPoses(level);
    for (const Rigidbody2D* body : level.FindAll<Rigidbody2D>())
        if (const Vector3f seen = body->GetTransform().GetPosition();
            rest.contains(body->GetName()) && Magnitude(Vector2f(seen.x, seen.y) - body->GetPosition()) > kLastStep)
            return core::Format("%s is at %g, %g, but seen at %g, %g", body->GetName(), body->GetPosition().x,
                                body->GetPosition().y, seen.x, seen.y)
                .c_str();
    WakeAll(level);
    System::Step(50);
    return FindMoved(rest, GetPoses(level), kFarEnough);
}

/// Whatever is built anew is as what it has become.
template <void (*kRenew)(Level& level)>
std::string CompareWithNew(const Story& story)
{
    Level level;
    Tell(level, story);
    ComeToRest(level);
    GetScene().GetWorld()->warmStarting = false; // what is new doesn't know how hard it was held
    WakeAll(level);                              // a script may have put somebody to sleep
    if (!ComeToRest(level))
        return "";
    WakeAll(level);
    System::Step(2);
    const Poses rest = GetPoses(level);
    const auto contacts = DescribeContacts();
    kRenew(level);
    System::Step(50);
    const auto others = DescribeContacts();
    // Platforms decide when something begins to touch them, so now once more: who passes, and whose sides are slippery.
    const auto isPassing = [](const auto& contact) { return contact.second.ends_with(kPasses); };
    const auto isDecided = [](const std::string& pair) { return pair.find("Platform") != std::string::npos; };
    if (std::any_of(contacts.begin(), contacts.end(), isPassing) ||
        std::any_of(others.begin(), others.end(), isPassing))
        return "";
    if (std::string fault = FindMoved(rest, GetPoses(level), kFarEnough); !fault.empty())
        return fault;
    for (const auto& [pair, values] : contacts)
        if (const auto other = others.find(pair); other != others.end() && other->second != values && !isDecided(pair))
            return pair + ": " + values + "; now " + other->second;
    return "";
}

void SwitchOffAndOn(Level& level)
{
    level.root->SetActive(false);
    level.root->SetActive(true);
}

void ReplaceByClone(Level& level)
{
    GameObject* original = level.root;
    level.root = CloneObject(*original);
    DestroyObjectImmediate(original);
}

std::string CompareBits(const Poses& poses, const Poses& others)
{
    for (const auto& [name, pose] : poses)
        if (std::bit_cast<std::array<uint32_t, 3>>(pose) != std::bit_cast<std::array<uint32_t, 3>>(others.at(name)))
            return FindMoved({{name, pose}}, others, -1);
    return "";
}

std::string CompareWithJobs(const Story& story)
{
    Poses poses[2];
    for (const bool useJobs : {false, true})
    {
        Level level;
        PhysicsJobOptions2D options;
        options.useMultithreading = options.useConsistencySorting = useJobs;
        options.ForEachCount([](int32_t& count, const char*) { count = 3; });
        GetPhysics2DSettings()->SetJobOptions(options);
        Tell(level, story);
        poses[useJobs] = GetPoses(level);
    }
    return CompareBits(poses[0], poses[1]);
}

/// Whoever only asks changes nothing.
std::string CompareWithQuestions(const Story& story)
{
    Poses poses[2];
    for (const bool asks : {false, true})
    {
        Level level;
        Tell(level, story,
             [asks](const Level& level)
             {
                 // Composites are merged with the first question. The solver meets them in another order then.
                 GetPhysics2DManager()->AutoSyncTransforms();
                 if (!asks)
                     return;
                 const SceneQuery2D query(&GetScene(), {});
                 query.Raycast({-10, 1}, {1, 0}, 30);
                 for (const Collider2D* collider : level.FindAll<Collider2D>())
                 {
                     collider->GetBounds();
                     collider->GetFriction();
                     query.OverlapCollider(*collider);
                     query.ColliderCast(*collider, {0, -1}, 3);
                 }
                 for (const Rigidbody2D* body : level.FindAll<Rigidbody2D>())
                 {
                     body->GetPointVelocity({1, 1});
                     body->GetInertia();
                     body->GetAttachedColliders();
                 }
             });
        poses[asks] = GetPoses(level);
    }
    return CompareBits(poses[0], poses[1]);
}

/// Scripts hear once that something touches, and once that it no longer does.
std::string ReadDiary(const Story& story)
{
    Level level;
    Tell(level, story);
    System::Step();
    if (!ContactDiary::s_Fault.empty())
        return ContactDiary::s_Fault;
    std::map<ContactDiary::Touch, int> touches;
    for (const CollisionPair2D* pair : GetScene().GetContacts().GetPairs())
        for (const int side : {0, 1})
        {
            const Collider2D& collider = *pair->colliders[side];
            const Collider2D* own = pair->isTrigger ? nullptr : &collider;
            const Rigidbody2D* body = pair->rigidbodies[side];
            ++touches[ContactDiary::GetTouch(collider, own, *pair->colliders[1 - side])];
            if (body && &body->GetGameObject() != &collider.GetGameObject())
                ++touches[ContactDiary::GetTouch(*body, own, *pair->colliders[1 - side])];
        }
    std::erase_if(ContactDiary::s_Touches, [](const auto& touch) { return touch.second == 0; });
    if (touches == ContactDiary::s_Touches)
        return "";
    return core::Format("%d touch, but scripts know of %d", int(touches.size()), int(ContactDiary::s_Touches.size()))
        .c_str();
}

/// Compares what touches each collider and body with what the scene knows of it, in the same order.
template <class Partner>
std::string FindWhoDiffers(const Level& level, Partner* (CollisionPair2D::*partners)[2])
{
    const ContactCallbackTracker2D& contacts = GetScene().GetContacts();
    for (const Partner* partner : level.FindAll<Partner>())
    {
        dynamic_array<CollisionPair2D*> pairs;
        for (CollisionPair2D* pair : contacts.GetPairs())
            if (const auto& sides = pair->*partners; sides[0] == partner || sides[1] == partner)
                pairs.push_back(pair);
        if (pairs != contacts.GetPairsOf(*partner))
            return core::Format("%s doesn't know all that touches it\n", partner->GetName()).c_str();
    }
    return "";
}

std::string AskEach(const Story& story)
{
    Level level;
    std::string fault;
    Tell(level, story,
         [&](const Level& level)
         {
             fault += FindWhoDiffers<Collider2D>(level, &CollisionPair2D::colliders) +
                      FindWhoDiffers<Rigidbody2D>(level, &CollisionPair2D::rigidbodies);
         });
    return fault;
}

using Comparison = std::string (*)(const Story&);

std::string Print(const Story& story)
{
    const Level level;
    std::string text;
    for (const uint32_t step : story)
    {
        const Line line(step);
        text += core::Format("  %s %s, then %d steps\n", line.GetObject(level).GetName(), line.happening->name,
                             line.stepCount)
                    .c_str();
    }
    return text;
}
} // namespace

struct BodyStories2DTest : testing::TestWithParam<std::pair<const char*, Comparison>>, Physics2DSystem
{
};

TEST_P(BodyStories2DTest, EndAsIfTheyHadAlwaysBeenSo)
{
    TellStories({.count = 30, .length = 22},
                [compare = GetParam().second](const Story& story)
                {
                    const std::string fault = compare(story);
                    return fault.empty() ? fault : Print(story) + fault;
                });
}

INSTANTIATE_TEST_SUITE_P(, BodyStories2DTest,
                         testing::Values(std::pair("Hangs", &FindWhoHangs),
                                         std::pair("Clone", &CompareWithNew<&ReplaceByClone>),
                                         std::pair("OffAndOn", &CompareWithNew<&SwitchOffAndOn>),
                                         std::pair("Jobs", &CompareWithJobs),
                                         std::pair("Questions", &CompareWithQuestions), std::pair("Diary", &ReadDiary),
                                         std::pair("Each", &AskEach)),
                         [](const auto& info) { return std::string(info.param.first); });

struct ContactDiary2DTest : testing::Test, Physics2DSystem
{
};

TEST_F(ContactDiary2DTest, BodiesHearWhatHasEndedBeforeTheyGo)
{
    Level level;
    GameObject& tray = level.AddBody("Tray", {50, -10, 0});
    Add<Rigidbody2D>(tray);
    GameObject& knob = level.AddBall("Knob", {50, -10.5F, 0}, false); // on the bedrock
    knob.GetTransform()->SetParent(tray.GetTransform());
    Step(2);
    const auto countTouches = [&]
    {
        return std::accumulate(ContactDiary::s_Touches.begin(), ContactDiary::s_Touches.end(), 0,
                               [&](int sum, const auto& touch)
                               { return touch.first[0] == tray.GetInstanceID() ? sum + touch.second : sum; });
    };
    EXPECT_EQ(countTouches(), 1);

    knob.GetTransform()->SetParent(level.root->GetTransform());
    tray.SetActive(false);
    Step();
    EXPECT_EQ(countTouches(), 0);
}

TEST_F(ContactDiary2DTest, WhoGrowsWhenItsJointBreaksGoesOnTouching)
{
    Level level;
    GameObject& ball = level.AddBall("Ball", {50, -10.5F, 0}, true); // on the bedrock
    auto& joint = Add<FixedJoint2D>(ball);
    joint.SetEnableCollision(true);
    joint.SetBreakAction(kJointTellsOfBreak2D);
    joint.SetBreakForce(0);
    int breakCount = 0;
    for (int step = 0; step < 4; ++step)
    {
        ContactDiary::s_Answer = [&](GameObject& object)
        {
            object.GetComponent<CircleCollider2D>()->SetRadius(0.51F + 0.01F * float(++breakCount));
            ContactDiary::s_Answer = nullptr;
        };
        Step();
        const auto isOf = [&](const auto& touch)
        { return touch.first[0] == ball.GetInstanceID() && touch.second == 1; };
        EXPECT_EQ(std::ranges::count_if(ContactDiary::s_Touches, isOf), 1) << "after step " << step;
    }
    EXPECT_EQ(breakCount, 4);
    EXPECT_EQ(ContactDiary::s_Fault, "");
}

TEST_F(ContactDiary2DTest, WhoIsChangedWhileItsBodyGoesKeepsNoShapesOnIt)
{
    for (void (*end)(Rigidbody2D & body) : {+[](Rigidbody2D& body) { body.GetGameObject().SetActive(false); },
                                            +[](Rigidbody2D& body) { DestroyObjectImmediate(&body); }})
    {
        Level level;
        GameObject& tray = level.AddBody("Tray", {50, -10, 0});
        auto& body = Add<Rigidbody2D>(tray);
        std::vector<CircleCollider2D*> knobs;
        for (const float x : {49.0F, 51.0F}) // on the bedrock
        {
            GameObject& knob = level.AddBall("Knob", {x, -10.5F, 0}, false);
            knob.GetTransform()->SetParent(tray.GetTransform());
            knobs.push_back(knob.GetComponent<CircleCollider2D>());
        }
        Step(2);
        ContactDiary::s_Answer = [&](GameObject&)
        {
            for (CircleCollider2D* knob : knobs)
                knob->SetRadius(knob->GetRadius() + 0.01F);
        };
        end(body);
        Step(2);
        for (const CircleCollider2D* knob : knobs)
            EXPECT_EQ(knob->GetShapes().size(), tray.IsActive() ? 1U : 0U);
        EXPECT_EQ(ContactDiary::s_Fault, "");
    }
}
