#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/AssetBundle.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

using GameData::BlockKind;

namespace
{
struct AssetBundleCallsTest : testing::Test, ScriptingSystem
{
    AssetBundleCallsTest()
    {
        InitializeJobSystem();
        InitializeAsyncUploadManager();
        SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
        GetSceneManager().SetActiveScene(GetSceneManager().CreateScene(0));
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
    }
    ~AssetBundleCallsTest()
    {
        scripting_gc_collect(0); // operations go with their script objects
        DestroyPreloadManager();
        DestroyAllObjects();
        ModuleCallbacks::Get().cleanup.Invoke();
        CleanupAsyncUploadManager();
        ShutdownJobSystem();
        DestroyJobSystem();
    }

    void WriteBundles(BlockKind kind)
    {
        using namespace GameData;
        AssetBundle street("street");
        const ObjectRef rules =
            street.assets.Add({.classID = 49,
                               .className = "TextAsset",
                               .fields = {String("m_Name", "Rules", 0x80001), String("m_Script", "No running.")}});
        street.AddAsset("assets/rules.txt", rules);

        AssetBundle lamps("lamps");
        const ObjectRef script = lamps.assets.Add(MonoScript("Lamp", "Game"));
        const int32_t streetFile = lamps.assets.AddExternal(street.SerializedPath());
        const ObjectRef foreignRules = {streetFile, rules.pathID};
        const ObjectRef lamp = AddScriptAsset(lamps.assets, "Red Lamp", script,
                                              {Int("brightness", 7), Reference("rules", "$TextAsset", foreignRules)});
        lamps.AddAsset("assets/red lamp.asset", lamp, {script, foreignRules});
        lamps.Contents()["m_Dependencies"] = std::vector<std::string>{"street"};

        SceneBundle harbour("harbour");
        AddGameObject(harbour.AddScene("Assets/Sea/Harbour.quarn").objects, "Pier");

        for (auto [name, archive] : {std::pair("street", street.ToArchive()), std::pair("lamps", lamps.ToArchive()),
                                     std::pair("harbour", harbour.ToArchive())})
        {
            archive.blockKinds = {kind};
            folder.Write(name, archive.Bytes());
        }
    }

    /// A script that goes on frame by frame.
    void RunStory(const char* name)
    {
        RunScript("Game.AssetBundles", name);
        for (ScriptingObjectPtr goesOn; !HasFailure();)
        {
            GetPreloadManager().UpdatePreloading();
            goesOn = RunScript("Game.AssetBundles", "GoOn");
            if (!goesOn || !GetScriptingObjectData<bool>(goesOn))
                break;
        }
    }

    CapturedLog log;
};
} // namespace

TEST_F(AssetBundleCallsTest, ScriptsLoadAssets)
{
    for (const BlockKind kind : {BlockKind::LZ4, BlockKind::StreamedLZMA})
    {
        WriteBundles(kind);
        RunScript("Game.AssetBundles", "LoadAndUnload");
        EXPECT_EQ(log.TakeText(), "The AssetBundle 'lamps' can't be loaded because another AssetBundle with the same "
                                  "files is already loaded.\n");
    }
}

TEST_F(AssetBundleCallsTest, ScriptsLoadAssetsInBackground)
{
    for (const BlockKind kind : {BlockKind::LZ4, BlockKind::StreamedLZMA})
    {
        WriteBundles(kind);
        RunStory("LoadAndUnloadInBackground");
        EXPECT_EQ(log.TakeText(), "AssetBundle.Unload was called while the asset bundle had an async load operation in "
                                  "progress. The main thread will wait for the async load operation to complete.\n");
    }
}

TEST_F(AssetBundleCallsTest, ScriptsLoadScenes)
{
    for (const BlockKind kind : {BlockKind::LZ4, BlockKind::StreamedLZMA})
    {
        WriteBundles(kind);
        RunStory("VisitHarbour");
        EXPECT_EQ(log.TakeText(), "");
    }
}
