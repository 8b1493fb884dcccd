/*
 * Turns logged exceptions and the crash of an earlier run into JSON reports and posts them.
 * Initialize registers the callbacks; Configure, run when graphics are up or a session starts,
 * takes over the settings and, the first time they allow it, sends the old crash and sets the
 * state to started. From then on OnLogMessage reports exceptions and stores other messages for the
 * reports to come. Repeats gather in the pending map until a flush. m_Mutex guards that map, the
 * upload list and the texts, and is released before a report is sent.
 */
#include "Modules/CrashReporting/CrashReporter.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/CrashReporting/CrashReporting.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/SpookyHash.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Screens/ScreenManager.h"

#include <thread>

namespace
{
// Counted since the last flush. The test is counter > 10000, so the 10001st repeat of one
// exception makes the reporter give up.
constexpr uint32_t kMostRepeats = 10000;
// The 101st different exception since the last flush is one too many.
constexpr size_t kMostPendingReports = 100;

void ConfigureFromProject()
{
    if (QuarnConnectSettings* const settings = GetQuarnConnectSettings())
        CrashReporter::Get().Configure(settings->GetCrashReporting());
}

void OnSessionStateChanged(uint32_t state, uint64_t id, uint64_t, uint64_t, uint32_t)
{
    // The id is stored before anything is sent, so the crash report that Configure may send
    // already bears it.
    CrashReporter::Get().SetSessionId(id);
    if (state == kSessionStarted)
        ConfigureFromProject();
    else if (state == kSessionStopped || state == kSessionPaused)
        CrashReporter::Get().FlushPendingReports();
}

void SendLastReports()
{
    // The order matters: flushing starts new uploads, and FinishUploads waits for those as well.
    // This runs both when quitting is confirmed and at cleanup; the second call sends just what
    // has come again in between.
    CrashReporter::Get().FlushPendingReports();
    CrashReporter::Get().FinishUploads();
}

/// Before the web requests hear that the player quits: they end all connections then.
const bool s_HearsOfQuit = (GlobalCallbacks::Get().quitConfirmed.Register(&SendLastReports), true);

CrashReportScreen GetScreen()
{
    CrashReportScreen screen;
    screen.vrDeviceName = GetActiveVRDeviceName();
    screen.vrDeviceModel = GetActiveVRDeviceModel();
    if (const ScreenManager* const manager = GetScreenManagerPtr())
    {
        const RefreshRate rate = manager->GetRefreshRate();
        // Rounds to the nearest whole rate: 60000/1001 is 59.94, plus 0.5 is 60.44, cut to 60. A
        // zero denominator gives 0.
        screen.refreshRate = rate.denominator != 0 ? int32_t(double(rate.numerator) / rate.denominator + 0.5) : 0;
        screen.isFullscreen = manager->IsFullscreen();
        screen.orientation = manager->GetScreenOrientation();
    }
    return screen;
}

uint32_t GetFrameCount()
{
    const TimeManager* const time = GetTimeManagerPtr();
    return time ? uint32_t(time->GetFrameCount()) : 0;
}

CrashReportException DescribeException(const LogEntry& entry)
{
    CrashReportException exception(entry.exceptionClassName, entry.message, entry.stackTrace);
    // extraValue2 carries a pointer as an integer, extraValue3 the number of addresses behind it.
    // A null pointer means no frames. The addresses are copied, so the array need not outlive this
    // call.
    const auto* const addresses = reinterpret_cast<const uintptr_t*>(entry.extraValue2);
    for (uint32_t i = 0; addresses && i < entry.extraValue3; ++i)
        if (!exception.nativeThread.AddFrame({.imageUUID = entry.extraText1,
                                              .imageName = entry.extraText2,
                                              .isUserImage = true,
                                              .absolutePC = addresses[i],
                                              .relativePC = addresses[i]}))
            break;
    return exception;
}
} // namespace

CrashReporter& CrashReporter::Get()
{
    static CrashReporter& s_Reporter = *new CrashReporter;
    return s_Reporter;
}

