#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/BuildSettings.h"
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
    EXPECT_EQ(log.GetText(), "mouse events, 1\n");
    ModuleCallbacks::Get().cleanup.Invoke();
}
