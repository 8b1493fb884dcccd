/*
 * Checks what a refusal by scripts, a forced quit and a failing script mean for quitting. The
 * script method that ran last decides how ConfirmPlayerQuit and PlayerCleanup answer, so the order
 * of the steps matters.
 */
#include "Runtime/Player/PlayerQuit.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct PlayerQuitTest : testing::Test, ScriptingSystem
{
};

TEST_F(PlayerQuitTest, ScriptsMayRefuse)
{
    InputManager& input = *MakeObject<InputManager>();
    SetManagerPtrInContext(kInputManager, &input);
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    ScreenManager screen;
    SetScreenManager(&screen);

    RunScript("Game.QuitChecks", "Refuse");
    EXPECT_FALSE(ConfirmPlayerQuit(false));
    EXPECT_FALSE(input.IsQuitRequested());
    for (const PlayerPauseState state : {kPlayerPaused, kPlayerRunning}) // a paused game stays so
    {
        SCOPED_TRACE(state);
        SetPlayerPause(state, true);
        EXPECT_FALSE(PlayerCleanup(false));
        EXPECT_EQ(GetPlayerPauseState(), state);
    }
    // Passing true overrides the refusal, which is still in force from the Refuse call above.
    EXPECT_TRUE(ConfirmPlayerQuit(true));

    CapturedLog log;
    RunScript("Game.QuitChecks", "Fail");
    // The error reaches the log, but a script that fails doesn't keep the player open.
    EXPECT_TRUE(ConfirmPlayerQuit(false)) << "that is no refusal";
    EXPECT_NE(log.GetText().find("Oops"), std::string::npos);
    // screen is a local, so the global pointer must be cleared before it goes.
    SetScreenManager(nullptr);
}
