#include "GameData/Mesh.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/CharacterController.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <set>
#include <span>

// Things that are made, moved, switched and exchanged near each other. Whoever is inside a trigger in the end, or bumps
// into another, must be those that a copy of them all would find there, and nobody hears of the end of what hasn't
// begun.

namespace
{
constexpr const char* kNames[] = {"Ann", "Bob", "Cleo", "Dan", "Eve", "Finn"};
constexpr uint32_t kGhostLayer = 8; // is in touch with nothing on layer 0

/// Keeps a list of who is inside, as a script would that opens a door while somebody stands before it.
class VisitorBook : public Component
{
    DECLARE_NATIVE_CLASS(VisitorBook, Component, 5432)

public:
    using Component::Component;
    static void InitializeClass()
    {
        for (const MessageIdentifier* message : {&kOnTriggerEnter, &kOnTriggerStay, &kOnTriggerExit})
            GetMessageHandler().RegisterMessageCallback(GetClassType(), *message, &Write);
        for (const MessageIdentifier* message : {&kOnCollisionEnter, &kOnCollisionExit})
            GetMessageHandler().RegisterMessageCallback(GetClassType(), *message,
                                                        [](Object*, int32_t, MessageArgument&) { Answer(); });
    }

    using Visit = std::pair<std::string, std::string>; // in the order of the alphabet: both may be triggers
    static inline std::set<Visit> s_Visits;
    static inline std::set<Visit> s_Touches; // of those that are solid
    static inline std::string s_Fault;
    static inline std::function<void()> s_Answer; // to the next beginning or end

    static void Begin()
    {
        s_Visits.clear();
        s_Touches.clear();
        s_Fault.clear();
        s_Awaited.clear();
        s_Answer = nullptr;
    }
    /// Forgets the visitors of a shape that goes. Nobody hears of their end.
    static void Forget(const std::string& name)
    {
        for (std::set<Visit>* book : {&s_Visits, &s_Touches})
            std::erase_if(*book, [&](const Visit& visit) { return visit.first == name || visit.second == name; });
    }
    /// Steps the physics, and notes the contacts that it has for OnCollisionEnter, OnCollisionStay and OnCollisionExit.
    static void Step()
    {
        ContactBuffers& contacts = GetPhysicsSceneRecord(GetDefaultPhysicsScene())->contacts;
        contacts.Clear(); // there is no step when nobody is there
        PhysicsSystem::Step();
        for (const ContactPairHeader& header : contacts.GetHeaders())
            for (const ContactPair& pair : std::span(header.pairs, header.pairCount))
                if (pair.colliderID && pair.otherColliderID)
                    WriteTouch(pair);
    }

private:
    static void WriteTouch(const ContactPair& pair)
    {
        const auto getName = [](int32_t id) { return static_cast<Collider*>(Object::IDToPointer(id))->GetName(); };
        const Visit touch = std::minmax<std::string>(getName(pair.colliderID), getName(pair.otherColliderID));
        const bool begins = pair.events & PxPairFlag::eNOTIFY_TOUCH_FOUND;
        if (s_Touches.contains(touch) == begins && s_Fault.empty())
            s_Fault = core::Format("%s hears %i of touching %s", touch.first.c_str(), pair.events, touch.second.c_str())
                          .c_str();
        if (begins)
            s_Touches.insert(touch);
        if (pair.events & PxPairFlag::eNOTIFY_TOUCH_LOST)
            s_Touches.erase(touch);
    }

    struct Message
    {
        bool operator==(const Message&) const = default;

        const GameObject* receiver;
        const Collider* about;
    };
    static inline std::vector<Message> s_Awaited; // of the present event
    static inline bool s_MayAnswer;               // else the visitor would hear of it, too, if it became a trigger

    static const GameObject* FindBody(const Collider& collider)
    {
        const Component* body = collider.GetAttachedBody();
        return body ? &body->GetGameObject() : &collider.GetGameObject();
    }

