#pragma once

#include "ScriptClasses/QuarnEngine.h"

#include <functional>

// The engine's online services, as a game's scripts see them.

namespace QuarnEngine::Connect
{

/// The project's settings for them. A change holds until the game ends.
struct QuarnConnectSettings
{
    static bool GetEnabled() { return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_enabled", bool>(); }
    static void SetEnabled(bool enabled)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_enabled">(enabled);
    }
    static bool GetTestMode() { return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_testMode", bool>(); }
    static void SetTestMode(bool testMode)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_testMode">(testMode);
    }
    static int32_t GetTestInitMode()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_testInitMode", int32_t>();
    }
    static void SetTestInitMode(int32_t mode)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_testInitMode">(mode);
    }
    static std::string GetEventUrl()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_eventUrl", std::string>();
    }
    static void SetEventUrl(const std::string& url)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_eventUrl">(url);
    }
    static std::string GetEventOldUrl()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_eventOldUrl", std::string>();
    }
    static void SetEventOldUrl(const std::string& url)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_eventOldUrl">(url);
    }
    static std::string GetConfigUrl()
    {
        return CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::get_configUrl", std::string>();
    }
    static void SetConfigUrl(const std::string& url)
    {
        CallEngine<"QuarnEngine.Connect.QuarnConnectSettings::set_configUrl">(url);
    }
};

} // namespace QuarnEngine::Connect

namespace QuarnEngine::Advertisements
{

struct QuarnAdsSettings
{
    static bool GetEnabled() { return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::get_enabled", bool>(); }
    static void SetEnabled(bool enabled)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::set_enabled">(enabled);
    }
    static bool GetInitializeOnStartup()
    {
        return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::get_initializeOnStartup", bool>();
    }
    static void SetInitializeOnStartup(bool initialize)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::set_initializeOnStartup">(initialize);
    }
    static bool GetTestMode()
    {
        return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::get_testMode", bool>();
    }
    static void SetTestMode(bool testMode)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::set_testMode">(testMode);
    }
    static std::string GetGameId(int32_t platform)
    {
        return CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::GetGameId", std::string>(platform);
    }
    static void SetGameId(int32_t platform, const std::string& id)
    {
        CallEngine<"QuarnEngine.Advertisements.QuarnAdsSettings::SetGameId">(platform, id);
    }
};

} // namespace QuarnEngine::Advertisements

namespace QuarnEngine::CrashReportHandler
{

/// Reports exceptions and crashes to the developers.
struct CrashReportHandler
{
    static bool GetEnableCaptureExceptions()
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::get_enableCaptureExceptions", bool>();
    }
    static void SetEnableCaptureExceptions(bool enable)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::set_enableCaptureExceptions">(enable);
    }
    /// The number of the log's messages that go into a report.
    static uint32_t GetLogBufferSize()
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::get_logBufferSize", uint32_t>();
    }
    static void SetLogBufferSize(uint32_t size)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::set_logBufferSize">(size);
    }
    static std::string GetInstallationIdentifier()
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::get_installationIdentifier",
                          std::string>();
    }
    static void SetInstallationIdentifier(const std::string& identifier)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::set_installationIdentifier">(identifier);
    }
    /// Returns null if there is none.
    static String* GetUserMetadata(const std::string& key)
    {
        return CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::GetUserMetadata", String*>(key);
    }
    static void SetUserMetadata(const std::string& key, String* value)
    {
        CallEngine<"QuarnEngine.CrashReportHandler.CrashReportHandler::SetUserMetadata">(key, value);
    }
    static void SetUserMetadata(const std::string& key, const std::string& value)
    {
        SetUserMetadata(key, String::New(value));
    }
};

} // namespace QuarnEngine::CrashReportHandler

// --- Statistics ---

