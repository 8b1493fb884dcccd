/*
 * Checks what is read from the attributes of script classes: the parent that forbids a second
 * component, the default execution order and the required components. Every question is asked
 * twice, so the remembered answers are held to the same results.
 */
#include "Runtime/Mono/ScriptClassAttributes.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct ScriptClassAttributesTest : testing::Test, ScriptingSystem
{
};

TEST_F(ScriptClassAttributesTest, BaseClassesCountWhereTheAttributeSaysSo)
{
    const ScriptingClassPtr hermit = FindGameClass("Game.Hermit");
    const ScriptingClassPtr old = FindGameClass("Game.OldHermit");
    for (int32_t pass = 0; pass < 2; ++pass) // found, then remembered
    {
        EXPECT_EQ(GetParentTypeDisallowingMultipleInclusion(old), hermit);
        EXPECT_EQ(GetParentTypeDisallowingMultipleInclusion(FindGameClass("Game.Listener")), nullptr);
        // The 7 belongs to Game.OldHermit alone; Game.Hermit reports 0.
        EXPECT_EQ(GetDefaultExecutionOrder(old), 7);
        EXPECT_EQ(GetDefaultExecutionOrder(hermit), 0);

        // Starts with an entry that must be gone afterwards, as the call replaces the list and
        // does not add to it.
        dynamic_array<ScriptingClassPtr> required = {old};
        GetRequiredComponents(hermit, required);
        EXPECT_EQ(required, (dynamic_array<ScriptingClassPtr>{FindGameClass("Game.Listener"),
                                                              GetCoreScriptingClasses().Transform}));
        // The list still holds two classes here and must come back empty.
        GetRequiredComponents(GetCoreScriptingClasses().MonoBehaviour, required);
        EXPECT_TRUE(required.empty());
    }
}
