#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <thread>

struct LogListenerTest : testing::Test, ScriptingSystem
{
};

/// They use the engine, which most threads may not: a film that can't be opened, for instance, is logged by a job.
TEST_F(LogListenerTest, ScriptsHearOfOtherThreadsOnTheirOwn)
{
    CapturedLog log;
    MakeGameObject("home", Vector3f::kZero);
    RunScript("Game.LogChecks", "Listen");
    std::thread(
        []
        {
            LogWarning("there:");
            LogWarning("far:");
        })
        .join();
    LogWarning("here:");
    RunScript("Game.LogChecks", "HearTheirOwnThread");
    ScriptingInvocation(GetCoreScriptingClasses().QuarnSynchronizationContext_ExecuteTasks).Invoke(); // the next frame
    RunScript("Game.LogChecks", "HearAll");
}
