/*
 * Takes content files through their whole life: the tests build small serialized files, write them
 * to a folder, load them by path, look at the objects, states and log that result, and unload
 * them. Loading is asynchronous, so a test waits on the handle it got, and unloading gives a fence
 * to wait for. A file can go only after those that depend on it. Scenes need an Update or
 * FinishAll after loading before their objects can be found. The helpers share one pending
 * exception and one captured log.
 */
#include "Modules/ContentLoad/ContentLoadFrontend.h"
#include "GameData/Managers.h"
#include "GameData/Scene.h"
#include "GameData/Sound.h"
#include "GameData/Text.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/PreloadData.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gmock/gmock.h>
#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
struct ContentLoadTest : testing::Test, JobThreads, ScriptingSystem
{
    static GameData::ObjectRef AddText(GameData::SerializedFile& file, const char* text)
    {
        return file.Add(GameData::TextAsset(text, text));
    }

    uint64_t Load(const char* path, std::vector<uint64_t> dependencies = {})
    {
        // The 7 groups the files: GetContentFiles(7) finds them and GetContentFiles(8) does not. A
        // refused load returns 0 and leaves the reason in exception.
        return frontend.LoadContentFileAsync(7, path, dependencies, JobFence(), &exception);
    }
    bool Wait(uint64_t id) { return frontend.WaitForLoadCompletion(id, 20000); }

    std::string TakeException()
    {
        // The exception goes through the log, so the result also holds whatever was logged before
        // it. The exchange clears the field, so that a second call doesn't report it again.
        if (exception)
            LogScriptingException(std::exchange(exception, nullptr), 0);
        return log.TakeText();
    }

    /// The names of what a list in a file refers to.
    std::vector<std::string> GetListed(uint64_t file, int64_t pathID = 1)
    {
        std::vector<std::string> names;
        // pathID must name a loaded PreloadData. The default 1 is the first object added to a
        // file.
        const auto* list = dynamic_object_cast<PreloadData>(Object::IDToPointer(frontend.GetObject(file, pathID)));
        for (const PPtr<Object>& object : list->GetAssets())
            names.push_back(object ? object->GetName() : "null");
        return names;
    }

    ContentLoadFrontend& frontend = GetContentLoadFrontend();
    ScriptingExceptionPtr exception = nullptr;
    CapturedLog log;
};
} // namespace

