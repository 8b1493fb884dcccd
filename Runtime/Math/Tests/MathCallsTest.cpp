/*
 * Runs the checks of the script class Game.MathCalls in a scripting system and compares the
 * captured log with the exact text expected.
 */
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct MathCallsTest : testing::Test, ScriptingSystem
{
};

TEST_F(MathCallsTest, ScriptsKeepCurvesGradientsAndOffsets)
{
    RunScript("Game.MathCalls", "CheckCurves");
    RunScript("Game.MathCalls", "CheckCurvesOnThreads");
    RunScript("Game.MathCalls", "CheckRectangles");
    // Capturing starts here, so what the three checks above log is not compared.
    CapturedLog log;
    RunScript("Game.MathCalls", "CheckGradients");
    EXPECT_EQ(log.GetText(), "Max number of color keys is 8 (given 9)\n"
                             "SetKeys: Invalid input AlphaKey array\n"
                             "Evaluate: time parameter is not a valid number\n");
}

TEST_F(MathCallsTest, ScriptsHaveThingsComputed)
{
    CapturedLog log;
    for (const char* check :
         {"CheckRotations", "CheckMatrices", "CheckBoxes", "CheckLight", "CheckNumbers", "CheckHashes", "CheckLines"})
        RunScript("Game.MathCalls", check);
    // The whole text must match, so a stray message from any of the seven checks fails.
    EXPECT_EQ(log.GetText(), "Look rotation viewing vector is zero\n");
}
