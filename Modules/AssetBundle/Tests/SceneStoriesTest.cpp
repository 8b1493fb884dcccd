#include "GameData/Managers.h"
#include "GameData/Text.h"
#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Modules/AssetBundle/Tests/AssetBundleSystem.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/BehaviourManager.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Mono/Coroutine.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/Loading/LoadSceneOperation.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/Loading/UnloadOperations.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sstream>

// Scenes come and go in any order, one in the place of others or beside them, while their scripts interfere in every
// callback. All objects must live their lives in order, and nothing may be left over.

namespace
{
using Random = std::mt19937;

constexpr const char* kScenes[] = {"Menu", "Forest", "Cave", "Harbour"}; // the last one is in a bundle

struct Life
{
    std::string name;
    bool isEnabled = false;
    bool wasEnabled = false; // whoever is switched off in Awake hears OnDisable alone
    bool hasStarted = false;
};
std::map<int32_t, Life> s_Lives; // of the scripts that are awake, by instance ID
std::string s_Fault;
bool s_HasBundleTakenItsAssets;

// What scripts do is told, too.
ToldStory* s_Story;
Random s_Random;
int s_ActsLeft;
int s_Depth;

void Act();

template <class... Parts>
void Tell(const Parts&... parts)
{
    std::ostringstream text;
    (text << ... << parts);
    s_Story->Tell("%*s%s", s_Depth * 2, "", text.str().c_str());
}

void Check(bool isSo, const std::string& name, const std::string& method, const char* fault)
{
    if (!isSo && s_Fault.empty())
        s_Fault = name + "." + method + ": " + fault;
}

void OnCall(ScriptingObjectPtr receiver, ScriptingStringPtr text)
{
    const std::string method(ScriptingStringToCppString(text));
    const Object* object = GetCachedPtrFromScriptingWrapper(receiver);
    if (!object)
        return Check(false, "a script", method, "its object is gone");
    const int32_t id = object->GetInstanceID();
    if (method == "Awake")
    {
        Check(!s_Lives.contains(id), object->GetName(), method, "is awake already");
        s_Lives[id] = {object->GetName()};
    }
    const auto found = s_Lives.find(id);
    Check(found != s_Lives.end(), object->GetName(), method, "isn't awake");
    if (found == s_Lives.end())
        return;
    Life& life = found->second;
    if (method == "OnEnable")
        Check(!std::exchange(life.isEnabled, life.wasEnabled = true), life.name, method, "is enabled already");
    else if (method == "OnDisable")
        Check(std::exchange(life.isEnabled, false) || !life.wasEnabled, life.name, method, "isn't enabled");
    else if (method == "Start")
        Check(life.isEnabled && !std::exchange(life.hasStarted, true), life.name, method, "isn't its time");
    else if (method == "Update")
        Check(life.isEnabled && life.hasStarted, life.name, method, "isn't its time");
    else if (method == "OnDestroy")
        Check(!life.isEnabled, life.name, method, "is still enabled");
    else if (method == "Arrives" || method == "Returns")
    {
        // Who is switched off in this moment may not know it yet.
        const auto& script = static_cast<const MonoBehaviour&>(*object);
        Check(life.isEnabled || !script.GetEnabled() || script.GetGameObject().IsActive(), life.name, method,
              "is switched off");
    }
    else if (method == "HasNoNote")
        Check((s_HasBundleTakenItsAssets && life.name.starts_with("Harbour")) ||
                  life.name.find("host") != life.name.npos,
              life.name, method, "it should");

    if (s_ActsLeft > 0 && s_Depth < 3 && s_Random() % 5 == 0)
    {
        --s_ActsLeft;
        ++s_Depth;
        Tell("in ", object->GetName(), ".", method);
        Act();
        --s_Depth;
    }
    if (method == "OnDestroy")
        s_Lives.erase(id);
}

// --- What happens ---

template <class T>
T* Pick(const dynamic_array<T*>& from)
{
    return from.empty() ? nullptr : from[s_Random() % from.size()];
}

RuntimeScene* PickScene()
{
    return GetSceneManager().GetSceneAt(s_Random() % GetSceneManager().GetSceneCount());
}
GameObject* PickGameObject()
{
    return Pick(FindAllObjectsInOrder<GameObject>());
}
MonoBehaviour* PickScript()
{
    return Pick(FindAllObjectsInOrder<MonoBehaviour>());
}
AssetBundle* PickBundle()
{
    dynamic_array<AssetBundle*> bundles = GetAssetBundleManager().GetAllLoadedAssetBundles();
    erase_if(bundles, [](const AssetBundle* bundle) { return bundle->IsUnloaded(); });
    return Pick(bundles);
}
void Let(PreloadManagerOperation* operation)
{
    if (operation)
        operation->Release();
}

dynamic_array<LoadSceneOperation*> s_Held; // not allowed to appear yet

void AllowAll()
{
    for (LoadSceneOperation* operation : std::exchange(s_Held, {}))
    {
        operation->SetAllowSceneActivation(true);
        operation->Release();
    }
}

constexpr void (*kDeeds[])() = {
    []
    {
        const char* name = kScenes[s_Random() % std::size(kScenes)];
        const LoadSceneMode mode = s_Random() % 3 ? kLoadSceneAdditive : kLoadSceneSingle;
        const bool mustComplete = s_Random() % 2;
        Tell("load ", name, ", mode ", mode, ", must complete ", mustComplete);
        Let(GetSceneManager().LoadSceneAsyncByNameOrIndex(name, -1, {.loadMode = mode, .mustComplete = mustComplete}));
    },
    []
    {
        const char* name = kScenes[s_Random() % std::size(kScenes)];
        Tell("load ", name, ", and hold it");
        if (LoadSceneOperation* operation =
                GetSceneManager().LoadSceneAsyncByNameOrIndex(name, -1, {.loadMode = kLoadSceneAdditive}))
        {
            operation->SetAllowSceneActivation(false);
            s_Held.push_back(operation);
        }
    },
    []
    {
        Tell("let all appear");
        AllowAll();
    },
    []
    {
        RuntimeScene* scene = PickScene();
        const bool now = s_Random() % 2, alsoAssets = s_Random() % 2;
        Tell("unload ", scene->GetName().c_str(), " (", scene->GetLoadingState(), "), now ", now, ", with assets ",
             alsoAssets);
        if (now)
            GetSceneManager().UnloadScene(scene, alsoAssets);
        else
            Let(GetSceneManager().UnloadSceneAsync(scene, alsoAssets));
    },
    []
    {
        RuntimeScene* scene = PickScene();
        Tell("activate ", scene->GetName().c_str());
        GetSceneManager().SetActiveScene(scene);
    },
    []
    {
        Tell("create a scene");
        GetSceneManager().CreateScene(0)->SetName("Attic");
    },
    []
    {
        RuntimeScene *source = PickScene(), *destination = PickScene();
        if (!source->IsLoaded() || !destination->IsLoaded())
            return;
        Tell("merge ", source->GetName().c_str(), " into ", destination->GetName().c_str());
        GetSceneManager().MergeScenes(*source, *destination);
    },
    []
    {
        if (GameObject* object = PickGameObject())
        {
            Tell("keep ", object->GetName());
            GetSceneManager().DontDestroyOnLoad(*object);
        }
    },
    []
    {
        GameObject* object = PickGameObject();
        if (!object || Object::CountObjectsOfType(GameObject::GetClassType()) > 60)
            return;
        Tell("clone ", object->GetName());
        CloneObject(*object);
    },
    []
    {
        GameObject* object = PickGameObject();
        if (!object)
            return;
        const bool now = s_Random() % 2;
        Tell("destroy ", object->GetName(), ", now ", now);
        if (now)
            DestroyObjectImmediate(object);
        else
            DestroyObjectDelayed(object, 0);
    },
    []
    {
        if (GameObject* object = PickGameObject())
        {
            Tell("switch ", object->GetName());
            object->SetActive(!object->IsSelfActive());
        }
    },
    []
    {
        GameObject *child = PickGameObject(), *parent = PickGameObject();
        if (!child || !child->GetTransform() || !parent->GetTransform())
            return;
        Tell("put ", child->GetName(), " into ", parent->GetName());
        child->GetTransform()->SetParent(s_Random() % 3 ? parent->GetTransform() : nullptr);
    },
    []
    {
        MonoBehaviour* script = PickScript();
        if (!script)
            return;
        Tell("enable or disable ", script->GetName());
        script->SetEnabled(!script->GetEnabled());
    },
    []
    {
        MonoBehaviour* script = PickScript();
        if (!script)
            return;
        const bool now = s_Random() % 2;
        Tell("destroy the script of ", script->GetName(), ", now ", now);
        now ? DestroyObjectImmediate(script) : DestroyObjectDelayed(script, 0);
    },
    []
    {
        GameObject* object = PickGameObject();
        if (!object || object->GetComponentCount() > 5)
            return;
        Tell("add a script to ", object->GetName());
        object->SetName((std::string(object->GetName()) + ", a host").c_str()); // scripts of such have no note
        object->AddComponentInternal(&MonoBehaviour::GetClassType(), ScriptingSystem::FindGameClass("Game.Keeper"));
    },
    []
    {
        GameObject* object = PickGameObject();
        RuntimeScene* scene = PickScene();
        if (!object || !object->GetTransform() || object->GetTransform()->GetParent() || !scene->IsLoaded())
            return;
        Tell("move ", object->GetName(), " to ", scene->GetName().c_str());
        PlayerSceneManager::MoveRootToScene(*object->GetTransform(), *scene);
    },
    []
    {
        GameObject* object = PickGameObject();
        MonoBehaviour* script = object ? object->GetComponent<MonoBehaviour>() : nullptr;
        if (!script || !object->IsActive() || !s_Lives.contains(script->GetInstanceID()))
            return;
        Tell("visit the forest from ", object->GetName());
        StartCoroutineManaged(*script, "Visit", nullptr);
    },
    []
    {
        Tell("open the bundle");
        auto* operation =
            NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, "harbour", uint64_t(0), 0u);
        operation->LoadNow();
        operation->Release();
    },
    []
    {
        AssetBundle* bundle = PickBundle();
        if (!bundle)
            return;
        const bool now = s_Random() % 2, withAssets = s_Random() % 2;
        Tell("close the bundle, now ", now, ", with assets ", withAssets);
        s_HasBundleTakenItsAssets |= withAssets;
        bundle->SetUnloaded();
        if (now)
        {
            UnloadAssetBundle(*bundle, withAssets);
            return;
        }
        auto* operation = NewWithLabel<AssetBundleUnloadOperation>(kMemFile, kMemFile, *bundle, withAssets);
        GetPreloadManager().AddToQueue(*operation);
        operation->Release();
    },
    []
    {
        Tell("unload what is unused");
        QueueUnloadUnusedAssetsOperation()->Release();
    },
    []
    {
        Tell("wait for all");
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    },
};

