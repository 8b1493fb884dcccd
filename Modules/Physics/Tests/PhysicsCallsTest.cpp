#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>

struct PhysicsCallsTest : testing::TestWithParam<std::tuple<const char*, int32_t>>, JobThreads, PhysicsSystem
{
};

TEST_P(PhysicsCallsTest, ScriptsUseThePhysics)
{
    const auto [check, solver] = GetParam();
    SetSolver(solver);
    RunScript("Game.PhysicsCalls", check);
}

INSTANTIATE_TEST_SUITE_P(
    , PhysicsCallsTest,
    testing::Combine(testing::Values("CheckFalling", "CheckCollisions", "CheckTouches", "CheckScenes",
                                     "CheckEndOfScene", "CheckModifiedContacts", "CheckQueries", "CheckBatches",
                                     "CheckCharacters", "CheckMaterials", "CheckJoints", "CheckArticulations",
                                     "CheckWheels"),
                     testing::Values(0, 1)),
    [](const auto& info)
    { return std::string(std::get<0>(info.param)) + (std::get<1>(info.param) ? "WithTheOtherSolver" : ""); });