namespace QuarnEngine::Analytics
{

enum class AnalyticsResult : uint32_t
{
    Ok,
    NotInitialized,
    AnalyticsDisabled,
    TooManyItems,
    SizeLimitReached,
    TooManyRequests,
    InvalidData
};

enum class AnalyticsSessionState : int32_t
{
    Stopped,
    Started,
    Paused,
    Resumed
};

/// An event of the game's own, with what belongs to it:
///
///     auto* const done = New<Analytics::CustomEventData>("levelDone");
///     done->AddInt32("level", 3);
///     Analytics::Analytics::CustomEvent(done);
struct CustomEventData : System::Object
{
    CustomEventData() {}
    explicit CustomEventData(const std::string& name)
        : m_Ptr(CallEngine<"QuarnEngine.Analytics.CustomEventData::Internal_Create", void*>(this, name))
    {
    }
    ~CustomEventData() { CallEngine<"QuarnEngine.Analytics.CustomEventData::Internal_Destroy">(m_Ptr); }

    // These return false if there is such a name already: the first value stays.

    bool AddString(const std::string& key, const std::string& value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddString", bool>(this, key, value);
    }
    bool AddInt32(const std::string& key, int32_t value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddInt32", bool>(this, key, value);
    }
    bool AddInt64(const std::string& key, int64_t value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddInt64", bool>(this, key, value);
    }
    bool AddUInt32(const std::string& key, uint32_t value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddUInt32", bool>(this, key, value);
    }
    bool AddUInt64(const std::string& key, uint64_t value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddUInt64", bool>(this, key, value);
    }
    bool AddBool(const std::string& key, bool value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddBool", bool>(this, key, value);
    }
    bool AddDouble(const std::string& key, double value)
    {
        return CallEngine<"QuarnEngine.Analytics.CustomEventData::AddDouble", bool>(this, key, value);
    }

    void* m_Ptr = nullptr; // first: the player reads it
};

#define CALL "QuarnEngine.Analytics.Analytics::"
struct Analytics
{
    static bool IsInitialized() { return CallEngine<CALL "IsInitialized", bool>(); }
    static AnalyticsResult ResumeInitialization()
    {
        return CallEngine<CALL "ResumeInitializationInternal", AnalyticsResult>();
    }
    static bool GetInitializeOnStartup() { return CallEngine<CALL "get_initializeOnStartupInternal", bool>(); }
    static void SetInitializeOnStartup(bool value) { CallEngine<CALL "set_initializeOnStartupInternal">(value); }
    static bool GetEnabled() { return CallEngine<CALL "get_enabledInternal", bool>(); }
    static void SetEnabled(bool enabled) { CallEngine<CALL "set_enabledInternal">(enabled); }
    static bool GetPlayerOptedOut() { return CallEngine<CALL "get_playerOptedOutInternal", bool>(); }
    static std::string GetEventUrl() { return CallEngine<CALL "get_eventUrlInternal", std::string>(); }
    static std::string GetConfigUrl() { return CallEngine<CALL "get_configUrlInternal", std::string>(); }
    static std::string GetDashboardUrl() { return CallEngine<CALL "get_dashboardUrlInternal", std::string>(); }
    static bool GetLimitUserTracking() { return CallEngine<CALL "get_limitUserTrackingInternal", bool>(); }
    static void SetLimitUserTracking(bool limit) { CallEngine<CALL "set_limitUserTrackingInternal">(limit); }
    static bool GetDeviceStatsEnabled() { return CallEngine<CALL "get_deviceStatsEnabledInternal", bool>(); }
    static void SetDeviceStatsEnabled(bool enabled) { CallEngine<CALL "set_deviceStatsEnabledInternal">(enabled); }
    static bool FlushEvents() { return CallEngine<CALL "FlushArchivedEvents", bool>(); }

    static AnalyticsResult Transaction(const std::string& productId, double amount, const std::string& currency,
                                       const std::string& receiptData = {}, const std::string& signature = {},
                                       bool usesPurchaseService = false)
    {
        return CallEngine<CALL "Transaction", AnalyticsResult>(productId, amount, currency, receiptData, signature,
                                                               usesPurchaseService);
    }

