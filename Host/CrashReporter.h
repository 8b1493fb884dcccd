#pragma once

#include <string>

namespace Host
{
/// Catches crashes of the process. It describes each on standard error, which is the player's log, and can leave a
/// report for the next run.
///
///     Host::CrashReporter::CatchCrashes();
///     ...
///     Host::CrashReporter reporter(folder);
///     if (reporter.HasPendingReport()) ...        // of an earlier run
///     reporter.Enable(&AddWhatTheGameKnows);
///
/// Scripts and libraries may handle signals themselves: only what they don't handle counts as a crash.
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

    /// Makes the next crash leave a report. Call it once in a process. Returns an empty text, or why it cannot be done.
    std::string Enable(PostCrashCallback callback);

    bool HasPendingReport() const;
    /// Reads the report that an earlier run has left. Returns false, with the reason in `error`, when that fails.
    bool LoadPendingReport(std::string& report, std::string& error) const;
    bool PurgePendingReport(std::string& error) const;

private:
    const std::string m_Folder;
    const std::string m_LiveReport; ///< of this run
    const std::string m_PendingReport;
};
} // namespace Host