    /// The trigger is the first to hear of each event.
    static void Write(Object* receiver, int32_t message, MessageArgument& argument)
    {
        GameObject& host = static_cast<Component*>(receiver)->GetGameObject();
        auto& visitor = *argument.Get<Collider*>();
        if (s_Awaited.empty())
        {
            auto& trigger = *host.GetComponent<Collider>();
            Write(trigger, visitor, message);
            s_Awaited = {{FindBody(visitor), &trigger}};
            s_MayAnswer = message != kOnTriggerStay.GetID() && FindBody(visitor) == &visitor.GetGameObject();
            if (FindBody(visitor) != &visitor.GetGameObject() && visitor.GetIsTrigger())
                s_Awaited.push_back({&visitor.GetGameObject(), &trigger});
            if (FindBody(trigger) != &host)
                s_Awaited.push_back({FindBody(trigger), &visitor});
            return;
        }
        if (s_Awaited.front() != Message{&host, &visitor} && s_Fault.empty())
            s_Fault = std::string(host.GetName()) + " hears of " + visitor.GetName() + " out of turn";
        s_Awaited.erase(s_Awaited.begin());
        if (s_Awaited.empty() && s_MayAnswer)
            Answer();
    }
    static void Answer()
    {
        if (const auto answer = std::exchange(s_Answer, nullptr))
            answer();
    }
    static void Write(const Collider& trigger, const Collider& visitor, int32_t message)
    {
        const Visit visit = std::minmax<std::string>(trigger.GetName(), visitor.GetName());
        const bool begins = message == kOnTriggerEnter.GetID();
        if (s_Visits.contains(visit) == begins && s_Fault.empty())
            s_Fault = std::string(trigger.GetName()) + " hears \"" +
                      GetMessageHandler().GetMessageByID(message).GetName() + "\" of " + visitor.GetName() +
                      (begins ? ", who is there already" : ", who isn't there");
        if (begins)
            s_Visits.insert(visit);
        else if (message == kOnTriggerExit.GetID())
            s_Visits.erase(visit);
    }
};
REGISTER_NATIVE_CLASS(VisitorBook, "Test", {.initialize = &VisitorBook::InitializeClass})

void AddBody(GameObject& guest)
{
    auto& body = PhysicsSystem::Add<Rigidbody>(guest);
    body.SetConstraints(kFreezePosition | kFreezeRotation);
}

/// Adds a collider to a guest. No two of them touch by a hair: places lie half a metre apart, and sizes are no
/// multiples of that.
void AddCollider(GameObject& guest, int kind)
{
    if (kind == 0)
        PhysicsSystem::Add<BoxCollider>(guest).SetSize(Vector3f::kOne * 1.1F);
    else if (kind == 1)
        PhysicsSystem::Add<SphereCollider>(guest).SetRadius(0.56F);
    else
        PhysicsSystem::Add<CapsuleCollider>(guest).SetRadius(0.57F);
    guest.GetComponent<Collider>()->SetProvidesContacts(true);
}

/// A game object with guests below it, who are known by their names.
struct Party
{
    Party() : root(&PhysicsSystem::MakeGameObject("Party", Vector3f::kZero))
    {
        for (const char* name : kNames)
        {
            GameObject& guest = PhysicsSystem::MakeGameObject(name, Vector3f::kZero);
            guest.GetTransform()->SetParent(root->GetTransform());
            PhysicsSystem::Add<VisitorBook>(guest);
            const size_t place = guests.size();
            guest.GetTransform()->SetLocalPosition({float(place) / 2, 0, 0});
            AddCollider(guest, int(place) % 3);
            guest.GetComponent<Collider>()->SetIsTrigger(place % 2);
            if (place < 4)
                AddBody(guest);
            guests.push_back(&guest);
        }
    }
    ~Party() { DestroyObjectImmediate(root); }
    Party(const Party&) = delete;

    /// Forgets the visitors of guests whose shapes are new.
    void NoticeNewShapes() const
    {
        for (const GameObject* guest : guests)
        {
            const auto* collider = guest->GetComponent<Collider>();
            PxShape* shape = collider ? collider->GetShape() : nullptr;
            if (!shape || !shape->getName())
                VisitorBook::Forget(guest->GetName());
            if (shape)
                shape->setName("known");
        }
    }

