/*
 * Turns the player's session changes into events such as start, resume, pause and stop, and hands
 * them, with the events of other code, to the cloud event service. Callbacks drive a state
 * machine: settings are applied, the kept configuration is read, the server is asked, and once a
 * configuration is in, the session runs or pauses. QueueEvent checks permission and limits, stamps
 * and serializes; Enqueue then posts the event or puts it on a pending list, emptied on resume and
 * while frames run. m_IsInTransition keeps one state change from starting inside another.
 */
#include "Modules/Analytics/Session/AnalyticsSessionService.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/Analytics/Identity/XRDeviceInfoEvent.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Threads/CurrentThread.h"

#include <ctime>
#include <utility>

static QuarnAnalyticsSettings* GetAnalyticsSettings()
{
    QuarnConnectSettings* const settings = GetQuarnConnectSettings();
    return settings ? &settings->GetAnalytics() : nullptr;
}

AnalyticsSessionService::AnalyticsSessionService()
{
    SetDeviceStatsEnabled(false);
}

// Callbacks and the frame step go first, so that none reaches a service that is being closed. The
// store is released last because CloseService still removes its listeners from it.
AnalyticsSessionService::~AnalyticsSessionService()
{
    AnalyticsSessionService::Unregister();
    CloseService();
    m_Tasks.Drop();
    m_Store->Release();
}

void AnalyticsSessionService::Register()
{
    // The exchange makes a second call do nothing, so the callback is not registered twice.
    // Unregister does the same the other way round.
    if (std::exchange(m_IsRegistered, true))
        return;
    GlobalCallbacks::Get().playerSessionStateChanged.Register(&OnPlayerSessionStateChanged, this);
    m_RemoteSettings.Attach(*m_Store);
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_AnalyticsCoreStatsUpdate, &AnalyticsCoreStatsUpdate);
}

void AnalyticsSessionService::Unregister()
{
    if (!std::exchange(m_IsRegistered, false))
        return;
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_AnalyticsCoreStatsUpdate, nullptr);
    GlobalCallbacks::Get().playerSessionStateChanged.Unregister(&OnPlayerSessionStateChanged, this);
    m_RemoteSettings.Detach();
}

// --- Who may send ---

bool AnalyticsSessionService::IsSendingAllowed() const
{
    // Only the main thread reads the project's settings. It refreshes the atomic copy on each
    // call, and other threads make do with the value it left last.
    if (CurrentThread::IsMainThread())
    {
        const QuarnAnalyticsSettings* const settings = GetAnalyticsSettings();
        m_HasPackageWithStats = settings && settings->GetPackageRequiringCoreStatsPresent();
    }
    return m_HasEnabledService || m_HasPackageWithStats;
}

// Names form a set, so switching a service on twice still takes one call to switch it off, and
// switching off an unknown name does no harm. The set has no lock of its own; other threads read
// just the atomic flag derived from it.
void AnalyticsSessionService::SetServiceEnabled(core::string_ref name, bool isEnabled)
{
    if (isEnabled)
        m_EnabledServices.emplace(name);
    else if (const auto found = m_EnabledServices.find(name); found != m_EnabledServices.end())
        m_EnabledServices.erase(found);
    m_HasEnabledService = !m_EnabledServices.empty();
}

bool AnalyticsSessionService::IsDeviceStatsEnabled() const
{
    const QuarnConnectSettings* const settings = GetQuarnConnectSettings();
    return m_IsDeviceStatsEnabled && m_IsAnalyticsEnabled && settings && settings->GetEnabled();
}

// Stores the wish, but enters the service by the effective answer, which also depends on the
// configuration and the project's settings. When those change, this must be called again with the
// stored wish, as InitializeSession does.
void AnalyticsSessionService::SetDeviceStatsEnabled(bool isEnabled)
{
    m_IsDeviceStatsEnabled = isEnabled;
    SetServiceEnabled("deviceStats", IsDeviceStatsEnabled());
}

