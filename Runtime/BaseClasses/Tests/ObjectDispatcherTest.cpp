#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/ChangeTracking/TrackedTypeRecord.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <thread>

using namespace ObjectDispatcher;

TEST(TrackedTypeRecordTest, EachReaderHearsWhatItHasNotHeard)
{
    struct Reader
    {
        TrackedTypeRecord::ReadPosition position;
        uint32_t kinds;
        std::set<int32_t> changed, destroyed;
    };
    Reader readers[] = {{.kinds = 1}, {.kinds = 2}, {.kinds = 3}};
    TrackedTypeRecord record;
    std::set<int32_t> alive;
    std::mt19937 random(5);
    for (int step = 0; step < 50000; ++step)
    {
        const int32_t id = int32_t(random() % 100) - 50;
        const auto kind = TrackedTypeRecord::InstanceKinds(1 + (id & 1));
        if (id == 0)
            continue;
        switch (random() % 8)
        {
        case 0:
            record.InstanceAdded(id);
            if (alive.insert(id).second)
                for (Reader& reader : readers)
                {
                    reader.changed.insert(id);
                    reader.destroyed.erase(id);
                }
            break;
        case 1:
            record.InstanceDestroyed(id, kind);
            if (alive.erase(id))
                for (Reader& reader : readers)
                {
                    reader.changed.erase(id);
                    if (reader.kinds & kind)
                        reader.destroyed.insert(id);
                }
            break;
        case 2:
        {
            if (random() % 10 != 0)
                break;
            Reader& reader = readers[random() % 3];
            dynamic_array<int32_t> changed, destroyed;
            record.Read(reader.position, reader.kinds, changed, destroyed);
            ASSERT_EQ(changed.size(), reader.changed.size());
            ASSERT_EQ(std::set<int32_t>(changed.begin(), changed.end()), reader.changed);
            ASSERT_EQ(destroyed.size(), reader.destroyed.size());
            ASSERT_EQ(std::set<int32_t>(destroyed.begin(), destroyed.end()), reader.destroyed);
            reader.changed.clear();
            reader.destroyed.clear();

            TrackedTypeRecord::ReadPosition slowest = reader.position;
            for (const Reader& other : readers)
                slowest = {std::min(slowest.changed, other.position.changed),
                           std::min(slowest.destroyed, other.position.destroyed)};
            record.Forget(slowest);
            record.Trim();
            break;
        }
        default:
            record.InstanceChanged(id);
            if (alive.contains(id))
                for (Reader& reader : readers)
                    reader.changed.insert(id);
        }
    }
}

namespace
{
std::string s_Heard;

void OnTypeChanges(ScriptingArrayPtr array, int64_t changedIDs, int64_t destroyedIDs, int changedCount,
                   int destroyedCount, ScriptingObjectPtr)
{
    const int32_t* changed = reinterpret_cast<int32_t*>(changedIDs);
    for (int i = 0; i < changedCount; ++i)
    {
        s_Heard += Object::FindLoaded(changed[i])->GetName() + std::string(" ");
        if (array && GetInstanceIDFromScriptingWrapper(GetScriptingArrayElement(array, uint32_t(i))) != changed[i])
            s_Heard += "?";
    }
    for (int i = 0; i < destroyedCount; ++i)
        s_Heard += "gone ";
}

void OnTransformChanges(int64_t instanceIDs, int64_t parentIDs, int64_t matrices, int64_t positions, int64_t, int64_t,
                        int count, ScriptingObjectPtr)
{
    std::set<std::string> lines; // they come in no particular order
    for (int i = 0; i < count; ++i)
    {
        std::string line = Object::FindLoaded(reinterpret_cast<int32_t*>(instanceIDs)[i])->GetName();
        if (const Object* parent = Object::FindLoaded(reinterpret_cast<int32_t*>(parentIDs)[i]))
            line += "<" + std::string(parent->GetName());
        if (matrices)
            line += "@" + std::to_string(int(reinterpret_cast<Matrix4x4f*>(matrices)[i].GetPosition().x));
        if (positions)
            line += ":" + std::to_string(int(reinterpret_cast<Vector3f*>(positions)[i].x));
        lines.insert(line);
    }
    for (const std::string& line : lines)
        s_Heard += line + " ";
}

struct ObjectDispatcherTest : testing::Test, ScriptingSystem
{
    ObjectDispatcherTest()
    {
        s_Heard.clear();
        scripting_add_internal_call("Game.TypeListener::OnChanges", &OnTypeChanges);
        scripting_add_internal_call("Game.TransformListener::OnChanges", &OnTransformChanges);
    }

