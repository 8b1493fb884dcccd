#include "Tests/Support/GameBundle.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
struct PlayerMainTest : testing::Test, GameBundle
{
    PlayerMainTest() : GameBundle(TEST_BUILD_FOLDER "/PlayerTestScripts/GameAssembly.dylib") {}

    void Call(const char* method)
    {
        data.initializeOnLoadCalls.push_back({"Game.dll", "Game", "Lifecycle", method, 3});
    }
};
} // namespace

TEST_F(PlayerMainTest, RunsAGameUntilScriptsQuit)
{
    Call("Report");
    Call("QuitWith7");
    EXPECT_EQ(Play(), 7) << output;
    EXPECT_THAT(output, HasSubstr("Initialize engine version: "));
    EXPECT_THAT(output, HasSubstr("script runs\n"));
}

TEST_F(PlayerMainTest, TellsWhyItCannotStart)
{
    data.Remove("PlayerSettings");
    EXPECT_EQ(Play(), 1);
    EXPECT_THAT(output, HasSubstr("PlayerInitEngineNoGraphics settings: Failed to load PlayerSettings"));
}