// --- The player's sessions ---

void AnalyticsSessionService::OnPlayerSessionStateChanged(void* userData, uint32_t sessionState, uint64_t sessionId,
                                                          uint64_t, uint64_t sessionCount, uint32_t)
{
    auto& self = *static_cast<AnalyticsSessionService*>(userData);
    switch (sessionState)
    {
    case kSessionPaused:
        return self.OnSessionPaused();
    case kSessionStopped:
        self.CloseService();
        return;
    // Any state but paused and stopped counts as a session that begins or goes on.
    default:
        self.m_IsNewSession = sessionId != self.m_SessionId;
        // The debt outlives a repeated callback. If session 7 is announced twice before the
        // configuration is in, the second call clears m_IsNewSession, but m_IsStartOwed stays set
        // until ResumeSession has queued "appStart".
        self.m_IsStartOwed |= self.m_IsNewSession;
        self.m_SessionId = sessionId;
        self.m_Identity.SetSession(sessionId, sessionCount);
        return self.OnSessionBeginsOrGoesOn();
    }
}

void AnalyticsSessionService::OnSessionPaused()
{
    if (m_IsInTransition || (m_State != kStarted && m_State != kRunning))
        return;
    m_IsInTransition = true;
    PauseSession();
    m_IsInTransition = false;
}

// Moves the session as far as its state allows. After kCreated or kStopped, ApplySettings leads to
// kInitialized and the last branch then starts the session. Changed settings close the service
// first and take the same way. A session that already runs with unchanged settings is left as it
// is.
void AnalyticsSessionService::OnSessionBeginsOrGoesOn()
{
    if (m_State == kCreated || m_State == kStopped)
    {
        if (!ApplySettings())
            return;
    }
    else if (HaveSettingsChanged())
    {
        CloseService();
        if (!ApplySettings())
            return;
    }

    // Taken only after the early returns above, and after CloseService and ApplySettings have
    // given the flag back; both of them need it for themselves.
    if (std::exchange(m_IsInTransition, true))
        return;
    if (m_State == kStarted && m_IsConfigReceived)
        EnterSession();
    else if (m_State == kPaused && m_IsConfigReceived && !m_IsNewSession)
        ResumeSession();
    else if (m_State == kInitialized || m_State == kPaused)
        StartSession();
    m_IsInTransition = false;
}

bool AnalyticsSessionService::HaveSettingsChanged() const
{
    // Missing player settings compare as an empty project id, just as ApplySettings stores them,
    // so their absence alone doesn't count as a change each time.
    const PlayerSettings* const player = GetPlayerSettingsPtr();
    const QuarnConnectSettings* const connect = GetQuarnConnectSettings();
    return (player ? player->cloudProjectId : core::string()) != m_CloudProjectId ||
           (connect && (connect->GetConfigUrl() != m_ConfigUrl || connect->GetEventUrl() != m_NewEventsUrl));
}

/// Returns false when the project has no statistics.
bool AnalyticsSessionService::ApplySettings()
{
    const QuarnConnectSettings* const connect = GetQuarnConnectSettings();
    if (!connect || connect->GetConfigUrl().empty() || connect->GetEventUrl().empty())
        return false;
    // Test mode gets past both the running tests and the switch in the settings; without it,
    // either one keeps the service off.
    if (!connect->GetTestMode() && (IsRunningTests() || !connect->GetEnabled()))
        return false;

    // Clearing is a matter of test mode: outside it the mode is 0, and of the test modes only the
    // two that clear something are passed on as flags.
    const int32_t mode = connect->GetTestMode() ? connect->GetTestInitMode() : 0;
    m_ClearFlags =
        mode == CloudEventService::kClearArchive || mode == CloudEventService::kClearAll ? uint32_t(mode) : 0;
    m_ConfigUrl = connect->GetConfigUrl();
    m_NewEventsUrl = connect->GetEventUrl();
    m_EventsUrl = connect->GetEventOldUrl().empty() ? m_NewEventsUrl : connect->GetEventOldUrl();
    const PlayerSettings* const player = GetPlayerSettingsPtr();
    m_CloudProjectId = player ? player->cloudProjectId : core::string();
    m_LocalProjectId = player ? GUIDToString(player->productGUID) : core::string();

    // If a transition is already under way, the settings are taken over but the session is not
    // initialized here. The result is true all the same: it tells of the settings, not of the
    // state.
    if (!std::exchange(m_IsInTransition, true))
    {
        if (m_State != kInitialized)
            InitializeSession();
        m_IsInTransition = false;
    }
    return true;
}

