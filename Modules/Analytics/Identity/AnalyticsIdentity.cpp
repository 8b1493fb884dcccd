/*
 * Keeps the header that says which project, player, device and session the statistics come from.
 * Initialize fills it, the setters change parts of it, and readers get copies. Tracking is limited
 * if any of three sources says so: the user's flag, the configuration or the project's settings.
 * Changes to these flags go through ChangeLimit, which rewrites the device ids when the outcome is
 * different. One mutex guards all of this.
 */
#include "Modules/Analytics/Identity/AnalyticsIdentity.h"

#include "Modules/Analytics/Events/EventRecord.h"
#include "Modules/Analytics/Identity/CloudUserId.h"
#include "Modules/Analytics/Identity/DeviceInfo.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Player/RuntimePlatform.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Serialize/JSONRead.h"
#include "Runtime/System/SystemInfo.h"

// The first condition that holds decides, so the order matters: a headless run of tests is
// "headless", and "batchmode" is left for runs to which none of the others applies.
const char* GetRunModeText()
{
    if (IsHeadless())
        return "headless";
    if (IsInteractiveSession())
        return "human-dock";
    if (IsRunningTests())
        return "test";
    return IsBatchmode() ? "batchmode" : "automated";
}

void AnalyticsIdentity::Initialize(const core::string& cloudProjectId, const core::string& localProjectId,
                                   bool isSendingAllowed)
{
    // These are fetched before the lock is taken, so that it isn't held during the calls.
    const core::string player = GetCloudUserId();
    const char* const buildGuid = GetBootConfigValue("build-guid");
    const core::string fullVersion = GetEngineFullVersion();
    const BuildSettings* const settings = GetBuildSettingsPtr();

    Mutex::AutoLock lock(m_Mutex);
    // A project without a cloud id is known by its local one: "p1" becomes "local.p1".
    m_Header.appid = cloudProjectId.empty() ? core::Format("local.%s", localProjectId.c_str()) : cloudProjectId;
    m_Header.localprojectid = localProjectId;
    m_Header.userid = player;
    // The user's id serves as the token until a configuration brings another.
    m_Header.identityToken = player;
    m_Header.sdkVersion = core::Format("u%s", kEngineVersion);
    // Takes what follows the first underscore: "1.0_abc" gives "abc".
    m_Header.sdkRevision = fullVersion.substr(fullVersion.find('_') + 1);
    m_Header.platform = GetRuntimePlatformName();
    m_Header.platformid = GetRuntimePlatform();
    m_Header.isServiceDisabled = !isSendingAllowed;
    m_Header.runMode = GetRunModeText();
    m_Header.buildGuid = buildGuid ? buildGuid : "";
    if (settings)
        m_Header.buildTags = settings->buildTags;
    WriteDeviceIds();
}

void AnalyticsIdentity::SetSession(uint64_t sessionId, uint64_t sessionCount)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Header.sessionid = sessionId;
    m_Header.sessionCount = sessionCount;
}

CommonHeader AnalyticsIdentity::GetHeader() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Header;
}

core::string AnalyticsIdentity::GetHeaderText() const
{
    core::string text;
    // GetHeader has released the lock when the text is built from its copy.
    BuildCommonHeaderText(GetHeader(), text);
    return text;
}

void AnalyticsIdentity::UpdateDeviceIdentity()
{
    Mutex::AutoLock lock(m_Mutex);
    WriteDeviceIds();
}

// The caller holds the lock. This has to run after each change to the limits or to the custom id,
// as the header has only the outcome.
void AnalyticsIdentity::WriteDeviceIds()
{
    constexpr char kUnknown[] = "unknown";
    const bool isLimited = IsLimited();
    m_Header.deviceid = isLimited ? kUnknown : GetDeviceUniqueIdentifier();
    // An empty custom id stays empty even under a limit. The real one is kept in m_CustomDeviceId,
    // from where it returns to the header when the limit ends.
    m_Header.customDeviceid = isLimited && !m_CustomDeviceId.empty() ? kUnknown : m_CustomDeviceId;
}

// --- Tracking ---

bool AnalyticsIdentity::IsTrackingLimitedBySettings() const
{
    QuarnConnectSettings* const settings = GetQuarnConnectSettings();
    // IsExternalAnalyticsEnabled locks the mutex, which callers such as IsLimited already hold. So
    // the mutex has to let the same thread in again.
    return settings && settings->GetAnalytics().GetPackageRequiringCoreStatsPresent() && !IsExternalAnalyticsEnabled();
}

