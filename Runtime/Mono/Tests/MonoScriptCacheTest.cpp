/*
 * Checks that threads asking at the same time for the caches of the same classes are all handed
 * the same ones. Each thread fills a vector of its own, so the test needs no lock, and the vectors
 * are compared after all threads are joined.
 */
#include "Runtime/Mono/MonoScriptCache.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

struct MonoScriptCacheTest : testing::Test, ScriptingSystem
{
};

TEST_F(MonoScriptCacheTest, IsOneForAllThreads)
{
    constexpr int kThreads = 6;
    const ScriptingClassPtr classes[] = {FindGameClass("Game.Tracer"), FindGameClass("Game.OldHermit"),
                                         FindGameClass("Game.Note")};
    std::vector<MonoScriptCachePtr> found[kThreads];
    std::vector<std::thread> threads;
    for (std::vector<MonoScriptCachePtr>& each : found)
        threads.emplace_back(
            [&]
            {
                // Keeps the thread attached for all its requests, until the lambda ends.
                ScopedThreadAttachCounted attach;
                for (const ScriptingClassPtr scriptClass : classes)
                    each.push_back(GetOrCreateMonoScriptCache(scriptClass, nullptr, 0));
            });
    for (std::thread& thread : threads)
        thread.join();
    for (const std::vector<MonoScriptCachePtr>& each : found)
        EXPECT_EQ(each, found[0]);
    // The second index follows the order of classes: 1 is Game.OldHermit.
    EXPECT_EQ(found[0][1]->executionOrder, 7);
    EXPECT_EQ(found[0][2]->kind, kScriptableObject);
}