    static AnalyticsResult CustomEvent(const std::string& name)
    {
        return CallEngine<CALL "SendCustomEventName", AnalyticsResult>(name);
    }
    static AnalyticsResult CustomEvent(CustomEventData* event)
    {
        return CallEngine<CALL "SendCustomEvent", AnalyticsResult>(event);
    }
    static AnalyticsResult IsCustomEventEnabled(const std::string& name)
    {
        return CallEngine<CALL "IsCustomEventWithLimitEnabled", AnalyticsResult>(name);
    }
    static AnalyticsResult EnableCustomEvent(const std::string& name, bool enabled)
    {
        return CallEngine<CALL "EnableCustomEventWithLimit", AnalyticsResult>(name, enabled);
    }

    // Events that a package registers, each with a limit for an hour

    static AnalyticsResult RegisterEvent(const std::string& name, int32_t maxEventPerHour, int32_t maxItems,
                                         const std::string& vendorKey, int32_t version = 1,
                                         const std::string& prefix = {})
    {
        return CallEngine<CALL "RegisterEventWithLimit", AnalyticsResult>(name, maxEventPerHour, maxItems, vendorKey,
                                                                          version, prefix, std::string(), true);
    }
    static AnalyticsResult RegisterEvents(Array<System::String*>* names, int32_t maxEventPerHour, int32_t maxItems,
                                          const std::string& vendorKey, int32_t version = 1,
                                          const std::string& prefix = {})
    {
        return CallEngine<CALL "RegisterEventsWithLimit", AnalyticsResult>(names, maxEventPerHour, maxItems, vendorKey,
                                                                           version, prefix, std::string(), true);
    }
    static AnalyticsResult SendEvent(const std::string& name, System::Object* parameters, int32_t version = 1,
                                     const std::string& prefix = {})
    {
        return CallEngine<CALL "SendEventWithLimit", AnalyticsResult>(name, parameters, version, prefix);
    }
    static AnalyticsResult SetEventEndPoint(const std::string& name, const std::string& endPoint, int32_t version = 1,
                                            const std::string& prefix = {})
    {
        return CallEngine<CALL "SetEventWithLimitEndPoint", AnalyticsResult>(name, endPoint, version, prefix);
    }
    static AnalyticsResult SetEventPriority(const std::string& name, int32_t priority, int32_t version = 1,
                                            const std::string& prefix = {})
    {
        return CallEngine<CALL "SetEventWithLimitPriority", AnalyticsResult>(name, priority, version, prefix);
    }
    static AnalyticsResult EnableEvent(const std::string& name, bool enabled, int32_t version = 1,
                                       const std::string& prefix = {})
    {
        return CallEngine<CALL "EnableEventWithLimit", AnalyticsResult>(name, enabled, version, prefix);
    }
    static AnalyticsResult IsEventEnabled(const std::string& name, int32_t version = 1, const std::string& prefix = {})
    {
        return CallEngine<CALL "IsEventWithLimitEnabled", AnalyticsResult>(name, version, prefix);
    }
    /// Returns whether the event was taken.
    static bool QueueEvent(const std::string& name, System::Object* parameters, int32_t version = 1,
                           const std::string& prefix = {})
    {
        return CallEngine<CALL "QueueEvent", uint32_t>(name, parameters, version, prefix) != 0;
    }
};
#undef CALL

#define CALL "QuarnEngine.Analytics.AnalyticsSessionInfo::"
struct AnalyticsSessionInfo
{
    static inline std::function<void(AnalyticsSessionState state, int64_t sessionId, int64_t elapsedTime, bool isNew)>
        sessionStateChanged;
    static inline std::function<void(const std::string& token)> identityTokenChanged;

