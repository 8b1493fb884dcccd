#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct InternalCallsTest : testing::Test, ScriptingSystem
{
    void Check(const char* method) { RunScript("Game.EngineCalls", method); }
};

TEST_F(InternalCallsTest, TimeAnswersAndRefusesWhatIsOutOfRange)
{
    CapturedLog log;
    Check("CheckTime");
    EXPECT_EQ(log.GetText(), "Time.timeScale is out of range. The value cannot be less than 0.0\n");
    EXPECT_EQ(GetTimeManager().GetMaximumDeltaTime(), 0.5F);
}

TEST_F(InternalCallsTest, ApplicationKnowsTheGame)
{
    SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    GetPlayerSettings().productName = "Hügelland";
    Check("CheckApplication");
}

TEST_F(InternalCallsTest, ScriptsWriteToTheLog)
{
    CapturedLog log;
    Check("CheckLog");
    EXPECT_EQ(log.GetText(), "plain\na warning\nInvalidOperationException: thrown\n");
}

TEST_F(InternalCallsTest, ScriptsEndThePlayer)
{
    SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
    Check("Quit");
    EXPECT_TRUE(GetInputManager().ShouldQuit());
    EXPECT_EQ(GetInputManager().GetExitCode(), 3);
}
