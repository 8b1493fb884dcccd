/*
 * Runs three script methods of Game.MeshBuilderCalls in turn, on the scripting system that the
 * fixture inherits.
 */
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct MeshBuilderCallsTest : testing::Test, ScriptingSystem
{
};

TEST_F(MeshBuilderCallsTest, ScriptsGetMeshes)
{
    RunScript("Game.MeshBuilderCalls", "CheckShapes");
    RunScript("Game.MeshBuilderCalls", "CheckVectorImages");
    RunScript("Game.MeshBuilderCalls", "CheckPainter");
}