void CrashReporter::Initialize()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.engineGraphicsInitialized.Register(&ConfigureFromProject);
    callbacks.playerSessionStateChanged.Register(&OnSessionStateChanged);
    callbacks.playerCleanup.Register(&SendLastReports);
    if (!callbacks.logEntrySubmitted.IsRegistered(&OnLogMessage)) // other threads may log when it ends: it stays
        callbacks.logEntrySubmitted.Register(&OnLogMessage);
}

void CrashReporter::Shutdown()
{
    // OnLogMessage stays registered, so the state must turn new entries away before the map is
    // cleared. This also ends kGaveUp: after another Initialize, Configure can start afresh.
    // Pending reports are dropped here, not sent.
    m_State = kWaiting;
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.engineGraphicsInitialized.Unregister(&ConfigureFromProject);
    callbacks.playerSessionStateChanged.Unregister(&OnSessionStateChanged);
    callbacks.playerCleanup.Unregister(&SendLastReports);
    Mutex::AutoLock lock(m_Mutex);
    m_PendingReports.clear();
    m_Uploads.clear();
}

void CrashReporter::Configure(CrashReportingSettings& settings)
{
    // When reports are off, the return below leaves the state as it is, so a later call with other
    // settings can still start.
    m_CapturesExceptions = settings.GetEnabled();
    if (!m_CapturesExceptions)
        return;
    const std::shared_ptr<const CrashReportGame> game = CrashReportGame::Gather();
    UpdateScreen();
    {
        Mutex::AutoLock lock(m_Mutex);
        // For the project "lamps" the path becomes /api/v2/projects/lamps/reports. URL and game
        // are in place before the state says started, since reports from other threads need both.
        m_UploadUrl = core::Format("%s/api/v2/projects/%s/reports", settings.GetEventUrl().c_str(),
                                   game ? game->cloudProjectId.c_str() : "");
        m_Game = game;
    }
    if (settings.GetLogBufferSize() <= CrashLogBuffer::kMaxSize)
        logBuffer.Resize(settings.GetLogBufferSize());

    // Later calls in the same run end here with refreshed settings. That includes a reporter that
    // gave up: configuring does not revive it.
    if (m_State != kWaiting)
        return;
    EnableCrashReporter();
    if (std::optional<CrashReport> report = ProcessPendingCrashReport())
    {
        // False, because the report already holds the log and metadata of the run that crashed;
        // true would overwrite them with those of this run.
        FillReport(*report, false);
        SendReport(*report);
    }
    // Set last: until now OnLogMessage has ignored what was logged, including the messages of the
    // steps above.
    m_State = kStarted;
}

void CrashReporter::SetCaptureExceptions(bool isCapturing)
{
    // The exchange flushes only on a change from on to off. The flag is already off by then, so
    // newly logged exceptions are not added behind the flush.
    if (m_CapturesExceptions.exchange(isCapturing) && !isCapturing)
        FlushPendingReports();
}

core::string CrashReporter::GetInstallationIdentifier() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_InstallationIdentifier;
}

void CrashReporter::SetInstallationIdentifier(const core::string& identifier)
{
    Mutex::AutoLock lock(m_Mutex);
    m_InstallationIdentifier = identifier;
}

// --- What happens ---

void CrashReporter::OnLogMessage(const LogEntry& entry, LogType type, bool isMainThread)
{
    CrashReporter& reporter = Get();
    if (reporter.m_State != kStarted || !reporter.m_CapturesExceptions)
        return;
    if (type == kLogTypeException)
        reporter.ReportException(entry, isMainThread);
    else
        reporter.logBuffer.Append(entry.message, AnalyticsClock::GetMilliseconds(), GetFrameCount(), int16_t(type));
}