TEST_F(ContentLoadTest, FilesReferToTheFilesGivenForThem)
{
    GameData::SerializedFile texts, list;
    const GameData::ObjectRef hello = AddText(texts, "hello");
    folder.Write("Data/texts", texts.Bytes());
    const int32_t external = list.AddExternal("CAB-texts");
    // The entries are the text in the other file, the second object of this one, and no object.
    // The 2 is settled before "own" is added, so the order of the two additions matters.
    list.Add(GameData::PreloadData({{external, hello.pathID}, {0, 2}, {0, 0}}));
    AddText(list, "own");
    folder.Write("Data/list", list.Bytes());

    // Handle 0 was never set, while 1 stands for a dependency that is left out: the next load
    // complains about 99 and not about 1.
    EXPECT_EQ(Load("x", {0}), 0u);
    EXPECT_THAT(TakeException(), HasSubstr("Uninitialized ContentFile dependency passed at index 0."));
    EXPECT_EQ(Load("x", {1, 99}), 0u);
    EXPECT_THAT(TakeException(), HasSubstr("A dependency was unavailable. ID: 99"));

    const uint64_t textsFile = Load("Data\\texts");
    const uint64_t listFile = Load("Data/list", {textsFile});
    // The refused loads used up no handle, so the first accepted one gets 2, right after 0 and 1.
    EXPECT_EQ(textsFile, 2u);
    EXPECT_EQ(frontend.GetLoadingStatus(listFile), kContentInProgress);
    EXPECT_TRUE(Wait(listFile));
    EXPECT_EQ(frontend.GetLoadingStatus(listFile), kContentCompleted);
    EXPECT_THAT(GetListed(listFile), ElementsAre("hello", "own", "null"));
    EXPECT_EQ(frontend.GetObjects(listFile).size(), 2u);
    EXPECT_EQ(frontend.GetObject(listFile, 3), 0);
    EXPECT_EQ(frontend.GetContentFiles(7).size(), 2u);
    EXPECT_EQ(frontend.GetContentFiles(8).size(), 0u);
    EXPECT_EQ(log.GetText(), "");

    const int32_t helloID = frontend.GetObject(textsFile, hello.pathID);
    frontend.UnloadContentFile(textsFile, &exception);
    EXPECT_THAT(TakeException(), HasSubstr("Cannot unload ContentFile because another ContentFile is referencing it"));
    UnloadUnusedAssets();
    EXPECT_TRUE(Object::FindLoaded(helloID)) << "files keep their objects";

    // The list goes first, for it is what keeps the texts from being unloaded. The handles die at
    // once, while the work goes on behind the fences; when the later fence is done, the earlier
    // one is too.
    const JobFence listGone = frontend.UnloadContentFile(listFile, &exception);
    const JobFence textsGone = frontend.UnloadContentFile(textsFile, &exception);
    EXPECT_FALSE(frontend.IsHandleValid(textsFile));
    EXPECT_FALSE(IsFenceDone(textsGone));
    EXPECT_TRUE(frontend.WaitForJobCompletion(textsGone, 20000));
    EXPECT_TRUE(IsFenceDone(listGone));
    EXPECT_FALSE(Object::FindLoaded(helloID));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ContentLoadTest, ReferencesThatLeadNowhereAreReported)
{
    GameData::SerializedFile asset, list;
    AddText(asset, "asset");
    folder.Write("asset", asset.Bytes());
    // References count the externals from 1 and dependencies count from 0, so file 1 looks at
    // dependency 0. The entries try an external whose dependency is null, one that names its file
    // itself, one past the table, and a local object that does not exist.
    list.Add(GameData::PreloadData({{1, 1}, {2, 1}, {3, 1}, {0, 9}}));
    list.AddExternal("CAB-missing");
    list.externals.push_back({"asset", {1, 2, 3}});
    folder.Write("list", list.Bytes());

    const uint64_t file = Load("list", {1, 1});
    EXPECT_TRUE(Wait(file));
    EXPECT_THAT(GetListed(file), ElementsAre("null", "asset", "null", "null"));
    // The table size of 3 counts the file itself as 0 beside the two externals, so 3 is the first
    // index outside.
    EXPECT_EQ(log.TakeText(),
              "ContentFile list expected a dependency at index 0, but null was provided\n"
              "ContentFile list (ID 2) cannot resolve reference to LFID 1 because the dependency was not provided. "
              "Dependency Index 0\n"
              "ContentFile list contains an external reference index (3) which is larger than the external reference "
              "table of size 3\n"
              "ContentFile list could not find local identifier in file 9, file Index 0\n");
    EXPECT_TRUE(Wait(Load("list")));
    EXPECT_THAT(log.TakeText(), HasSubstr("ContentFile list expected 2 references, but 0 were provided\n"));

    const uint64_t missing = Load("missing");
    // Wait tells that loading has ended, not that it went well: that is for the status. A failed
    // file keeps its handle until it is unloaded.
    EXPECT_TRUE(Wait(missing));
    EXPECT_EQ(frontend.GetLoadingStatus(missing), kContentFailed);
    EXPECT_TRUE(frontend.IsHandleValid(missing));
    EXPECT_TRUE(frontend.WaitForJobCompletion(frontend.UnloadContentFile(missing, &exception), 20000));
}

TEST_F(ContentLoadTest, ResourcesLieBesideTheirFile)
{
    // This test writes no sounds.resource, so the clip is told not to preload its data.
    GameData::StoredObject rain = GameData::AudioClip("rain", {.source = "sounds.resource", .size = 9});
    rain["m_PreloadAudioData"] = false;
    GameData::SerializedFile sounds;
    const GameData::ObjectRef stored = sounds.Add(rain);
    folder.Write("Levels/sounds", sounds.Bytes());

    const uint64_t file = Load("Levels/sounds");
    EXPECT_TRUE(Wait(file));
    const auto* clip = dynamic_object_cast<AudioClip>(Object::IDToPointer(frontend.GetObject(file, stored.pathID)));
    // The source is relative to the file that names it: "sounds.resource" gets the folder Levels
    // in front.
    EXPECT_EQ(clip->GetResource().m_Source, "Levels/sounds.resource");
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ContentLoadTest, PrefabsAndScriptsComeWhole)
{
    GameData::SerializedFile scripts, prefab;
    // The component in the prefab reaches its script through an external, so the scripts file must
    // be given as dependency 0.
    const GameData::ObjectRef script = scripts.Add(GameData::MonoScript("Listener", "Game"));
    folder.Write("scripts", scripts.Bytes());
    const int32_t external = prefab.AddExternal("CAB-scripts");
    const GameData::GameObjectRef house = GameData::AddGameObject(prefab, "house");
    const GameData::GameObjectRef door = GameData::AddGameObject(prefab, "door", {.parent = house});
    GameData::AddScriptComponent(prefab, door, {external, script.pathID}, {GameData::Int("heard", 5)});
    folder.Write("prefab", prefab.Bytes());

    const uint64_t scriptFile = Load("scripts");
    const uint64_t file = Load("prefab", {scriptFile});
    EXPECT_TRUE(Wait(file));
    EXPECT_EQ(log.GetText(), "");
    const Transform* root = FindGameObject("house").GetComponent<Transform>();
    EXPECT_EQ(FindGameObject("door").GetComponent<Transform>()->GetParent(), root);
    EXPECT_TRUE(FindGameObject("door").GetComponent<MonoBehaviour>()->GetScriptingHandle().Resolve());
    EXPECT_TRUE(frontend.WaitForJobCompletion(frontend.UnloadContentFile(file, &exception), 20000));
    EXPECT_ANY_THROW(FindGameObject("door"));
    EXPECT_EQ(log.GetText(), "");

    // Deletes the script behind the frontend's back while its file stays loaded. A prefab loaded
    // now still gets its component, but no script instance.
    DeleteObjectInternal(Object::FindLoaded(frontend.GetObject(scriptFile, script.pathID)));
    const uint64_t later = Load("prefab", {scriptFile});
    EXPECT_TRUE(Wait(later));
    EXPECT_FALSE(FindGameObject("door").GetComponent<MonoBehaviour>()->GetScriptHost().HasInstance());
    log.TakeText();
    frontend.UnloadContentFile(later, &exception);
    EXPECT_TRUE(frontend.WaitForJobCompletion(frontend.UnloadContentFile(scriptFile, &exception), 20000));
    EXPECT_THAT(log.TakeText(), HasSubstr("Deletion of Content File owned object detected!"));
}

