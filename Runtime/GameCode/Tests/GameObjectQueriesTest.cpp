/*
 * Checks searches for components along a hierarchy and the names that objects get in messages.
 * Each test starts with three active game objects in a line, House above Hall above Door, each
 * with a Transform. The tests add scripts to Hall or Door and ask from different places, so that
 * the direction of a search shows in its result.
 */
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct GameObjectQueriesTest : testing::Test, ScriptingSystem
{
    // The tag lookup goes through the manager context, so a TagManager has to be in place before a
    // test asks for a tag.
    GameObjectQueriesTest() { SetManagerPtrInContext(kTagManager, MakeObject<TagManager>()); }

    GameObject& Add(const char* name, GameObject* parent)
    {
        GameObject& gameObject = *CreateActiveGameObjectWithComponents(name, {"Transform"});
        if (parent)
            gameObject.GetTransform()->SetParent(parent->GetTransform());
        return gameObject;
    }

    // Members are made in the order they are declared, so each parent must stand above its child.
    GameObject& house = Add("House", nullptr);
    GameObject& hall = Add("Hall", &house);
    GameObject& door = Add("Door", &hall);
    CapturedLog log;
};
} // namespace

TEST_F(GameObjectQueriesTest, FindsComponentsUpAndDown)
{
    MonoScript* engine = GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.Engine"));
    GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.SteamEngine"));
    const NativeTypeRecord& scriptType = MonoBehaviour::GetClassType();
    const Component* steamEngine = AddComponentByName(hall, "SteamEngine");

    // The script is on Hall: Door finds it above itself, while House, which has it below, must
    // not.
    EXPECT_EQ(GetComponentInParent(door, scriptType), steamEngine);
    EXPECT_EQ(GetComponentInParent(house, scriptType), nullptr);
    // SteamEngine derives from Engine. The last argument decides whether a derived script counts
    // or the class must match exactly.
    EXPECT_EQ(FindComponentOfTypeOrScript(hall, scriptType, engine, true), steamEngine);
    EXPECT_EQ(FindComponentOfTypeOrScript(hall, scriptType, engine, false), nullptr);
    EXPECT_EQ(FindComponentOfTypeOrScript(hall, Transform::GetClassType(), nullptr, false), hall.GetTransform());
    EXPECT_EQ(CountComponentsOfType(hall, Component::GetClassType()), 2u);

    // This takes Door out as well. By default all are still counted, three transforms and one
    // script; with false, House's Transform alone is left.
    hall.SetActive(false);
    dynamic_array<Component*> components;
    GetComponentsInChildren(house, Component::GetClassType(), components);
    EXPECT_EQ(components.size(), 4u);
    components.clear();
    GetComponentsInChildren(house, Component::GetClassType(), components, false);
    EXPECT_EQ(components, dynamic_array<Component*>{house.GetTransform()});
}

TEST_F(GameObjectQueriesTest, NamesObjectsForPeople)
{
    const Component* engine = door.AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Engine"));
    EXPECT_EQ(ObjectDebugName(engine), "Door (Game.Engine)");
    EXPECT_EQ(ObjectDebugName(door.GetTransform()), "Door (QuarnEngine.Transform)");
    EXPECT_EQ(ObjectDebugName(nullptr), "null");
    EXPECT_EQ(GetHierarchyPath(*engine), "House/Hall/Door");
    EXPECT_EQ(GetSceneHierarchyPathText(house), "Scene hierarchy path \"House\"");
    // A MonoScript is not part of a game object, so there is no path to tell.
    EXPECT_EQ(GetSceneHierarchyPathText(*MakeObject<MonoScript>()), "");
    // Both tags give -1, but the log tells an empty name from an unknown one.
    for (const char* tag : {"", "Nobody"})
        EXPECT_EQ(TagFromStringOrLog(tag, door), -1);
    EXPECT_EQ(log.GetText(), "Tag: tag name is null or empty.\nTag: Nobody is not defined.\n");
}
