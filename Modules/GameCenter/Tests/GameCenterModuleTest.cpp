#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct GameCenterModuleTest : testing::Test, ScriptingSystem
{
    GameCenterModuleTest() { ModuleCallbacks::Get().initialize.Invoke(); }
    ~GameCenterModuleTest() { ModuleCallbacks::Get().cleanup.Invoke(); }

    /// What scripts have heard so far.
    static core::string GetAnswers()
    {
        return ScriptingStringToCppString(
            reinterpret_cast<ScriptingStringPtr>(RunScript("Game.PlatformCalls", "GetAnswers")));
    }
};

TEST_F(GameCenterModuleTest, ScriptsLearnThatThereIsNone)
{
    const PlayerLoopStep endFrame =
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks)];
    RunScript("Game.PlatformCalls", "AskGameCenter");
    EXPECT_EQ(GetAnswers(), "0 GameCenter is not supported\n");
    endFrame();
    EXPECT_EQ(GetAnswers(), "0 GameCenter is not supported\nfirst called\n");
    endFrame();
    endFrame();
    EXPECT_EQ(GetAnswers(), "0 GameCenter is not supported\nfirst called\nsecond called\n");
}
