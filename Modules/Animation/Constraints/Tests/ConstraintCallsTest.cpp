#include "Tests/Support/AnimationSystem.h"

#include <gtest/gtest.h>

struct ConstraintCallsTest : testing::Test, AnimationSystem
{
};

TEST_F(ConstraintCallsTest, ScriptsSetUpConstraints)
{
    RunScript("Game.ConstraintCalls", "CheckSources");
    RunScript("Game.ConstraintCalls", "CheckValues");
}
