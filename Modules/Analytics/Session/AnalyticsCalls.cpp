#include "Modules/Analytics/Session/AnalyticsCalls.h"

#include "Modules/Analytics/Events/CustomEventData.h"
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Export/InternalCalls.h"

// Scripts may call when there is no service: it ends before the last of them. They are told what a game without
// statistics would say, and change nothing.

namespace
{
using Service = AnalyticsService;

/// Asks the service, if there is one.
template <class Result, class Ask>
Result AskService(Result otherwise, Ask ask)
{
    Service* const service = GetAnalyticsService();
    return service ? Result(ask(*service)) : otherwise;
}

/// An operation of the service, of its limits or of what it gathers, with the arguments that scripts pass.
template <auto kCall, class Signature>
struct ServiceCall;
template <auto kCall, class Result, class Target, class... Arguments>
struct ServiceCall<kCall, Result (*)(Target&, Arguments...)>
{
    static uint32_t Run(Arguments... arguments)
    {
        Service* const service = GetAnalyticsService();
        constexpr bool kIsGathering = std::is_same_v<Target, ContinuousEvent::Manager>;
        if (!service)
            return kIsGathering ? kAnalyticsDisabled : kAnalyticsNotInProject;
        if constexpr (kIsGathering)
            return (service->GetContinuousEventManager().*kCall)(arguments...);
        else if constexpr (std::is_same_v<Target, EventLimits>)
        {
            const AnalyticsResult result = service->CheckAvailability();
            return result == kAnalyticsOk ? (service->GetEventLimits().*kCall)(arguments...) : result;
        }
        else
            return (service->*kCall)(arguments...);
    }
};
template <auto kCall>
using ServiceCallOf = ServiceCall<kCall, decltype(InternalCallDetail::SignatureOf(kCall))>;

template <auto kCall>
void BindServiceCall(const char* name)
{
    BindInternalCall<&ServiceCallOf<kCall>::Run>(name);
}

template <auto kGet, auto kSet>
void BindSwitch(const char* name)
{
    BindProperty<[] { return AskService(false, [](Service& service) { return (service.*kGet)(); }); },
                 [](bool value)
                 {
                     if (Service* const service = GetAnalyticsService())
                         (service->*kSet)(value);
                 }>("QuarnEngine.Analytics.Analytics", name);
}

template <auto kGet>
void BindUrl(const char* name)
{
    BindInternalCall(name,
                     []
                     {
                         const QuarnConnectSettings* const settings = GetQuarnConnectSettings();
                         return settings ? (settings->*kGet)() : core::string();
                     });
}

template <auto kGet, class T>
void BindSessionInfo(const char* name)
{
    BindInternalCall(name,
                     []
                     {
                         const PlayerSessionInfo* const session = GetPlayerSessionInfo();
                         return session ? T((session->*kGet)()) : T();
                     });
}

uint32_t RegisterEventWithLimit(const core::string& name, uint32_t maxEventPerHour, uint32_t maxItems,
                                const core::string& vendorKey, uint32_t version, const core::string& prefix,
                                const core::string& assemblyInfo, bool)
{
    return ServiceCallOf<&EventLimits::RegisterEventWithLimit>::Run(name, maxEventPerHour, maxItems, vendorKey, version,
                                                                    prefix, assemblyInfo);
}

/// Registers several events at once, whatever becomes of single ones.
uint32_t RegisterEventsWithLimit(const dynamic_array<core::string>& names, uint32_t maxEventPerHour, uint32_t maxItems,
                                 const core::string& vendorKey, uint32_t version, const core::string& prefix,
                                 const core::string& assemblyInfo, bool isReserved)
{
    for (const core::string& name : names)
        RegisterEventWithLimit(name, maxEventPerHour, maxItems, vendorKey, version, prefix, assemblyInfo, isReserved);
    return ServiceCallOf<&Service::CheckAvailability>::Run();
}

uint32_t ResumeInitialization()
{
    const uint32_t result = ServiceCallOf<&Service::CheckAvailability>::Run();
    if (result == kAnalyticsOk)
        GetAnalyticsService()->ResumeInitialization();
    return result;
}
} // namespace

