/*
 * Carries a crash from one run of the player to the next. EnableCrashReporter installs a callback,
 * which appends the kept log messages and metadata to the report file when the process crashes. In
 * a later run ProcessPendingCrashReport loads and parses that file, removes it and converts it to
 * a NativeCrashReport. Both sides use the same reporter and thus the same folder, named after the
 * bundle identifier.
 */
#include "Platform/macOS/CrashReporting.h"

#include "Host/CrashReport.h"
#include "Host/CrashReporter.h"
#include "Host/Paths.h"
#include "Platform/macOS/ApplicationInfo.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

using Host::CrashReport;
using Host::CrashReportField;
using Host::CrashReportWriter;

static Host::CrashReporter& GetCrashReporter()
{
    static Host::CrashReporter& s_Reporter = []() -> Host::CrashReporter&
    {
        std::string application = GetBundleIdentifier().c_str();
        // A slash in the identifier would otherwise make a nested folder.
        std::replace(application.begin(), application.end(), '/', '_');
        // Never deleted, so that it still exists if the process crashes while static objects are
        // being destroyed.
        return *new Host::CrashReporter(Host::GetHomeFolder() + "/Library/Caches/CrashReports/" + application);
    }();
    return s_Reporter;
}

// --- The crash. Nothing may be allocated here, and no lock taken. ---

static void WriteLogMessage(CrashReportWriter& report, const CrashReportLogMessage& message)
{
    report.AddMessage(CrashReportField::kLogMessage,
                      [&](CrashReportWriter& writer)
                      {
                          writer.AddText(CrashReportField::kLogText, message.text.c_str());
                          writer.AddNumber(CrashReportField::kLogTimeStamp, message.timeStamp);
                          writer.AddNumber(CrashReportField::kLogFrameCount, message.frameCount);
                          // Widened with its sign: a type of -1 is written as 0xFFFFFFFF, and the
                          // cast to int16_t in Describe makes it -1 again.
                          writer.AddNumber(CrashReportField::kLogType, uint32_t(int32_t(message.type)));
                      });
}

static void CrashReportPostCrashCallback(const char* reportFile)
{
    // Appends, because the report already holds the crash itself.
    const int file = open(reportFile, O_WRONLY | O_APPEND | O_CLOEXEC);
    if (file < 0)
        return;
    const CrashReporterState& state = GetCrashReporterState();
    {
        // The writer lives in its own scope, so it is gone before the file is synced and closed.
        CrashReportWriter report(file);
        // The log is a ring, written out oldest first. With 4 slots, wrapped and nextMessage at 1,
        // the order is 1, 2, 3, 0; not yet wrapped and nextMessage at 3, it is 0, 1, 2. An empty
        // log skips the loop.
        const size_t count = state.hasWrapped ? state.log.size() : state.nextMessage;
        const size_t oldest = state.hasWrapped ? state.nextMessage : 0;
        for (size_t i = 0; i < count; ++i)
            WriteLogMessage(report, state.log[(oldest + i) % state.log.size()]);
        for (const auto& [key, value] : state.metadata)
            report.AddMessage(CrashReportField::kMetadata,
                              [&](CrashReportWriter& entry)
                              {
                                  entry.AddText(CrashReportField::kMetadataKey, {key.data(), key.size()});
                                  entry.AddText(CrashReportField::kMetadataValue, {value.data(), value.size()});
                              });
    }
    fsync(file);
    close(file);
}

void EnableCrashReporter()
{
    static bool s_IsEnabled;
    // The flag is set before the attempt, so a failed one is not repeated by a later call.
    if (std::exchange(s_IsEnabled, true))
        return;
    // Called so that the state exists before any crash; the callback must not be the first to ask
    // for it.
    GetCrashReporterState();
    const std::string error = GetCrashReporter().Enable(&CrashReportPostCrashCallback);
    if (error.empty())
        PrintfConsole("CrashReporter: initialized\n");
    else
        PrintfConsole("CrashReporter: could not enable crash reporter: %s\n", error.c_str());
}

// --- The next run ---

static NativeCrashReport::Frame DescribeFrame(const CrashReport& report, uint64_t address)
{
    NativeCrashReport::Frame frame;
    frame.absolutePC = address;
    // Comparing with the base first keeps the unsigned subtraction from wrapping. With base 0x1000
    // and size 0x200, 0x11FF is inside and 0x1200 is not.
    const auto holdsIt = [address](const CrashReport::Image& image)
    { return address >= image.base && address - image.base < image.size; };
    const auto image = std::find_if(report.images.begin(), report.images.end(), holdsIt);
    if (image == report.images.end())
    {
        // Code compiled at run time belongs to no image, so an address outside them all is taken
        // for managed code. Its image fields stay empty and relativePC stays 0.
        frame.isManaged = true;
        frame.managedDescription = "Mono JIT frame";
        return frame;
    }
    frame.imageUUID = image->uuid.c_str();
    frame.imageName = image->name.c_str();
    frame.imageBase = image->base;
    // Relies on the report listing the program itself as its first image.
    frame.isUserImage = image == report.images.begin();
    frame.relativePC = address - image->base;
    return frame;
}

static NativeCrashReport Describe(const CrashReport& report)
{
    NativeCrashReport described;
    described.signalName = report.signalName.c_str();
    described.signalCode = report.signalCode.c_str();
    described.address = report.address;
    for (const CrashReport::Thread& thread : report.threads)
    {
        NativeCrashReport::Thread& added = described.threads.emplace_back();
        added.number = thread.number;
        added.hasCrashed = thread.hasCrashed;
        for (const uint64_t address : thread.frames)
            added.frames.push_back(DescribeFrame(report, address));
    }
    for (const CrashReport::LogMessage& message : report.log)
        described.log.push_back({message.text.c_str(), message.timeStamp, message.frameCount, int16_t(message.type)});
    for (const CrashReport::Metadata& entry : report.metadata)
        described.metadata.push_back({entry.key.c_str(), entry.value.c_str()});
    return described;
}

std::optional<NativeCrashReport> ProcessPendingCrashReport()
{
    const Host::CrashReporter& reporter = GetCrashReporter();
    if (!reporter.HasPendingReport())
        return std::nullopt;
    std::string bytes, error;
    if (!reporter.LoadPendingReport(bytes, error))
    {
        PrintfConsole("CrashReporter: failed to load crash report data: %s\n", error.c_str());
        return std::nullopt;
    }
    // Parsed before the file is removed, so a report that cannot be read stays where it is.
    const std::optional<CrashReport> report = Host::ParseCrashReport(bytes);
    if (!report)
    {
        PrintfConsole("CrashReporter: Could not parse crash report: %s\n", "it is damaged");
        return std::nullopt;
    }
    // A failure to remove the file is only logged; the caller still gets the report.
    if (!reporter.PurgePendingReport(error))
        PrintfConsole("CrashReporter: couldn't remove pending report: %s\n", error.c_str());
    return Describe(*report);
}
