#include "GameData/Managers.h"
#include "GameData/Scene.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

namespace
{
std::string s_Trace;
void (*s_Errand)();

void NoteActive(RuntimeScene*, RuntimeScene* scene)
{
    s_Trace += "active:" + std::string(scene->GetName()) + " ";
}
void NoteUnloaded(int32_t handle)
{
    s_Trace += "unloaded:" + std::string(GetSceneManager().GetSceneByHandle(handle)->GetName()) + " ";
}

void RunErrand()
{
    if (const auto errand = std::exchange(s_Errand, nullptr))
        errand();
}

/// Runs the errand when it is switched off or destroyed.
class Testator : public Component
{
    DECLARE_NATIVE_CLASS(Testator, Component, 5005)

public:
    using Component::Component;
    void Deactivate(DeactivateOperation operation) override
    {
        if (operation == kNormalDeactivate)
            RunErrand();
    }
    void WillDestroyComponent() override { RunErrand(); }
};
REGISTER_NATIVE_CLASS(Testator, "Test")

struct SceneLoadingTest : testing::Test, GameObjectSystem
{
    SceneLoadingTest()
    {
        BuildSettings* settings = MakeObject<BuildSettings>();
        settings->scenes = {"Assets/Menu.quarn", "Assets/Levels/Forest.quarn", "Assets/Levels/Cave.quarn"};
        settings->AwakeFromLoad(kAwakeFromFile);
        SetManagerPtrInContext(kBuildSettings, settings);
        folder.Write("globalgamemanagers.assets", GameData::BytesWithPreloadData({}));
        int index = 0;
        for (const char* name : {"menu", "forest", "cave"})
        {
            GameData::SerializedFile scene;
            GameData::AddGameObject(scene, name);
            folder.Write("level" + std::to_string(index), scene.Bytes());
            folder.Write("sharedassets" + std::to_string(index++) + ".assets", GameData::BytesWithPreloadData({}));
        }
        GetSceneManager().CreateStartupScene();
        GlobalCallbacks::Get().activeSceneChanged.Register(&NoteActive);
        GlobalCallbacks::Get().sceneUnloaded.Register(&NoteUnloaded);
        s_Trace.clear();
    }
    ~SceneLoadingTest()
    {
        GlobalCallbacks::Get().activeSceneChanged.Unregister(&NoteActive);
        GlobalCallbacks::Get().sceneUnloaded.Unregister(&NoteUnloaded);
        DestroyPreloadManager();
    }

    static void Load(const char* name, LoadSceneMode mode)
    {
        LoadSceneOperation* operation = GetSceneManager().LoadSceneAsyncByNameOrIndex(name, -1, {.loadMode = mode});
        ASSERT_TRUE(operation);
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        EXPECT_TRUE(operation->IsDone());
        operation->Release();
    }
    static std::string GetScenes()
    {
        std::string scenes;
        for (uint32_t i = 0; i < GetSceneManager().GetSceneCount(); ++i)
            scenes += std::string(GetSceneManager().GetSceneAt(i)->GetName()) + " ";
        return scenes;
    }
    static std::string TakeTrace() { return std::exchange(s_Trace, ""); }

    CapturedLog log;
};
} // namespace

TEST_F(SceneLoadingTest, ScenesReplaceEachOtherOrJoin)
{
    Load("Menu", kLoadSceneSingle);
    EXPECT_EQ(GetScenes(), "Menu ");
    EXPECT_EQ(TakeTrace(), "unloaded: active:Menu ");
    EXPECT_TRUE(FindGameObject("menu").IsActive());

    Load("Levels/Forest", kLoadSceneAdditive);
    EXPECT_EQ(GetScenes(), "Menu Forest ");
    EXPECT_TRUE(GetSceneManager().DontDestroyOnLoad(FindGameObject("forest")));
    Load("cave", kLoadSceneSingle);
    EXPECT_EQ(GetScenes(), "Cave ");
    EXPECT_EQ(TakeTrace(), "unloaded:Menu unloaded:Forest active:Cave ");
    EXPECT_TRUE(FindGameObject("forest").IsActive());
    EXPECT_ANY_THROW(FindGameObject("menu"));

    Load("Menu", kLoadSceneAdditive);
    EXPECT_TRUE(GetSceneManager().UnloadScene(GetSceneManager().GetActiveScene()));
    EXPECT_EQ(TakeTrace(), "active:Menu unloaded:Cave ");
    EXPECT_ANY_THROW(FindGameObject("cave"));
    EXPECT_FALSE(GetSceneManager().UnloadScene(GetSceneManager().GetActiveScene()));

    EXPECT_FALSE(GetSceneManager().LoadSceneAsyncByNameOrIndex("", 3, {}));
    EXPECT_NE(log.GetText().find("Unloading the last loaded scene Assets/Menu.quarn(build index: 0)"),
              std::string::npos);
    EXPECT_NE(log.GetText().find("Scene with build index: 3 couldn't be loaded"), std::string::npos);
}

