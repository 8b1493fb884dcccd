/*
 * Runs checks that are written as scripts, in a scripting system belonging to the fixture.
 */
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

#include <filesystem>

struct UnsafeCallsTest : testing::Test, ScriptingSystem
{
};

TEST_F(UnsafeCallsTest, ScriptsHandleMemoryAndTypes)
{
    RunScript("Game.UnsafeCalls", "CheckMemory");
    RunScript("Game.UnsafeCalls", "CheckTypes");
}

TEST_F(UnsafeCallsTest, ScriptsUseTheBaseLibrary)
{
    const std::filesystem::path before = std::filesystem::current_path();
    // The working folder belongs to the whole process, so it is put back afterwards.
    std::filesystem::current_path(folder.GetPath().c_str());
    RunScript("Game.UnsafeCalls", "CheckFiles");
    std::filesystem::current_path(before);
}
