/*
 * Crashes forked copies of the test process and checks what each leaves behind. The child enables
 * a CrashReporter on a folder that the parent also knows and dies in the function it is given; the
 * parent takes the signal from the wait status, then opens the same folder with a new
 * CrashReporter, as a next run would. A second test catches crashes without any folder and matches
 * the text on standard error. The last one needs no signals and stays in sanitizer builds: it
 * writes a report through CrashReportWriter, then parses it whole and cut short at each length.
 */
#include "Host/CrashReporter.h"

#include "Host/CrashReport.h"
#include "Host/NativeSymbols.h"
#include "Tests/Support/TemporaryFolder.h"

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace Host;
using testing::HasSubstr;

#ifndef ENGINE_SANITIZER // which handles signals itself

// Runs in the crashing process. It opens the report by its path and without O_CREAT, so the file
// has to exist by then, and O_APPEND puts the entry behind whatever has been written so far.
static void AddLevel(const char* reportFile)
{
    const int file = open(reportFile, O_WRONLY | O_APPEND);
    CrashReportWriter report(file);
    report.AddMessage(CrashReportField::kMetadata,
                      [](CrashReportWriter& entry)
                      {
                          entry.AddText(CrashReportField::kMetadataKey, "level");
                          entry.AddText(CrashReportField::kMetadataValue, std::string_view("3"));
                      });
}

// Inlining would take this function's name out of the backtrace, and without volatile the store
// could be dropped. The address lies in the lowest page, which is normally not mapped, hence
// SEGV_MAPERR further down.
__attribute__((noinline)) static void FollowBadPointer()
{
    *reinterpret_cast<volatile int*>(0x1234) = 1;
}

// Lets the child crash only after its second thread has entered WaitForTheEnd, as the test looks
// for that name in the thread's frames.
static std::atomic<bool> s_IsThreadWaiting = false;

// pause() returns after a handled signal, so the loop is what keeps the thread in here while its
// stack is being recorded.
__attribute__((noinline)) static void WaitForTheEnd()
{
    s_IsThreadWaiting = true;
    for (;;)
        pause();
}

