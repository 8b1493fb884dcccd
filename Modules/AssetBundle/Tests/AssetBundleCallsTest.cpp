#include "Modules/AssetBundle/Tests/AssetBundleSystem.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/Loading/PreloadManager.h"

#include <gtest/gtest.h>

namespace
{
struct AssetBundleCallsTest : testing::TestWithParam<GameData::BlockKind>, AssetBundleSystem
{
    AssetBundleCallsTest()
    {
        for (auto [name, archive] :
             {std::pair("street", MakeStreet()), std::pair("lamps", MakeLamps()), std::pair("harbour", MakeHarbour())})
        {
            archive.blockKinds = {GetParam()};
            folder.Write(name, archive.Bytes());
        }
    }

    /// A script that goes on frame by frame.
    void RunStory(const char* name)
    {
        RunScript("Game.AssetBundles", name);
        for (bool goesOn = true; goesOn && !HasFailure();)
        {
            GetPreloadManager().UpdatePreloading();
            const ScriptingObjectPtr answer = RunScript("Game.AssetBundles", "GoOn");
            goesOn = answer && GetScriptingObjectData<bool>(answer);
        }
    }
};
} // namespace

TEST_P(AssetBundleCallsTest, ScriptsLoadAssets)
{
    RunScript("Game.AssetBundles", "LoadAndUnload");
    EXPECT_EQ(log.GetText(),
              "The AssetBundle 'lamps' can't be loaded because another AssetBundle with the same files "
              "is already loaded.\n"
              "'rules' in the AssetBundle 'street' is a TextAsset, and was asked for as a GameObject.\n");
}

TEST_P(AssetBundleCallsTest, ScriptsLoadAssetsInBackground)
{
    RunStory("LoadAndUnloadInBackground");
    EXPECT_EQ(log.GetText(), "AssetBundle.Unload was called while the asset bundle had an async load operation in "
                             "progress. The main thread will wait for the async load operation to complete.\n");
}

TEST_P(AssetBundleCallsTest, ScriptsLoadFromTheirStreams)
{
    RunScript("Game.AssetBundles", "ReadStreams");
    EXPECT_NE(log.GetText().find("InvalidOperationException: broken\n"), std::string::npos);
    EXPECT_NE(log.GetText().find("Failed to read data for the AssetBundle 'IO.Stream'.\n"), std::string::npos);
}

TEST_P(AssetBundleCallsTest, LoadedBundlesArePatched)
{
    folder.Write("new lamps", MakeLamps(9).Bytes());
    RunScript("Game.AssetBundles", "Patch");
    EXPECT_EQ(log.GetText(), "The AssetBundle 'lamps' can't be loaded because another AssetBundle with the same files "
                             "is already loaded.\n"
                             "Incorrect number of patch bundles. 1 asset bundles were provided, but 0 patch bundles "
                             "were\n");
    RunScript("Game.AssetBundles", "RefusesToRecompress");
}

TEST_P(AssetBundleCallsTest, ScriptsLoadScenes)
{
    RunStory("VisitHarbour");
    EXPECT_EQ(log.GetText(), "");
}

INSTANTIATE_TEST_SUITE_P(, AssetBundleCallsTest,
                         testing::Values(GameData::BlockKind::LZ4, GameData::BlockKind::StreamedLZMA));
