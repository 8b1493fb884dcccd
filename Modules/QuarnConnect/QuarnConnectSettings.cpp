#include "Modules/QuarnConnect/QuarnConnectSettings.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(QuarnConnectSettings, "QuarnConnect")

void ConnectServiceSettings::SetEnabled(bool enabled)
{
    if (m_Enabled != enabled)
        Store(m_Enabled, enabled);
}

void ConnectServiceSettings::ReportOwnerChanged()
{
    ReportObjectChanged(&m_Owner);
}

void QuarnPurchasingSettings::SetEnabled(bool enabled)
{
    ConnectServiceSettings::SetEnabled(enabled);
    if (enabled)
        m_Owner.GetAnalytics().SetEnabled(true);
}

void QuarnAnalyticsSettings::SetEnabled(bool enabled)
{
    ConnectServiceSettings::SetEnabled(enabled);
    if (!enabled)
        m_Owner.GetPurchasing().SetEnabled(false);
}

void CrashReportingSettings::Reset()
{
    ConnectServiceSettings::Reset();
    m_LogBufferSize = 10;
}

void QuarnPurchasingSettings::Reset()
{
    ConnectServiceSettings::Reset();
    m_TestMode = false;
}

void QuarnAnalyticsSettings::Reset()
{
    ConnectServiceSettings::Reset();
    m_TestMode = false;
    m_InitializeOnStartup = true;
    m_PackageRequiringCoreStatsPresent = false;
}

void QuarnAdsSettings::Reset()
{
    ConnectServiceSettings::Reset();
    m_InitializeOnStartup = true;
    m_TestMode = false;
    m_GameId.clear();
}

void QuarnConnectSettings::Reset()
{
    Super::Reset();
    m_Enabled = false;
    m_TestMode = false;
    m_TestInitMode = 0;
    m_CrashReporting.Reset();
    m_Purchasing.Reset();
    m_Analytics.Reset();
    m_Ads.Reset();
    m_PerformanceReporting.Reset();
}

template <class TransferFunction>
void CrashReportingSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_EventUrl, "m_EventUrl");
    transfer.Transfer(m_Enabled, "m_Enabled");
    transfer.Align();
    transfer.Transfer(m_LogBufferSize, "m_LogBufferSize");
    transfer.Align();
}

template <class TransferFunction>
void QuarnPurchasingSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Enabled, "m_Enabled");
    transfer.Transfer(m_TestMode, "m_TestMode");
    transfer.Align();
}

template <class TransferFunction>
void QuarnAnalyticsSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Enabled, "m_Enabled");
    transfer.Transfer(m_TestMode, "m_TestMode");
    transfer.Transfer(m_InitializeOnStartup, "m_InitializeOnStartup");
    transfer.Transfer(m_PackageRequiringCoreStatsPresent, "m_PackageRequiringCoreStatsPresent");
    transfer.Align();
}

template <class TransferFunction>
void QuarnAdsSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Enabled, "m_Enabled");
    transfer.Transfer(m_InitializeOnStartup, "m_InitializeOnStartup");
    transfer.Transfer(m_TestMode, "m_TestMode");
    transfer.Align();
    transfer.Transfer(m_GameId, "m_GameId");
}

template <class TransferFunction>
void PerformanceReportingSettings::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Enabled, "m_Enabled");
    transfer.Align();
}

template <class TransferFunction>
void QuarnConnectSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Enabled, "m_Enabled");
    transfer.Transfer(m_TestMode, "m_TestMode");
    transfer.Align();
    transfer.Transfer(m_EventOldUrl, "m_EventOldUrl");
    transfer.Transfer(m_EventUrl, "m_EventUrl");
    transfer.Transfer(m_ConfigUrl, "m_ConfigUrl");
    transfer.Transfer(m_DashboardUrl, "m_DashboardUrl");
    transfer.Transfer(m_TestInitMode, "m_TestInitMode");
    transfer.Align();
    transfer.Transfer(m_CrashReporting, "CrashReportingSettings");
    transfer.Transfer(m_Purchasing, "QuarnPurchasingSettings");
    transfer.Transfer(m_Analytics, "QuarnAnalyticsSettings");
    transfer.Transfer(m_Ads, "QuarnAdsSettings");
    transfer.Transfer(m_PerformanceReporting, "PerformanceReportingSettings");
}
IMPLEMENT_OBJECT_TRANSFER(QuarnConnectSettings)
