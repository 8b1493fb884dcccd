#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

struct PhysicsCallsTest : testing::TestWithParam<const char*>, JobThreads, PhysicsSystem
{
};

TEST_P(PhysicsCallsTest, ScriptsUseThePhysics)
{
    RunScript("Game.PhysicsCalls", GetParam());
}

INSTANTIATE_TEST_SUITE_P(, PhysicsCallsTest,
                         testing::Values("CheckFalling", "CheckCollisions", "CheckTouches", "CheckScenes",
                                         "CheckEndOfScene", "CheckModifiedContacts", "CheckQueries", "CheckBatches",
                                         "CheckCharacters", "CheckMaterials", "CheckJoints", "CheckArticulations",
                                         "CheckWheels"),
                         [](const auto& info) { return std::string(info.param); });