    GameObject* root;
    std::vector<GameObject*> guests;
};

struct Change
{
    const char* name;
    void (*make)(GameObject& guest, int value); // from 0 to 5
    bool destroys = false;                      // which nobody may who is called by the physics
};
template <class T, auto kChange>
void Make(GameObject& guest, int value)
{
    if (auto* component = guest.GetComponent<T>())
        kChange(*component, value);
}
constexpr Change kChanges[] = {
    {"is placed",
     [](GameObject& g, int v) {
         g.GetTransform()->SetLocalPosition({float(v) / 2, 0, 0});
     }},
    {"is placed further off",
     [](GameObject& g, int v) {
         g.GetTransform()->SetLocalPosition({0, 0, float(v)});
     }},
    {"grows", [](GameObject& g, int v) { g.GetTransform()->SetLocalScale(Vector3f::kOne * (1 + 0.2713F * float(v))); }},
    {"turns",
     [](GameObject& g, int v) {
         g.GetTransform()->SetLocalRotation(EulerToQuaternion({0, 0.3713F * float(v), 0}));
     }},
    {"is off or on", [](GameObject& g, int v) { g.SetActive(v > 1); }},
    {"changes its layer", [](GameObject& g, int v) { g.SetLayer(v < 2 ? kGhostLayer : 0); }},
    {"has a body or none",
     [](GameObject& g, int)
     {
         if (auto* body = g.GetComponent<Rigidbody>())
             DestroyObjectImmediate(body);
         else
             AddBody(g);
     },
     true},
    {"has another collider or none",
     [](GameObject& g, int v)
     {
         if (auto* collider = g.GetComponent<Collider>())
             DestroyObjectImmediate(collider);
         if (v > 0)
             AddCollider(g, v % 3);
     },
     true},
    {"has its collider on or off", &Make<Collider, [](Collider& c, int v) { c.SetEnabled(v > 1); }>},
    {"is a trigger or not", &Make<Collider, [](Collider& c, int v) { c.SetIsTrigger(v % 2); }>},
    {"is a trigger or not", &Make<Collider, [](Collider& c, int v) { c.SetIsTrigger(v % 2); }>}, // twice as often
    {"excludes layers or not", &Make<Collider, [](Collider& c, int v) { c.SetExcludeLayers(v < 2); }>},
    {"includes layers or not", &Make<Collider, [](Collider& c, int v) { c.SetIncludeLayers(v < 2); }>},
    {"is kinematic or not", &Make<Rigidbody,
                                  [](Rigidbody& b, int v)
                                  {
                                      b.GetTransform().SetPosition(b.GetPosition()); // from now on it may lead
                                      b.SetIsKinematic(v % 2);
                                  }>},
    {"has its body placed", &Make<Rigidbody,
                                  [](Rigidbody& b, int v) {
                                      b.SetPosition({float(v) / 2, 0, 0});
                                  }>},
    {"moves there", &Make<Rigidbody,
                          [](Rigidbody& b, int v) {
                              b.MovePosition({float(v) / 2, 0, 0});
                          }>},
    {"excludes layers with its body or not", &Make<Rigidbody, [](Rigidbody& b, int v) { b.SetExcludeLayers(v < 2); }>},
    {"detects continuously or not",
     &Make<Rigidbody, [](Rigidbody& b, int v) { b.SetCollisionDetectionMode(CollisionDetectionMode(v % 4)); }>},
};

struct TriggerStoriesTest : testing::Test, PhysicsSystem
{
    static std::string Tell(ToldStory& story)
    {
        VisitorBook::Begin();
        Party party;
        const auto pass = [&](int steps)
        {
            for (int i = 0; i < steps; ++i)
            {
                party.NoticeNewShapes();
                VisitorBook::Step();
            }
            party.NoticeNewShapes();
        };
        while (story.NextStep() && VisitorBook::s_Fault.empty())
        {
            GameObject*& place = party.guests[size_t(story.Pick(int(party.guests.size())))];
            GameObject& guest = *place;
            const int value = story.Pick(6);
            switch (story.Pick(10))
            {
            case 0:
                story.Tell("%d steps pass", value > 3 ? 40 : value + 1); // they fall asleep
                pass(value > 3 ? 40 : value + 1);
                break;
            case 1:
                if (GameObject& parent = *party.guests[size_t(value)];
                    !parent.GetTransform()->IsChildOf(*guest.GetTransform()))
                {
                    story.Tell("%s goes with %s", guest.GetName(), parent.GetName());
                    guest.GetTransform()->SetParent(parent.GetTransform());
                }
                break;
            case 2:
                if (const Change& change = story.Pick(kChanges); !change.destroys)
                {
                    story.Tell("when somebody comes, goes or bumps into another, %s %s: %d", guest.GetName(),
                               change.name, value);
                    VisitorBook::s_Answer = [&place, &change, value] { change.make(*place, value); };
                }
                break;
            case 3:
                if (guest.GetTransform()->GetChildCount() > 0)
                    break;
                story.Tell("%s gives way to a clone", guest.GetName());
                place = static_cast<GameObject*>(
                    InstantiateObjectWithParent(guest, *guest.GetTransform()->GetParent(), true));
                place->SetName(guest.GetName());
                DestroyObjectImmediate(&guest);
                break;
            default:
                const Change& change = story.Pick(kChanges);
                story.Tell("%s %s: %d", guest.GetName(), change.name, value);
                change.make(guest, value);
            }
        }
        VisitorBook::s_Answer = nullptr;
        pass(2);
        if (!VisitorBook::s_Fault.empty())
            return VisitorBook::s_Fault;

        const std::set<VisitorBook::Visit> visits = std::exchange(VisitorBook::s_Visits, {});
        const std::set<VisitorBook::Visit> touches = std::exchange(VisitorBook::s_Touches, {});
        party.root->SetActive(false);
        auto* copy = CloneObject(*party.root);
        copy->SetActive(true);
        VisitorBook::Step();
        VisitorBook::Step();
        DestroyObjectImmediate(copy);
        const std::string fault = FindDifference(visits, VisitorBook::s_Visits);
        return fault.empty() ? FindDifference(touches, VisitorBook::s_Touches) : fault;
    }
    static std::string FindDifference(const std::set<VisitorBook::Visit>& visits,
                                      const std::set<VisitorBook::Visit>& expected)
    {
        for (const VisitorBook::Visit& visit : visits)
            if (!expected.contains(visit))
                return visit.first + " still thinks to be with " + visit.second;
        for (const VisitorBook::Visit& visit : expected)
            if (!visits.contains(visit))
                return visit.first + " has not heard of " + visit.second;
        return "";
    }
};
} // namespace

