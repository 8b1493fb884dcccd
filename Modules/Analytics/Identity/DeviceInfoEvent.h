#pragma once

#include "Modules/Analytics/Events/EventRecord.h"

/// The event "deviceInfo": what the game runs on. It is sent when something has changed:
///
///     DeviceInfoEvent event(isPlayerOptedOut);
///     const uint32_t hash = UpdateDeviceInfoSnapshot(m_Snapshot, event, m_Values.appInfoHash, true);
///     if (hash != m_Values.appInfoHash)
///         ...
///
/// Main thread.
class DeviceInfoEvent final : public EventRecord
{
public:
    /// The machine's name isn't told if the player has opted out.
    explicit DeviceInfoEvent(bool isPlayerOptedOut);

    /// Asks the machine for the rest, and writes everything.
    void WriteFields(JSONWrite& writer) const override;

    core::string osVersion;
    core::string appVersion;
    core::string engineVersion;
    bool isIntegrityBroken = false; ///< the system's protection has been removed
    bool isDebugBuild = false;
    core::string vrDeviceName;
    core::string vrDeviceModel;
    uint32_t hash; ///< a hash of all the above

private:
    bool m_IsPlayerOptedOut;
};

/// What the last check found.
struct DeviceInfoSnapshot
{
    core::string osVersion;
    core::string appVersion;
    core::string engineVersion;
    bool isIntegrityBroken = false;
    bool isDebugBuild = false;
};

/// Returns the event's hash, or the previous one when nothing has changed since the last check. Without
/// `tracksAppVersion` a new version of the game alone is no change.
uint32_t UpdateDeviceInfoSnapshot(DeviceInfoSnapshot& snapshot, const DeviceInfoEvent& event, uint32_t previousHash,
                                  bool tracksAppVersion);
