#include "Runtime/GameCode/GameObject.h"
#include "GameData/Scene.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/GameObjectManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace
{
std::string s_Trace;
MessageIdentifier kOnPoked("OnPoked");

/// Notes what happens to it, and may interfere.
class Witness : public Behaviour
{
    DECLARE_NATIVE_CLASS(Witness, Behaviour, 5301)
    DECLARE_OBJECT_TRANSFER()

public:
    using Behaviour::Behaviour;

    static void InitializeClass() { GetMessageHandler().Register<Witness, &Witness::OnPoked>(kOnPoked); }

    void AddToManager() override
    {
        GetBehaviourManager().AddBehaviour(m_Node, order);
        Note("+");
    }
    void RemoveFromManager() override
    {
        GetBehaviourManager().RemoveBehaviour(m_Node);
        Note("-");
    }
    void WillDestroyComponent() override { Note("~"); }
    void Update() override { Note(""); }
    void OnPoked() { Note("!"); }

    int32_t order = 0;
    std::function<void(const std::string& event)> onEvent;

private:
    void Note(const std::string& event)
    {
        s_Trace += event + GetName() + " ";
        if (onEvent)
            onEvent(event);
    }

    BehaviourListNode m_Node{this};
};

template <class TransferFunction>
void Witness::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(Witness)
REGISTER_NATIVE_CLASS(Witness, "Test", {.initialize = &Witness::InitializeClass})

struct GameObjectTest : testing::Test, GameObjectSystem
{
    GameObjectTest() { s_Trace.clear(); }

    /// A game object with a witness.
    GameData::GameObjectRef Add(const char* name, GameData::GameObjectRef parent = {}, bool isActive = true)
    {
        const GameData::GameObjectRef added =
            GameData::AddGameObject(file, name, {.parent = parent, .isActive = isActive});
        GameData::AddBehaviour(file, added, {.classID = 5301, .className = "Witness"});
        return added;
    }
    void LoadScene()
    {
        folder.Write("scene", file.Bytes());
        ASSERT_TRUE(GameObjectSystem::LoadScene("scene"));
    }
    static GameObject& Find(const char* name) { return FindGameObject(name); }
    static Witness& FindWitness(const char* name) { return *Find(name).GetComponent<Witness>(); }
    static std::string TakeTrace() { return std::exchange(s_Trace, ""); }

    GameData::SerializedFile file;
    CapturedLog log;
};
} // namespace

TEST_F(GameObjectTest, AwakesWithItsAncestorsAndSleepsBeforeThem)
{
    const GameData::GameObjectRef root = Add("root");
    const GameData::GameObjectRef branch = Add("branch", root, false);
    Add("leaf", branch);
    Add("twin", root);
    LoadScene();
    EXPECT_EQ(TakeTrace(), "+root +twin ");
    EXPECT_TRUE(Find("leaf").IsSelfActive());
    EXPECT_FALSE(Find("leaf").IsActive());

    Find("branch").SetActive(true);
    EXPECT_EQ(TakeTrace(), "+leaf +branch ");
    GetBehaviourManager().Update();
    EXPECT_EQ(TakeTrace(), "root twin leaf branch ");

    Find("root").SetActive(false);
    EXPECT_EQ(TakeTrace(), "-leaf -branch -twin -root ");
    Find("leaf").SetActive(false); // inactive already, but now by itself
    Find("root").SetActive(true);
    EXPECT_EQ(TakeTrace(), "+branch +twin +root ");
    Find("root").SetActiveRecursively(true);
    EXPECT_EQ(TakeTrace(), "+leaf ");

    // Callbacks that switch the same object have no effect.
    FindWitness("leaf").onEvent = [&](const std::string& event)
    {
        if (event == "-")
            Find("leaf").SetActive(true);
    };
    Find("leaf").SetActive(false);
    EXPECT_EQ(TakeTrace(), "-leaf ");
    EXPECT_EQ(log.GetText(), "GameObject is already being activated or deactivated.\n");
}

