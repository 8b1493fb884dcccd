#pragma once

#include "Modules/Analytics/Identity/CommonHeader.h"
#include "Runtime/Threads/Mutex.h"

class JSONRead;
class ParamsEventRecord;

/// Who sends events, and how much of that may be told: the header of all uploads, and what it is made of. Where
/// tracking is limited, the device has no ID.
///
///     m_Identity.Initialize(cloudProjectId, localProjectId, IsSendingAllowed());
///     if (m_Identity.SetLimitUserTracking(true))
///         m_CloudEvents.SetSessionHeader(m_Identity.GetHeaderText());
///
/// What returns true has changed the header: containers that are begun from then on need the new text. Any thread; the
/// lock is held inside alone.
class AnalyticsIdentity
{
public:
    /// Sets everything that stays the same during a session. Without a cloud project, the local one gives the game its
    /// ID. Main thread only.
    void Initialize(const core::string& cloudProjectId, const core::string& localProjectId, bool isSendingAllowed);
    void SetSession(uint64_t sessionId, uint64_t sessionCount);

    CommonHeader GetHeader() const; ///< returns a copy
    core::string GetHeaderText() const;

    /// Updates the IDs of the device, as far as they may be told now.
    void UpdateDeviceIdentity();

    // --- Whether tracking is limited: by a script, by the configuration, or by the project ---

    bool IsTrackingLimited() const;
    /// Whether the statistics only run for a package of the game that hasn't taken them over: it needs no more than
    /// counts.
    bool IsTrackingLimitedBySettings() const;
    bool SetLimitUserTracking(bool isLimited);
    bool SetConfigLimitsTracking(bool isLimited); ///< what the section "connect" says

    bool IsExternalAnalyticsEnabled() const;
    bool SetExternalAnalyticsEnabled(bool isEnabled);

    // --- What scripts say of the player ---

    void SetCustomUserId(const core::string& id);
    core::string GetCustomUserId() const;
    void SetCustomDeviceId(const core::string& id);
    core::string GetCustomDeviceId() const;
    void AddSessionTag(const core::string& tag);

    // --- The token that the configuration hands out. Without one, it is the player's ID ---

    bool ApplyIdentitySection(const char* section, JSONRead& reader);
    core::string GetConfiguredToken() const; ///< for scripts: may be empty

    // --- The ID that advertisers know the player by ---

    /// Returns false if there is none.
    bool SetAdvertisingIdentifier(const core::string& adsId, bool isTrackingEnabled, const core::string& error);
    /// Fills the event "adsIdentity" once for each new ID. Returns false if there is nothing to send, or it may not be
    /// told.
    bool TakeAdsIdentity(ParamsEventRecord& event);

private:
    bool IsLimited() const; // call it under the lock
    void WriteDeviceIds();
    template <class Change>
    bool ChangeLimit(Change change);

    mutable Mutex m_Mutex; // guards all below
    CommonHeader m_Header;
    core::string m_CustomDeviceId;
    core::string m_ConfiguredToken;
    bool m_LimitUserTracking = false;
    bool m_ConfigLimitsTracking = false;
    bool m_IsExternalAnalyticsEnabled = false;
    core::string m_AdsId;
    bool m_IsAdsTrackingEnabled = false;
    bool m_IsAdsIdentityNew = false;
};

/// Returns how the player was started: "human-dock", "headless", "batchmode", "test" or "automated".
const char* GetRunModeText();