TEST_F(TriggerStoriesTest, KnowWhoIsInside)
{
    GetPhysicsManager().IgnoreLayerCollision(0, kGhostLayer, true);
    GetPhysicsManager().SetDefaultMaxDepenetrationVelocity(1e-3F); // all stay where they are put
    TellStories({.count = 300, .length = 20}, &TriggerStoriesTest::Tell);
}

TEST_F(TriggerStoriesTest, TriggersNoticeEachOther)
{
    VisitorBook::Begin();
    const Party party;
    VisitorBook::Step();
    EXPECT_TRUE(VisitorBook::s_Visits.contains({"Bob", "Dan"}));
}

TEST_F(TriggerStoriesTest, NobodyEntersAnewWhenAScriptRepeatsASetting)
{
    VisitorBook::Begin();
    const auto make = [](const char* name)
    {
        GameObject& object = MakeGameObject(name, Vector3f::kZero);
        Add<VisitorBook>(object);
        return &object;
    };
    auto& zone = Add<BoxCollider>(*make("zone"));
    zone.SetSize(Vector3f::kOne * 9);
    zone.SetIsTrigger(true);
    GameObject& stone = *make("stone");
    AddBody(stone);
    auto& hull = Add<MeshCollider>(stone);
    hull.SetConvex(true);
    hull.SetSharedMesh(&MakeMesh(GameData::CubeMesh()));
    for (int i = 0; i < 3; ++i)
    {
        hull.SetConvex(true);
        VisitorBook::Step();
        EXPECT_TRUE(VisitorBook::s_Visits.contains({"stone", "zone"}));
        EXPECT_EQ(VisitorBook::s_Fault, "");
    }
}

/// Many scripts for jumping do this in each frame.
TEST_F(TriggerStoriesTest, CharactersLeaveBeforeTheyEnterAnewWithTheirSlopeLimit)
{
    VisitorBook::Begin();
    GameObject &zone = MakeGameObject("zone", Vector3f::kZero), &man = MakeGameObject("man", Vector3f::kZero);
    Add<VisitorBook>(zone);
    Add<VisitorBook>(man);
    Add<BoxCollider>(zone).SetIsTrigger(true);
    auto& hero = Add<CharacterController>(man);
    for (int i = 0; i < 3; ++i)
    {
        hero.SetSlopeLimit(45);
        VisitorBook::Step();
        EXPECT_TRUE(VisitorBook::s_Visits.contains({"man", "zone"}));
    }
    man.GetTransform()->SetPosition({9, 0, 0});
    hero.SetSlopeLimit(45);
    VisitorBook::Step();
    EXPECT_TRUE(VisitorBook::s_Visits.empty());
    EXPECT_EQ(VisitorBook::s_Fault, "");
}