// Two exceptions are the same if class name and stack trace match; the message counts only when
// there is no class name. "Broken" at "at Street" is hashed as "Brokenat Street", whatever the
// lamp in its message.
void CrashReporter::ReportException(const LogEntry& entry, bool isMainThread)
{
    core::string text(*entry.exceptionClassName ? entry.exceptionClassName : entry.message, kMemTempAlloc);
    text += entry.stackTrace;
    Fingerprint fingerprint = {};
    SpookyHash::Hash128(text.data(), text.size(), fingerprint.first, fingerprint.second);

    // Other threads make do with the screen that was stored last.
    if (isMainThread)
        UpdateScreen();
    std::optional<CrashReport> first;
    bool isTooMuch;
    {
        Mutex::AutoLock lock(m_Mutex);
        const auto pending = m_PendingReports.find(fingerprint);
        if (pending != m_PendingReports.end())
        {
            // A repeat renews time, log and metadata, but the exception keeps the message of its
            // first arrival.
            FillReport(pending->second, true);
            isTooMuch = ++pending->second.counter > kMostRepeats;
        }
        else
        {
            first.emplace().managedException = DescribeException(entry);
            FillReport(*first, true);
            // The report sent at once has counter 1, its copy in the map starts at 0. Three throws
            // thus give one report with 1 and, at the flush, one with 2.
            m_PendingReports.emplace(fingerprint, *first).first->second.counter = 0;
            isTooMuch = m_PendingReports.size() > kMostPendingReports;
        }
    }
    // Waits until the lock is released, since SendReport writes to the console.
    if (first)
        SendReport(*first);
    if (isTooMuch)
    {
        // Changed before the flush, so what gets logged while sending is no longer recorded.
        m_State = kGaveUp;
        FlushPendingReports();
    }
}

void CrashReporter::UpdateScreen()
{
    CrashReportScreen screen = GetScreen();
    Mutex::AutoLock lock(m_Mutex);
    m_Screen = std::move(screen);
}

void CrashReporter::FillReport(CrashReport& report, bool includeLogsAndMetadata)
{
    // ReportException calls this with m_Mutex held, so the Mutex must let the same thread in
    // again.
    Mutex::AutoLock lock(m_Mutex);
    if (!m_Game)
        return;
    report.game = m_Game;
    report.screen = m_Screen;
    report.clientTimeStamp = AnalyticsClock::GetMilliseconds();
    report.installationId = m_InstallationIdentifier;
    report.sessionId = m_SessionId;
    if (!includeLogsAndMetadata)
        return;
    report.log = logBuffer.GetMessages();
    report.metadata = userMetadata.GetEntries();
}

// --- Sending ---

size_t CrashReporter::FlushPendingReports()
{
    std::map<Fingerprint, CrashReport> reports;
    {
        // Swapping keeps the lock short and lets the sending run without it. An exception that
        // comes after the swap counts as new and is reported at once again.
        Mutex::AutoLock lock(m_Mutex);
        reports.swap(m_PendingReports);
    }
    size_t sent = 0;
    for (const auto& [fingerprint, report] : reports)
    {
        // It came once, and that was reported at the time.
        if (report.counter == 0)
            continue;
        SendReport(report);
        ++sent;
    }
    return sent;
}

void CrashReporter::SendReport(const CrashReport& report)
{
    const core::string json = report.ToJson();
    PrintfConsole("Uploading Crash Report\n");
    auto* const body = NewWithLabel<UploadHandlerRaw>(
        kMemWebRequest, kMemWebRequest, std::span(reinterpret_cast<const uint8_t*>(json.data()), json.size()));
    body->KeepData();
    body->contentType = "application/json";
    QuarnWebRequest* const request = QuarnWebRequest::Create();
    {
        Mutex::AutoLock lock(m_Mutex);
        request->SetURL(m_UploadUrl);
        // Finished uploads are swept out whenever a new one joins, so the list doesn't grow with
        // the length of the run.
        erase_if(m_Uploads, [](const auto& upload) { return upload->IsDone(); });
        m_Uploads.emplace_back(request);
    }
    request->SetMethod(QuarnWebRequest::kPost);
    request->SetHeader("Content-Type", "application/json");
    request->SetUploadHandler(body);
    body->Release();
    request->Begin();
    request->Release();
}

// Looks once per millisecond, for about three seconds at most, and returns at once if nothing is
// under way. The lock is held just for the look, so threads that log can get in between.
void CrashReporter::FinishUploads()
{
    constexpr double kPatience = 3;
    const double end = GetTimeSinceStartup() + kPatience;
    const auto areDone = [this]
    {
        Mutex::AutoLock lock(m_Mutex);
        erase_if(m_Uploads, [](const auto& upload) { return upload->IsDone(); });
        return m_Uploads.empty();
    };
    while (!areDone() && GetTimeSinceStartup() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}
