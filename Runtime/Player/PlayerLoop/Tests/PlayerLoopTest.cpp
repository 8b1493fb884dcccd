#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace
{
std::vector<size_t> s_Trace;

template <size_t... systems>
void TraceAllSteps(std::index_sequence<systems...>)
{
    (SetPlayerLoopStep(PlayerLoopSystem(systems), [] { s_Trace.push_back(systems); }), ...);
}

struct PlayerLoopTest : testing::Test, GameObjectSystem
{
    ~PlayerLoopTest()
    {
        ShutdownPlayerLoop();
        std::fill(std::begin(g_PlayerLoopStepTable), std::end(g_PlayerLoopStepTable), nullptr);
        s_Trace.clear();
    }
};
} // namespace

TEST_F(PlayerLoopTest, RunsAllSystemsInOrder)
{
    TraceAllSteps(std::make_index_sequence<kPlayerLoopSystemCount>());
    BeginPlayerLoopFrame();
    EXPECT_EQ(s_Trace, std::vector<size_t>{0});
    PlayerLoop();
    std::vector<size_t> expected;
    for (size_t i = 0; i < kPlayerLoopSystemCount; ++i)
        expected.push_back(i);
    EXPECT_EQ(s_Trace, expected);
}
