/*
 * Catches a crash of the player and, in a later run, makes a CrashReport of what it left.
 * EnableCrashReporter installs a callback that appends the reporter's log and metadata to the
 * crash file while the process dies. ProcessPendingCrashReport loads that file, parses it, removes
 * it and translates it into the types that are sent. Both go through one Host::CrashReporter,
 * whose folder comes from the home folder and the bundle identifier, so a run finds the crash only
 * if these are the same.
 */
#include "Modules/CrashReporting/CrashReporting.h"

#include "Host/CrashReport.h"
#include "Host/CrashReporter.h"
#include "Host/Paths.h"
#include "Modules/CrashReporting/CrashReporter.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Player/ApplicationInfo.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

using Host::CrashReportField;
using Host::CrashReportWriter;

static Host::CrashReporter& GetCrashCatcher()
{
    static Host::CrashReporter& s_Reporter = []() -> Host::CrashReporter&
    {
        std::string application = GetBundleIdentifier().c_str();
        // A slash would split the name into nested folders: "a/b" becomes "a_b".
        std::replace(application.begin(), application.end(), '/', '_');
        // Not freed, so it still exists if the process crashes while static objects are being
        // destroyed.
        return *new Host::CrashReporter(Host::GetHomeFolder() + "/Library/Caches/CrashReports/" + application);
    }();
    return s_Reporter;
}

// --- The crash. Nothing may be allocated here, and no lock taken. ---

/// Takes copies: other threads may still write.
static void WriteLogMessage(CrashReportWriter& report, const CrashLogBuffer::Slot message)
{
    report.AddMessage(CrashReportField::kLogMessage,
                      [&](CrashReportWriter& writer)
                      {
                          writer.AddText(CrashReportField::kLogText, message.text);
                          writer.AddNumber(CrashReportField::kLogTimeStamp, message.timeStamp);
                          writer.AddNumber(CrashReportField::kLogFrameCount, message.frameCount);
                          // Widened with its sign: -1 is written as 4294967295, and the cast to
                          // int16_t in Describe makes it -1 again.
                          writer.AddNumber(CrashReportField::kLogType, uint32_t(int32_t(message.type)));
                      });
}

// The copy of a slot, 256 bytes of key and 1025 of value, lies on the stack, so it allocates
// nothing.
static void WriteMetadata(CrashReportWriter& report, const CrashUserMetadata::Slot entry)
{
    report.AddMessage(CrashReportField::kMetadata,
                      [&](CrashReportWriter& writer)
                      {
                          writer.AddText(CrashReportField::kMetadataKey, entry.key);
                          writer.AddText(CrashReportField::kMetadataValue, entry.value);
                      });
}

static void CrashReportPostCrashCallback(const char* reportFile)
{
    // Without O_CREAT the file must exist already; the log and metadata go behind what it holds.
    // If it can't be opened, they are left out.
    const int file = open(reportFile, O_WRONLY | O_APPEND | O_CLOEXEC);
    if (file < 0)
        return;
    const CrashReporter& reporter = CrashReporter::Get();
    {
        // The inner block ends the writer's life before fsync, so whatever its destructor may do
        // comes ahead of the sync.
        CrashReportWriter report(file);
        reporter.logBuffer.VisitMessages([&](const auto& message) { WriteLogMessage(report, message); });
        reporter.userMetadata.VisitEntries([&](const auto& entry) { WriteMetadata(report, entry); });
    }
    fsync(file);
    close(file);
}

void EnableCrashReporter()
{
    static bool s_IsEnabled;
    // A failed attempt counts too: later calls return here and don't try again.
    if (std::exchange(s_IsEnabled, true))
        return;
    CrashReporter::Get(); // the crash must not make it
    const std::string error = GetCrashCatcher().Enable(&CrashReportPostCrashCallback);
    if (error.empty())
        PrintfConsole("CrashReporter: initialized\n");
    else
        PrintfConsole("CrashReporter: could not enable crash reporter: %s\n", error.c_str());
}

// --- The next run ---

static CrashReportFrame DescribeFrame(const Host::CrashReport& report, uint64_t address)
{
    CrashReportFrame frame;
    frame.absolutePC = address;
    // Subtracting avoids the overflow that base + size could have near the top of the address
    // space. With base 0x1000 and size 0x100, 0x10ff is inside and 0x1100 is not.
    const auto holdsIt = [address](const Host::CrashReport::Image& image)
    { return address >= image.base && address - image.base < image.size; };
    const auto image = std::find_if(report.images.begin(), report.images.end(), holdsIt);
    if (image == report.images.end())
    {
        // An address outside the listed images is taken for code that Mono compiled at run time,
        // which belongs to no image.
        frame.isManaged = true;
        frame.managedDescription = "Mono JIT frame";
        return frame;
    }
    frame.imageUUID = image->uuid.c_str();
    frame.imageName = image->name.c_str();
    frame.imageBase = image->base;
    // The first image in the report is the one that counts as the user's.
    frame.isUserImage = image == report.images.begin();
    frame.relativePC = address - image->base;
    return frame;
}

static CrashReport Describe(const Host::CrashReport& report)
{
    CrashReport described;
    CrashReportNativeCrash& crash = described.nativeCrash.emplace();
    crash.signalName = report.signalName.c_str();
    crash.signalCode = report.signalCode.c_str();
    crash.signalAddress = report.address;
    for (const Host::CrashReport::Thread& thread : report.threads)
    {
        CrashReportThread added{.number = uint32_t(thread.number), .hasCrashed = thread.hasCrashed};
        for (const uint64_t address : thread.frames)
            added.AddFrame(DescribeFrame(report, address));
        // The crash happened at the top frame of the crashed thread. Without frames, signalPC
        // keeps its default.
        if (thread.hasCrashed && !thread.frames.empty())
            crash.signalPC = thread.frames[0];
        crash.AddThread(std::move(added));
    }
    for (const Host::CrashReport::LogMessage& message : report.log)
        described.log.push_back({message.text.c_str(), message.timeStamp, message.frameCount, int16_t(message.type)});
    for (const Host::CrashReport::Metadata& entry : report.metadata)
        described.metadata.push_back({entry.key.c_str(), entry.value.c_str()});
    return described;
}

std::optional<CrashReport> ProcessPendingCrashReport()
{
    const Host::CrashReporter& reporter = GetCrashCatcher();
    if (!reporter.HasPendingReport())
        return std::nullopt;
    std::string bytes, error;
    // A failure here or in parsing returns before the purge, so the file stays for the next run.
    if (!reporter.LoadPendingReport(bytes, error))
    {
        PrintfConsole("CrashReporter: failed to load crash report data: %s\n", error.c_str());
        return std::nullopt;
    }
    const std::optional<Host::CrashReport> report = Host::ParseCrashReport(bytes);
    if (!report)
    {
        PrintfConsole("CrashReporter: Could not parse crash report: %s\n", "it is damaged");
        return std::nullopt;
    }
    // Removed before it is sent, so a crash is not reported twice even if the upload fails. If
    // removal fails it is still reported now, and may come again in the next run.
    if (!reporter.PurgePendingReport(error))
        PrintfConsole("CrashReporter: couldn't remove pending report: %s\n", error.c_str());
    return Describe(*report);
}
