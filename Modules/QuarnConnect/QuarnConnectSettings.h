#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/String.h"

class QuarnConnectSettings;

/// A project's settings for one of the online services. Scripts that follow the settings hear of changes.
class ConnectServiceSettings
{
public:
    explicit ConnectServiceSettings(QuarnConnectSettings& owner) : m_Owner(owner) {}
    ConnectServiceSettings(const ConnectServiceSettings&) = delete;

    bool GetEnabled() const { return m_Enabled; }
    virtual void SetEnabled(bool enabled);

    virtual void Reset() { m_Enabled = false; }

protected:
    ~ConnectServiceSettings() = default;

    /// Changes a setting, and tells scripts of it even if the value is the old one.
    template <class T>
    void Store(T& field, const T& value)
    {
        field = value;
        ReportOwnerChanged();
    }
    void ReportOwnerChanged();

    QuarnConnectSettings& m_Owner;
    bool m_Enabled = false;
};

class CrashReportingSettings final : public ConnectServiceSettings
{
public:
    static const char* GetTypeString() { return "CrashReportingSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    using ConnectServiceSettings::ConnectServiceSettings;
    void Reset() override; ///< the address stays

    const core::string& GetEventUrl() const { return m_EventUrl; }
    uint32_t GetLogBufferSize() const { return m_LogBufferSize; } ///< how many messages a report has

private:
    core::string m_EventUrl;
    uint32_t m_LogBufferSize = 10;
};

/// Purchases are counted: they are never on without the statistics.
class QuarnPurchasingSettings final : public ConnectServiceSettings
{
public:
    static const char* GetTypeString() { return "QuarnPurchasingSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    using ConnectServiceSettings::ConnectServiceSettings;
    void Reset() override;

    void SetEnabled(bool enabled) override;

private:
    bool m_TestMode = false;
};

class QuarnAnalyticsSettings final : public ConnectServiceSettings
{
public:
    static const char* GetTypeString() { return "QuarnAnalyticsSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    using ConnectServiceSettings::ConnectServiceSettings;
    void Reset() override;

    void SetEnabled(bool enabled) override;

    bool GetInitializeOnStartup() const { return m_InitializeOnStartup; }

    bool GetPackageRequiringCoreStatsPresent() const { return m_PackageRequiringCoreStatsPresent; }
    void SetPackageRequiringCoreStatsPresent(bool present) { Store(m_PackageRequiringCoreStatsPresent, present); }

private:
    bool m_TestMode = false;
    bool m_InitializeOnStartup = true;
    bool m_PackageRequiringCoreStatsPresent = false;
};

class QuarnAdsSettings final : public ConnectServiceSettings
{
public:
    static const char* GetTypeString() { return "QuarnAdsSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    using ConnectServiceSettings::ConnectServiceSettings;
    void Reset() override;

    bool GetInitializeOnStartup() const { return m_InitializeOnStartup; }
    void SetInitializeOnStartup(bool initialize) { Store(m_InitializeOnStartup, initialize); }
    bool GetTestMode() const { return m_TestMode; }
    void SetTestMode(bool testMode) { Store(m_TestMode, testMode); }

    /// The game's ID, which is the same on all platforms.
    const core::string& GetGameId() const { return m_GameId; }
    void SetGameId(const core::string& id) { Store(m_GameId, id); }

private:
    bool m_InitializeOnStartup = true;
    bool m_TestMode = false;
    core::string m_GameId;
};

class PerformanceReportingSettings final : public ConnectServiceSettings
{
public:
    static const char* GetTypeString() { return "PerformanceReportingSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    using ConnectServiceSettings::ConnectServiceSettings;
};

/// What a project says about the engine's online services: which ones it uses, and where they are. No address is built
/// in: a service without one rests. What scripts change holds until the game ends.
///
///     QuarnConnectSettings* settings = GetQuarnConnectSettings();
///     if (settings && settings->GetAnalytics().GetEnabled())
///
/// Main thread only: what other threads need of it is copied there.
class QuarnConnectSettings final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(QuarnConnectSettings, GlobalGameManager, 310)
    DECLARE_OBJECT_TRANSFER()

public:
    using GlobalGameManager::GlobalGameManager;

    void Reset() override; ///< the addresses stay

    bool GetEnabled() const { return m_Enabled; }
    void SetEnabled(bool enabled) { Change(m_Enabled, enabled); }
    bool GetTestMode() const { return m_TestMode; }
    void SetTestMode(bool testMode) { Change(m_TestMode, testMode); }
    int32_t GetTestInitMode() const { return m_TestInitMode; }
    void SetTestInitMode(int32_t mode) { Change(m_TestInitMode, mode); }

    const core::string& GetEventUrl() const { return m_EventUrl; }
    void SetEventUrl(const core::string& url) { Change(m_EventUrl, url); }
    /// If this address isn't empty, events go there instead.
    const core::string& GetEventOldUrl() const { return m_EventOldUrl; }
    void SetEventOldUrl(const core::string& url) { Change(m_EventOldUrl, url); }
    const core::string& GetConfigUrl() const { return m_ConfigUrl; }
    void SetConfigUrl(const core::string& url) { Change(m_ConfigUrl, url); }
    const core::string& GetDashboardUrl() const { return m_DashboardUrl; }

    CrashReportingSettings& GetCrashReporting() { return m_CrashReporting; }
    QuarnPurchasingSettings& GetPurchasing() { return m_Purchasing; }
    QuarnAnalyticsSettings& GetAnalytics() { return m_Analytics; }
    QuarnAdsSettings& GetAds() { return m_Ads; }
    PerformanceReportingSettings& GetPerformanceReporting() { return m_PerformanceReporting; }

private:
    template <class T>
    void Change(T& field, const T& value)
    {
        if (field == value)
            return;
        field = value;
        ReportObjectChanged(this);
    }

    bool m_Enabled = false;
    bool m_TestMode = false;
    core::string m_EventOldUrl;
    core::string m_EventUrl;
    core::string m_ConfigUrl;
    core::string m_DashboardUrl;
    int32_t m_TestInitMode = 0;
    CrashReportingSettings m_CrashReporting{*this};
    QuarnPurchasingSettings m_Purchasing{*this};
    QuarnAnalyticsSettings m_Analytics{*this};
    QuarnAdsSettings m_Ads{*this};
    PerformanceReportingSettings m_PerformanceReporting{*this};
};

/// Returns null in games without these settings: all services are off then.
inline QuarnConnectSettings* GetQuarnConnectSettings()
{
    return static_cast<QuarnConnectSettings*>(GetManagerFromContext(kQuarnConnectSettings));
}