// The order matters: the device statistics are evaluated first since IsSendingAllowed depends on
// them, and the identity comes before SetUp, which needs its appid. Listeners are added only when
// SetUp succeeds, which matches CloseService, where they are removed only from a service that is
// set up.
void AnalyticsSessionService::InitializeSession()
{
    SetDeviceStatsEnabled(m_IsDeviceStatsEnabled);
    m_State = kInitialized;
    m_IsConfigReceived = false;
    m_Identity.Initialize(m_CloudProjectId, m_LocalProjectId, IsSendingAllowed());
    if (m_CloudEvents.SetUp(m_Identity.GetHeader().appid, m_ClearFlags, this))
    {
        m_Store->AddSectionListener("connect", &OnConnectSection, this);
        m_Store->AddSectionListener("identity", &OnIdentitySection, this);
    }
}

/// Once the last run's configuration is read, the server is asked for a new one.
void AnalyticsSessionService::StartSession()
{
    const State before = m_State.exchange(kStarted);
    // Paused while still waiting for the configuration: going back to kStarted is enough, as the
    // earlier start already set the request in motion. Resetting here would begin the whole
    // exchange anew.
    if (before == kPaused && !m_IsConfigReceived)
        return;
    m_IsConfigReceived = false;
    // -1 stands for no answer yet, so that an old status of 200 can't be taken for this session's.
    m_LastConfigStatus = -1;
    m_IsConfigRefreshReady = false;
    m_Store->ForgetLastResponse();
    m_CloudEvents.Run(
        [this]
        {
            // False marks the configuration as the kept one rather than the server's. It is
            // applied before the request is scheduled, so the request can already follow what it
            // says.
            ApplyStoredConfig(false);
            m_Tasks.Schedule<&AnalyticsSessionService::RequestConfigIfAllowed>();
        });
}

// With analytics switched off by the configuration, the session goes to kPaused. The "appPause"
// that PauseSession tries to queue is then refused by QueueEvent.
void AnalyticsSessionService::EnterSession()
{
    if (m_IsAnalyticsEnabled)
        ResumeSession();
    else
        PauseSession();
}

void AnalyticsSessionService::ResumeSession()
{
    // Set before anything is queued: Enqueue posts events that are not immediate only in this
    // state, and puts them on the pending list otherwise.
    m_State = kRunning;
    if (m_IsStartOwed)
        m_CloudEvents.ResetRetryWait();
    const ConnectConfigValue config = m_Limits.GetConnectConfig();
    const core::string header = m_Identity.GetHeaderText();
    m_CloudEvents.SetSessionHeader(header);
    m_CloudEvents.BeginQueue(header, config.session.grouping.maxNumInQueue, config.session.grouping.maxTimeoutInSec);
    m_CloudEvents.Configure(MakeDispatchConfig(config));

    // Remembered before the flag is set below. On a first run "appInstall" tells the versions, and
    // CheckDeviceInfoAndVersions must still see false so as not to send "appUpdate" as well.
    const bool wasInstalled = m_Values.isAppInstalled;
    if (std::exchange(m_IsStartOwed, false))
    {
        const PlayerSessionInfo* const session = GetPlayerSessionInfo();
        const uint64_t previousSession = session ? session->GetPreviousSessionId() : 0;
        ParamsEventRecord start("appStart", kEventClosesContainer);
        start.GetParameters().Transfer(previousSession, "previous_sessionid");
        QueueEventNow(start);
        if (!wasInstalled)
        {
            const DeviceInfoEvent versions(false);
            SendVersions("appInstall", versions.engineVersion, versions.appVersion);
            m_Values.isAppInstalled = true;
        }
    }
    else
    {
        EventRecord resume("appResume", kEventClosesContainer);
        QueueEventNow(resume);
    }
    CheckDeviceInfoAndVersions(wasInstalled);
    // Saved after both the install flag and the version check, so that the next run finds what has
    // been told here.
    SaveValues();

    // Starts the frame clock again; otherwise the first frame would hand the whole pause to the
    // continuous events as elapsed time.
    m_LastUpdateTime = AnalyticsClock::GetSeconds();
    m_ContinuousEvents.ResetAll();
    // The waiting events follow only now, behind "appStart" or "appResume", so the session is
    // announced before what happened in it.
    FlushPendingEvents();
    m_IsNewSession = false;
    if (AddAdsIdentity())
        RequestConfigRefresh();
}

