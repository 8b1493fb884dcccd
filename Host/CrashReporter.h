#pragma once

#include <string>

namespace Host
{
/// Catches the end of a process that crashes. Standard error hears of it, which is the player's log, and a report can
/// be kept for the next run.
///
///     Host::CrashReporter::CatchCrashes();
///     ...
///     Host::CrashReporter reporter(folder);
///     if (reporter.HasPendingReport()) ...        // of an earlier run
///     reporter.Enable(&AddWhatTheGameKnows);
///
/// Scripts and others may handle signals themselves, before and after: only what they leave is a crash.
class CrashReporter
{
public:
    /// Called after the report has been written, on the thread that has crashed: it may only do what a signal handler
    /// may, such as adding to the file with a CrashReportWriter.
    using PostCrashCallback = void (*)(const char* reportFile);

    /// Catches crashes from the first call on. Returns false when the system doesn't allow it.
    static bool CatchCrashes();

    /// The folder is the application's own. It need not exist yet.
    explicit CrashReporter(std::string folder);

    /// Once in a process. Nothing, or why it cannot.
    std::string Enable(PostCrashCallback callback);

    bool HasPendingReport() const;
    /// False with the reason in `error`.
    bool LoadPendingReport(std::string& report, std::string& error) const;
    bool PurgePendingReport(std::string& error) const;

private:
    const std::string m_Folder;
    const std::string m_LiveReport; ///< of this run
    const std::string m_PendingReport;
};
} // namespace Host
