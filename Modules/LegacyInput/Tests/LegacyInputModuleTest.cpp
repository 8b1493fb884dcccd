/*
 * Checks how the older input code reaches scripts: the player-loop step that sends mouse events,
 * and the keys, mouse and virtual joysticks that a script can read. Both tests first install
 * managers of their own, then drive the engine and look at the log or let a script class do the
 * checking.
 */
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/KeyCodes.h"
#include "Runtime/Input/VirtualJoysticks.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct LegacyInputModuleTest : testing::Test, ScriptingSystem
{
};

TEST_F(LegacyInputModuleTest, GamesThatWantMouseEventsGetThemEveryFrame)
{
    BuildSettings& settings = *MakeObject<BuildSettings>();
    SetManagerPtrInContext(kBuildSettings, &settings);
    ModuleCallbacks::Get().initialize.Invoke();
    const PlayerLoopStep step = g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PreUpdate_SendMouseEvents)];

    CapturedLog log;
    step();
    settings.usesOnMouseEvents = false;
    step();
    // The step ran twice, but its text is there once: the second call came after usesOnMouseEvents
    // was cleared and logged nothing.
    EXPECT_EQ(log.GetText(), "mouse events, 1\n");
    ModuleCallbacks::Get().cleanup.Invoke();
}

TEST_F(LegacyInputModuleTest, ScriptsReadKeysAxesAndMouse)
{
    PlayerSettings& settings = *MakeObject<PlayerSettings>();
    SetManagerPtrInContext(kPlayerSettings, &settings);
    InputManager& input = *MakeObject<InputManager>();
    input.Reset();
    SetManagerPtrInContext(kInputManager, &input);

    input.SetKeyState(kKeySpace, true);
    input.SetKeyState(kKeyMouse0 + 1, true);
    input.SetMousePosition({30, 40});
    input.AppendInputString("ö");
    input.ProcessInput(0.02F);
    // With false the search only looks, so an unknown name gives -1. GetVirtualJoystickIndex gives
    // a new name the next index and a known one its old index: 0, 1, then 0 again.
    EXPECT_EQ(FindVirtualJoystick("left hand", false), -1);
    EXPECT_EQ(GetVirtualJoystickIndex("left hand"), 0);
    EXPECT_EQ(GetVirtualJoystickIndex("right hand"), 1);
    EXPECT_EQ(GetVirtualJoystickIndex("left hand"), 0);
    SetVirtualJoystickConnected("left hand", false);
    RunScript("Game.InputCalls", "ReadsInput");

    settings.activeInputHandler = 1;
    RunScript("Game.InputCalls", "RefusesInput");
}
