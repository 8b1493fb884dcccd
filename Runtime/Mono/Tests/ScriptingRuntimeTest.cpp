#include "Runtime/Mono/ScriptingRuntime.h"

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
                    const ScopedThreadAttachCounted inner;
                }
                EXPECT_TRUE(IsScriptingThreadAttached());
            }
            EXPECT_FALSE(IsScriptingThreadAttached());
            {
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
