/*
 * Checks that threads asking for the command set of a class at the same time all get the same one,
 * both directly and through a shared CachedClassCommandSet. Each round ends by dropping the sets,
 * so the next one races to make them again.
 */
#include "Runtime/Mono/Serialization/ClassCommandSet.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/Serialization/TransferCommand.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

struct ClassCommandSetTest : testing::Test, ScriptingSystem
{
};

TEST_F(ClassCommandSetTest, IsMadeOnceForAllThreads)
{
    constexpr int kThreads = 6;
    std::vector<ScriptingClassPtr> classes;
    for (const char* name : {"Game.StoredFields", "Game.Graph", "Game.Segment", "Game.Item", "Game.Witnesses"})
        classes.push_back(FindGameClass(name));
    // Kept across the rounds, so that the caches also have to notice that their sets were dropped.
    std::vector<CachedClassCommandSet> cached(classes.size());

    for (int round = 0; round < 3; ++round)
    {
        std::vector<const ClassCommandSet*> found[kThreads];
        std::vector<std::thread> threads;
        for (int i = 0; i < kThreads; ++i)
            threads.emplace_back(
                [&, i]
                {
                    ScopedThreadAttachCounted attach;
                    // Odd threads go through the shared cache and even ones ask directly.
                    // Comparing with thread 0 therefore compares both ways.
                    for (size_t c = 0; c < classes.size(); ++c)
                        found[i].push_back(i % 2 ? &cached[c].Get(classes[c]) : &GetClassCommandSet(classes[c]));
                });
        for (std::thread& thread : threads)
            thread.join();
        for (int i = 1; i < kThreads; ++i)
            EXPECT_EQ(found[i], found[0]);
        EXPECT_EQ(found[0][2]->fields.size(), 9u);       // a number, and two structs of three fields each
        GetMonoManager()->AwakeFromLoad(kAwakeFromFile); // drops them all
    }
}
