#pragma once

#include "Modules/CrashReporting/CrashLogBuffer.h"
#include "Modules/CrashReporting/CrashUserMetadata.h"
#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Runtime/Logging/LogType.h"

#include <atomic>
#include <map>

class CrashReportingSettings;
struct LogEntry;

/// Tells the game's developers of exceptions that no script has caught, and of the crash that ended an earlier run, if
/// the project wants it.
///
/// An exception is reported at once when it comes for the first time. When it comes again it is only counted, until the
/// game pauses or ends: then one more report tells how often. After too many of them, nothing more is reported in this
/// run.
///
/// Exceptions and log messages come on any thread; all else is for the main thread. It lives as long as the process:
/// there is always somebody who logs, and a crash may come at the very end.
class CrashReporter
{
public:
    static CrashReporter& Get();

    // The module runs between these two calls.
    void Initialize();
    void Shutdown();

    /// Applies the settings, and sends what a crash has left. If the project wants no reports, the crash waits for a
    /// run that does.
    void Configure(CrashReportingSettings& settings);

    bool GetCaptureExceptions() const { return m_CapturesExceptions; }
    void SetCaptureExceptions(bool isCapturing);
    core::string GetInstallationIdentifier() const;
    void SetInstallationIdentifier(const core::string& identifier);

    void SetSessionId(uint64_t id) { m_SessionId = id; }

    /// Sends the exceptions that have come again. Returns how many reports that took.
    size_t FlushPendingReports();
    /// Gives reports that are on their way a few seconds, before the player ends their connections.
    void FinishUploads();

    CrashLogBuffer logBuffer;
    CrashUserMetadata userMetadata;

private:
    enum State : uint32_t
    {
        kWaiting, // until settings turn it on
        kStarted,
        kGaveUp, // there was too much to tell
    };
    using Fingerprint = std::pair<uint64_t, uint64_t>;

    CrashReporter() = default;

    static void OnLogMessage(const LogEntry& entry, LogType type, bool isMainThread);
    void ReportException(const LogEntry& entry, bool isMainThread);
    void UpdateScreen(); // main thread
    void FillReport(CrashReport& report, bool includeLogsAndMetadata);
    void SendReport(const CrashReport& report);

    std::atomic<State> m_State{kWaiting};
    std::atomic<bool> m_CapturesExceptions{false};
    std::atomic<uint64_t> m_SessionId{0};

    // Logging may wait for this lock. So don't call anything under it that may log, or that has a lock of its own.
    mutable Mutex m_Mutex; // guards all below
    core::string m_UploadUrl;
    core::string m_InstallationIdentifier;
    std::shared_ptr<const CrashReportGame> m_Game;
    CrashReportScreen m_Screen;                          // as the main thread saw it last
    std::map<Fingerprint, CrashReport> m_PendingReports; // since the last flush; the counters leave out what was sent
    dynamic_array<SharedObjectRef<QuarnWebRequest>> m_Uploads;
};