// The last continuous events and "appRunning" are queued while the state is still the old one,
// because from kPaused on they would land on the pending list. The flush comes before the queue is
// paused.
void AnalyticsSessionService::PauseSession()
{
    if (m_IsConfigReceived)
    {
        EventRecord pause("appPause", kEventClosesContainer);
        QueueEventNow(pause);
    }
    m_ContinuousEvents.FlushAll();
    SendAppRunning();
    SaveValues();
    m_State = kPaused;
    m_CloudEvents.ForceFlush();
    m_CloudEvents.PauseQueue();
}

void AnalyticsSessionService::StopSession()
{
    m_ContinuousEvents.FlushAll(); // while the queue still takes events
    // A paused session has already sent its "appRunning" and saved its values in PauseSession, so
    // this is done only when stopping straight from running.
    if (m_State == kRunning)
    {
        SendAppRunning();
        SaveValues();
    }
    EventRecord stop("appStop", kEventClosesContainer);
    QueueEventNow(stop);
    m_CloudEvents.ForceFlush();
    m_State = kStopped;
    m_CloudEvents.StopQueue();
    m_CloudEvents.Suspend();
}

// Returns false if there is nothing to close or another transition is under way. Afterwards the
// state is kStopped, from which the next session callback applies the settings afresh.
bool AnalyticsSessionService::CloseService()
{
    // The exchange must stand last. If it came earlier, a return for one of the other reasons
    // would leave the flag set, and every later transition would be turned away.
    if (m_State == kCreated || !m_CloudEvents.IsSetUp() || std::exchange(m_IsInTransition, true))
        return false;
    if (m_State != kStopped)
        StopSession();
    m_Store->RemoveSectionListener("connect", &OnConnectSection, this);
    m_Store->RemoveSectionListener("identity", &OnIdentitySection, this);
    m_ContinuousEvents.Clear();
    m_CloudEvents.Shutdown();
    m_IsInTransition = false;
    return true;
}

// --- Every frame ---

void AnalyticsSessionService::AnalyticsCoreStatsUpdate()
{
    AnalyticsSessionService& self = *GetAnalyticsService();
    // Runs in every state, since a session in kStarted still waits for its configuration and is
    // not yet running.
    self.m_CloudEvents.Update();
    if (self.m_State == kRunning)
        self.CheckAppRunning(AnalyticsClock::GetSeconds());
}

