/*
 * Checks how the engine's own resources are found by class and name. A small file with a single
 * script takes the place of the engine's resource file, and the manager is asked before its
 * resources are registered, afterwards, and once they have been destroyed.
 */
#include "Runtime/Player/BuiltinResourceManager.h"
#include "GameData/Scene.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"

#include <gtest/gtest.h>

struct BuiltinResourceManagerTest : testing::Test, LoadingSystem
{
};

TEST_F(BuiltinResourceManagerTest, LoadsWhatIsAskedFor)
{
    GameData::SerializedFile file;
    GameData::StoredObject skin = GameData::MonoScript("GUISkin", "QuarnEngine", "QuarnEngine.dll");
    skin.pathID = 12001;
    file.Add(skin);
    folder.Write("builtin", file.Bytes());
    // Leads the engine's fixed path to the file just written. It must be in place before the first
    // resource is loaded.
    GetPersistentManager()->SetPathRemap("library/quarn default resources", "builtin");

    CapturedLog log;
    BuiltinResourceManager& resources = GetBuiltinResourceManager();
    EXPECT_FALSE(resources.GetResource<MonoScript>("GUISkin"));
    EXPECT_EQ(log.GetText(), "") << "too early, but no fault";

    resources.RegisterResources();
    MonoScript* script = resources.GetResource<MonoScript>("GUISkin");
    ASSERT_TRUE(script);
    EXPECT_EQ(script->GetInstanceID(), resources.FindInstanceID(MonoScript::GetClassType(), "GUISkin"));
    // The name alone is not enough: the same name with another class gives 0.
    EXPECT_EQ(resources.FindInstanceID(TextAsset::GetClassType(), "GUISkin"), 0) << "of this very class";

    // A registered name without an object in the file gives null too, but unlike the early request
    // it is logged.
    EXPECT_FALSE(resources.GetResource<MonoScript>("Tile")) << "the file lacks it";
    EXPECT_NE(log.GetText().find("The resource Tile could not be loaded from the resource file!"), std::string::npos);

    resources.DestroyLoadedResources();
    EXPECT_FALSE(resources.GetResource<MonoScript>("GUISkin"));
}