void Act()
{
    kDeeds[s_Random() % std::size(kDeeds)]();
}

void PlayFrame()
{
    GetPreloadManager().UpdatePreloading();
    GetTimeManager().Update(0);
    GetDelayedCallManager().Update(kRunStartupFrame);
    GetBehaviourManager().Update();
    GetDelayedCallManager().Update(kRunDynamicFrameRate);
    GetLateBehaviourManager().Update();
}

std::map<std::string, int> CountObjects()
{
    std::map<std::string, int> counts;
    for (const Object* object : FindAllObjects<Object>())
        ++counts[object->GetType().className];
    return counts;
}

struct SceneStoriesTest : testing::Test, AssetBundleSystem
{
    SceneStoriesTest()
    {
        scripting_add_internal_call("Game.Tracer::Call", &OnCall);
        GetTimeManager().SetCaptureDeltaTime(0.02F);
        GameData::SerializedFile assets;
        const GameData::ObjectRef script = {1, assets.Add(GameData::MonoScript("Keeper", "Game")).pathID};
        folder.Write("globalgamemanagers.assets", GameData::BytesWithPreloadData(assets));
        BuildSettings& settings = GetBuildSettings();
        for (int i = 0; i < 3; ++i)
        {
            const std::string path = std::string("Assets/") + kScenes[i] + ".quarn";
            settings.scenes.push_back(path.c_str());
            GameData::Scene scene(path, "sharedassets" + std::to_string(i) + ".assets");
            Furnish(scene, kScenes[i], script);
            folder.Write("level" + std::to_string(i), scene.objects.Bytes());
            folder.Write("sharedassets" + std::to_string(i) + ".assets",
                         GameData::BytesWithPreloadData(scene.sharedAssets));
        }
        settings.AwakeFromLoad(kAwakeFromFile);

        GameData::SceneBundle harbour("harbour");
        GameData::Scene& scene = harbour.AddScene("Assets/Sea/Harbour.quarn");
        Furnish(scene, "Harbour", scene.AddAsset(GameData::MonoScript("Keeper", "Game")));
        folder.Write("harbour", harbour.ToArchive().Bytes());
    }

