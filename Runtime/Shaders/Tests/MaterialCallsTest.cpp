#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

struct MaterialCallsTest : testing::Test, RenderingSystem, TestScripts
{
};

TEST_F(MaterialCallsTest, ScriptsMakeAndChangeMaterials)
{
    AddEngineShader("SpritesDefault");
    RunScript("Game.MaterialCalls", "CheckMaterials");
}