#define ANALYTICS "QuarnEngine.Analytics.Analytics::"

static uint32_t SendCustomEvent(Held<CustomEventData> event)
{
    return AskService<uint32_t>(event ? kAnalyticsNotInProject : kAnalyticsInvalidData,
                                [&](Service& service) { return service.SendCustomEvent(event); });
}

static uint32_t QueueEvent(const core::string& name, ScriptingObjectPtr parameters, uint32_t version,
                           const core::string& prefix)
{
    return AskService<uint32_t>(0, [&](Service& service)
                                { return service.QueueScriptEvent(name, parameters, version, prefix); });
}

void BindAnalytics()
{
    BindInternalCall(ANALYTICS "IsInitialized", [] { return GetAnalyticsService() != nullptr; });
    BindInternalCall<&ResumeInitialization>(ANALYTICS "ResumeInitializationInternal");
    BindSwitch<&Service::GetInitializeOnStartup, &Service::SetInitializeOnStartup>("initializeOnStartupInternal");
    BindSwitch<&Service::IsEnabled, &Service::SetEnabled>("enabledInternal");
    BindSwitch<&Service::IsTrackingLimited, &Service::SetLimitUserTracking>("limitUserTrackingInternal");
    BindSwitch<&Service::IsDeviceStatsEnabled, &Service::SetDeviceStatsEnabled>("deviceStatsEnabledInternal");
    BindInternalCall(ANALYTICS "get_playerOptedOutInternal",
                     [] { return AskService(false, [](Service& service) { return service.IsPlayerOptedOut(); }); });
    BindUrl<&QuarnConnectSettings::GetEventUrl>(ANALYTICS "get_eventUrlInternal");
    BindUrl<&QuarnConnectSettings::GetConfigUrl>(ANALYTICS "get_configUrlInternal");
    BindUrl<&QuarnConnectSettings::GetDashboardUrl>(ANALYTICS "get_dashboardUrlInternal");

    BindInternalCall(ANALYTICS "FlushArchivedEvents",
                     [] { return AskService(false, [](Service& service) { return service.FlushArchivedEvents(); }); });
    BindServiceCall<&Service::Transaction>(ANALYTICS "Transaction");
    BindServiceCall<&Service::SendCustomEventName>(ANALYTICS "SendCustomEventName");
    BindInternalCall<&SendCustomEvent>(ANALYTICS "SendCustomEvent");
    BindServiceCall<&Service::IsCustomEventWithLimitEnabled>(ANALYTICS "IsCustomEventWithLimitEnabled");
    BindServiceCall<&Service::EnableCustomEventWithLimit>(ANALYTICS "EnableCustomEventWithLimit");
    BindInternalCall<&QueueEvent>(ANALYTICS "QueueEvent");

    BindInternalCall<&RegisterEventWithLimit>(ANALYTICS "RegisterEventWithLimit");
    BindInternalCall<&RegisterEventsWithLimit>(ANALYTICS "RegisterEventsWithLimit");
    BindServiceCall<&EventLimits::SendEventWithLimit>(ANALYTICS "SendEventWithLimit");
    BindServiceCall<&EventLimits::SetEventWithLimitEndPoint>(ANALYTICS "SetEventWithLimitEndPoint");
    BindServiceCall<&EventLimits::SetEventWithLimitPriority>(ANALYTICS "SetEventWithLimitPriority");
    BindServiceCall<&EventLimits::EnableEventWithLimit>(ANALYTICS "EnableEventWithLimit");
    BindServiceCall<&EventLimits::IsEventWithLimitEnabled>(ANALYTICS "IsEventWithLimitEnabled");
}

#define CUSTOM_EVENT "QuarnEngine.Analytics.CustomEventData::"

