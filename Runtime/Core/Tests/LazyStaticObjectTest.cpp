/*
 * Tests objects and tables that live as long as an engine run. A small guard type starts and stops
 * the registered initializers around a scope, so that a test can see what the shutdown destroys.
 * The tests cover creation by several threads at once, messages that are logged once until their
 * set is cleared, and the handles of dynamic libraries. A captured log shows what was written.
 */
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/DynamicLibrary.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace
{
// Atomic, because the object may be made on any of the test's threads.
std::atomic<int> s_Made, s_Destroyed;

struct Counter
{
    explicit Counter(MemLabelId label) : label(label) { ++s_Made; }
    ~Counter() { ++s_Destroyed; }

    MemLabelId label;
};

LazyStaticObject<Counter> s_Counter(kMemUtility, "An area name of more than 32 characters", "Counter");

// Started and stopped like the engine, but as part of a test.
struct EngineRun
{
    EngineRun() { InitializeCleanupRecord::InitializeAll(); }
    ~EngineRun() { InitializeCleanupRecord::CleanupAll(); }
};
} // namespace

TEST(LazyStaticObject, IsMadeOnceAndDestroyedAtTheEnd)
{
    // The name is cut to 31 characters, which leaves room for the terminator in 32 bytes.
    EXPECT_STREQ(s_Counter.GetAreaName(), "An area name of more than 32 ch");
    std::vector<std::thread> threads;
    std::atomic<Counter*> seen[4];
    // Four threads ask for the object at the same time, and whichever comes first must make it for
    // all of them.
    for (std::atomic<Counter*>& object : seen)
        threads.emplace_back([&object] { object = &s_Counter.Get(); });
    // Joining comes before the comparison, so that each slot has been written when it is read.
    for (std::thread& thread : threads)
        thread.join();
    for (const std::atomic<Counter*>& object : seen)
        EXPECT_EQ(object, &s_Counter.Get());
    EXPECT_EQ(s_Counter->label, kMemUtility);
    {
        EngineRun run;
        // The object existed before the run began, and starting the run must not make a second
        // one.
        EXPECT_EQ(s_Made, 1);
    }
    // The end of the scope above ran the cleanup, which destroyed the object.
    EXPECT_EQ(s_Destroyed, 1);
    EXPECT_FALSE(s_Counter.IsCreated());
}

TEST(LogStringOnce, LogsEachMessageOnce)
{
    EngineRun run;
    CapturedLog log;
    for (int i = 0; i < 2; ++i)
    {
        // The four calls differ in the last argument, the severity or just the final character of
        // the text. All count as separate messages, so the first round logs four lines and the
        // second none.
        LogStringOnce("A warning of more than 24 characters", kWarning, 1);
        LogStringOnce("A warning of more than 24 characters", kWarning, 2);
        LogStringOnce("A warning of more than 24 characters", kError, 1);
        LogStringOnce("A warning of more than 24 character", kWarning, 1);
    }
    // Taking the text also empties the log, so the later check sees just what follows.
    const std::string first = log.TakeText();
    EXPECT_EQ(std::count(first.begin(), first.end(), '\n'), 4);
    ClearLogStringOnceSet();
    LogStringOnce("A warning of more than 24 characters", kWarning, 1);
    EXPECT_EQ(log.GetText(), "A warning of more than 24 characters\n");
}

TEST(DynamicLibrary, KeepsOneHandleForAPath)
{
    EngineRun run;
    void* handle = LoadDynamicLibrary("libz.so.1", false);
    ASSERT_TRUE(handle);
    EXPECT_EQ(LoadDynamicLibrary("libz.so.1", false), handle);
    EXPECT_TRUE(LookupSymbol(handle, "crc32", false));

    CapturedLog log;
    // The last argument keeps a failed lookup out of the log; with false the failure is reported.
    EXPECT_EQ(LookupSymbol(handle, "no_such_symbol", true), nullptr);
    EXPECT_EQ(log.GetText(), "");
    EXPECT_EQ(LookupSymbol(handle, "no_such_symbol", false), nullptr);
    // A position of 0 means that the message begins with this text; the system's own wording may
    // follow.
    EXPECT_EQ(log.GetText().find("Could not load symbol no_such_symbol : "), 0u);

    UnloadDynamicLibrary(handle);
    UnloadDynamicLibrary(handle);
    EXPECT_EQ(LoadDynamicLibrary("no such library", false), nullptr);
}
