/*
 * Crashes a forked child on purpose, then checks in the parent what report the child left behind.
 * HOME points to a temporary folder before the fork, so both processes share it and the real home
 * stays untouched.
 */
#include "Modules/CrashReporting/CrashReporting.h"

#include "Host/Paths.h"
#include "Modules/CrashReporting/CrashReporter.h"
#include "Tests/Support/TemporaryFolder.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#ifndef ENGINE_SANITIZER // which handles signals itself
TEST(CrashReporting, TheNextRunHearsWhatTheGameHadToSay)
{
    const TemporaryFolder home;
    const std::string oldHome = getenv("HOME") ? getenv("HOME") : "";
    setenv("HOME", home.GetPath().c_str(), 1);
    const pid_t child = fork();
    if (child == 0)
    {
        EnableCrashReporter();
        CrashReporter& reporter = CrashReporter::Get();
        reporter.logBuffer.Resize(3);
        // The buffer holds three entries, so the fourth Append pushes out "forgotten" and "first"
        // becomes log[0].
        reporter.logBuffer.Append("forgotten", 4, 5, 0);
        reporter.logBuffer.Append("first", 5, 6, -1);
        reporter.logBuffer.Append("second", 0, 0, 0);
        reporter.logBuffer.Append("third", 0, 0, 0);
        // Set in the order b, a, while the parent expects "a" first: the report sorts by key.
        reporter.userMetadata.Set("b", "2");
        reporter.userMetadata.Set("a", "1");
        abort();
    }
    // The parent must not look for a report before the child has ended.
    waitpid(child, nullptr, 0);

    const std::optional<CrashReport> report = ProcessPendingCrashReport();
    ASSERT_TRUE(report);
    EXPECT_STREQ(report->nativeCrash->signalName.c_str(), "SIGABRT");
    ASSERT_EQ(report->log.size(), 3U);
    EXPECT_STREQ(report->log[0].text.c_str(), "first");
    EXPECT_EQ(report->log[0].type, -1);
    EXPECT_STREQ(report->log[2].text.c_str(), "third");
    ASSERT_EQ(report->metadata.size(), 2U);
    EXPECT_STREQ(report->metadata[0].key.c_str(), "a");
    ASSERT_FALSE(report->nativeCrash->threads.empty());
    EXPECT_FALSE(report->nativeCrash->threads[0].frames[0].imageName.empty());
    EXPECT_FALSE(ProcessPendingCrashReport()) << "it is told once";
    setenv("HOME", oldHome.c_str(), 1);
}
#endif
