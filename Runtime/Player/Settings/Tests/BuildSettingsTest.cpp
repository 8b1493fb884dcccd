/*
 * Checks how build settings find scenes by name or index, complete scene names, register for a
 * callback and refuse old data. Each test gets a fresh object from the fixture. Scene lists are
 * written straight into it, followed by AwakeFromLoad.
 */
#include "Runtime/Player/Settings/BuildSettings.h"

#include "GameData/Managers.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
// ObjectSystem is a base, so it is constructed before the member that makes an object.
struct BuildSettingsTest : testing::Test, ObjectSystem
{
    BuildSettings& build = *MakeObject<BuildSettings>();
};
} // namespace

TEST_F(BuildSettingsTest, FindsScenes)
{
    core::string first;
    EXPECT_FALSE(build.GetFirstScenePath(first));
    EXPECT_EQ(build.GetSceneBuildIndex("Levels/Forest"), -1);
    build.AwakeFromLoad(kAwakeFromFile);
    EXPECT_TRUE(build.m_LevelNames.empty());

    build.scenes = {"Assets/Start.quarn", "Assets/Levels/Forest.quarn", "Packages/Demo/Intro.quarn",
                    "Assets/Other/forest.quarn"};
    // Waking again is needed after the list changes: the level names checked next come from it.
    build.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(build.m_LevelNames[3], "level3");
    EXPECT_TRUE(build.GetFirstScenePath(first));
    EXPECT_EQ(first, "Assets/Start.quarn");
    EXPECT_EQ(build.GetScenePathName(2), "Packages/Demo/Intro.quarn");
    EXPECT_EQ(build.GetScenePathName(-1), "");
    EXPECT_EQ(build.GetScenePathName(4), "");

    // Case is ignored, and the first match wins: "forest" fits scenes 1 and 3 and gives 1. With
    // "Assets/" in front, the extension is needed as well.
    const struct
    {
        const char* name;
        int32_t buildIndex;
    } cases[] = {
        {"forest", 1},
        {"levels/forest", 1},
        {"Assets/Levels/Forest.quarn", 1},
        {"other/Forest", 3},
        {"Packages/Demo/Intro", 2},
        {"Demo/Intro", -1},
        {"Assets/Levels/Forest", -1},
        {"Forest.quarn", -1},
        {"", -1},
    };
    for (const auto& test : cases)
        EXPECT_EQ(build.GetSceneBuildIndex(test.name), test.buildIndex) << test.name;
}

TEST_F(BuildSettingsTest, CompletesSceneNames)
{
    EXPECT_EQ(BuildSettings::ToSceneAssetPath("Forest"), "Assets/Forest.quarn");
    EXPECT_EQ(BuildSettings::ToSceneAssetPath("assets/x.QUARN"), "assets/x.QUARN");
    // "Assets" counts as the folder only when a slash follows.
    EXPECT_EQ(BuildSettings::ToSceneAssetPath("AssetsOld/x"), "Assets/AssetsOld/x.quarn");
}

TEST_F(BuildSettingsTest, AsksForPluginsOnce)
{
    // Counted after the fixture has made its own object, so a second one must add nothing.
    const uint32_t count = GlobalCallbacks::Get().globalManagersLoaded.GetCount();
    MakeObject<BuildSettings>();
    EXPECT_EQ(GlobalCallbacks::Get().globalManagersLoaded.GetCount(), count);
}

TEST_F(BuildSettingsTest, EndsThePlayerWhenTheDataIsTooOld)
{
    GameData::StoredObject stored = GameData::DefaultBuildSettings();
    stored["m_Version"] = "4.7.2f1";
    // The exit happens in a child process, so the test run survives it. Both ways of reading must
    // end the player.
    EXPECT_EXIT(ReadStored(build, stored), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(ReadStoredWithTypeTree(build, stored), testing::ExitedWithCode(1), "");
}
