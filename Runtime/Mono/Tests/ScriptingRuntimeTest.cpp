/*
 * Checks how threads attach to the scripting runtime and leave it, and how strings pass between
 * script and native code. The attach test uses a thread of its own, because the main thread stays
 * attached whatever scopes end on it.
 */
#include "Runtime/Mono/ScriptingRuntime.h"

#include "Runtime/Core/UTF16String.h"
#include "Runtime/Mono/Scripting.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <thread>

struct ScriptingRuntimeTest : testing::Test, ScriptingSystem
{
};

TEST_F(ScriptingRuntimeTest, ThreadsComeAndGo)
{
    std::thread(
        []
        {
            {
                const ScopedThreadAttachCounted outer;
                {
                    // The end of the inner scope must not detach the thread; only the outer one
                    // does.
                    const ScopedThreadAttachCounted inner;
                }
                EXPECT_TRUE(IsScriptingThreadAttached());
            }
            EXPECT_FALSE(IsScriptingThreadAttached());
            {
                // Here the thread stays attached after both scopes, unlike after counted ones
                // alone.
                const ScopedThreadAttach attach;
                const ScopedThreadAttachCounted counted;
            }
            EXPECT_TRUE(IsScriptingThreadAttached());
        })
        .join();

    {
        const ScopedThreadAttachCounted attach;
    }
    EXPECT_TRUE(IsScriptingThreadAttached()) << "the main thread stays";
}

TEST_F(ScriptingRuntimeTest, StringsLendTheirCharacters)
{
    const ScriptingStringPtr string = scripting_string_new("a\xC3\xA9");
    // Borrowing copies nothing: the text has the very address of the script string's characters.
    const UTF16String borrowed = BorrowScriptingString(string);
    EXPECT_EQ(reinterpret_cast<const void*>(borrowed.GetText()), scripting_string_chars(string));
    EXPECT_EQ(ScriptingStringToCppString(ToScriptingString(borrowed)), "a\xC3\xA9");
    // Null comes back as null, not as an empty string.
    EXPECT_EQ(ToScriptingString(BorrowScriptingString(nullptr)), nullptr);
}
