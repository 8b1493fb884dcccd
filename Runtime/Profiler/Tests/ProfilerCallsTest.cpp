/*
 * Runs two checks that are written in scripts, with the scripting system as fixture base.
 */
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct ProfilerCallsTest : testing::Test, ScriptingSystem
{
};

TEST_F(ProfilerCallsTest, ScriptsMeasureThemselves)
{
    RunScript("Game.ProfilerCalls", "CheckRecorders");
    RunScript("Game.ProfilerCalls", "CheckCounters");
}
