#pragma once

#include "Modules/Analytics/Continuous/ContinuousEventManager.h"
#include "Modules/Analytics/Events/AnalyticsValues.h"
#include "Modules/Analytics/Events/EventLimits.h"
#include "Modules/Analytics/Identity/AnalyticsIdentity.h"
#include "Modules/Analytics/Identity/DeviceInfoEvent.h"
#include "Modules/Analytics/MainThreadTasks.h"
#include "Modules/Analytics/RemoteSettings/RemoteConfigSettings.h"
#include "Modules/Analytics/Upload/CloudEventService.h"
#include "Runtime/Modules/AnalyticsInterface.h"

#include <optional>
#include <set>

/// Follows the player's sessions, and sends events about them and about all else that is worth telling:
///
///     ParamsEventRecord event("levelDone", 0);
///     event.GetParameters().Transfer(level, "level");
///     service.QueueEvent(event, {.prefix = "game"});
///
/// A session begins with the configuration: first the one that the last run has kept, then the server's answer. Until
/// that is there, events wait. Without addresses in the project's settings, nothing ever happens.
///
/// Sessions are the main thread's. Any thread may queue events, and some of the configuration comes on others.
class AnalyticsSessionService : public AnalyticsInterface, public EventLimitsOwner, CloudEventServiceListener
{
public:
    AnalyticsSessionService();
    AnalyticsSessionService(const AnalyticsSessionService&) = delete;
    virtual ~AnalyticsSessionService();

    // From then on it follows the player.
    virtual void Register();
    virtual void Unregister();

    // --- Events ---

    bool QueueEvent(EventRecord& event, const EventDelivery& delivery) override;
    /// Queues an event that doesn't wait for the session to run.
    bool QueueEventNow(EventRecord& event, uint32_t version = 1);
    /// Returns false while nobody is allowed to send anything.
    bool IsSendingAllowed() const;
    bool AreEventsAllowed() const override { return m_IsAnalyticsEnabled && IsSendingAllowed(); }
    /// Switches a service on or off. Events may be sent as long as one is on.
    void SetServiceEnabled(core::string_ref name, bool isEnabled);

    // What modules send: see AnalyticsInterface
    using AnalyticsInterface::SendEvent;
    using AnalyticsInterface::SendEventJson;
    int32_t SendApiUsage(const core::string& apiName) override;
    int32_t SendEvent(const core::string& name, JSONWrite& parameters, uint32_t version,
                      const core::string& prefix) override;
    int32_t SendEventJson(const core::string& name, const core::string& json, uint32_t version,
                          const core::string& prefix) override;
    bool RegisterEventWithLimit(const core::string& name, uint32_t maxEventPerHour, uint32_t maxItems,
                                const core::string& vendorKey, uint32_t version, const core::string& prefix,
                                const core::string& assemblyInfo) override;
    bool IsExternalAnalyticsEnabled() override { return m_Identity.IsExternalAnalyticsEnabled(); }
    void SetExternalAnalyticsEnabled(bool isEnabled) override;

    /// Queues an event with the fields of a script's object.
    bool QueueScriptEvent(const core::string& name, ScriptingObjectPtr parameters, uint32_t version,
                          const core::string& prefix);
    /// Sends what waits in containers.
    bool FlushArchivedEvents() { return m_CloudEvents.ForceFlush(); }

    // --- The configuration ---

    /// Queues an event that goes along with the next request for the configuration, and thus before all other events.
    bool QueueConfigEvent(const core::string& name, ScriptingObjectPtr parameters, uint32_t version,
                          const core::string& prefix);
    bool SendDeviceInfoInConfigRequest();
    /// Asks the server again, if it has answered since the last time.
    void RequestConfigRefresh();
    /// Asks the server for the first time, if the project doesn't do so by itself. Returns false when there is nothing
    /// to do.
    bool ResumeInitialization();

    // --- What scripts set ---

    bool GetInitializeOnStartup() const { return m_InitializeOnStartup; }
    void SetInitializeOnStartup(bool initialize) { m_InitializeOnStartup = initialize; }
    bool IsDeviceStatsEnabled() const;
    void SetDeviceStatsEnabled(bool isEnabled);
    bool IsPlayerOptedOut() const;
    bool IsTrackingLimited() const { return m_Identity.IsTrackingLimited(); }
    void SetLimitUserTracking(bool isLimited);
    void SetCustomUserId(const core::string& id);
    void SetCustomDeviceId(const core::string& id);
    void AddSessionTag(const core::string& tag);

    const AnalyticsIdentity& GetIdentity() const { return m_Identity; }
    EventLimits& GetEventLimits() { return m_Limits; }
    ContinuousEvent::Manager& GetContinuousEventManager() { return m_ContinuousEvents; }
    RemoteConfigStore& GetRemoteConfigStore() const { return *m_Store; }
    RemoteConfigSettings& GetRemoteSettings() { return m_RemoteSettings; }

    enum State : uint32_t
    {
        kCreated,
        kInitialized,
        kStarted, ///< waits for the configuration
        kRunning,
        kPaused,
        kStopped
    };
    State GetState() const { return m_State; }

protected:
    virtual void InitializeSession();