    static GameObject& Add(const char* name, GameObject* parent = nullptr)
    {
        GameObject& gameObject = *CreateActiveGameObjectWithComponents(name, {"Transform"});
        if (parent)
            gameObject.GetTransform()->SetParent(parent->GetTransform());
        return gameObject;
    }
    static std::string Ask(DispatchSystem* system, ScriptingClassPtr scriptClass, bool noScriptingArray = false)
    {
        s_Heard.clear();
        DispatchTypeChangesAndClear(system, scriptClass, scripting_object_new(FindGameClass("Game.TypeListener")), true,
                                    noScriptingArray, nullptr);
        return s_Heard;
    }
    static std::string AskForTransforms(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType)
    {
        s_Heard.clear();
        DispatchTransformDataChangesAndClear(system, scriptClass, trackingType,
                                             scripting_object_new(FindGameClass("Game.TransformListener")), nullptr);
        return s_Heard;
    }
    static void EndFrame()
    {
        if (const PlayerLoopStep step =
                g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_ObjectDispatcherPostLateUpdate)])
            step();
    }

    const ScriptingClassPtr gameObjectClass = GetScriptingClassForNativeType(GameObject::GetClassType());
    const ScriptingClassPtr engineClass = FindGameClass("Game.Engine");
    CapturedLog log;
};
} // namespace

TEST_F(ObjectDispatcherTest, SystemsHearOfInstances)
{
    GameObject& root = Add("root");
    GameObject& child = Add("child", &root);
    DispatchSystem* system = CreateDispatchSystemHandle();
    EnableTypeTracking(system, gameObjectClass, 1);
    EXPECT_EQ(Ask(system, gameObjectClass), "child root ");
    EXPECT_EQ(Ask(system, gameObjectClass), "");

    child.SetLayer(3);
    child.SetLayer(4);
    EXPECT_EQ(Ask(system, gameObjectClass, true), "child ");
    root.SetLayer(3);
    Add("new");
    EXPECT_EQ(Ask(system, gameObjectClass), "new child root ");

    // Scripts count under their own class, from the moment they have it.
    EnableTypeTracking(system, engineClass, 1);
    Component* engine = child.AddComponentInternal(&MonoBehaviour::GetClassType(), engineClass);
    EXPECT_EQ(Ask(system, engineClass), "child ");
    root.SetLayer(5);
    EXPECT_EQ(Ask(system, engineClass), "child ");
    engine->SetIsPersistent(true);
    root.SetLayer(6);
    EXPECT_EQ(Ask(system, engineClass), "");
    engine->SetIsPersistent(false);

    DestroyObjectImmediate(&root);
    EXPECT_EQ(Ask(system, gameObjectClass), "gone gone ");
    DispatchTypeChangesAndClear(system, engineClass, nullptr, false, false, nullptr);
    EXPECT_EQ(Ask(system, engineClass), "");

    GameObject* loaded;
    std::thread([&] { loaded = MakeObject<GameObject>(); }).join();
    DeleteObjectInternal(loaded);
    EXPECT_EQ(Ask(system, gameObjectClass), "gone ");
    DestroyDispatchSystemHandle(system);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ObjectDispatcherTest, FollowersOfAssetsHearOfTheirEndAlone)
{
    constexpr uint32_t kOfScenes = TrackedTypeRecord::kNotPersistent, kOfAssets = TrackedTypeRecord::kPersistent;
    DispatchSystem* systems[] = {CreateDispatchSystemHandle(), CreateDispatchSystemHandle()};
    EnableTypeTracking(systems[0], gameObjectClass, kOfScenes);
    EnableTypeTracking(systems[1], gameObjectClass, kOfAssets);
    const std::function<void(GameObject&)> ways[] = {[](GameObject& asset) { DestroyObjectImmediate(&asset); },
                                                     [](GameObject& asset) { DeleteObjectInternal(&asset); },
                                                     [](GameObject& asset)
                                                     { DestroyObjectByInstanceID(asset.GetInstanceID(), true); }};
    for (const auto& destroy : ways)
    {
        GameObject& asset = *MakeObject<GameObject>();
        asset.SetIsPersistent(true);
        EXPECT_EQ(Ask(systems[0], gameObjectClass), "");
        EXPECT_NE(Ask(systems[1], gameObjectClass), "");
        destroy(asset);
        EXPECT_EQ(Ask(systems[0], gameObjectClass), "");
        EXPECT_EQ(Ask(systems[1], gameObjectClass), "gone ");
    }
    for (DispatchSystem* system : systems)
        DestroyDispatchSystemHandle(system);
}

TEST_F(ObjectDispatcherTest, WhoComesLaterHearsOfAllThatIsThere)
{
    Add("old");
    DispatchSystem* const first = CreateDispatchSystemHandle();
    EnableTypeTracking(first, gameObjectClass, 1);
    EXPECT_EQ(Ask(first, gameObjectClass), "old ");
    DispatchSystem* const second = CreateDispatchSystemHandle();
    EnableTypeTracking(second, gameObjectClass, 1);
    EXPECT_EQ(Ask(second, gameObjectClass), "old ");
    DestroyDispatchSystemHandle(first);
    DestroyDispatchSystemHandle(second);
}

TEST_F(ObjectDispatcherTest, ScriptsCallIt)
{
    Add("root");
    RunScript("Game.TypeListener", "FollowGameObjects");
    EXPECT_EQ(s_Heard, "root ");
    EXPECT_EQ(s_ObjectDispatcherActive, 0u);
}

