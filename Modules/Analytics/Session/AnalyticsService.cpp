#include "Modules/Analytics/Session/AnalyticsService.h"

#include "Modules/Analytics/Events/CustomEventData.h"
#include "Modules/Analytics/Events/TransactionEventRecord.h"
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Serialize/JSONRead.h"

#include <utility>

static constexpr char kSection[] = "analytics";

static AnalyticsService* s_AnalyticsService = nullptr;

AnalyticsService* GetAnalyticsService()
{
    return s_AnalyticsService;
}

void CreateAnalyticsService()
{
    if (s_AnalyticsService)
        return;
    s_AnalyticsService = new AnalyticsService;
    s_AnalyticsService->Register();
}

void DestroyAnalyticsService()
{
    if (!s_AnalyticsService)
        return;
    s_AnalyticsService->Unregister();
    delete std::exchange(s_AnalyticsService, nullptr);
}

AnalyticsService::AnalyticsService()
{
    ApplyEnabledState();
    SetAnalyticsInterface(this);
}

AnalyticsService::~AnalyticsService()
{
    AnalyticsService::Unregister();
    SetAnalyticsInterface(nullptr);
}

void AnalyticsService::Register()
{
    AnalyticsSessionService::Register();
    if (!std::exchange(m_IsRegistered, true))
        GetRemoteConfigStore().AddSectionListener(kSection, &OnAnalyticsSection, this);
}

void AnalyticsService::Unregister()
{
    AnalyticsSessionService::Unregister();
    if (std::exchange(m_IsRegistered, false))
        GetRemoteConfigStore().RemoveSectionListener(kSection, &OnAnalyticsSection, this);
}

void AnalyticsService::InitializeSession()
{
    QuarnConnectSettings* const settings = GetQuarnConnectSettings();
    m_InitializeOnStartup = m_InitializeOnStartup && settings && settings->GetAnalytics().GetInitializeOnStartup();
    ApplyEnabledState();
    AnalyticsSessionService::InitializeSession();
}

void AnalyticsService::OnAnalyticsSection(void* userData, const core::string& key, JSONRead& document, bool,
                                          bool isThere)
{
    AnalyticsSectionConfigValue& config = static_cast<AnalyticsService*>(userData)->m_Config;
    if (!isThere || !document.BeginField(key.c_str(), "ConfigValue"))
        return;
    document.Transfer(config.isEnabled, "enabled");
    if (document.BeginField("events", "EventsConfig"))
    {
        document.Transfer(config.customEvent, "custom_event");
        ReadNamedLimitEventConfig(document, config.customLimits, "custom_limits");
        document.EndField();
    }
    document.EndField();
}

// --- On and off ---

AnalyticsResult AnalyticsService::CheckAvailability() const
{
    QuarnConnectSettings* const settings = GetQuarnConnectSettings();
    if (!settings || !settings->GetAnalytics().GetEnabled())
        return kAnalyticsNotInProject;
    Mutex::AutoLock lock(GetRemoteConfigStore().GetLock());
    return m_IsEnabledByScript && m_Config.isEnabled ? kAnalyticsOk : kAnalyticsDisabled;
}

void AnalyticsService::SetEnabled(bool isEnabled)
{
    if (m_IsEnabledByScript == isEnabled)
        return;
    m_IsEnabledByScript = isEnabled;
    ApplyEnabledState();
}

void AnalyticsService::ApplyEnabledState()
{
    SetServiceEnabled("analytics", IsEnabled());
}

// --- Events of scripts ---

LimitEventConfig AnalyticsService::GetLimitsOf(const core::string& name, bool& hasOwn) const
{
    Mutex::AutoLock lock(GetRemoteConfigStore().GetLock());
    const auto found = m_Config.customLimits.find(name);
    hasOwn = found != m_Config.customLimits.end();
    return hasOwn ? found->second : m_Config.customEvent;
}

bool AnalyticsService::IsSwitchedOff(const core::string& name) const
{
    const auto found = m_CustomEventSwitches.find(name);
    return found != m_CustomEventSwitches.end() && !found->second;
}

AnalyticsResult AnalyticsService::CheckCustomEvent(const CustomEventData& event, LimitEventConfig& limits)
{
    const core::string& name = event.GetEventName();
    bool hasOwn;
    limits = GetLimitsOf(name, hasOwn);
    if (!limits.isEnabled || IsSwitchedOff(name))
        return kAnalyticsDisabled;
    if (name.size() > limits.maxNameSize)
        return kAnalyticsSizeLimit;
    if (event.GetItemCount() > limits.maxNumOfItems)
        return kAnalyticsTooManyItems;
    if (event.GetItemsSize() > limits.maxTotalItemsSize)
        return kAnalyticsSizeLimit;
    EventWindow& window = hasOwn ? m_CustomWindows[name] : m_SharedCustomWindow;
    const bool isAdmitted =
        GetEventLimits().AdmitToWindow(limits.maxEventPerHour, window, hasOwn ? name : core::string(), true);
    return isAdmitted ? kAnalyticsOk : kAnalyticsRateLimit;
}

AnalyticsResult AnalyticsService::SendCustomEvent(CustomEventData* event)
{
    if (!event)
        return kAnalyticsInvalidData;
    LimitEventConfig limits;
    AnalyticsResult result = CheckAvailability();
    if (result == kAnalyticsOk)
        result = CheckCustomEvent(*event, limits);
    if (result == kAnalyticsOk)
        QueueEvent(*event, {.limits = &limits});
    return result;
}

AnalyticsResult AnalyticsService::SendCustomEventName(const core::string& name)
{
    CustomEventData event(name);
    return SendCustomEvent(&event);
}

AnalyticsResult AnalyticsService::EnableCustomEventWithLimit(const core::string& name, bool isEnabled)
{
    if (const AnalyticsResult result = CheckAvailability())
        return result;
    m_CustomEventSwitches[name] = isEnabled;
    SetContinuousEventEnabled(name, isEnabled);
    return kAnalyticsOk;
}

AnalyticsResult AnalyticsService::IsCustomEventWithLimitEnabled(const core::string& name) const
{
    if (const AnalyticsResult result = CheckAvailability())
        return result;
    bool hasOwn;
    return !IsSwitchedOff(name) && GetLimitsOf(name, hasOwn).isEnabled ? kAnalyticsOk : kAnalyticsDisabled;
}

AnalyticsResult AnalyticsService::Transaction(const core::string& productId, double amount,
                                              const core::string& currency, const core::string& receiptData,
                                              const core::string& receiptSignature, bool isFromPurchaseService)
{
    if (const AnalyticsResult result = CheckAvailability())
        return result;
    if (productId.empty() || currency.empty())
        return kAnalyticsInvalidData;
    TransactionEventRecord event;
    event.productID = productId;
    event.amount = amount;
    event.currency = currency;
    event.transactionID = NewSessionId();
    event.isFromPurchaseService = isFromPurchaseService;
    event.receiptData = receiptData;
    event.receiptSignature = receiptSignature;
    QueueEvent(event, {});
    return kAnalyticsOk;
}
