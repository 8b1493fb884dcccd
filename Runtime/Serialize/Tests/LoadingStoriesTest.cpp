/*
 * Lets random sequences of loading requests run on two threads and compares the outcome with that
 * of a run nobody disturbed. WriteFiles stores three files, two of which refer to each other, and
 * returns the IDs of their objects in a fixed order; Describe turns such a list into text that
 * names places in the list instead of IDs, so that runs with different files can be compared. A
 * story first collects what each thread will do, then runs both, joins the loader, integrates what
 * is left and compares last.
 */
#include "GameData/Scene.h"
#include "GameData/Text.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Serialize/PPtrRemapTransfer.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/TransferFlags.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <sstream>
#include <thread>

// A loading thread and the main thread want the same prefabs, notes and scripts, in any order. Each is there once in
// the end, whole, and refers to what it refers to when nobody interferes.

namespace
{
constexpr const char* kFiles[] = {"scripts", "north", "south"};

struct LoadingStoriesTest : testing::Test, ScriptingSystem
{
    /// Prefabs with a child, whose scripts hold on to a note and to a prefab of the other file. Returns all objects.
    dynamic_array<int32_t> WriteFiles(const std::string& prefix)
    {
        using namespace GameData;
        constexpr int kPrefabs = 4;
        GameData::SerializedFile files[3];
        const int64_t script = files[0].Add(MonoScript("Keeper", "Game")).pathID;
        std::vector<GameObjectRef> prefabs[3];
        for (const int here : {1, 2})
        {
            // The order matters: external 1 is the file of the script and external 2 the other
            // prefab file, and the references below use these numbers.
            files[here].AddExternal(prefix + kFiles[0]);
            files[here].AddExternal(prefix + kFiles[3 - here]);
            for (int i = 0; i < kPrefabs; ++i)
                prefabs[here].push_back(AddGameObject(files[here], kFiles[here] + std::to_string(i)));
        }
        // A second round, as each script refers to a prefab of the other file, whose path ID must
        // be known by now.
        for (const int here : {1, 2})
            for (int i = 0; i < kPrefabs; ++i)
            {
                const ObjectRef note = files[here].Add(TextAsset("note" + std::to_string(i), "A note."));
                const GameObjectRef child = AddGameObject(files[here], "child", {.parent = prefabs[here][i]});
                // Prefab 3 of north refers to prefab (3 + 1) % 4 = 0 of south, and the same goes
                // the other way round, so the two files depend on each other.
                const ObjectRef neighbour = prefabs[3 - here][(i + 1) % kPrefabs];
                // Even prefabs carry the script themselves, odd ones on their child.
                AddScriptComponent(files[here], i % 2 ? child : prefabs[here][i], {1, script},
                                   {Int("number", i), Reference("note", "TextAsset", note),
                                    Reference("house", "GameObject", {2, neighbour.pathID})});
            }
        dynamic_array<int32_t> instanceIDs;
        for (int i = 0; i < 3; ++i)
        {
            const std::string name = prefix + kFiles[i];
            folder.Write(name, files[i].Bytes());
            dynamic_array<int32_t> ofFile;
            GetPersistentManager()->GetInstanceIDsAtPath(name.c_str(), ofFile);
            instanceIDs.insert(instanceIDs.end(), ofFile.begin(), ofFile.end());
        }
        return instanceIDs;
    }

    /// What each is, and what it refers to, by their places in the list.
    static std::string Describe(const dynamic_array<int32_t>& instanceIDs)
    {
        // Remapping is used to look, not to change: each ID is noted and handed back as it was.
        struct References : InstanceIDRemapper
        {
            int32_t Remap(int32_t instanceID, uint32_t) override
            {
                const auto place = std::ranges::find(all, instanceID);
                // Null becomes -1, and an object outside the list becomes the length of the list.
                text << ' ' << (instanceID == 0 ? -1 : place - all.begin());
                return instanceID;
            }
            const dynamic_array<int32_t>& all;
            std::ostringstream text;
            explicit References(const dynamic_array<int32_t>& instanceIDs) : all(instanceIDs) {}
        } references(instanceIDs);
        for (const int32_t instanceID : instanceIDs)
        {
            Object* object = Object::IDToPointer(instanceID);
            references.text << (object ? object->GetType().className : "nothing");
            if (object)
            {
                PPtrRemapTransfer transfer(kTransferForUnusedAssets, references, false, true);
                object->VirtualTransferRemapPPtrs(transfer);
            }
            references.text << '\n';
        }
        return references.text.str();
    }
};

/// Only notes and scripts: the parts of a prefab come together.
dynamic_array<int32_t> PickAssets(dynamic_array<int32_t> instanceIDs)
{
    // Asks the manager for the stored type, not for the object, which may not be loaded yet. The
    // type is used at once, so each ID has to be one the manager knows.
    erase_if(instanceIDs,
             [](int32_t instanceID)
             {
                 const NativeTypeRecord* type = GetPersistentManager()->GetSerializedType(instanceID);
                 return type->IsDerivedFrom(GameObject::GetClassType()) ||
                        type->IsDerivedFrom(Component::GetClassType());
             });
    return instanceIDs;
}

void Shuffle(dynamic_array<int32_t>& instanceIDs, ToldStory& story)
{
    // Swaps each place, from the last down, with a random one at or before it, then keeps a random
    // part from the front. With ten IDs, between one and ten remain; the list must not be empty.
    for (size_t i = instanceIDs.size(); i > 1; --i)
        std::swap(instanceIDs[i - 1], instanceIDs[story.Pick(int(i))]);
    instanceIDs.resize(1 + story.Pick(int(instanceIDs.size())));
}

size_t CountObjects()
{
    return Object::CountObjectsOfType(Object::GetClassType());
}
} // namespace