    /// A house with a room, and a cellar that sleeps. Their scripts hold on to a note, which is an asset, and the
    /// house.
    static void Furnish(GameData::Scene& scene, const std::string& name, GameData::ObjectRef script)
    {
        const GameData::ObjectRef note = scene.sharedAssets.Add(GameData::TextAsset(name + " note", "A note."));
        const GameData::GameObjectRef house = AddGameObject(scene.objects, name + " house");
        for (const GameData::GameObjectRef& owner :
             {house, AddGameObject(scene.objects, name + " room", {.parent = house}),
              AddGameObject(scene.objects, name + " cellar", {.isActive = false})})
            AddScriptComponent(scene.objects, owner, script,
                               {GameData::Int("number", 0), GameData::Reference("note", "TextAsset", FromScene(note)),
                                GameData::Reference("house", "GameObject", house)});
    }

    /// The menu alone is there.
    void GoHome()
    {
        AllowAll();
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        s_ActsLeft = 0;
        Let(GetSceneManager().LoadSceneAsyncByNameOrIndex("Menu", -1, {}));
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        GetSceneManager().CreateScene(0);
        while (Transform* root = GetSceneManager().GetDontDestroyOnLoadScene().GetRoots().GetFirst())
            DestroyObjectImmediate(root->GetGameObjectPtr());
        Let(GetSceneManager().LoadSceneAsyncByNameOrIndex("Menu", -1, {}));
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
        PlayFrame();
        UnloadAllAssetBundles(true);
        scripting_gc_collect(0);
        QueueUnloadUnusedAssetsOperation()->Release();
        GetPreloadManager().WaitForAllAsyncOperationsToComplete();
    }

