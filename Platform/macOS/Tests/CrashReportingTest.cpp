/*
 * Checks that a report written by a crashing process is found by the next one. A forked child
 * fills the crash reporter's state and aborts; the parent waits for it and then reads the report.
 * Both use the same temporary HOME, which is therefore set before the fork.
 */
#include "Platform/macOS/CrashReporting.h"

#include "Host/Paths.h"
#include "Tests/Support/TemporaryFolder.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#ifndef ENGINE_SANITIZER // which handles signals itself
TEST(CrashReporting, TheNextRunHearsWhatTheGameHadToSay)
{
    const TemporaryFolder home;
    // Copied, because setenv may invalidate the pointer that getenv returned.
    const std::string oldHome = getenv("HOME") ? getenv("HOME") : "";
    setenv("HOME", home.GetPath().c_str(), 1);
    const pid_t child = fork();
    if (child == 0)
    {
        EnableCrashReporter();
        CrashReporterState& state = GetCrashReporterState();
        // The log is a ring that has wrapped, so the oldest message is at nextMessage. Slots 2, 0
        // and 1 must come back as first, second and third.
        state.log.resize(3);
        state.hasWrapped = true;
        state.nextMessage = 2;
        state.log[2] = {"first", 5, 6, -1};
        state.log[0] = {"second"};
        state.log[1] = {"third"};
        // Given out of order on purpose: the report is expected to begin with "a".
        state.metadata = {{"b", "2"}, {"a", "1"}};
        abort();
    }
    waitpid(child, nullptr, 0);

    const std::optional<NativeCrashReport> report = ProcessPendingCrashReport();
    ASSERT_TRUE(report);
    EXPECT_STREQ(report->signalName.c_str(), "SIGABRT");
    ASSERT_EQ(report->log.size(), 3U);
    EXPECT_STREQ(report->log[0].text.c_str(), "first");
    EXPECT_EQ(report->log[0].type, -1);
    EXPECT_STREQ(report->log[2].text.c_str(), "third");
    ASSERT_EQ(report->metadata.size(), 2U);
    EXPECT_STREQ(report->metadata[0].first.c_str(), "a");
    ASSERT_FALSE(report->threads.empty());
    EXPECT_FALSE(report->threads[0].frames[0].imageName.empty());
    EXPECT_FALSE(ProcessPendingCrashReport()) << "it is told once";
    setenv("HOME", oldHome.c_str(), 1);
}
#endif