bool AnalyticsIdentity::IsLimited() const
{
    return m_LimitUserTracking || m_ConfigLimitsTracking || IsTrackingLimitedBySettings();
}

bool AnalyticsIdentity::IsTrackingLimited() const
{
    Mutex::AutoLock lock(m_Mutex);
    return IsLimited();
}

// Returns true only if the outcome is different, not just the flag. If the configuration already
// limits tracking, setting the user's flag stores it but returns false, and the ids stay as they
// are.
template <class Change>
bool AnalyticsIdentity::ChangeLimit(Change change)
{
    Mutex::AutoLock lock(m_Mutex);
    const bool wasLimited = IsLimited();
    change();
    if (IsLimited() == wasLimited)
        return false;
    WriteDeviceIds();
    return true;
}

bool AnalyticsIdentity::SetLimitUserTracking(bool isLimited)
{
    return ChangeLimit([&] { m_LimitUserTracking = isLimited; });
}

bool AnalyticsIdentity::SetConfigLimitsTracking(bool isLimited)
{
    // The settings' answer is stored in the flag too. If external analytics are enabled later,
    // that part of the limit stays until this is called again.
    return ChangeLimit([&] { m_ConfigLimitsTracking = isLimited || IsTrackingLimitedBySettings(); });
}

bool AnalyticsIdentity::IsExternalAnalyticsEnabled() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_IsExternalAnalyticsEnabled;
}

bool AnalyticsIdentity::SetExternalAnalyticsEnabled(bool isEnabled)
{
    return ChangeLimit([&] { m_IsExternalAnalyticsEnabled = isEnabled; });
}

// --- What scripts say ---

void AnalyticsIdentity::SetCustomUserId(const core::string& id)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Header.customUserid = id;
}

core::string AnalyticsIdentity::GetCustomUserId() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Header.customUserid;
}

void AnalyticsIdentity::SetCustomDeviceId(const core::string& id)
{
    Mutex::AutoLock lock(m_Mutex);
    m_CustomDeviceId = id;
    WriteDeviceIds();
}

core::string AnalyticsIdentity::GetCustomDeviceId() const
{
    Mutex::AutoLock lock(m_Mutex);
    // This is the id as it was set, even while the header says "unknown".
    return m_CustomDeviceId;
}

void AnalyticsIdentity::AddSessionTag(const core::string& tag)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Header.sessionTags.insert(tag);
}

// --- The configuration's token ---

bool AnalyticsIdentity::ApplyIdentitySection(const char* section, JSONRead& reader)
{
    Mutex::AutoLock lock(m_Mutex);
    // A configuration without the section leaves the token of an earlier one in force.
    if (reader.BeginField(section, "IdentityConfigValue"))
    {
        reader.Transfer(m_ConfiguredToken, "token");
        reader.EndField();
    }
    // An empty token means a return to the user's id. The result is true only if the header's
    // token changes: "t" after the user's id gives true, a second "t" false.
    const core::string& token = m_ConfiguredToken.empty() ? m_Header.userid : m_ConfiguredToken;
    if (token == m_Header.identityToken)
        return false;
    m_Header.identityToken = token;
    return true;
}

core::string AnalyticsIdentity::GetConfiguredToken() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_ConfiguredToken;
}

// --- Advertising ---

bool AnalyticsIdentity::SetAdvertisingIdentifier(const core::string& adsId, bool isTrackingEnabled,
                                                 const core::string& error)
{
    // After an error or with an empty id, the identifier of before stays and isn't reported again.
    if (!error.empty() || adsId.empty())
        return false;
    Mutex::AutoLock lock(m_Mutex);
    m_AdsId = adsId;
    m_IsAdsTrackingEnabled = isTrackingEnabled;
    m_IsAdsIdentityNew = true;
    return true;
}

bool AnalyticsIdentity::TakeAdsIdentity(ParamsEventRecord& event)
{
    Mutex::AutoLock lock(m_Mutex);
    // The mark is cleared even if tracking is limited. An identifier passed over that way isn't
    // reported when the limit ends, but only after it has been set again.
    if (!std::exchange(m_IsAdsIdentityNew, false) || IsLimited())
        return false;
    event.name = "adsIdentity";
    event.GetParameters().Transfer(m_AdsId, "adsid");
    event.GetParameters().Transfer(m_IsAdsTrackingEnabled, "ads_tracking");
    return true;
}
