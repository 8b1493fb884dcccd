#include "GameData/Scene.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/Serialization/ScriptObjectJSON.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace
{
/// A script whose fields refer to nodes, which refer to each other: some share one, some go in a circle.
struct ReferenceStoriesTest : testing::Test, ScriptingSystem
{
    ReferenceStoriesTest() { GetMonoScriptManager().CreateMonoScriptForClass(FindGameClass("Game.GraphOwner")); }

    static MonoBehaviour& Make()
    {
        GameObject& gameObject = *CreateActiveGameObjectWithComponents("graph", {"Transform"});
        return static_cast<MonoBehaviour&>(
            *gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.GraphOwner")));
    }
    static MonoBehaviour& Clone(MonoBehaviour& script)
    {
        return *CloneObject(script.GetGameObject())->GetComponent<MonoBehaviour>();
    }
    static void Scribble(MonoBehaviour& script, int32_t seed)
    {
        ScriptingInvocation invocation(script.GetScriptHost().GetInstance(), "Scribble");
        invocation.AddInt(seed);
        invocation.Invoke();
    }
    static std::string Portray(MonoBehaviour& script)
    {
        const ScriptingObjectPtr text = ScriptingInvocation(script.GetScriptHost().GetInstance(), "Portray").Invoke();
        return std::string(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(text)));
    }

    static void Read(MonoBehaviour& script, const std::string& bytes)
    {
        MemoryCacheReader source(bytes.data(), bytes.size());
        StreamedBinaryRead transfer(0);
        transfer.GetReader().InitRead(source, 0, bytes.size());
        script.VirtualTransferStreamedRead(transfer);
        EXPECT_EQ(transfer.GetReader().End(), bytes.size());
    }

    static void DestroyGameObjects()
    {
        for (GameObject* gameObject : FindAllObjects<GameObject>())
            DestroyObjectImmediate(gameObject);
    }

    int levelCount = 0;
    CapturedLog log;
};
} // namespace

TEST_F(ReferenceStoriesTest, CopiesAreAsTheirOriginals)
{
    const auto tell = [&](ToldStory& story) -> std::string
    {
        MonoBehaviour& script = Make();
        std::string bytes = WriteStored(script), then = Portray(script);
        std::string difference;
        const auto compare = [&](const char* what, MonoBehaviour& copy, const std::string& wanted)
        {
            if (const std::string seen = Portray(copy); seen != wanted && difference.empty())
                difference = std::string(what) + " is" + seen + "\nin place of" + wanted;
        };
        while (story.NextStep())
        {
            const int choice = story.Pick(12);
            const int32_t seed = story.Pick(1 << 30);
            if (choice == 0)
            {
                story.Tell("is stored");
                bytes = WriteStored(script);
                then = Portray(script);
            }
            else if (choice == 1)
            {
                story.Tell("is read again");
                Read(script, bytes);
                compare("what was read", script, then);
            }
            else if (choice == 2)
            {
                story.Tell("is asked, and some of it is collected");
                ToJson(script.GetScriptHost().GetInstance(), false);
                scripting_gc_collect(0);
            }
            else
            {
                Scribble(script, seed);
                story.Tell("becomes%s", Portray(script).c_str());
            }
        }
        const std::string wanted = Portray(script);
        MonoBehaviour& clone = Clone(script);
        compare("its clone", clone, wanted);
        compare("its clone's clone", Clone(clone), wanted);
        MonoBehaviour& reader = Make();
        for (int i = 0; i < 2; ++i) // into a new one, and into one that has others
        {
            ScriptingExceptionPtr exception = nullptr;
            FromJson(ToJson(script.GetScriptHost().GetInstance(), i), reader.GetScriptHost().GetInstance(), nullptr,
                     exception);
            compare("what its text makes", reader, wanted);
            for (int32_t seed = 0; seed < 5; ++seed)
                Scribble(reader, seed);
        }
        compare("the copied one", script, wanted);
        DestroyGameObjects();
        return difference + log.TakeText();
    };
    TellStories({.count = 300, .length = 20}, tell);
}

/// The fields may have another order, and some have gone since.
TEST_F(ReferenceStoriesTest, FilesOfAnyLayoutBringTheSame)
{
    using namespace GameData;
    constexpr int64_t kNull = -2;
    const auto tell = [&](ToldStory& story) -> std::string
    {
        std::vector<ManagedObject> objects = {{kNull, "", "", "", {}}};
        std::vector<int64_t> others;
        int64_t first = kNull, second = kNull;
        const auto pick = [&] { return objects[size_t(story.Pick(int(objects.size())))].id; };
        while (story.NextStep())
        {
            const int64_t id = story.Pick(1 << 30) * int64_t(objects.size());
            const bool isLeaf = story.Toss();
            objects.push_back({id, isLeaf ? "Leaf" : "Node", "Game", "Game", {Int("value", story.Pick(100))}});
            objects.back().fields.push_back(ManagedReference("next", pick()));
            if (isLeaf)
                objects.back().fields.push_back(Int("leaves", story.Pick(10)));
            if (ManagedObject& other = objects[size_t(story.Pick(int(objects.size())))]; other.id != kNull)
                other.fields[1] = ManagedReference("next", id); // in a circle, perhaps
            first = pick();
            second = pick();
            others.push_back(pick());
        }
        std::string portraits[2];
        std::minstd_rand random{uint32_t(objects.size())};
        for (const bool isOld : {false, true})
        {
            GameData::SerializedFile scene;
            scene.typeTrees = isOld;
            scene.byteOrder = isOld && story.Toss() ? ByteOrder::Big : ByteOrder::Little;
            if (isOld)
            {
                std::ranges::shuffle(objects, random);
                for (ManagedObject& object : objects)
                    if (object.id != kNull)
                    {
                        std::ranges::reverse(object.fields); // alike for all of a class
                        object.fields.insert(object.fields.begin() + 1, String("gone", "since"));
                    }
            }
            const ObjectRef script = scene.Add(GameData::MonoScript("GraphOwner", "Game"));
            const std::vector<Field> graph = {ManagedReference("first", first), ManagedReference("second", second),
                                              ManagedReferences("others", "Node", others)};
            AddScriptComponent(scene, AddGameObject(scene, "graph"), script,
                               {Struct("graph", "Graph", graph), Reference("place", "Transform", {}),
                                References("objects", "Object", {})},
                               objects);
            const std::string path = "scene" + std::to_string(levelCount++);
            folder.Write(path, scene.Bytes());
            if (!LoadScene(path.c_str()))
                return "it can't be loaded";
            portraits[isOld] = Portray(*FindGameObject("graph").GetComponent<MonoBehaviour>());
            DestroyGameObjects();
        }
        if (portraits[0] != portraits[1])
            return "is" + portraits[0] + "\nin an old file" + portraits[1];
        return log.TakeText();
    };
    TellStories({.count = 100, .length = 12}, tell);
}