TEST_F(LoadingStoriesTest, TwoThreadsLoadTheSameInAnyOrder)
{
    PersistentManager& manager = *GetPersistentManager();
    size_t before = CountObjects();
    const std::string expected = Describe(WriteFiles("calm "));
    // Counted after Describe, which is the first to ask for the objects.
    const size_t expectedCount = CountObjects() - before;
    int number = 0;
    TellStories({.count = 60, .length = 12},
                [&](ToldStory& story) -> std::string
                {
                    // Counted anew in each story, so that the difference covers its own objects.
                    before = CountObjects();
                    // New names give new files, of which nothing is loaded when the story begins.
                    const dynamic_array<int32_t> all = WriteFiles(std::to_string(++number) + " ");
                    std::vector<std::function<void()>> threadedDeeds;
                    std::vector<std::function<void()>> deeds;
                    while (story.NextStep())
                    {
                        // A deed runs when this round of the loop is long over, and so captures
                        // its own copy of the list.
                        dynamic_array<int32_t> some(all);
                        Shuffle(some, story);
                        // Of the eight numbers, 0, 1 and 6 go to the loading thread; 2, 3, 7 and,
                        // through the last branch, 4 and 5 go to the main thread.
                        const int deed = story.Pick(8);
                        story.Tell("%d with %d", deed, int(some.size()));
                        if (deed < 2)
                            threadedDeeds.push_back(
                                [&, some]
                                {
                                    LoadProgress progress;
                                    manager.LoadObjectsThreaded(some.data(), some.size(), progress);
                                });
                        else if (deed == 6)
                            threadedDeeds.push_back(
                                [&, assets = PickAssets(some)]
                                {
                                    for (const int32_t instanceID : assets)
                                        if (!Object::IDToPointerThreadSafe(instanceID))
                                            manager.ReadObjectThreaded(instanceID);
                                });
                        else if (deed == 7)
                            deeds.push_back(
                                [&, assets = PickAssets(some)]
                                {
                                    // If the mutex is taken, this ID is passed over without
                                    // waiting.
                                    for (const int32_t instanceID : assets)
                                        if (manager.TryLockIntegrationMutex())
                                            manager.LoadFromActivationQueue(instanceID);
                                });
                        else if (deed == 2)
                            deeds.push_back([&, some] { manager.LoadObjects(some.data(), some.size()); });
                        else if (deed == 3)
                            deeds.push_back([&] { manager.IntegrateAllThreadedObjects(); });
                        else
                            deeds.push_back(
                                [some]
                                {
                                    // The result is not needed: asking is what gets the object
                                    // loaded.
                                    for (const int32_t instanceID : some)
                                        Object::IDToPointer(instanceID);
                                });
                    }
                    std::thread loader(
                        [&]
                        {
                            ScopedThreadAttach attach;
                            for (const auto& deed : threadedDeeds)
                                deed();
                        });
                    for (const auto& deed : deeds)
                        deed();
                    loader.join();
                    // The loader may read objects after the main thread's last deed, and they wait
                    // in the queue until they are integrated. So this has to follow the join and
                    // precede the comparison.
                    manager.IntegrateAllThreadedObjects();
                    if (const std::string description = Describe(all); description != expected)
                        return "other objects than expected:\n" + description + "instead of\n" + expected;
                    // Describe sees one object for each ID. A second copy of an object would show
                    // here alone, as a count above the expected one.
                    const size_t count = CountObjects() - before;
                    return count == expectedCount
                               ? ""
                               : std::to_string(count) + " objects instead of " + std::to_string(expectedCount);
                });
}
