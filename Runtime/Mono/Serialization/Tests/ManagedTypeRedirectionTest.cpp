/*
 * Checks that stored class names lead to the present class through one or more renamings, and that
 * a circle of renamings ends with a logged error instead of running forever.
 */
#include "Runtime/Mono/Serialization/ManagedTypeRedirection.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct ManagedTypeRedirectionTest : testing::Test, ScriptingSystem
{
};

TEST_F(ManagedTypeRedirectionTest, FindsClassesUnderTheirOldNames)
{
    const ScriptingClassPtr tulip = FindGameClass("Game.Tulip");
    CapturedLog log;
    EXPECT_EQ(FindClassWithRedirection({"Game", "Game", "Tulip"}), tulip);
    EXPECT_EQ(FindClassWithRedirection({"Game", "Garden", "Tulip"}), tulip);
    EXPECT_EQ(FindClassWithRedirection({"Game", "Game", "Stone"}), tulip); // through Rock
    // An old namespace and an older name, each found above on its own, do not count together. The
    // failed lookup logs nothing.
    EXPECT_EQ(FindClassWithRedirection({"Game", "Garden", "Stone"}), nullptr);
    EXPECT_EQ(log.GetText(), "");

    const ScriptingClassPtr hen = FindGameClass("Game.Hen"), egg = FindGameClass("Game.Egg");
    const ScriptingClassPtr found = FindClassWithRedirection({"Game", "Game", "Hen"});
    // Either class of the circle is accepted, only null is not.
    EXPECT_TRUE(found == hen || found == egg);
    EXPECT_EQ(log.GetText(), "[Obsolete] attribute redirection chain contains a loop with already visited type: Egg\n");
}