void AnalyticsSessionService::CheckAppRunning(double now)
{
    // The first frame only sets the starting point; there is no span to measure yet.
    if (!m_AppRunningLast)
    {
        m_AppRunningLast = uint32_t(now);
        m_LastUpdateTime = now;
        return;
    }
    if (now - *m_AppRunningLast >= m_AppRunningInterval)
    {
        // Time is kept in whole seconds. With a last time of 100.7, stored as 100, and an interval
        // of 3600, the event is due from 3700 on. The next interval is fetched now and counts from
        // this moment.
        m_AppRunningInterval = GetNextAppRunningInterval();
        m_AppRunningLast = uint32_t(now);
        SendAppRunning();
    }
    m_ContinuousEvents.Update(float(now - m_LastUpdateTime));
    m_LastUpdateTime = now;
    FlushPendingEvents();
}

/// The last one of the list goes on.
uint32_t AnalyticsSessionService::GetNextAppRunningInterval()
{
    // The index moves on before it is used: with {60, 120, 300} and the index at 0, the calls
    // return 120, 300, 300 and so on. The clamp in the last line matters when a newer
    // configuration brings a shorter list: index 2 with {60} gives 60.
    const dynamic_array<uint32_t> intervals = m_Limits.GetConnectConfig().appRunningTimeoutInSec;
    if (intervals.empty())
        return kUsualAppRunningInterval;
    if (m_AppRunningIndex + 1 < intervals.size())
        ++m_AppRunningIndex;
    return intervals[std::min(m_AppRunningIndex, intervals.size() - 1)];
}

// --- Events ---

uint64_t AnalyticsSessionService::GetTime() const
{
    return uint64_t(AnalyticsClock::GetSeconds() * 1000);
}

void AnalyticsSessionService::Stamp(EventRecord& event)
{
    // The two units differ: ts is in milliseconds, tSinceStart in microseconds, so 1.5 seconds on
    // the clock become 1500000.
    event.ts = AnalyticsClock::GetMilliseconds();
    event.tSinceStart = uint64_t(AnalyticsClock::GetSeconds() * 1000000);
}

// Returns true when the event is accepted, which may just mean that it waits on the pending list.
// The event is serialized here, so the caller's record isn't needed afterwards.
bool AnalyticsSessionService::QueueEvent(EventRecord& event, const EventDelivery& delivery)
{
    // Before the cloud service is set up, missing permission is no reason to refuse: the event may
    // wait, and Enqueue and FlushPendingEvents ask again before they post.
    if (!m_IsAnalyticsEnabled || (m_CloudEvents.IsSetUp() && !IsSendingAllowed()))
        return false;
    const char* const prefix = delivery.prefix && *delivery.prefix ? delivery.prefix : kServiceName;
    const LimitEventConfig* const limits = delivery.limits;
    // A caller that brings its own limits isn't checked here; those limits just supply the
    // priority and the address. All others are counted under the full name made of prefix, name
    // and version.
    if (!limits && m_Limits.CheckEventLimit(EventLimits::FormatFullName(event.name, delivery.version, prefix), nullptr,
                                            true) != kAnalyticsOk)
        return false;

    Stamp(event);
    QueuedEvent queued;
    SerializeEvent(event, &queued.name, queued.line, delivery.version, prefix);
    queued.flags = limits && limits->eventPriority ? *limits->eventPriority : event.priority;
    if (limits)
        queued.url = limits->endPoint;
    return Enqueue(std::move(queued), delivery.isImmediate);
}

bool AnalyticsSessionService::QueueEventNow(EventRecord& event, uint32_t version)
{
    return QueueEvent(event, {.version = version, .isImmediate = true});
}

// Even an immediate event has to wait while the cloud service is not set up. The pending list
// takes 50 events; from then on new ones are refused and the older ones kept.
bool AnalyticsSessionService::Enqueue(QueuedEvent event, bool isImmediate)
{
    constexpr size_t kMostPendingEvents = 50;
    if (m_CloudEvents.IsSetUp() && (isImmediate || m_State == kRunning))
        return IsSendingAllowed() && m_CloudEvents.PostEvent(std::move(event));
    Mutex::AutoLock lock(m_PendingMutex);
    if (m_PendingEvents.size() >= kMostPendingEvents)
        return false;
    m_PendingEvents.push_back(std::move(event));
    return true;
}

