#include "Tests/Support/AnimationSystem.h"

#include <gtest/gtest.h>

struct AnimationCallsTest : testing::TestWithParam<const char*>, AnimationSystem
{
};

TEST_P(AnimationCallsTest, ScriptsPlayClips)
{
    RunScript("Game.AnimationCalls", GetParam());
}

INSTANTIATE_TEST_SUITE_P(, AnimationCallsTest, testing::Values("CheckClip", "CheckEvents", "CheckStates"),
                         [](const auto& info) { return std::string(info.param); });