void BindCustomEventData()
{
    using Event = NativeReceiver<CustomEventData>;
    BindInternalCall(CUSTOM_EVENT "Internal_Create",
                     [](ScriptingObjectPtr, const core::string& name) { return new CustomEventData(name); });
    BindInternalCall(CUSTOM_EVENT "Internal_Destroy", [](CustomEventData* event) { delete event; });
    BindInternalCall(CUSTOM_EVENT "AddString", [](Event self, const core::string& key, const core::string& value)
                     { return self->AddString(key, value); });
    BindInternalCall(CUSTOM_EVENT "AddInt32",
                     [](Event self, const core::string& key, int32_t value) { return self->AddInt32(key, value); });
    BindInternalCall(CUSTOM_EVENT "AddUInt32",
                     [](Event self, const core::string& key, uint32_t value) { return self->AddUInt32(key, value); });
    BindInternalCall(CUSTOM_EVENT "AddInt64",
                     [](Event self, const core::string& key, int64_t value) { return self->AddInt64(key, value); });
    BindInternalCall(CUSTOM_EVENT "AddUInt64",
                     [](Event self, const core::string& key, uint64_t value) { return self->AddUInt64(key, value); });
    BindInternalCall(CUSTOM_EVENT "AddBool",
                     [](Event self, const core::string& key, bool value) { return self->AddBool(key, value); });
    BindInternalCall(CUSTOM_EVENT "AddDouble",
                     [](Event self, const core::string& key, double value) { return self->AddDouble(key, value); });
}

#define SESSION_INFO "QuarnEngine.Analytics.AnalyticsSessionInfo::"

static core::string GetIdentityToken()
{
    return AskService(core::string(), [](Service& service) { return service.GetIdentity().GetHeader().identityToken; });
}

void BindAnalyticsSessionInfo()
{
    using Session = PlayerSessionInfo;
    BindSessionInfo<&Session::GetState, uint32_t>(SESSION_INFO "get_sessionState");
    BindSessionInfo<&Session::GetSessionId, int64_t>(SESSION_INFO "get_sessionId");
    BindSessionInfo<&Session::GetSessionCount, int64_t>(SESSION_INFO "get_sessionCount");
    BindSessionInfo<&Session::GetSessionElapsedTime, int64_t>(SESSION_INFO "get_sessionElapsedTime");
    BindSessionInfo<&Session::IsFirstRun, bool>(SESSION_INFO "get_sessionFirstRun");
    BindInternalCall(SESSION_INFO "get_userId", [] { return GetCloudUserId(); });

    BindInternalCall<&GetIdentityToken>(SESSION_INFO "get_identityTokenInternal");
    BindProperty<[] {
        return AskService(core::string(), [](Service& service) { return service.GetIdentity().GetCustomUserId(); });
    },
                 [](const core::string& id)
                 {
                     if (Service* const service = GetAnalyticsService())
                         service->SetCustomUserId(id);
                 }>("QuarnEngine.Analytics.AnalyticsSessionInfo", "customUserIdInternal");
    BindProperty<[] {
        return AskService(core::string(), [](Service& service) { return service.GetIdentity().GetCustomDeviceId(); });
    },
                 [](const core::string& id)
                 {
                     if (Service* const service = GetAnalyticsService())
                         service->SetCustomDeviceId(id);
                 }>("QuarnEngine.Analytics.AnalyticsSessionInfo", "customDeviceIdInternal");
}

#define CONTINUOUS "QuarnEngine.Analytics.ContinuousEvent::"

void BindContinuousEvents()
{
    using Manager = ContinuousEvent::Manager;
    BindServiceCall<&Manager::RegisterCollector>(CONTINUOUS "InternalRegisterCollector");
    BindServiceCall<&Manager::SetEventHistogramThresholds>(CONTINUOUS "InternalSetEventHistogramThresholds");
    BindServiceCall<&Manager::SetCustomEventHistogramThresholds>(CONTINUOUS
                                                                 "InternalSetCustomEventHistogramThresholds");
    BindServiceCall<&Manager::ConfigureCustomEvent>(CONTINUOUS "InternalConfigureCustomEvent");
    BindServiceCall<&Manager::ConfigureEvent>(CONTINUOUS "InternalConfigureEvent");
}