TEST_F(ContentLoadTest, AnyThreadReadsScripts)
{
    GameData::SerializedFile file;
    GameData::AddScriptAsset(file, "rules", file.Add(GameData::MonoScript("Note", "Game")), {});
    folder.Write("rules", file.Bytes());
    for (int i = 0; i < 100; ++i) // until threads that have left the scripts come upon them again
    {
        std::vector<uint64_t> files(20);
        for (uint64_t& id : files)
            id = Load("rules");
        // Keeps only the fence of the last unload. The first test checks that an earlier unload is
        // done by then.
        JobFence unloaded;
        for (const uint64_t id : files)
        {
            EXPECT_TRUE(Wait(id));
            unloaded = frontend.UnloadContentFile(id, &exception);
        }
        EXPECT_TRUE(frontend.WaitForJobCompletion(unloaded, 20000));
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(ContentLoadTest, ScenesAppearWhenTheyAreTold)
{
    GetSceneManager().CreateStartupScene();
    for (const char* name : {"hut", "hall"})
    {
        GameData::SerializedFile scene;
        GameData::AddGameObject(scene, name);
        GameData::AddScriptAsset(scene, "rules", scene.Add(GameData::MonoScript("Note", "Game")), {});
        folder.Write(name, scene.Bytes());
    }
    // In mode 0 the new scene replaces those that are loaded, in mode 1 it joins them. Without
    // autoIntegrate a loaded scene waits until it is told to appear.
    const auto load = [&](const char* path, int32_t mode, bool autoIntegrate) {
        return frontend.LoadSceneAsync(7, path, path, {mode, 0, autoIntegrate}, {}, JobFence(), &exception);
    };

    const uint64_t hut = load("hut", 0, false);
    EXPECT_TRUE(Wait(hut));
    EXPECT_EQ(frontend.GetSceneStatus(hut), kSceneFileWaitingToIntegrate);
    EXPECT_ANY_THROW(FindGameObject("hut"));
    // Only asks for the integration, which Update then carries out; a second request meets the
    // state IntegrateNextFrame and is refused.
    frontend.IntegrateSceneAtEndOfFrame(hut, &exception);
    EXPECT_EQ(TakeException(), "");
    frontend.IntegrateSceneAtEndOfFrame(hut, &exception);
    EXPECT_THAT(TakeException(), HasSubstr("Cannot integrate scene {hut} because it is not in the WaitingToIntegrate "
                                           "state. State: IntegrateNextFrame"));
    frontend.Update();
    EXPECT_EQ(frontend.GetSceneStatus(hut), kSceneFileComplete);
    EXPECT_EQ(GetSceneManager().GetActiveScene(), frontend.GetScene(hut));
    EXPECT_EQ(frontend.GetScene(hut)->GetRootCount(), 1u);
    // The last scene can't be unloaded, so hall has to join before the same call succeeds below.
    EXPECT_FALSE(frontend.UnloadSceneAtEndOfFrame(hut));
    EXPECT_THAT(log.TakeText(), HasSubstr("Unloading the last loaded scene hut"));
    core::string reason;
    EXPECT_FALSE(CheckSceneUnloadAllowed(*frontend.GetScene(hut), reason));
    EXPECT_THAT(reason, HasSubstr("Cannot unload scene 'hut' through the SceneManager APIs"));

    const uint64_t hall = load("hall", 1, true);
    EXPECT_TRUE(Wait(hall));
    frontend.Update();
    EXPECT_EQ(frontend.GetSceneStatus(hall), kSceneFileComplete);
    EXPECT_TRUE(frontend.UnloadSceneAtEndOfFrame(hut));
    frontend.Update();
    EXPECT_FALSE(frontend.IsSceneHandleValid(hut));
    EXPECT_ANY_THROW(FindGameObject("hut"));
    EXPECT_TRUE(FindGameObject("hall").IsActive());
    EXPECT_EQ(Object::CountObjectsOfType(MonoBehaviour::GetClassType()), 1u) << "those of the hut are gone";

    // FinishAll integrates the scene though nobody asked for it, and mode 0 takes hall away.
    const uint64_t again = load("hut", 0, false);
    frontend.FinishAll();
    EXPECT_EQ(frontend.GetSceneStatus(again), kSceneFileComplete);
    EXPECT_FALSE(frontend.IsSceneHandleValid(hall)) << "replaced";
    EXPECT_EQ(log.TakeText(), "");

    // A failed scene needs no Update to go: its handle is invalid right after the call, and the
    // one scene left is hut.
    const uint64_t missing = load("missing", 1, true);
    EXPECT_TRUE(Wait(missing));
    EXPECT_EQ(frontend.GetSceneStatus(missing), kSceneFileFailed);
    EXPECT_THAT(log.TakeText(), HasSubstr("Scene load missing failed\n"));
    EXPECT_TRUE(frontend.UnloadSceneAtEndOfFrame(missing));
    EXPECT_FALSE(frontend.IsSceneHandleValid(missing));
    EXPECT_EQ(GetSceneManager().GetSceneCount(), 1u);
}

TEST_F(ContentLoadTest, FilesComeAndGoInAnyOrder)
{
    for (const int count : {0, 1, 40})
    {
        GameData::SerializedFile texts;
        for (int i = 0; i < count; ++i)
            AddText(texts, "text");
        folder.Write("texts" + std::to_string(count), texts.Bytes());
    }
    const char* paths[] = {"texts0", "texts1", "texts40", "missing"};
    const size_t countBefore = Object::CountObjectsOfType(Object::GetClassType());
    // The fixed seed gives the same sequence on each run.
    std::mt19937 random(3);
    std::vector<uint64_t> files;
    for (int i = 0; i < 1000; ++i)
    {
        // With nothing loaded, the null dependency 1 is used. Otherwise the new file depends on
        // one that may still be loading or may have failed.
        const uint64_t file = files.empty() ? 1 : files[random() % files.size()];
        switch (random() % 6)
        {
        case 0:
        case 1:
            files.push_back(Load(paths[random() % 4], {file}));
            break;
        case 2:
        case 3:
            // A refused unload leaves the handle valid, and the file stays in the list for a later
            // try.
            if (frontend.UnloadContentFile(file, &exception); !frontend.IsHandleValid(file))
                std::erase(files, file);
            exception = nullptr; // others depend on it
            break;
        case 4:
            frontend.Update();
            break;
        case 5:
            if (random() % 20 == 0)
                Wait(file);
        }
    }
    // A file depends only on one loaded before it, so there is always one that nobody needs. If B
    // depends on A, the first pass is refused for A and removes B, and the second removes A. The
    // inner loop runs over a copy because it erases from files.
    while (!files.empty())
        for (const uint64_t file : std::vector(files))
        {
            EXPECT_TRUE(frontend.WaitForJobCompletion(frontend.UnloadContentFile(file, &exception), 20000));
            exception = nullptr;
            if (!frontend.IsHandleValid(file))
                std::erase(files, file);
        }
    EXPECT_EQ(Object::CountObjectsOfType(Object::GetClassType()), countBefore);
}

TEST_F(ContentLoadTest, ScriptsLoadFiles)
{
    GameData::SerializedFile lamps;
    GameData::AddGameObject(lamps, "Lamp");
    folder.Write("lamps", lamps.Bytes());
    RunScript("Game.FileCalls", "CheckContentFiles");
    // Completes what the script may have left under way, before Lamp is looked for.
    frontend.FinishAll();
    EXPECT_TRUE(FindGameObject("Lamp").IsActive());
    EXPECT_EQ(log.GetText(), "");
}
