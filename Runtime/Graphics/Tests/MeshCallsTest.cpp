#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct MeshCallsTest : testing::Test, ScriptingSystem
{
};

TEST_F(MeshCallsTest, ScriptsMakeMeshes)
{
    for (const char* check : {"CheckGeometry", "CheckBonesAndShapes", "CheckBuffers", "CheckMeshData"})
        RunScript("Game.MeshCalls", check);
}
