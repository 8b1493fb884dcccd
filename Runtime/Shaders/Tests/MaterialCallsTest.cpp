/*
 * Runs methods of the script class Game.MaterialCalls in the engine, after adding the shader where
 * a test names one; apart from the search for a used texture, the checks are left to the scripts.
 */
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/UsedAssets.h"

#include <algorithm>

struct MaterialCallsTest : testing::Test, RenderingSystem, TestScripts
{
};

TEST_F(MaterialCallsTest, ScriptsMakeAndChangeMaterials)
{
    AddEngineShader("SpritesDefault");
    RunScript("Game.MaterialCalls", "CheckMaterials");
    RunScript("Game.MaterialCalls", "CheckArrays");
}

TEST_F(MaterialCallsTest, BlocksOfScriptsKeepTheirTextures)
{
    RunScript("Game.MaterialCalls", "FillBlock");
    const std::vector<int32_t> used = FindUsedAssets();
    EXPECT_TRUE(std::any_of(used.begin(), used.end(),
                            [](int32_t instanceID)
                            {
                                // An ID may have no loaded object, so null counts as no match.
                                // Comparing with a std::string compares the text of the name, not
                                // pointers.
                                const Object* asset = Object::FindLoaded(instanceID);
                                return asset && asset->GetName() == std::string("picture");
                            }));
}

/// They set a texture once, and draw with the block again and again.
TEST_F(MaterialCallsTest, BlocksOfScriptsKnowTheSizeOfTheirTextures)
{
    AddEngineShader("SpritesDefault");
    RunScript("Game.MaterialCalls", "CheckSizesInBlocks");
}

TEST_F(MaterialCallsTest, ScriptsFindTheMaterialsOfBillboards)
{
    AddEngineShader("SpritesDefault");
    RunScript("Game.MaterialCalls", "CheckMaterialsOfBillboards");
}
