#pragma once

#include "Modules/Analytics/Session/AnalyticsSessionService.h"

class CustomEventData;

/// The section "analytics" of the configuration, which is about the events of scripts.
struct AnalyticsSectionConfigValue
{
    bool isEnabled = true;
    LimitEventConfig customEvent;       ///< of all that have no entry of their own
    NamedLimitEventConfig customLimits; ///< by the names that scripts choose
};

/// The statistics as scripts use them: events of their own, and purchases. Scripts may switch them off.
///
/// Unless something else is said: main thread.
class AnalyticsService final : public AnalyticsSessionService
{
public:
    AnalyticsService();
    ~AnalyticsService() override;

    void Register() override;
    void Unregister() override;

    /// Whether scripts may send events: the project has analytics, and nobody has switched them off.
    bool IsEnabled() const { return CheckAvailability() == kAnalyticsOk; }
    void SetEnabled(bool isEnabled);
    /// Returns why scripts may not send events, or kAnalyticsOk.
    AnalyticsResult CheckAvailability() const;

    AnalyticsResult SendCustomEvent(CustomEventData* event);
    AnalyticsResult SendCustomEventName(const core::string& name);
    AnalyticsResult EnableCustomEventWithLimit(const core::string& name, bool isEnabled);
    AnalyticsResult IsCustomEventWithLimitEnabled(const core::string& name) const;
    AnalyticsResult Transaction(const core::string& productId, double amount, const core::string& currency,
                                const core::string& receiptData, const core::string& receiptSignature,
                                bool isFromPurchaseService);

private:
    void InitializeSession() override;
    void ApplyEnabledState();
    AnalyticsResult CheckCustomEvent(const CustomEventData& event, LimitEventConfig& limits);
    LimitEventConfig GetLimitsOf(const core::string& name, bool& hasOwn) const;
    bool IsSwitchedOff(const core::string& name) const;
    static void OnAnalyticsSection(void* self, const core::string& key, JSONRead& document, bool fromServer,
                                   bool isThere);

    bool m_IsRegistered = false;
    bool m_IsEnabledByScript = true;
    AnalyticsSectionConfigValue m_Config; // guarded by the store's lock

    std::map<core::string, bool> m_CustomEventSwitches;  // by scripts
    std::map<core::string, EventWindow> m_CustomWindows; // of names with limits of their own
    EventWindow m_SharedCustomWindow;
};

// The one of the process, from the start of its module to the end.
void CreateAnalyticsService();
void DestroyAnalyticsService();
AnalyticsService* GetAnalyticsService(); ///< null outside of that time