/// The signal that ends a process which does that.
template <class Function>
static int Crash(const TemporaryFolder& folder, Function function)
{
    // Only the calling thread lives on in a forked child. With the one started below that makes
    // two, the number of threads expected in the report.
    const pid_t child = fork();
    if (child == 0)
    {
        // The reporter is a temporary that is gone after this statement, so what Enable sets up
        // has to work without the object.
        CrashReporter(folder / "reports").Enable(&AddLevel);
        std::thread(&WaitForTheEnd).detach();
        while (!s_IsThreadWaiting)
            usleep(1000);
        function();
        // Reached if the function returns. The copy must not go on with the remaining tests; the
        // parent then gets 0 instead of a signal.
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}

TEST(CrashReporter, TellsTheNextRun)
{
    const TemporaryFolder folder;
    EXPECT_FALSE(CrashReporter(folder / "reports").HasPendingReport());
    EXPECT_EQ(Crash(folder, &FollowBadPointer), SIGSEGV);

    const CrashReporter reporter(folder / "reports");
    ASSERT_TRUE(reporter.HasPendingReport());
    std::string bytes, error;
    ASSERT_TRUE(reporter.LoadPendingReport(bytes, error)) << error;
    const std::optional<CrashReport> report = ParseCrashReport(bytes);
    ASSERT_TRUE(report);
    EXPECT_EQ(report->signalName, "SIGSEGV");
    EXPECT_EQ(report->signalCode, "SEGV_MAPERR");
    EXPECT_EQ(report->address, 0x1234U);

    // The process was a copy of this one: its functions have the same addresses.
    const auto getNames = [](const CrashReport::Thread& thread)
    {
        std::string names;
        for (const uint64_t frame : thread.frames)
            if (const char* name = FindFunctionName(reinterpret_cast<void*>(frame)))
                names += std::string(name) + " ";
        return names;
    };
    ASSERT_EQ(report->threads.size(), 2U);
    EXPECT_TRUE(report->threads[0].hasCrashed);
    // The names are joined by spaces and [^ ]* cannot cross one, so the first frame with a name
    // must be the crashing function, as in "_ZL16FollowBadPointerv ". The waiting thread is inside
    // pause(), whose frames come first, so there the name may stand anywhere.
    EXPECT_THAT(getNames(report->threads[0]), testing::ContainsRegex("^[^ ]*FollowBadPointer"));
    EXPECT_FALSE(report->threads[1].hasCrashed);
    EXPECT_THAT(getNames(report->threads[1]), HasSubstr("WaitForTheEnd"));

    ASSERT_FALSE(report->images.empty());
    const CrashReport::Image& program = report->images[0];
    EXPECT_THAT(program.name, HasSubstr("Host_Tests"));
    EXPECT_GE(report->threads[0].frames[0], program.base);
    EXPECT_LT(report->threads[0].frames[0], program.base + program.size);
    ASSERT_EQ(report->metadata.size(), 1U);
    EXPECT_EQ(report->metadata[0].value, "3");

    EXPECT_TRUE(reporter.PurgePendingReport(error)) << error;
    // A new object looks at the folder afresh, which shows that the report is gone from the disk
    // and not just from the reporter's memory.
    EXPECT_FALSE(CrashReporter(folder / "reports").HasPendingReport());
    EXPECT_EQ(Crash(folder, [] { abort(); }), SIGABRT);
    // No faulting instruction is run again after a raised signal. If the handler merely returned,
    // the lambda would return too and Crash would give 0.
    EXPECT_EQ(Crash(folder, [] { raise(SIGSEGV); }), SIGSEGV);
    EXPECT_TRUE(CrashReporter(folder / "reports").HasPendingReport());
}

TEST(CrashReporter, TellsTheLogWithoutAReport)
{
    const auto crash = []
    {
        CrashReporter::CatchCrashes();
        FollowBadPointer();
    };
    // The death test matches the child's standard error. The first line after the heading must
    // already be the crashing function, with its offset in parentheses before the mangled name.
    EXPECT_EXIT(crash(), testing::KilledBySignal(SIGSEGV),
                "Crashed: SIGSEGV SEGV_MAPERR\n[^\n]*\\(\\+0x[0-9a-f]+\\) _Z[^\n]*FollowBadPointer");
}

#endif

TEST(CrashReport, SurvivesDamage)
{
    const TemporaryFolder folder;
    const std::string path = folder / "report";
    const int file = open(path.c_str(), O_RDWR | O_CREAT, 0600);
    {
        CrashReportWriter writer(file);
        writer.AddMessage(CrashReportField::kSignal,
                          [](CrashReportWriter& signal) { signal.AddText(CrashReportField::kSignalName, "SIGBUS"); });
        writer.AddMessage(CrashReportField::kLogMessage,
                          [](CrashReportWriter& message)
                          {
                              message.AddText(CrashReportField::kLogText, std::string(128, 'a'));
                              message.AddNumber(CrashReportField::kLogType, 2);
                          });
    }
    std::string bytes(200, 0);
    // The two messages take 10 + 136 = 146 bytes. The buffer is larger and is cut to what pread
    // returns; reading at offset 0 ignores the position that writing has reached.
    bytes.resize(size_t(pread(file, bytes.data(), bytes.size(), 0)));
    close(file);
    EXPECT_EQ(bytes.substr(0, 10), "\x0A\x08\x0A\x06SIGBUS");
    // Lengths are stored seven bits at a time, lowest first, with the top bit set if more follow.
    // The text's 128 becomes 80 01. The message holds 3 + 128 bytes of text field and 2 of type,
    // and 133 = 5 + 1 * 128 becomes 85 01.
    EXPECT_EQ(bytes.substr(10, 6), "\x62\x85\x01\x0A\x80\x01") << "lengths of more than 127";
    const std::optional<CrashReport> report = ParseCrashReport(bytes);
    ASSERT_TRUE(report);
    ASSERT_EQ(report->log.size(), 1U);
    EXPECT_EQ(report->log[0].text.size(), 128U);
    EXPECT_EQ(report->log[0].type, 2);

    // The signal message fills the first 10 bytes. Any shorter piece yields no report, while a
    // longer one does even if the log message after it is cut off.
    for (size_t size = 0; size < bytes.size(); ++size)
        EXPECT_EQ(bool(ParseCrashReport(std::string_view(bytes).substr(0, size))), size >= 10) << size;
    // Each byte announces another one, so this number never ends within the input and must be
    // refused.
    EXPECT_FALSE(ParseCrashReport("\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"));
}