TEST_F(SceneLoadingTest, ScriptsDecideWhatSurvivesUntilTheLastMoment)
{
    Load("Menu", kLoadSceneSingle);
    CreateActiveGameObjectWithComponents("keeper", {"Transform"});
    EXPECT_TRUE(GetSceneManager().DontDestroyOnLoad(FindGameObject("keeper")));
    CreateActiveGameObjectWithComponents("testator", {"Transform", "Testator"});
    s_Errand = []
    {
        EXPECT_EQ(FindGameObject("keeper").GetHideFlags(), 0u) << "others find it";
        GameObject& menu = FindGameObject("menu");
        CloneObject(menu);
        EXPECT_TRUE(GetSceneManager().DontDestroyOnLoad(menu));
        GameObject& heir = *CreateActiveGameObjectWithComponents("heir", {"Transform"});
        PlayerSceneManager::MoveRootToScene(*heir.GetTransform(), *GetSceneManager().GetSceneByName("Cave"));
        CloneObject(FindGameObject("testator"));
        s_Errand = [] { CloneObject(FindGameObject("testator(Clone)")); };
    };
    Load("Cave", kLoadSceneSingle);
    for (const char* name : {"keeper", "menu", "heir", "cave"})
        EXPECT_TRUE(FindGameObject(name).IsActive()) << name;
    for (const char* name : {"menu(Clone)", "testator(Clone)", "testator(Clone)(Clone)"})
        EXPECT_ANY_THROW(FindGameObject(name)) << name;
}

TEST_F(SceneLoadingTest, WhoIsBusyWhileItsSceneIsReplacedGoesNextFrame)
{
    Load("Menu", kLoadSceneSingle);
    GameObject& testator = *CreateActiveGameObjectWithComponents("testator", {"Transform", "Testator"});
    testator.GetTransform()->SetParent(FindGameObject("menu").GetTransform());
    s_Errand = [] { Load("Cave", kLoadSceneSingle); };
    testator.SetActive(false);
    EXPECT_LE(std::ranges::count(log.GetText(), '\n'), 3) << "told once, not in each attempt: " << log.GetText();
    EXPECT_EQ(GetScenes(), "Cave ");
    GetDelayedCallManager().Update(kRunDynamicFrameRate);
    EXPECT_ANY_THROW(FindGameObject("testator"));
}

TEST_F(SceneLoadingTest, LoadsMayOverlapAndScenesMerge)
{
    PlayerSceneManager& scenes = GetSceneManager();
    LoadSceneOperation* menu = scenes.LoadSceneAsyncByNameOrIndex("Menu", -1, {});
    LoadSceneOperation* cave = scenes.LoadSceneAsyncByNameOrIndex("", 2, {});
    GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    menu->Release();
    cave->Release();
    EXPECT_EQ(GetScenes(), "Cave ");
    EXPECT_EQ(TakeTrace(), "unloaded: active:Menu unloaded:Menu active:Cave ");

    RuntimeScene* attic = scenes.CreateScene(0);
    attic->SetName("Attic");
    for (const char* name : {"trunk", "lamp"})
        PlayerSceneManager::MoveRootToScene(*CreateActiveGameObjectWithComponents(name, {"Transform"})->GetTransform(),
                                            *attic);
    scenes.MergeScenes(*attic, *scenes.GetActiveScene());
    std::string roots;
    for (const Transform& root : scenes.GetActiveScene()->GetRoots())
        roots += std::string(root.GetGameObject().GetName()) + " ";
    EXPECT_EQ(roots, "cave trunk lamp ");
    EXPECT_EQ(GetScenes(), "Cave ");
    EXPECT_EQ(TakeTrace(), "unloaded:Attic ");
}

TEST_F(SceneLoadingTest, TheGameGoesOnWhileALoadingThreadIsBusyWithTheQueue)
{
    PersistentManager& manager = *GetPersistentManager();
    auto* operation = NewWithLabel<PreloadObjectsOperation>(kMemDefault, kMemDefault);
    operation->GetInstanceIDs().push_back(manager.GetInstanceIDFromPathAndFileID("globalgamemanagers.assets", 1));
    operation->Perform();

    Semaphore isBusy, isTried;
    std::thread loader(
        [&]
        {
            ASSERT_TRUE(manager.TryLockIntegrationMutex());
            isBusy.Signal();
            EXPECT_TRUE(isTried.WaitForSignal(5000));
            manager.LoadFromActivationQueue(0);
        });
    isBusy.WaitForSignal();
    EXPECT_FALSE(operation->IntegrateTimeSliced(10));
    isTried.Signal();
    loader.join();
    EXPECT_TRUE(operation->IntegrateTimeSliced(10'000));
    operation->Release();
}

// What happens when a scene goes also happens when its game objects are destroyed, by scripts of theirs.
TEST_F(SceneLoadingTest, ListenersMayInterfere)
{
    const auto runErrand = [](int32_t) { RunErrand(); };
    GlobalCallbacks::Get().sceneUnloaded.Register(runErrand);

    Load("Menu", kLoadSceneSingle);
    Load("Levels/Forest", kLoadSceneAdditive);
    LoadSceneOperation* cave = GetSceneManager().LoadSceneAsyncByNameOrIndex("Cave", -1, {});
    s_Errand = [] { GetPreloadManager().WaitForAllAsyncOperationsToComplete(); };
    EXPECT_TRUE(GetSceneManager().UnloadScene(GetSceneManager().GetSceneByName("Forest")));
    cave->Release();
    EXPECT_EQ(GetScenes(), "Cave ") << "which has taken the place of the scene that was being unloaded";

    s_Errand = [] { GetSceneManager().CreateScene(0)->SetName("Attic"); };
    Load("Menu", kLoadSceneSingle);
    EXPECT_EQ(GetScenes(), "Menu Attic ");

    GlobalCallbacks::Get().sceneUnloaded.Unregister(runErrand);
}