    std::string CheckScenes()
    {
        PlayerSceneManager& manager = GetSceneManager();
        const RuntimeScene* active = manager.GetActiveScene();
        if (!active || !manager.GetSceneByHandle(active->GetHandle()))
            return "there is no active scene";
        for (GameObject* object : FindAllObjectsInOrder<GameObject>())
        {
            RuntimeScene* scene = object->GetTransform()->GetRoot().GetScene();
            if (!scene || manager.GetSceneByHandle(scene->GetHandle()) != scene)
                return std::string(object->GetName()) + " is in no scene";
        }
        for (const auto& [id, life] : s_Lives)
        {
            const MonoBehaviour* script = dynamic_object_cast<MonoBehaviour>(Object::FindLoaded(id));
            if (!script)
                return life.name + " has gone without OnDestroy";
            if (life.isEnabled != (script->GetEnabled() && script->GetGameObject().IsActive()))
                return life.name + " doesn't know whether it is enabled";
        }
        return "";
    }
};
} // namespace

TEST_F(SceneStoriesTest, ScenesComeAndGoInAnyOrder)
{
    s_Lives.clear();
    const Story none;
    ToldStory nothing(none);
    s_Story = &nothing;
    GoHome();
    GoHome();
    const std::map<std::string, int> atHome = CountObjects();
    log.TakeText();

    TellStories({.count = 30, .length = 30},
                [&](const Story& steps) -> std::string
                {
                    ToldStory story(steps);
                    s_Story = &story;
                    s_Fault.clear();
                    s_HasBundleTakenItsAssets = false;
                    for (const uint32_t step : steps)
                    {
                        s_Random.seed(step);
                        s_ActsLeft = 3;
                        Act();
                        for (uint32_t frames = 1 + s_Random() % 3; frames > 0; --frames)
                            PlayFrame();
                        s_ActsLeft = 0;
                        PlayFrame(); // who was busy when his scene went is gone now
                        if (s_Fault.empty())
                            s_Fault = CheckScenes();
                        if (!s_Fault.empty())
                            break;
                    }
                    GoHome();
                    if (s_Fault.empty())
                        s_Fault = CheckScenes();
                    const std::map<std::string, int> left = CountObjects();
                    if (s_Fault.empty() && left != atHome)
                    {
                        s_Fault = "left over:";
                        for (const auto& [name, count] : left)
                            if (const auto found = atHome.find(name); found == atHome.end() || found->second != count)
                                s_Fault += " " + name + " " + std::to_string(count);
                    }
                    const std::string text = log.TakeText();
                    return s_Fault.empty() ? "" : story.GetText() + s_Fault + "\n" + text;
                });
}
