#include "Tests/Support/Physics2DSystem.h"

#include <gtest/gtest.h>

struct Physics2DCallsTest : testing::TestWithParam<const char*>, Physics2DSystem
{
};

TEST_P(Physics2DCallsTest, ScriptsUseThePhysics)
{
    RunScript("Game.Physics2DCalls", GetParam());
}

INSTANTIATE_TEST_SUITE_P(, Physics2DCallsTest,
                         testing::Values("CheckBodies", "CheckCollisions", "CheckForesight", "CheckCoins",
                                         "CheckTrapdoors", "CheckMaterials", "CheckShapes", "CheckQueries",
                                         "CheckAllQueries", "CheckBridge", "CheckJoints", "CheckPlatform", "CheckWater",
                                         "CheckForces", "CheckBelt"),
                         [](const auto& info) { return std::string(info.param); });
