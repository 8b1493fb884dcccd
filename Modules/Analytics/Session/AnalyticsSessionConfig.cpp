// How the service asks the server for its configuration, and what it does with the answer.

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/AnalyticsScriptingClasses.h"
#include "Modules/Analytics/Session/AnalyticsSessionService.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Player/PlayerPrefs.h"

#include <utility>

static constexpr char kConfigFile[] = "config";
static constexpr char kValuesFile[] = "values";
static constexpr char kValuesKey[] = "quarn.analytics_values"; // of the preferences, where there is no place for files

// --- The request ---

bool AnalyticsSessionService::AddConfigRequestEvent(EventRecord& event, uint32_t version, const core::string& prefix)
{
    Stamp(event);
    core::string text;
    SerializeEvent(event, nullptr, text, version, prefix.empty() ? kServiceName : prefix.c_str());
    Mutex::AutoLock lock(m_ConfigRequestMutex);
    m_ConfigRequestEvents.push_back(std::move(text));
    return true;
}

bool AnalyticsSessionService::QueueConfigEvent(const core::string& name, ScriptingObjectPtr parameters,
                                               uint32_t version, const core::string& prefix)
{
    ParamsEventRecord event(name, 0);
    ParamsEventRecord::FillFromScriptingObject(event.GetParameters(), parameters);
    return AddConfigRequestEvent(event, version, prefix);
}

bool AnalyticsSessionService::SendDeviceInfoInConfigRequest()
{
    {
        Mutex::AutoLock lock(m_ConfigRequestMutex);
        if (m_DeviceInfoState == kDeviceInfoQueued)
            return true;
        m_DeviceInfoState = kDeviceInfoQueued;
    }
    DeviceInfoEvent event(IsPlayerOptedOut());
    return AddConfigRequestEvent(event, 1, {});
}

bool AnalyticsSessionService::AddAdsIdentity()
{
    ParamsEventRecord event("adsIdentity", 0);
    return m_Identity.TakeAdsIdentity(event) && AddConfigRequestEvent(event, 1, {});
}

void AnalyticsSessionService::SendConfigRequest()
{
    m_Store->NotifyBeforeFetch();
    m_Identity.UpdateDeviceIdentity();
    AddAdsIdentity();
    JSONWrite writer;
    core::string body;
    BuildCommonHeaderEnvelope(m_Identity.GetHeader(), writer, "common", body,
                              uint64_t(AnalyticsClock::GetSeconds() * 1000000));
    body += '\n';
    {
        Mutex::AutoLock lock(m_ConfigRequestMutex);
        for (const core::string& event : m_ConfigRequestEvents)
            (body += event) += '\n';
        m_ConfigRequestEvents.clear();
        if (m_DeviceInfoState == kDeviceInfoQueued)
            m_DeviceInfoState = kDeviceInfoSent;
    }
    m_HasRequestedConfig = true;

    const core::string endPoint = m_Limits.GetConnectConfig().configEndPoint;
    m_CloudEvents.Run(
        [this, url = endPoint.empty() ? m_ConfigUrl : endPoint, body]
        {
            m_LastConfigStatus = -1;
            m_CloudEvents.SendConfigRequest(kConfigFile, url, body);
        });
}

void AnalyticsSessionService::RequestConfigIfAllowed()
{
    if (m_InitializeOnStartup || m_HasRequestedConfig)
        SendConfigRequest();
}

bool AnalyticsSessionService::ResumeInitialization()
{
    if (m_InitializeOnStartup || m_HasRequestedConfig || m_IsConfigReceived)
        return false;
    m_InitializeOnStartup = true;
    if (m_State == kStarted)
        SendConfigRequest();
    return true;
}

void AnalyticsSessionService::RequestConfigRefresh()
{
    if (m_CloudEvents.IsSetUp() && m_IsConfigRefreshReady.exchange(false))
        SendConfigRequest();
}

// --- Its answer ---

void AnalyticsSessionService::OnConfigResponse(uint32_t status)
{
    if (m_State == kStopped)
        return;
    m_LastConfigStatus = int32_t(status);
    m_CloudEvents.Run(
        [this, status]
        {
            ApplyStoredConfig(status != 0);
            m_IsConfigRefreshReady = true;
            if (!m_IsConfigReceived)
                m_Tasks.Schedule<&AnalyticsSessionService::OnConfigReceived>();
        });
}

