/*
 * Starts and stops the engine services that asset bundle tests run on, and builds the small
 * bundles they load. Construction brings up jobs and uploads, then settings and a scene, and
 * initializes the modules last; destruction ends loading and objects before the services beneath
 * them. Lamps and street are tied together by file path, object ID and bundle name, so a change to
 * one has to be matched in the other.
 */
#include "Modules/AssetBundle/Tests/AssetBundleSystem.h"

#include "GameData/Text.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

AssetBundleSystem::AssetBundleSystem()
{
    // Comes first, so that whatever derives a path from HOME during startup finds the test's
    // folder.
    setenv("HOME", folder.GetPath().c_str(), 1);
    InitializeJobSystem();
    InitializeAsyncUploadManager();
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    GetSceneManager().SetActiveScene(GetSceneManager().CreateScene(0));
    ModuleCallbacks::Get().RegisterAllModulesOnce();
    ModuleCallbacks::Get().initialize.Invoke();
}

AssetBundleSystem::~AssetBundleSystem()
{
    scripting_gc_collect(0); // operations go with their script objects
    DestroyPreloadManager();
    DestroyAllObjects();
    ModuleCallbacks::Get().cleanup.Invoke();
    DestroyCachingManager();
    CleanupAsyncUploadManager();
    ShutdownJobSystem();
    DestroyJobSystem();
}

using namespace GameData;

// Must equal the ID that Add gives the rules text in MakeStreet, because lamps store it as a bare
// number.
static constexpr int64_t kRulesID = 2;

Archive AssetBundleSystem::MakeStreet()
{
    GameData::AssetBundle street("street");
    street.AddAsset("assets/rules.txt", street.assets.Add(TextAsset("Rules", "No running.")));
    return street.ToArchive();
}

Archive AssetBundleSystem::MakeLamps(int brightness)
{
    GameData::AssetBundle lamps("lamps");
    const ObjectRef script = lamps.assets.Add(MonoScript("Lamp", "Game"));
    // The reference pairs a file index with an object ID. A street bundle made from its name alone
    // is enough to supply the path.
    const ObjectRef rules = {lamps.assets.AddExternal(GameData::AssetBundle("street").SerializedPath()), kRulesID};
    const ObjectRef lamp = AddScriptAsset(lamps.assets, "Red Lamp", script,
                                          {Int("brightness", brightness), Reference("rules", "TextAsset", rules)});
    lamps.AddAsset("assets/red lamp.asset", lamp, {script, rules});
    lamps.Contents()["m_Dependencies"] = std::vector<std::string>{"street"};
    return lamps.ToArchive();
}

Archive AssetBundleSystem::MakeHarbour()
{
    SceneBundle harbour("harbour");
    AddGameObject(harbour.AddScene("Assets/Sea/Harbour.quarn").objects, "Pier");
    return harbour.ToArchive();
}