    static AnalyticsSessionState GetSessionState()
    {
        return CallEngine<CALL "get_sessionState", AnalyticsSessionState>();
    }
    static int64_t GetSessionId() { return CallEngine<CALL "get_sessionId", int64_t>(); }
    static int64_t GetSessionCount() { return CallEngine<CALL "get_sessionCount", int64_t>(); }
    /// Returns the time since the session began, in milliseconds.
    static int64_t GetSessionElapsedTime() { return CallEngine<CALL "get_sessionElapsedTime", int64_t>(); }
    static bool GetSessionFirstRun() { return CallEngine<CALL "get_sessionFirstRun", bool>(); }
    static std::string GetUserId() { return CallEngine<CALL "get_userId", std::string>(); }
    static std::string GetIdentityToken() { return CallEngine<CALL "get_identityTokenInternal", std::string>(); }
    static std::string GetCustomUserId() { return CallEngine<CALL "get_customUserIdInternal", std::string>(); }
    static void SetCustomUserId(const std::string& id) { CallEngine<CALL "set_customUserIdInternal">(id); }
    static std::string GetCustomDeviceId() { return CallEngine<CALL "get_customDeviceIdInternal", std::string>(); }
    static void SetCustomDeviceId(const std::string& id) { CallEngine<CALL "set_customDeviceIdInternal">(id); }
};
#undef CALL

/// Events that sum up a value. A delegate without parameters gives it; `typeName` is that of its result, such as
/// "System.Int32".
#define CALL "QuarnEngine.Analytics.ContinuousEvent::"
struct ContinuousEvent
{
    static AnalyticsResult RegisterCollector(const std::string& typeName, const std::string& metricName,
                                             System::Delegate* delegate)
    {
        return CallEngine<CALL "InternalRegisterCollector", AnalyticsResult>(typeName, metricName, delegate);
    }
    template <class T>
    static AnalyticsResult SetEventHistogramThresholds(const std::string& typeName, const std::string& eventName,
                                                       Array<T>* thresholds, int32_t version = 1,
                                                       const std::string& prefix = {})
    {
        return CallEngine<CALL "InternalSetEventHistogramThresholds", AnalyticsResult>(
            typeName, eventName, int32_t(thresholds->Length()), thresholds, version, prefix);
    }
    template <class T>
    static AnalyticsResult SetCustomEventHistogramThresholds(const std::string& typeName, const std::string& eventName,
                                                             Array<T>* thresholds)
    {
        return CallEngine<CALL "InternalSetCustomEventHistogramThresholds", AnalyticsResult>(
            typeName, eventName, int32_t(thresholds->Length()), thresholds);
    }
    /// Has the value asked for every `interval` seconds, and the event sent every `period` seconds.
    static AnalyticsResult ConfigureCustomEvent(const std::string& eventName, const std::string& metricName,
                                                float interval, float period, bool enabled = true)
    {
        return CallEngine<CALL "InternalConfigureCustomEvent", AnalyticsResult>(eventName, metricName, enabled,
                                                                                interval, period);
    }
    static AnalyticsResult ConfigureEvent(const std::string& eventName, const std::string& metricName, float interval,
                                          float period, bool enabled = true, int32_t version = 1,
                                          const std::string& prefix = {})
    {
        return CallEngine<CALL "InternalConfigureEvent", AnalyticsResult>(eventName, metricName, enabled, version,
                                                                          prefix, interval, period);
    }
};
#undef CALL

} // namespace QuarnEngine::Analytics

namespace QuarnEngine::Analytics
{

/// Reports how the game performs to the developers.
#define CALL "QuarnEngine.Analytics.PerformanceReporting::"
struct PerformanceReporting
{
    static bool GetEnabled() { return CallEngine<CALL "get_enabled", bool>(); }
    static void SetEnabled(bool enabled) { CallEngine<CALL "set_enabled">(enabled); }
    /// Returns the time in microseconds.
    static int64_t GetGraphicsInitializationFinishTime()
    {
        return CallEngine<CALL "get_graphicsInitializationFinishTime", int64_t>();
    }
};
#undef CALL

} // namespace QuarnEngine::Analytics

// --- Settings from the server ---

namespace QuarnEngine
{

/// The settings that the server has in the section "prefs":
///
///     RemoteSettings::Updated = [] { boxes = RemoteSettings::GetInt("boxes", 5); };
#define CALL "QuarnEngine.RemoteSettings::"
struct RemoteSettings
{
    static inline std::function<void()> Updated;
    static inline std::function<void()> BeforeFetchFromServer;
    static inline std::function<void(bool wasUpdatedFromServer, bool settingsChanged, int32_t serverResponse)>
        Completed;

