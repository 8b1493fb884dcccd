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

    Run("CloseTheWay");
    RunFrames(int(1.5F / kFrameSeconds));
    Run("DropCrate");
    RunFrames(int(5 / kFrameSeconds));
    Run("TakesTheOtherEnd");
    RunFrames(int(6 / kFrameSeconds));
    Run("HasArrived");
}