    void SetContinuousEventEnabled(const core::string& name, bool isEnabled) override
    {
        m_ContinuousEvents.SetEventEnabled(name, isEnabled);
    }
    uint64_t GetTime() const override;

    bool m_InitializeOnStartup = true;

private:
    static constexpr char kServiceName[] = "analytics";
    static constexpr uint32_t kUsualAppRunningInterval = 3600; // seconds

    // Sessions
    static void OnPlayerSessionStateChanged(void* self, uint32_t sessionState, uint64_t sessionId, uint64_t elapsedTime,
                                            uint64_t sessionCount, uint32_t reason);
    void OnSessionBeginsOrGoesOn();
    void OnSessionPaused();
    bool ApplySettings();
    bool HaveSettingsChanged() const;
    void StartSession();
    void ResumeSession();
    void PauseSession();
    void StopSession();
    bool CloseService();
    void EnterSession(); ///< as far as the configuration allows

    // Every frame
    static void AnalyticsCoreStatsUpdate();
    void CheckAppRunning(double now);
    uint32_t GetNextAppRunningInterval();

    // Events
    static void Stamp(EventRecord& event);
    bool Enqueue(QueuedEvent event, bool isImmediate);
    void FlushPendingEvents();
    void SendAppRunning();
    void SendVersions(const char* eventName, const core::string& engineVersion, const core::string& appVersion);
    void CheckDeviceInfoAndVersions(bool wasInstalled);
    bool OnDispatcherStopping() override;
    void RefreshCommonHeader();

    // The configuration, in AnalyticsSessionConfig.cpp as what follows
    bool AddConfigRequestEvent(EventRecord& event, uint32_t version, const core::string& prefix);
    bool AddAdsIdentity();
    void SendConfigRequest();
    void OnConfigResponse(uint32_t status) override;
    void ApplyStoredConfig(bool fromServer);
    void ApplyEventConfigs();
    void RequestConfigIfAllowed();
    void OnConfigReceived();
    static void OnConnectSection(void* self, const core::string& key, JSONRead& document, bool fromServer,
                                 bool isThere);
    static void OnIdentitySection(void* self, const core::string& key, JSONRead& document, bool fromServer,
                                  bool isThere);
    void PublishIdentityToken();
    DispatchConfig MakeDispatchConfig(const ConnectConfigValue& config) const;

    // What is remembered
    void LoadValues();
    void SaveValues();

    std::atomic<State> m_State{kCreated};
    bool m_IsRegistered = false;
    bool m_IsInTransition = false;
    bool m_IsNewSession = false;
    bool m_IsStartOwed = false; // the new session has not been told of yet
    uint64_t m_SessionId = 0;

    // From the project's settings
    core::string m_CloudProjectId;
    core::string m_LocalProjectId;
    core::string m_ConfigUrl;
    core::string m_EventsUrl;
    core::string m_NewEventsUrl;
    uint32_t m_ClearFlags = 0;

    // Who may send
    std::atomic<bool> m_IsAnalyticsEnabled{true}; // as the configuration has it
    bool m_IsDeviceStatsEnabled = false;
    std::set<core::string, std::less<>> m_EnabledServices;
    std::atomic<bool> m_HasEnabledService{false};
    mutable std::atomic<bool> m_HasPackageWithStats{false}; // a copy of the project's setting for other threads

    // The configuration
    std::atomic<bool> m_IsConfigReceived{false};
    std::atomic<bool> m_IsConfigRefreshReady{false};
    std::atomic<int32_t> m_LastConfigStatus{-1};
    bool m_HasRequestedConfig = false;
    Mutex m_ConfigRequestMutex; // guards the next two
    dynamic_array<core::string> m_ConfigRequestEvents;
    enum DeviceInfoState
    {
        kDeviceInfoNotTold,
        kDeviceInfoQueued,
        kDeviceInfoSent
    } m_DeviceInfoState = kDeviceInfoNotTold;

    // What the last run has left
    std::atomic<bool> m_AreValuesLoaded{false}; // the values are the main thread's from then on
    AnalyticsValues m_Values;
    DeviceInfoSnapshot m_DeviceInfo;

    // "appRunning"
    std::optional<uint32_t> m_AppRunningLast; // in whole seconds; none before the first frame of a session
    uint32_t m_AppRunningInterval = kUsualAppRunningInterval;
    size_t m_AppRunningIndex = 0;
    double m_LastUpdateTime = 0;

    Mutex m_PendingMutex; // guards the list; never held while an event goes on
    dynamic_array<QueuedEvent> m_PendingEvents;

    RemoteConfigStore* m_Store = new RemoteConfigStore;
    RemoteConfigSettings m_RemoteSettings{"prefs"};
    AnalyticsIdentity m_Identity;
    EventLimits m_Limits{*this};
    ContinuousEvent::Manager m_ContinuousEvents{*this, m_Limits};
    MainThreadTasks<AnalyticsSessionService> m_Tasks{*this};
    CloudEventService m_CloudEvents; // ends first
};