void AnalyticsSessionService::FlushPendingEvents()
{
    // Without permission the events stay on the list and are tried again at the next call.
    if (!IsSendingAllowed())
        return;
    dynamic_array<QueuedEvent> events;
    {
        Mutex::AutoLock lock(m_PendingMutex);
        // The list is taken over under the lock and posted outside it, so threads that queue
        // events meanwhile don't wait for PostEvent.
        events = std::move(m_PendingEvents);
    }
    for (QueuedEvent& event : events)
        m_CloudEvents.PostEvent(std::move(event));
}

/// How far the clock on the wall is behind that of the whole world, in milliseconds. East of Greenwich it is ahead.
static int32_t GetLocalTimeOffset()
{
    const time_t now = time(nullptr);
    tm local = {};
    localtime_r(&now, &local);
    // tm_gmtoff counts seconds east of Greenwich, summer time included. Two hours east is 7200 and
    // gives -7200000; five hours west is -18000 and gives 18000000. Even the largest offsets fit
    // well into 32 bits.
    return int32_t(-local.tm_gmtoff * 1000);
}

void AnalyticsSessionService::SendAppRunning()
{
    if (!m_IsConfigReceived)
        return;
    const PlayerSessionInfo* const session = GetPlayerSessionInfo();
    const uint64_t duration = session ? session->GetSessionElapsedTime() / 1000 : 0;
    const int32_t offset = GetLocalTimeOffset();
    ParamsEventRecord event("appRunning", 0);
    event.GetParameters().Transfer(duration, "duration");
    event.GetParameters().Transfer(offset, "local_time_offset");
    // Not immediate, so the event is posted only while the session runs.
    QueueEvent(event, {});
}

void AnalyticsSessionService::SendVersions(const char* eventName, const core::string& engineVersion,
                                           const core::string& appVersion)
{
    ParamsEventRecord event(eventName, kEventClosesContainer);
    // An empty version leaves its field out. "appUpdate" relies on this to name only what has
    // changed.
    if (!engineVersion.empty())
        event.GetParameters().Transfer(engineVersion, "quarn_ver");
    if (!appVersion.empty())
        event.GetParameters().Transfer(appVersion, "app_ver");
    QueueEventNow(event);
}

void AnalyticsSessionService::CheckDeviceInfoAndVersions(bool wasInstalled)
{
    bool isTold = false;
    {
        Mutex::AutoLock lock(m_ConfigRequestMutex);
        // The device information may have gone along with a configuration request. It counts as
        // told only if the server answered 200; with any other status it is sent again below. The
        // state is reset either way, so one request vouches for one check.
        if (m_DeviceInfoState == kDeviceInfoSent)
        {
            m_DeviceInfoState = kDeviceInfoNotTold;
            isTold = m_LastConfigStatus == 200;
        }
    }
    DeviceInfoEvent device(IsPlayerOptedOut());
    const uint32_t hash = UpdateDeviceInfoSnapshot(m_DeviceInfo, device, m_Values.appInfoHash, true);
    // The same hash as the last time means that neither the versions nor the device need telling,
    // and nothing is sent.
    if (hash == m_Values.appInfoHash)
        return;
    m_Values.appInfoHash = hash;

    const bool isNewEngine = device.engineVersion != m_Values.engineVersion;
    const bool isNewApp = device.appVersion != m_Values.appVersion;
    // If only the app went from 1.0 to 1.1, the engine version is passed empty and the event
    // carries "app_ver" alone.
    if (wasInstalled && (isNewEngine || isNewApp))
        SendVersions("appUpdate", isNewEngine ? device.engineVersion : core::string(),
                     isNewApp ? device.appVersion : core::string());
    if (!isTold)
        QueueEventNow(device, 2);
    m_Values.engineVersion = device.engineVersion;
    m_Values.appVersion = device.appVersion;
    if (!device.vrDeviceName.empty())
    {
        XRDeviceInfoEvent display;
        QueueEventNow(display);
    }
}