    static void ForceUpdate() { CallEngine<CALL "ForceUpdate">(); }
    static bool WasLastUpdatedFromServer() { return CallEngine<CALL "WasLastUpdatedFromServer", bool>(); }
    static int32_t GetInt(const std::string& key, int32_t defaultValue = 0)
    {
        return CallEngine<CALL "GetInt", int32_t>(key, defaultValue);
    }
    static int64_t GetLong(const std::string& key, int64_t defaultValue = 0)
    {
        return CallEngine<CALL "GetLong", int64_t>(key, defaultValue);
    }
    static float GetFloat(const std::string& key, float defaultValue = 0)
    {
        return CallEngine<CALL "GetFloat", float>(key, defaultValue);
    }
    static std::string GetString(const std::string& key, const std::string& defaultValue = {})
    {
        return CallEngine<CALL "GetString", std::string>(key, defaultValue);
    }
    static bool GetBool(const std::string& key, bool defaultValue = false)
    {
        return CallEngine<CALL "GetBool", bool>(key, defaultValue);
    }
    static bool HasKey(const std::string& key) { return CallEngine<CALL "HasKey", bool>(key); }
    static int32_t GetCount() { return CallEngine<CALL "GetCount", int32_t>(); }
    static Array<System::String*>* GetKeys() { return CallEngine<CALL "GetKeys", Array<System::String*>*>(); }
    /// Fills the stored fields of an object. If it is null, a new one is made.
    template <class T>
    static T* GetObject(const std::string& key = {}, T* defaultValue = nullptr)
    {
        return static_cast<T*>(
            CallEngine<CALL "GetAsScriptingObject", System::Object*>(System::Type::Of<T>(), defaultValue, key));
    }
};
#undef CALL

/// Settings from a section of any name, with the same functions.
#define CALL "QuarnEngine.RemoteConfigSettings::"
struct RemoteConfigSettings : System::Object
{
    RemoteConfigSettings() {}
    explicit RemoteConfigSettings(const std::string& configKey)
        : m_Ptr(CallEngine<"QuarnEngine.RemoteConfigSettings::Internal_Create", void*>(this, configKey))
    {
    }
    ~RemoteConfigSettings() { Dispose(); }

    /// Call this when the settings are no longer needed. Reading anything afterwards throws.
    void Dispose() { CallEngine<"QuarnEngine.RemoteConfigSettings::Internal_Destroy">(std::exchange(m_Ptr, nullptr)); }

    static bool QueueConfig(const std::string& name, System::Object* parameters, int32_t version = 1,
                            const std::string& prefix = {})
    {
        return CallEngine<CALL "QueueConfig", bool>(name, parameters, version, prefix);
    }
    static bool SendDeviceInfoInConfigRequest() { return CallEngine<CALL "SendDeviceInfoInConfigRequest", bool>(); }
    static void AddSessionTag(const std::string& tag) { CallEngine<CALL "AddSessionTag">(tag); }

    void ForceUpdate() { CallEngine<CALL "ForceUpdate">(this); }
    bool WasLastUpdatedFromServer() { return CallEngine<CALL "WasLastUpdatedFromServer", bool>(this); }
    int32_t GetInt(const std::string& key, int32_t defaultValue = 0)
    {
        return CallEngine<CALL "GetInt", int32_t>(this, key, defaultValue);
    }
    int64_t GetLong(const std::string& key, int64_t defaultValue = 0)
    {
        return CallEngine<CALL "GetLong", int64_t>(this, key, defaultValue);
    }
    float GetFloat(const std::string& key, float defaultValue = 0)
    {
        return CallEngine<CALL "GetFloat", float>(this, key, defaultValue);
    }
    std::string GetString(const std::string& key, const std::string& defaultValue = {})
    {
        return CallEngine<CALL "GetString", std::string>(this, key, defaultValue);
    }
    bool GetBool(const std::string& key, bool defaultValue = false)
    {
        return CallEngine<CALL "GetBool", bool>(this, key, defaultValue);
    }
    bool HasKey(const std::string& key) { return CallEngine<CALL "HasKey", bool>(this, key); }
    int32_t GetCount() { return CallEngine<CALL "GetCount", int32_t>(this); }
    Array<System::String*>* GetKeys() { return CallEngine<CALL "GetKeys", Array<System::String*>*>(this); }
    template <class T>
    T* GetObject(const std::string& key = {}, T* defaultValue = nullptr)
    {
        return static_cast<T*>(
            CallEngine<CALL "GetAsScriptingObject", System::Object*>(this, System::Type::Of<T>(), defaultValue, key));
    }