TEST_F(GameObjectTest, BehavioursMayComeAndGoDuringAPass)
{
    for (const char* name : {"a", "b", "c", "early"})
        Add(name);
    LoadScene();
    FindWitness("early").SetEnabled(false);
    FindWitness("early").order = kNativeBehaviourOrder;
    FindWitness("early").SetEnabled(true);
    GetBehaviourManager().Update();
    EXPECT_EQ(TakeTrace(), "+a +b +c +early -early +early early a b c ");

    FindWitness("a").onEvent = [&](const std::string& event)
    {
        if (!event.empty())
            return;
        FindWitness("a").SetEnabled(false);
        FindWitness("a").SetEnabled(true);
        FindWitness("b").SetEnabled(false);
    };
    GetBehaviourManager().Update();
    EXPECT_EQ(TakeTrace(), "early a -a +a -b c ");
    FindWitness("a").onEvent = nullptr;
    GetBehaviourManager().Update();
    EXPECT_EQ(TakeTrace(), "early c a ");
}

TEST_F(GameObjectTest, LosesUnknownComponents)
{
    const GameData::GameObjectRef lamp = Add("lamp");
    GameData::AddBehaviour(file, lamp, {.classID = 4999, .className = "Unheard"});
    LoadScene();
    EXPECT_EQ(log.TakeText(), "Could not produce class with NULL type.\n"
                              "GameObject contains a component type that is not recognized\n"
                              "It is 'lamp'\n");
    GameObject& gameObject = Find("lamp");
    ASSERT_EQ(gameObject.GetComponentCount(), 2u);
    EXPECT_EQ(&gameObject.GetComponentPtrAtIndex(0), gameObject.GetTransform());
    EXPECT_STREQ(gameObject.GetTransform()->GetName(), "lamp");
    EXPECT_EQ(&gameObject.GetTransform()->GetGameObject(), &gameObject);
}