TEST_F(ObjectDispatcherTest, SystemsHearOfTransforms)
{
    GameObject& root = Add("root");
    GameObject& child = Add("child", &root);
    GameObject& other = Add("other");
    Add("plain", &root).AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.SteamEngine"));
    for (GameObject* gameObject : {&root, &child, &other})
        gameObject->AddComponentInternal(&MonoBehaviour::GetClassType(), engineClass);
    DispatchSystem* system = CreateDispatchSystemHandle();
    for (int32_t trackingType = 0; trackingType < 3; ++trackingType)
    {
        EnableTransformTracking(system, engineClass, trackingType);
        AskForTransforms(system, engineClass, trackingType);
    }

    root.GetTransform()->SetLocalPosition({2, 0, 0});
    child.GetTransform()->SetLocalPosition({3, 0, 0});
    EXPECT_EQ(AskForTransforms(system, engineClass, kTrackGlobalTRS), "child<root@5 root@2 ");
    EXPECT_EQ(AskForTransforms(system, engineClass, kTrackLocalTRS), "child<root:3 root:2 ");
    EXPECT_EQ(AskForTransforms(system, engineClass, kTrackHierarchy), "");
    root.GetTransform()->SetParent(other.GetTransform());
    EXPECT_EQ(AskForTransforms(system, engineClass, kTrackHierarchy), "child<root root<other ");
    EXPECT_EQ(AskForTransforms(system, engineClass, kTrackHierarchy), "");

    DisableTransformTracking(system, engineClass, kTrackLocalTRS);
    AskForTransforms(system, engineClass, kTrackLocalTRS);
    EnableTransformTracking(system, engineClass, 3);
    Ask(system, engineClass);
    Ask(system, gameObjectClass);
    DestroyDispatchSystemHandle(system);
    AskForTransforms(system, engineClass, kTrackGlobalTRS);
    EXPECT_EQ(log.GetText(), "Type Transform tracking is not enabled for the system.\n"
                             "Unsupported tracking type 3\n"
                             "Type tracking is not enabled for the system.\n"
                             "Type tracking is not enabled in the ObjectDispatcher.\n"
                             "The ObjectDispatcher is invalid or has been disposed.\n");
}

TEST_F(ObjectDispatcherTest, WorkersHelpWithMany)
{
    InitializeJobSystem();
    DispatchSystem* system = CreateDispatchSystemHandle();
    EnableTypeTracking(system, gameObjectClass, 1);
    EnableTransformTracking(system, engineClass, kTrackLocalTRS);
    std::string expected;
    for (int i = 0; i < 1000; ++i)
    {
        const std::string name = std::to_string(i);
        GameObject& gameObject = Add(name.c_str());
        gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), engineClass);
        gameObject.GetTransform()->SetLocalPosition({1, 0, 0});
        gameObject.SetIsPersistent(i % 3 == 0);
        if (i % 3 != 0)
            expected = name + " " + expected; // the newest has the lowest ID
    }
    EXPECT_EQ(Ask(system, gameObjectClass), expected);
    const std::string transforms = AskForTransforms(system, engineClass, kTrackLocalTRS);
    EXPECT_EQ(std::ranges::count(transforms, ' '), 1000);
    DestroyDispatchSystemHandle(system);
    ShutdownJobSystem();
    DestroyJobSystem();
}

TEST_F(ObjectDispatcherTest, IsThereOnlyWhileSomebodyFollows)
{
    EXPECT_EQ(s_ObjectDispatcherActive, 0u);
    DispatchSystem* systems[33];
    for (DispatchSystem*& system : systems)
        system = CreateDispatchSystemHandle();
    EXPECT_EQ(log.TakeText(), "Maximum number of dispatch systems reached.\n");
    EnableTypeTracking(systems[32], gameObjectClass, 1);
    EXPECT_EQ(log.TakeText(), "The ObjectDispatcher is invalid or has been disposed.\n");
    DestroyDispatchSystemHandle(systems[32]);

    // Whoever never asks is left out.
    SetMaxDispatchHistoryFramesCount(systems[0], 0);
    EXPECT_EQ(GetMaxDispatchHistoryFramesCount(systems[0]), 1);
    EnableTypeTracking(systems[0], gameObjectClass, 1);
    EndFrame();
    EndFrame();
    EXPECT_EQ(log.TakeText(), "");
    EndFrame();
    EXPECT_NE(log.TakeText().find("for type GameObject for more than 1 frames"), std::string::npos);
    Ask(systems[0], gameObjectClass);
    EXPECT_EQ(log.TakeText(), "Type tracking is not enabled in the ObjectDispatcher.\n");

    for (int i = 1; i < 32; ++i)
        DestroyDispatchSystemHandle(systems[i]);
    std::thread([&] { DestroyDispatchSystemHandle(systems[0]); }).join();
    EXPECT_EQ(s_ObjectDispatcherActive, 1u);
    EndFrame();
    EXPECT_EQ(s_ObjectDispatcherActive, 0u);
    EXPECT_EQ(log.GetText(), "");
}
