#include "Tests/Support/NavigationSystem.h"

#include <gtest/gtest.h>

/// Scripts build the ground of a yard, and send somebody around its wall.
struct YardTest : testing::Test, NavigationSystem
{
    static void Run(const char* method) { RunScript("Game.NavigationYard", method); }
};

TEST_F(YardTest, SomebodyGoesAroundTheWall)
{
    Run("Build");
    Run("Walk");
    RunFrames(int(8 / kFrameSeconds));
    Run("HasArrived");
}
