#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct RendererCallsTest : testing::Test, ScriptingSystem
{
    RendererCallsTest() { SetManagerPtrInContext(kTagManager, MakeObject<TagManager>()); }
};

TEST_F(RendererCallsTest, ScriptsSetUpRenderers)
{
    for (const char* check : {"CheckSettings", "CheckBounds", "CheckWhatIsDrawn", "CheckStrips", "CheckLevelsOfDetail"})
        RunScript("Game.RendererCalls", check);
}
