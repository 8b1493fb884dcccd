/*
 * Runs two script-side checks by name and fails if either of them leaves anything in the log.
 */
#include "Modules/UI/Tests/CanvasScene.h"
#include "Tests/Support/ScriptingSystem.h"

struct CanvasCallsTest : testing::Test, CanvasScene, TestScripts
{
};

TEST_F(CanvasCallsTest, ScriptsMakeCanvasesAndTheirMeshes)
{
    for (const char* check : {"CheckCanvas", "CheckStreams"})
        RunScript("Game.CanvasCalls", check);
    EXPECT_EQ(log.GetText(), "");
}
