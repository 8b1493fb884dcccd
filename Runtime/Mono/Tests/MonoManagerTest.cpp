/*
 * Tests how the manager takes in the script and class hashes stored with a built game, which
 * scripts it still lists after some were destroyed, and how classes and assemblies are looked up
 * by name or index. The first test reads stored fields into a manager of its own, while the others
 * ask the managers that are already there. gtest makes a new fixture for each test, so
 * ScriptingSystem is constructed before every body and destroyed after it.
 */
#include "Runtime/Mono/MonoManager.h"

#include "GameData/Managers.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct MonoManagerTest : testing::Test, ScriptingSystem
{
};
} // namespace

TEST_F(MonoManagerTest, KnowsWhatTheGameWasBuiltWith)
{
    GameData::StoredObject stored = GameData::DefaultMonoManager();
    FillWithDistinctValues(stored);
    // This key gets the ID of a real class instead of a filler value, so the round trip below runs
    // with a class the engine knows.
    stored["m_RuntimeClassHashes"][0]["first"] = GameObject::GetClassType().persistentTypeID;
    MonoManager& manager = *MakeObject<MonoManager>();
    ReadStored(manager, stored);
    // The layout is compared apart from the bytes, so a field that differs in shape shows up as
    // such and not just as shifted data.
    EXPECT_EQ(DescribeLayout(manager), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(manager), StoredBytes(stored));

    // Appends one entry to either map. A class key is a plain number without children, while a
    // script key is a hash, whose number goes in at byte 8. That is why key 7 is later found as
    // {0, 7}.
    const auto add = [&](const char* map, int32_t key, uint8_t hash)
    {
        GameData::Field& entry = stored[map].Append();
        (entry["first"].children.empty() ? entry["first"] : entry["first"]["bytes[8]"]) = key;
        entry["second"]["bytes[0]"] = hash;
    };
    for (const char* map : {"m_ScriptHashes", "m_RuntimeClassHashes"})
        stored[map].Clear();
    // Key i carries 100 + i, so the lookup of 7 must give 107.
    for (int32_t i = 1; i < 20; ++i)
        add("m_ScriptHashes", i, uint8_t(100 + i));
    constexpr int32_t kNoClass = 99'999;
    // The ID without a class stands between two known ones: GameObject, which comes after it, must
    // still give 6.
    add("m_RuntimeClassHashes", Transform::GetClassType().persistentTypeID, 4);
    add("m_RuntimeClassHashes", kNoClass, 5);
    add("m_RuntimeClassHashes", GameObject::GetClassType().persistentTypeID, 6);
    // The manager has been read into before, so the answers below must come from the new maps
    // alone.
    ReadStored(manager, stored);
    EXPECT_EQ(manager.FindScriptHash({0, 7}).words[0], 107u);
    // With its halves swapped the key matches nothing, and a hash that is not found comes back as
    // the default one.
    EXPECT_EQ(manager.FindScriptHash({7, 0}), Hash128());
    EXPECT_EQ(manager.FindRuntimeClassHash(Transform::GetClassType()).words[0], 4u);
    EXPECT_EQ(manager.FindRuntimeClassHash(GameObject::GetClassType()).words[0], 6u);
    EXPECT_EQ(manager.FindRuntimeClassHash(MonoBehaviour::GetClassType()), Hash128());
}

TEST_F(MonoManagerTest, ForgetsScriptsThatAreGone)
{
    MonoScriptManager& manager = GetMonoScriptManager();
    const ScriptingClassPtr note = FindGameClass("Game.Note");
    // Each script is destroyed right after it is made, so the list below may hold just the fourth.
    for (int i = 0; i < 3; ++i)
        DestroyObjectHighLevel(manager.CreateMonoScriptForClass(note));
    const MonoScript* const script = manager.CreateMonoScriptForClass(note);
    EXPECT_EQ(manager.GetScripts(), dynamic_array<PPtr<MonoScript>>{PPtr<MonoScript>(script)});
    EXPECT_EQ(manager.FindMonoScriptForClass(note), script);
}

TEST_F(MonoManagerTest, FindsClassesInTheirAssemblies)
{
    const struct
    {
        const char* assembly;
        const char* nameSpace;
        const char* name;
        bool isFound;
    } cases[] = {
        {"mscorlib", "System", "Int32", true},
        {"mscorlib.dll", "System", "Int32", true},
        {"MSCORLIB.dll", "System", "Int32", false},
        {"QuarnEngine.CoreModule", "QuarnEngine", "Transform", true},
        {"Game.dll", "QuarnEngine", "Transform", false},
        {"Nowhere.dll", "QuarnEngine", "Transform", false},
        {"QuarnEngine.dll", "QuarnEngine", "Transform", true}, // the first one stands for all of the engine's
        {"QuarnEngine.dll", "Game", "Hermit", false},
    };
    // The ending ".dll" may be left out, but upper and lower case must match, and a class is not
    // found through another game assembly.
    for (const auto& test : cases)
        EXPECT_EQ(scripting_class_from_name(test.assembly, test.nameSpace, test.name) != nullptr, test.isFound)
            << test.assembly << " " << test.name;

    const MonoManager& manager = *GetMonoManager();
    EXPECT_EQ(manager.GetAssemblyIndexFromImage(manager.GetAssemblyImage(1)), 1);
    EXPECT_EQ(manager.GetAssemblyName(1), "QuarnEngine.CoreModule.dll");
    // The count is the first index past the end, so both sides of the range are tried.
    for (const int32_t outside : {-1, GetAssemblyCount()})
    {
        EXPECT_EQ(GetAssemblyType(outside), 32);
        EXPECT_EQ(manager.GetAssemblyImage(outside), nullptr);
        EXPECT_EQ(manager.GetAssemblyName(outside), "");
    }
}