    // These are for reading maps and lists: see RemoteConfigSettingsHelper.
    void UseSafeLock() { CallEngine<CALL "UseSafeLock">(this); }
    void ReleaseSafeLock() { CallEngine<CALL "ReleaseSafeLock">(this); }
    void* GetSafeTopMap() { return CallEngine<CALL "GetSafeTopMap", void*>(this); }

    void* m_Ptr = nullptr; // first: the player reads it
    std::function<void(bool wasUpdatedFromServer)> Updated;
};
#undef CALL

/// Reads maps and lists of settings, as long as the lock of their settings is held.
#define CALL "QuarnEngine.RemoteConfigSettingsHelper::"
struct RemoteConfigSettingsHelper
{
    enum class Tag : int32_t
    {
        kUnknown,
        kIntVal,
        kInt64Val,
        kUInt64Val,
        kDoubleVal,
        kBoolVal,
        kStringVal,
        kArrayVal,
        kMixedArrayVal,
        kMapVal
    };

    static void* GetSafeMap(void* map, const std::string& key)
    {
        return CallEngine<CALL "GetSafeMap", void*>(map, key);
    }
    static Array<System::String*>* GetSafeMapKeys(void* map)
    {
        return CallEngine<CALL "GetSafeMapKeys", Array<System::String*>*>(map);
    }
    static Array<Tag>* GetSafeMapTypes(void* map) { return CallEngine<CALL "GetSafeMapTypes", Array<Tag>*>(map); }
    static int64_t GetSafeNumber(void* map, const std::string& key, int64_t defaultValue)
    {
        return CallEngine<CALL "GetSafeNumber", int64_t>(map, key, defaultValue);
    }
    static float GetSafeFloat(void* map, const std::string& key, float defaultValue)
    {
        return CallEngine<CALL "GetSafeFloat", float>(map, key, defaultValue);
    }
    static bool GetSafeBool(void* map, const std::string& key, bool defaultValue)
    {
        return CallEngine<CALL "GetSafeBool", bool>(map, key, defaultValue);
    }
    static std::string GetSafeStringValue(void* map, const std::string& key, const std::string& defaultValue)
    {
        return CallEngine<CALL "GetSafeStringValue", std::string>(map, key, defaultValue);
    }
    static void* GetSafeArray(void* map, const std::string& key)
    {
        return CallEngine<CALL "GetSafeArray", void*>(map, key);
    }
    static int64_t GetSafeArraySize(void* array) { return CallEngine<CALL "GetSafeArraySize", int64_t>(array); }
    static void* GetSafeArrayArray(void* array, int64_t i)
    {
        return CallEngine<CALL "GetSafeArrayArray", void*>(array, i);
    }
    static void* GetSafeArrayMap(void* array, int64_t i) { return CallEngine<CALL "GetSafeArrayMap", void*>(array, i); }
    static Tag GetSafeArrayType(void* array, int64_t i) { return CallEngine<CALL "GetSafeArrayType", Tag>(array, i); }
    static int64_t GetSafeNumberArray(void* array, int64_t i)
    {
        return CallEngine<CALL "GetSafeNumberArray", int64_t>(array, i);
    }
    static float GetSafeArrayFloat(void* array, int64_t i)
    {
        return CallEngine<CALL "GetSafeArrayFloat", float>(array, i);
    }
    static bool GetSafeArrayBool(void* array, int64_t i) { return CallEngine<CALL "GetSafeArrayBool", bool>(array, i); }
    static std::string GetSafeArrayStringValue(void* array, int64_t i)
    {
        return CallEngine<CALL "GetSafeArrayStringValue", std::string>(array, i);
    }
};
#undef CALL

} // namespace QuarnEngine