TEST_F(GameObjectTest, ReadsOldComponentLists)
{
    using namespace GameData;
    const GameObjectRef lamp = Add("lamp");
    const auto entry = [](int32_t classID, ObjectRef component) {
        return Struct("data", "pair", {Int("first", classID), Reference("second", "Component", component)});
    };
    file[lamp].version = 4;
    file[lamp]["m_Component"] =
        Sequence("m_Component", "vector", entry(0, {}), {entry(4, lamp.transform), entry(0, {})}, 0x10000041);
    file.typeTrees = true;
    LoadScene();
    EXPECT_EQ(Find("lamp").GetComponentCount(), 1u);
    EXPECT_NE(Find("lamp").GetTransform(), nullptr);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(GameObjectTest, MessagesReachComponentsUntilTheObjectIsGone)
{
    const GameData::GameObjectRef lamp = Add("lamp");
    GameData::AddBehaviour(file, lamp, {.classID = 5301, .className = "Witness"});
    LoadScene();
    TakeTrace();
    Find("lamp").SendMessage(kOnPoked, {});
    EXPECT_EQ(TakeTrace(), "!lamp !lamp ");

    FindWitness("lamp").onEvent = [&](const std::string& event)
    {
        if (event == "!")
            DestroyObjectImmediate(&Find("lamp"));
    };
    Find("lamp").SendMessage(kOnPoked, {});
    EXPECT_EQ(TakeTrace(), "!lamp -lamp -lamp ~lamp ~lamp ");
}

TEST_F(GameObjectTest, TagsKeepListsOfActiveObjects)
{
    Add("a");
    Add("b");
    Add("off", {}, false);
    LoadScene();
    for (const char* name : {"b", "a", "off"})
        Find(name).SetTag(7);
    std::string found;
    for (GameObject& gameObject : GetGameObjectManager().GetWithTag(7))
        found += gameObject.GetName();
    EXPECT_EQ(found, "ba");

    Find("a").SetLayer(31);
    Find("a").SetLayer(32);
    EXPECT_EQ(Find("a").GetLayer(), 31u);
    EXPECT_EQ(log.GetText(), "A game object can only be in one layer. The layer needs to be in the range [0...31]\n");
}

TEST_F(GameObjectTest, DestructionTellsAllAndSparesWhoIsBusy)
{
    const GameData::GameObjectRef root = Add("root");
    const GameData::GameObjectRef busy = Add("busy", root);
    Add("below", busy);
    Add("other", root);
    LoadScene();
    TakeTrace();

    FindWitness("root").onEvent = [&](const std::string& event)
    {
        if (event == "~")
            DestroyObjectImmediate(&Find("root"));
    };
    FindWitness("busy").onEvent = [&](const std::string& event)
    {
        if (event == "-")
            DestroyObjectImmediate(&Find("root"));
    };
    Find("busy").SetActive(false);
    EXPECT_EQ(TakeTrace(), "-below -busy -other -root ~root ~other ");
    EXPECT_EQ(log.TakeText(), "GameObject is already being activated or deactivated.\n"
                              "Cannot destroy GameObject while it is being activated or deactivated.\n"
                              "Destroying object multiple times. Don't use DestroyImmediate on the same object in "
                              "OnDisable or OnDestroy.\n");
    EXPECT_ANY_THROW(Find("root"));
    FindWitness("busy").onEvent = nullptr;
    EXPECT_EQ(Find("busy").GetTransform()->GetParent(), nullptr);
    Find("busy").SetActive(true);
    EXPECT_EQ(TakeTrace(), "+below +busy ");

    DestroyObjectImmediate(Find("busy").GetTransform());
    EXPECT_EQ(log.TakeText(), "Can't destroy Transform component of 'busy'. If you want to destroy the game object, "
                              "please call 'Destroy' on the game object instead. Destroying the transform component is "
                              "not allowed.\n");
    DestroyObjectImmediate(&FindWitness("busy"));
    EXPECT_EQ(Find("busy").GetComponentCount(), 1u);
}

/// Also if somebody who hears of its end switches it off and on.
TEST_F(GameObjectTest, WhatIsDestroyedStaysAsleep)
{
    Add("lamp");
    LoadScene();
    TakeTrace();
    Witness& lamp = FindWitness("lamp");
    lamp.onEvent = [&](const std::string&)
    {
        lamp.SetEnabled(false);
        lamp.SetEnabled(true);
    };
    DestroyObjectImmediate(&lamp);
    EXPECT_EQ(TakeTrace(), "-lamp ~lamp ");
}

// Any reference in a file may lead to any object.
TEST_F(GameObjectTest, WrongLinksMakeNoRingsAndNoLeftovers)
{
    std::mt19937 random(11);
    const std::function<void(GameData::Field&)> damage = [&](GameData::Field& field)
    {
        if (field.name == "m_PathID" && random() % 8 == 0)
            field = random() % file.objects.size() + 1;
        for (GameData::Field& child : field.kind == GameData::Field::Kind::Array ? field.elements : field.children)
            damage(child);
    };
    for (int i = 0; i < 300; ++i)
    {
        file = {};
        const GameData::GameObjectRef root = Add("root"), branch = Add("branch", root);
        Add("twin", root);
        Add("leaf", branch);
        for (GameData::StoredObject& object : file.objects)
            for (GameData::Field& field : object.fields)
                damage(field);
        const std::string name = "wrong" + std::to_string(i);
        folder.Write(name, file.Bytes());
        ASSERT_TRUE(GameObjectSystem::LoadScene(name.c_str()));
        for (const Witness* witness : FindAllObjects<Witness>())
            ASSERT_TRUE(witness->GetGameObjectPtr()) << "others may refer to it";

        dynamic_array<int32_t> gameObjects;
        Object::FindAllDerivedObjectIDs(GameObject::GetClassType(), gameObjects, true);
        for (const int32_t gameObject : gameObjects)
            DestroyObjectImmediate(Object::FindLoaded(gameObject)); // or it went with another one
    }
}