bool AnalyticsSessionService::OnDispatcherStopping()
{
    // Queued as immediate, so that it is posted in any state of the session instead of going to
    // the pending list.
    ParamsEventRecord event("dispatcherStats", kEventClosesContainer | kEventSkipsPending);
    m_CloudEvents.WriteStatistics(event.GetParameters());
    return QueueEventNow(event);
}

int32_t AnalyticsSessionService::SendApiUsage(const core::string& apiName)
{
    JSONWrite parameters;
    parameters.Transfer(apiName, "api_name");
    return SendEvent("apiUsage", parameters, 1, {});
}

int32_t AnalyticsSessionService::SendEvent(const core::string& name, JSONWrite& parameters, uint32_t version,
                                           const core::string& prefix)
{
    ParamsEventRecord event(name, parameters);
    // The bool becomes the interface's number: 1 for an accepted event, 0 for a refused one.
    // SendEventJson also returns 0 for text it can't read.
    return QueueEvent(event, {.prefix = prefix.c_str(), .version = version});
}

int32_t AnalyticsSessionService::SendEventJson(const core::string& name, const core::string& json, uint32_t version,
                                               const core::string& prefix)
{
    JSONWrite parameters;
    return ParamsEventRecord::FillFromJson(parameters, json) ? SendEvent(name, parameters, version, prefix) : 0;
}

bool AnalyticsSessionService::QueueScriptEvent(const core::string& name, ScriptingObjectPtr parameters,
                                               uint32_t version, const core::string& prefix)
{
    ParamsEventRecord event(name, 0);
    ParamsEventRecord::FillFromScriptingObject(event.GetParameters(), parameters);
    return QueueEvent(event, {.prefix = prefix.c_str(), .version = version});
}

bool AnalyticsSessionService::RegisterEventWithLimit(const core::string& name, uint32_t maxEventPerHour,
                                                     uint32_t maxItems, const core::string& vendorKey, uint32_t version,
                                                     const core::string& prefix, const core::string& assemblyInfo)
{
    // While events are not allowed, the limits are not even asked, so nothing is registered and
    // the caller has to try again later.
    return AreEventsAllowed() && m_Limits.RegisterEventWithLimit(name, maxEventPerHour, maxItems, vendorKey, version,
                                                                 prefix, assemblyInfo) == kAnalyticsOk;
}

void AnalyticsSessionService::SetExternalAnalyticsEnabled(bool isEnabled)
{
    if (m_Identity.SetExternalAnalyticsEnabled(isEnabled))
        RefreshCommonHeader();
}

// --- Who plays ---

void AnalyticsSessionService::RefreshCommonHeader()
{
    // Before the set-up there is no header to replace. The change isn't lost: it is kept in
    // m_Identity, and ResumeSession builds the header from there.
    if (m_CloudEvents.IsSetUp())
        m_CloudEvents.SetSessionHeader(m_Identity.GetHeaderText());
}

bool AnalyticsSessionService::IsPlayerOptedOut() const
{
    // Either source is enough: the server's configuration or the limit on tracking in the
    // settings.
    return m_Limits.GetConnectConfig().playerOptedOut || m_Identity.IsTrackingLimitedBySettings();
}

void AnalyticsSessionService::SetLimitUserTracking(bool isLimited)
{
    if (m_Identity.SetLimitUserTracking(isLimited))
        RefreshCommonHeader();
}

void AnalyticsSessionService::SetCustomUserId(const core::string& id)
{
    m_Identity.SetCustomUserId(id);
    RefreshCommonHeader();
}

void AnalyticsSessionService::SetCustomDeviceId(const core::string& id)
{
    m_Identity.SetCustomDeviceId(id);
    RefreshCommonHeader();
}

void AnalyticsSessionService::AddSessionTag(const core::string& tag)
{
    m_Identity.AddSessionTag(tag);
    RefreshCommonHeader();
}