/// Runs on the thread of the uploads, where the server's answer is stored, too.
void AnalyticsSessionService::ApplyStoredConfig(bool fromServer)
{
    if (m_State == kStopped)
        return;
    core::string content;
    const bool isThere = m_CloudEvents.ReadFile(kConfigFile, content);
    m_Store->ApplyResponse(content, fromServer, isThere, m_LastConfigStatus);
    if (!m_AreValuesLoaded)
    {
        LoadValues();
        m_AreValuesLoaded = true;
    }
}

void AnalyticsSessionService::OnConnectSection(void* userData, const core::string& key, JSONRead& document, bool,
                                               bool isThere)
{
    auto& self = *static_cast<AnalyticsSessionService*>(userData);
    if (!isThere)
        return;
    self.m_Limits.ReadConnectConfig(key.c_str(), document);
    const ConnectConfigValue config = self.m_Limits.GetConnectConfig();
    self.m_IsAnalyticsEnabled = config.isEnabled;
    self.m_Tasks.Schedule<&AnalyticsSessionService::ApplyEventConfigs>();
    if (self.m_Identity.SetConfigLimitsTracking(config.limitUserTracking))
        self.RefreshCommonHeader();
}

void AnalyticsSessionService::ApplyEventConfigs()
{
    m_ContinuousEvents.ApplyEventConfigs(m_Limits.GetConnectConfig().events.limits);
}

void AnalyticsSessionService::OnIdentitySection(void* userData, const core::string& key, JSONRead& document, bool,
                                                bool isThere)
{
    auto& self = *static_cast<AnalyticsSessionService*>(userData);
    if (!isThere || !self.m_Identity.ApplyIdentitySection(key.c_str(), document))
        return;
    self.RefreshCommonHeader();
    self.m_Tasks.Schedule<&AnalyticsSessionService::PublishIdentityToken>();
}

void AnalyticsSessionService::PublishIdentityToken()
{
    CallAnalyticsScript(&AnalyticsScriptingClasses::AnalyticsSessionInfo_CallIdentityTokenChanged,
                        [&](ScriptingInvocation& call) { call.AddString(m_Identity.GetConfiguredToken()); });
}

void AnalyticsSessionService::OnConfigReceived()
{
    if (!m_IsAnalyticsEnabled)
    {
        Mutex::AutoLock lock(m_PendingMutex);
        m_PendingEvents.clear();
    }
    const dynamic_array<uint32_t> intervals = m_Limits.GetConnectConfig().appRunningTimeoutInSec;
    m_AppRunningIndex = 0;
    m_AppRunningInterval = intervals.empty() ? kUsualAppRunningInterval : intervals.front();
    m_IsConfigReceived = true;
    if (m_State != kStarted || std::exchange(m_IsInTransition, true))
        return;
    EnterSession();
    m_IsInTransition = false;
}

DispatchConfig AnalyticsSessionService::MakeDispatchConfig(const ConnectConfigValue& config) const
{
    const GroupingConfig& grouping = config.session.grouping;
    return {.defaultKind = kUploadNewLines,
            .maxKBytesInGroup = grouping.maxKBytesInGroup,
            .maxNumInGroup = grouping.maxNumInGroup,
            .archivedSessionExpiryTimeInSec = grouping.archivedSessionExpiryTimeInSec,
            .maxContinuousRequest = grouping.maxContinuousRequest,
            .maxContinuousRequestTimeoutInSec = grouping.maxContinuousRequestTimeoutInSec,
            .eventsURL = config.eventsEndPoint.empty() ? m_EventsUrl : config.eventsEndPoint,
            .newEventsURL = config.eventsNewEndPoint.empty() ? m_NewEventsUrl : config.eventsNewEndPoint,
            .retryDelays = config.session.dispatchRetryInSec};
}

// --- What is remembered ---

void AnalyticsSessionService::LoadValues()
{
    core::string text;
    if (GetPersistentDataPath().empty())
        text = PlayerPrefs::GetString(kValuesKey, "");
    else
        m_CloudEvents.ReadFile(kValuesFile, text);
    LoadAnalyticsValues(m_Values, text);
}

void AnalyticsSessionService::SaveValues()
{
    if (!m_AreValuesLoaded) // they would replace those that are there
        return;
    core::string text;
    SaveAnalyticsValues(m_Values, text);
    if (GetPersistentDataPath().empty())
        PlayerPrefs::SetString(kValuesKey, text);
    else
        m_CloudEvents.WriteFile(kValuesFile, text);
}
